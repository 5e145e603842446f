// Where a part of a text stands in its box, by the usual widths of its characters.
import { buildOcrNormIndexMap, findTokenIndexInOcrLine } from '#main/entities/fields/contact-extractors.ts';
import type { TextSpan } from '#shared/entities/pii-match.ts';
import type { Rect } from '#shared/geometry/boxes.ts';
import { withoutSpace } from '#shared/without-space.ts';

const DEFAULT_PUNCTUATION_WEIGHT = 1.5;
const CHINESE = /[\u4e00-\u9fa5]/;
const WIDE_SIGN = /[\uff00-\uffef\u3001-\u303f]/;
/** OCR often reads a wide sign as its narrow twin. */
const NARROW_TWIN = /[():,;]/;
/** 有限 */
const CHINESE_WORD = /^[\u4e00-\u9fa5]{2,}$/;
/** 公司， */
const WORD_WITH_SIGN = /^[\u4e00-\u9fa5]+[，。、；：“”‘’（）《》！？…—]$/;

export interface BoxedText {
  text: string;
  rect: Rect;
}

const median = (values: number[]) => values.sort((a, b) => a - b)[values.length >> 1];

/** The weight of a punctuation mark on this page; a Chinese character weighs 2. */
export function calibratePunctuationWidth(words: readonly BoxedText[]): number {
  const measured = words.map(({ text, rect }) => ({ text: withoutSpace(text), width: rect.width }));
  const widths = measured
    .filter(({ text }) => CHINESE_WORD.test(text))
    .map(({ text, width }) => width / text.length)
    .filter((width) => width > 2 && width < 300);
  if (widths.length < 3) return DEFAULT_PUNCTUATION_WEIGHT;
  const unit = median(widths);
  const ratios = measured
    .filter(({ text }) => WORD_WITH_SIGN.test(text))
    .map(({ text, width }) => width / unit - (text.length - 1))
    .filter((ratio) => ratio > 0.1 && ratio < 1.4);
  return ratios.length < 2 ? DEFAULT_PUNCTUATION_WEIGHT : 2 * median(ratios);
}

function charWeight(character: string, isChineseText: boolean, punctuationWeight: number): number {
  if (/\s/.test(character)) return 0.25;
  if (CHINESE.test(character)) return 2;
  if (WIDE_SIGN.test(character) || (isChineseText && NARROW_TWIN.test(character))) return punctuationWeight;
  return /\d/.test(character) ? 1.3 : 1;
}

export function subBox({ text, rect }: BoxedText, { start, end }: TextSpan, punctuationWeight: number): Rect {
  const isChineseText = CHINESE.test(text);
  const weigh = (part: string) =>
    [...part].reduce((sum, character) => sum + charWeight(character, isChineseText, punctuationWeight), 0);
  const unit = rect.width / weigh(text);
  const width = Math.max(1, weigh(text.slice(start, end)) * unit);
  return { ...rect, x: rect.x + weigh(text.slice(0, start)) * unit, width };
}

/** Where a key stands in a text: from `near` on if it is there, so that a repeated name is not its first mention. */
export function findKeySpan(text: string, key: string, type: string, near = 0): TextSpan | undefined {
  const { norm, map } = buildOcrNormIndexMap(text);
  const wanted = buildOcrNormIndexMap(key).norm;
  if (!wanted) return undefined;
  const from = map.findIndex((index) => index >= near - 1);
  const at = [from, 0]
    .map((start) => findTokenIndexInOcrLine(norm, wanted, type, start))
    .find((found) => found >= 0);
  return at === undefined ? undefined : { start: map[at], end: map[at + wanted.length - 1] + 1 };
}
