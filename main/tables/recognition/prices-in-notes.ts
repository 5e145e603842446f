// 面霜：100，唇膏：380 beside 480: a remark that says what a sum is made of gives it away again. And some words before or behind a number
// tell of money by themselves: 官网9499, 改签费（20）, 代金券-200, 200里拉
import { sumsByRow } from './calculated-sums.ts';
import { type RecognitionChunk, rowOf } from './recognition-chunks.ts';

const FIGURE = '\\d{1,7}(?:\\.\\d{1,2})?';
const PRICES = new RegExp(
  `(?=\\d)(?:(?<=官网\\s?)(?!20\\d\\d(?!\\d))\\d{3,6}(?=[\\s，。；、,;）)]|$)|(?<=费\\s?[（(])${FIGURE}(?=\\s?[）)])|(?<=(?:代金|优惠|消费|抵用|购物)券\\s?[-－])${FIGURE}(?=[\\s，。；、,;）)]|$)|(?<![\\d.])${FIGURE}(?=\\s?(?:里拉|卢布|泰铢|法郎|比索|卢比|林吉特|迪拉姆|越南盾)))`,
  'gu',
);

const LONGEST = 80;
const MAY_NAME_PARTS = /\p{Script=Han}[：:\s]?\d+(?:\.\d+)?(?!\d)[^\d]+\d/u;
const NAMED_PART = new RegExp(
  `(?<=\\p{Script=Han}[：:\\s]?)${FIGURE}(?=\\s*(?:元|块|[，。；、,;+＋\\s）)]|$))`,
  'gu',
);
const FEWEST = 2;
/** In cents: less may be chance. */
const SMALLEST = 10_000;

interface Found {
  sum: string;
  start: number;
}

export function* pricesInNotes(chunk: RecognitionChunk): Generator<Found> {
  for (const { 0: sum, index: start } of chunk.text.matchAll(PRICES)) yield { sum, start };
  let rows: ReturnType<typeof sumsByRow> | undefined;
  for (const { cellRef, value, start } of chunk.spans) {
    if (value.length > LONGEST || !MAY_NAME_PARTS.test(value)) continue;
    rows ??= sumsByRow(chunk.spans);
    if (rows.size === 0) return;
    const parts = [...value.matchAll(NAMED_PART)];
    const total = parts.reduce((sum, [part]) => sum + Math.round(100 * Number(part)), 0);
    if (parts.length >= FEWEST && total >= SMALLEST && rows.get(rowOf(cellRef))?.has(total))
      for (const { 0: sum, index } of parts) yield { sum, start: start + index };
  }
}
