import type { PageWatermarkFingerprint } from '#shared/pdf/source-page.ts';

export interface WatermarkNotice {
  /** The id of the document's batch item, or "single". */
  key: string;
  fileName: string;
  watermarks: { pages: PageWatermarkFingerprint[] };
}

/** Each text once, in the order first met, with the number of places where it stands. */
export function countWatermarkTexts(watermarks?: WatermarkNotice['watermarks']) {
  const counts = new Map<string, number>();
  for (const text of watermarks?.pages.flatMap(({ texts }) => texts) ?? []) {
    if (text.trim()) counts.set(text, (counts.get(text) ?? 0) + 1);
  }
  return [...counts].map(([text, count]) => ({ text, count }));
}
