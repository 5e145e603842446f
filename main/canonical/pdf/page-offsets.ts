// Where the pages of a PDF stand in its joined text.

import { clamp } from '#shared/numbers.ts';

export interface PdfPageMappingIndex {
  pageOffsets: number[];
  pageEnds: number[];
  totalTextLength: number;
}

/** One separator character stands between two pages of the joined text. */
export function buildPdfPageMappingIndex(
  pages: readonly { text: string }[],
  totalTextLength?: number,
): PdfPageMappingIndex {
  const pageOffsets: number[] = [];
  const pageEnds: number[] = [];
  let offset = 0;
  for (const { text } of pages) {
    pageOffsets.push(offset);
    pageEnds.push(offset + text.length);
    offset += text.length + 1;
  }
  // A finite total from the caller wins; otherwise the text ends with the last page, or at 0
  // without pages.
  const total = Number.isFinite(totalTextLength) ? totalTextLength! : (pageEnds.at(-1) ?? 0);
  return { pageOffsets, pageEnds, totalTextLength: total };
}

export function findPdfPageIndexForOffset(offset: number, index: PdfPageMappingIndex): number {
  const { pageOffsets, totalTextLength } = index;
  // NaN becomes 0, and other offsets are held within the text.
  const wanted = clamp(Number(offset) || 0, 0, totalTextLength);
  let page = 0;
  let after = pageOffsets.length;
  // Binary search for the last page that starts at or before the offset. With starts 0, 11 and 17,
  // offset 10 gives page 0 and 11 gives page 1. Without pages the result is 0.
  while (after - page > 1) {
    const middle = (page + after) >> 1;
    if (pageOffsets[middle] <= wanted) page = middle;
    else after = middle;
  }
  return page;
}
