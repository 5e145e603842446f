// Which drawing operators and text items of each page belong to a watermark that can be left out.
import { textItemKey } from '../geometry/mask-geometry.ts';
import type { PageWatermarkFingerprint } from './source-page.ts';

export interface PdfWatermarkRecord {
  version: 1;
  format: 'pdf';
  /** Ascending. */
  pages: PageWatermarkFingerprint[];
}

export function withoutWatermarkTextItems<Item extends { str: string; transform?: ArrayLike<number> }>(
  items: Item[],
  page: PageWatermarkFingerprint | undefined,
): Item[] {
  if (!page?.textItemKeys.length) return items;
  const keys = new Set(page.textItemKeys);
  return items.filter((item) => !keys.has(textItemKey(item)));
}
