import { normalizePageNumberList } from '#shared/geometry/mask-geometry.ts';

/** Whole numbers from 1 to the page count, each once, ascending. */
export const sanitizePageNumbers = normalizePageNumberList;

export function remainingPageNumbers(pageCount: number, deletedPages: Iterable<number> = []): number[] {
  const deleted = new Set(deletedPages);
  return Array.from({ length: pageCount }, (_, index) => index + 1).filter((page) => !deleted.has(page));
}

/** The first kept page from this one on, else the last. */
export function snapToKeptPage(pageNumber: number, keptPages: readonly number[]): number {
  return keptPages.find((page) => page >= pageNumber) ?? keptPages.at(-1) ?? 1;
}

/** "1–3、5，总 4 页" */
export function formatPageList(pageNumbers: readonly number[]): string {
  const pages = sanitizePageNumbers(pageNumbers);
  const runs: [first: number, last: number][] = [];
  for (const page of pages) {
    const run = runs.at(-1);
    if (run?.[1] === page - 1) run[1] = page;
    else runs.push([page, page]);
  }
  const list = runs.map(([first, last]) => (first === last ? first : `${first}–${last}`)).join('、');
  return `${list && `${list}，`}总 ${pages.length} 页`;
}
