// What the recognition of amounts in a selected page region shares with the screens that show it: what an
// amount looks like, how amount texts and rectangles are compared, and what a failure says.

import { cornersOf, intersectionArea, isValidRect, unionRect } from '../geometry/box-math.ts';
import type { Rect, SourceCharBox } from '../geometry/boxes.ts';

export const REGION_AMOUNT_ERROR_TEXTS = {
  SOURCE_UNAVAILABLE: '原始 PDF 当前不可用。',
  INVALID_REGION: '选区坐标无效，请重新框选。',
  PDF_LOAD_FAILED: 'PDF 页面读取失败。',
  PDF_RENDER_FAILED: '选区图像生成失败。',
  PDF_TIMEOUT: 'PDF 页面处理超时。',
  OCR_TIMEOUT: '局部 OCR 处理超时。',
  OCR_UNAVAILABLE: '局部 OCR 服务不可用。',
  OCR_FAILED: '局部 OCR 未能完成。',
  TEXT_UNLOCATED: '识别到了数字，但无法获得准确的金额位置。',
  AMOUNT_UNCERTAIN: '自动复核后仍无法确认部分金额的完整内容。',
  NO_AMOUNTS: '选区内未识别到可补录的金额。',
  REGION_RECOGNITION_FAILED: '选区识别未能完成，处理模块未返回更具体的原因。',
} as const;

export type RegionAmountFailureCode = keyof typeof REGION_AMOUNT_ERROR_TEXTS;

export function safeRegionAmountFailureCode(code: unknown): RegionAmountFailureCode {
  return typeof code === 'string' && Object.hasOwn(REGION_AMOUNT_ERROR_TEXTS, code)
    ? (code as RegionAmountFailureCode)
    : 'REGION_RECOGNITION_FAILED';
}

// 人民币壹万贰仟元伍角整
const CAPITAL_AMOUNT =
  '(?:人民币)?[零壹贰叁肆伍陆柒捌玖拾佰仟万亿]+[元圆](?:[零壹贰叁肆伍陆柒捌玖拾]+[角分]|[整正])*';

/**
 * Finds candidates in a recognised text: RMB(¥1,234.50)万元整, or an amount in capital numerals. A comma behind the last
 * digit belongs to the sentence.
 */
export const REGION_AMOUNT_PATTERN = new RegExp(
  '(?:人民币|RMB|CNY)?[（(]?[+−-]?[¥￥$€]?[0-9０-９](?:[,，]*[0-9０-９.．])*[）)]?[万亿]?[元圆块]?整?' +
    `|${CAPITAL_AMOUNT}`,
  'gi',
);

// The same with sound digit groups: 1,234.50 but not 1,23,4
const WHOLE_AMOUNT =
  /^(?:人民币|RMB|CNY)?[（(]?[+-]?[¥￥$€]?(?:[0-9]{1,3}(?:[,，][0-9]{3})+|[0-9]+)(?:[.．][0-9]+)?[）)]?[万亿]?[元圆块]?整?$/i;
const WHOLE_CAPITAL_AMOUNT = new RegExp(`^${CAPITAL_AMOUNT}$`);
// …(1,000)元
const CLOSED_PARENTHESES = /\([^()]+\)[万亿]?[元圆块]?整?$/;

/** Every comparison of amount texts goes through this form. */
export function normalizeRegionAmount(text: string): string {
  return text.normalize('NFKC').replace(/\s+/g, '').replaceAll('−', '-');
}

export function isRegionAmountText(text: string): boolean {
  const amount = normalizeRegionAmount(text);
  if (WHOLE_CAPITAL_AMOUNT.test(amount)) return true;
  return WHOLE_AMOUNT.test(amount) && (!/[()]/.test(amount) || CLOSED_PARENTHESES.test(amount));
}

export interface NormalizedCharIndex {
  text: string;
  /** For each character of the text, the source range of the code point it came from. */
  starts: number[];
  ends: number[];
}

export function normalizedCharIndex(source: string): NormalizedCharIndex {
  const characters: string[] = [];
  const starts: number[] = [];
  const ends: number[] = [];
  let offset = 0;
  for (const codePoint of source) {
    const end = offset + codePoint.length;
    const normalized = normalizeRegionAmount(codePoint);
    for (let index = 0; index < normalized.length; index++) {
      characters.push(normalized[index]);
      starts.push(offset);
      ends.push(end);
    }
    offset = end;
  }
  return { text: characters.join(''), starts, ends };
}

/** The source ranges of all occurrences of an amount, whatever its width, blanks and minus signs. */
export function locateNormalizedAmount(source: string, amount: string): { start: number; end: number }[] {
  const wanted = normalizeRegionAmount(amount);
  if (wanted === '') return [];
  const index = normalizedCharIndex(source);
  const ranges: { start: number; end: number }[] = [];
  let found = index.text.indexOf(wanted);
  while (found >= 0) {
    const next = found + wanted.length;
    ranges.push({ start: index.starts[found], end: index.ends[next - 1] });
    found = index.text.indexOf(wanted, next);
  }
  return ranges;
}

const SAME_RECT = 0.65;
const MIN_AREA = 1e-9;
const EDGE_TOLERANCE = 0.1;

export function validRegionRect(rect: Partial<Rect> | null | undefined): rect is Rect {
  return isValidRect(rect);
}

export function regionRectArea(rect: Rect): number {
  return rect.width * rect.height;
}

export function regionOverlap(first: Rect, second: Rect): number {
  return intersectionArea(first, second);
}

/** The share of the larger rectangle that both have in common. */
export function sharedRegionShare(first: Rect, second: Rect): number {
  const larger = Math.max(regionRectArea(first), regionRectArea(second), MIN_AREA);
  return regionOverlap(first, second) / larger;
}

export function regionRectsCoincide(first: Rect, second: Rect): boolean {
  return sharedRegionShare(first, second) >= SAME_RECT;
}

export function regionRectContains(outer: Rect, inner: Rect): boolean {
  return (
    inner.x >= outer.x - EDGE_TOLERANCE &&
    inner.y >= outer.y - EDGE_TOLERANCE &&
    inner.x + inner.width <= outer.x + outer.width + EDGE_TOLERANCE &&
    inner.y + inner.height <= outer.y + outer.height + EDGE_TOLERANCE
  );
}

export function unionRegionRect(rects: readonly Rect[]): Rect {
  return rects.reduce(unionRect);
}

export function charBoxFromRect(char: string, rect: Rect): SourceCharBox {
  return { char, bbox: cornersOf(rect) };
}
