/*
 * Picks the watermark items whose drawing operator is among those to be left out, and records
 * their texts and keys with the page number.
 */
import { textItemKey } from '../geometry/mask-geometry.ts';
import type { PdfPageStructure } from './page-structure.ts';
import type { PageWatermarkFingerprint } from './source-page.ts';

// p1:op42:item7
const SOURCE_OPERATOR = /:op(\d+)/;

/** The watermark texts that go when the page is drawn without its watermark operators. */
export function buildPageWatermarkFingerprint(structure: PdfPageStructure): PageWatermarkFingerprint {
  const { pageNumber, watermarkOperators: operators } = structure;
  const removable = new Set(operators);
  const items = structure.items.filter(
    ({ role, sourceId }) =>
      role === 'watermark' && removable.has(Number(SOURCE_OPERATOR.exec(sourceId)?.[1])),
  );
  const texts = new Map<number, string>();
  // Pieces of one text group are joined in item order: "CO" and "PY" become "COPY". An id without
  // an operator gives NaN above and matches nothing.
  for (const { textGroup, str } of items) texts.set(textGroup, (texts.get(textGroup) ?? '') + str);
  return { pageNumber, operators, texts: [...texts.values()], textItemKeys: items.map(textItemKey) };
}
