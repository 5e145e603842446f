// How wide the characters of an OCR line are compared with each other, to find a part of the line by its text alone.

import { clamp } from '#shared/numbers.ts';

const CJK_OR_FULL_WIDTH = /[\u4e00-\u9fa5\uff00-\uffef\u3001-\u303f]/;

/** The fractions of a line's width where a stretch of its characters begins and ends. */
export interface SpanRatios {
  startRatio: number;
  endRatio: number;
}

export function charWidthWeight(character: string): number {
  if (character === '') return 0;
  if (/\s/.test(character)) return 0.25;
  if (CJK_OR_FULL_WIDTH.test(character)) return 2;
  if (/[()[\]]/.test(character)) return 1.6;
  return /[0-9]/.test(character) ? 1.3 : 1;
}

/** Half of it is the text's width in full-width characters. */
export function weightedTextWidth(text: string): number {
  let width = 0;
  for (let index = 0; index < text.length; index++) width += charWidthWeight(text[index]);
  return width;
}

export function charWidthRatioSpan(lineText: string, start: number, endInclusive: number): SpanRatios {
  const length = lineText.length;
  const first = clamp(start, 0, length);
  const last = clamp(endInclusive, first, length - 1);
  const total = weightedTextWidth(lineText);
  if (total === 0) return { startRatio: 0, endRatio: 1 };
  const ratioAt = (end: number) => Math.min(1, weightedTextWidth(lineText.slice(0, end)) / total);
  return { startRatio: ratioAt(first), endRatio: ratioAt(last + 1) };
}
