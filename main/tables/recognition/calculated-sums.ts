// 150+170-30=290 and 139+159-27 in a remark: whoever writes how a price came about names no currency. That it is one shows in the sums
// of the row, of which the calculation holds or makes one.
import { type RecognitionChunk, rowOf, spanAround } from './recognition-chunks.ts';
import type { RecognitionSpan } from './recognition-text.ts';

const NUMBER = '\\d+(?:\\.\\d+)?';
const CALCULATION = new RegExp(
  `(?<![\\dA-Za-z.,:：/*×#-])${NUMBER}(?:[ \\t]?[+＋－*×xX/÷=＝-][ \\t]?${NUMBER}){1,12}(?![\\d:：]|[.,/*×-]\\d)`,
  'gu',
);
/** 3+2=5个, 95+98=193分, 12.5*3.2=40平 */
const OF_OTHERS =
  /^\s*(?:[个件箱斤台套盒瓶本人名度米升吨张户条只支双层倍页分秒天月年日号平㎡亩]|株(?!洲)|位(?![于置移])|厘米|毫米|公[斤里分]|[cmk]?[mgL])/u;
/** 高210-5=205 */
const MEASURED = /[长宽高厚深重量积数]\s*[：:]?\s*$/u;
const SMALLEST = 10;
/** From here on, a calculation among sums is hardly one of pieces. */
const LARGE = 100;

const LONGEST_NOTE = 60;
/** 托架120 and 5200 包安装, but neither 2023-05 nor 5200mAh */
const IN_NOTE =
  /(?<![\dA-Za-z.,:：/*×#(（+-])[1-9]\d{2,6}(?:\.\d{1,2})?(?![\d:：A-Za-z%％]|[.,/*×-]\d|\s*[瓦伏安毫万度])/gu;
const NUMBERED = /(?:[号码型款第房楼栋]|尾号|编号|型号)\s*[：:]?\s*$/u;

export const centsOf = (value: string): number => Math.round(Number(value.replaceAll(',', '')) * 100);

/** The sums of each row, in cents. */
export function sumsByRow(spans: readonly RecognitionSpan[]): Map<string, Set<number>> {
  const rows = new Map<string, Set<number>>();
  for (const { cellRef, field, value, isHeading } of spans) {
    const amount = field === '金额' && !isHeading ? Math.abs(centsOf(value)) : 0;
    if (!amount) continue;
    const row = rowOf(cellRef);
    rows.set(row, (rows.get(row) ?? new Set()).add(amount));
  }
  return rows;
}

/** Of 5200 包安装 beside 5200, and of 托架120 between 2600 and 2720: a remark that tells a sum of its row, or what was added to one. */
export function* repeatedInNotes(
  spans: readonly RecognitionSpan[],
): Generator<{ sum: string; start: number }> {
  let rows: Map<string, Set<number>> | undefined;
  for (const { cellRef, field, value, start, isGoods } of spans) {
    if (field !== undefined || isGoods || value.length > LONGEST_NOTE || !/\p{Script=Han}/u.test(value))
      continue;
    for (const { 0: sum, index } of value.matchAll(IN_NOTE)) {
      const before = value.slice(0, index);
      if (OF_OTHERS.test(value.slice(index + sum.length)) || MEASURED.test(before) || NUMBERED.test(before))
        continue;
      rows ??= sumsByRow(spans);
      const ofRow = rows.get(rowOf(cellRef));
      const amount = centsOf(sum);
      const isAdded = () =>
        /\p{Script=Han}$/u.test(before) && [...(ofRow ?? [])].some((one) => ofRow?.has(one + amount));
      if (ofRow?.has(amount) || isAdded()) yield { sum, start: start + index };
    }
  }
}

/** 9000 and 7940.35 in 4180+(9000-7940.35见下表)=5120.45-310.20=4810.25, but not 2025 in (2025.12.05付) */
const TERM = new RegExp(
  `(?<![\\dA-Za-z.,:：/*×#])(?:${NUMBER}(?=[ \\t]?[+＋=＝-][ \\t]?[（(]?\\d)|(?<=[+＋=＝（(-][ \\t]?)${NUMBER})(?![\\d:：%％]|[.,/*×]\\d)`,
  'gu',
);
/** 2025-12-05, 0571-88123456, HT-2025-0312, 13-302室 and 12-18层 hold no terms. */
const JOINED =
  /(?<![A-Za-z\d.-])(?:(?:19|20)\d\d-(?:1[0-2]|0?[1-9])(?:-\d{1,2})?(?![\d.])|0\d{2,3}-\d{7,8}(?!\d)|[A-Za-z]+\d*(?:-\d+)+(?![\d.])|\d{1,3}-\d{1,4}(?=[室层楼号天]))/g;

/** What the terms before the first equals sign make, from left to right if they are only added and taken away. */
function resultOf(calculation: string): number | undefined {
  const [terms] = calculation
    .replace(/\s/g, '')
    .replaceAll('＋', '+')
    .replaceAll('－', '-')
    .split(/[=＝]/, 1);
  if (!/^[\d.+-]+$/.test(terms)) return undefined;
  return (terms.match(/[+-]?[\d.]+/g) ?? []).reduce((sum, term) => sum + centsOf(term), 0);
}

export function* calculatedSumsIn({
  text,
  spans,
}: RecognitionChunk): Generator<{ sum: string; start: number }> {
  if (!/\d[ \t]?[+＋=＝]/.test(text)) return;
  let rows: Map<string, Set<number>> | undefined;
  const rightCells = new Set<RecognitionSpan>();
  for (const { 0: calculation, index } of text.matchAll(CALCULATION)) {
    // 2023-01-05, 400-820-8820 and 8/12 are none.
    if (!/[+＋=＝]/.test(calculation)) continue;
    const end = index + calculation.length;
    if (OF_OTHERS.test(text.slice(end, end + 4)) || MEASURED.test(text.slice(Math.max(0, index - 4), index)))
      continue;
    const cell = spanAround(spans, { start: index, end });
    if (!cell) continue;
    rows ??= sumsByRow(spans);
    if (rows.size === 0) return;
    const numbers = [...calculation.matchAll(/\d+(?:\.\d+)?/g)];
    const result = resultOf(calculation);
    const ofRow = rows.get(rowOf(cell.cellRef));
    const isOfRow = [...numbers.map(([number]) => centsOf(number)), result ?? 0].some(
      (amount) => amount >= 100 * SMALLEST && ofRow?.has(amount),
    );
    // 150+170=320-20=300 goes on.
    const first = /(?<=[=＝]\s?)\d[\d.]*/.exec(calculation)?.[0];
    const isRight = result !== undefined && first !== undefined && Math.abs(result) === centsOf(first);
    const isLarge = numbers.some(([number]) => Number(number) >= LARGE);
    if (isOfRow || (isRight && isLarge))
      for (const { 0: sum, index: at } of numbers) yield { sum, start: index + at };
    if (isRight && isLarge && /\.\d\d$/.test(first)) rightCells.add(cell);
  }
  for (const { value, start } of rightCells) {
    if (/[*×xX/÷㎡]/.test(value)) continue;
    const terms = value.replace(JOINED, (found) => ' '.repeat(found.length));
    for (const { 0: sum, index } of terms.matchAll(TERM)) {
      const end = index + sum.length;
      if (!OF_OTHERS.test(terms.slice(end, end + 4))) yield { sum, start: start + index };
    }
  }
}
