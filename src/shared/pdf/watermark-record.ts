// Which drawing operators and text items of each page belong to a watermark that can be left out.
import { textItemKey } from '../geometry/mask-geometry.ts';
import type { PageWatermarkFingerprint } from './source-page.ts';

export interface PdfWatermarkRecord {
  version: 1;
  format: 'pdf';
  /** Ascending. */
  pages: PageWatermarkFingerprint[];
}

type MaybeRecord = PdfWatermarkRecord | null | undefined;

export function countWatermarkTexts(record: MaybeRecord): { text: string; count: number }[] {
  const counts = new Map<string, number>();
  for (const text of record?.pages.flatMap((page) => page.texts) ?? []) {
    if (text.trim()) counts.set(text, (counts.get(text) ?? 0) + 1);
  }
  return Array.from(counts, ([text, count]) => ({ text, count }));
}

export function hasWatermarkOperators(record: MaybeRecord): boolean {
  return record?.pages.some((page) => page.operators.length > 0) ?? false;
}

export function mergeWatermarkPages(
  record: MaybeRecord,
  update: Pick<PdfWatermarkRecord, 'pages'>,
): PdfWatermarkRecord {
  const byNumber = new Map(
    [...(record?.pages ?? []), ...update.pages].map((page) => [page.pageNumber, page]),
  );
  const pages = [...byNumber.values()].sort((a, b) => a.pageNumber - b.pageNumber);
  return { version: 1, format: 'pdf', pages };
}

export function withoutWatermarkTextItems<Item extends { str: string; transform?: ArrayLike<number> }>(
  items: Item[],
  page: PageWatermarkFingerprint | undefined,
): Item[] {
  if (!page?.textItemKeys.length) return items;
  const keys = new Set(page.textItemKeys);
  return items.filter((item) => !keys.has(textItemKey(item)));
}
