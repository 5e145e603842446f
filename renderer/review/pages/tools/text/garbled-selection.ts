import { withoutSpace } from '#shared/without-space.ts';

/** What a font without a character map leaves: "�", control characters, "~" or "{". */
const DEBRIS = /[\uFFFD\p{Cc}~^|{}\\`]/u;
const CHINESE = /[\u3400-\u9FFF]/;
/** 1,100.11 */
const NUMBER = /^\d[\d.,，+-]*$/;
const LETTER_OR_DIGIT = /[A-Za-z\d]/g;
/** What strokes of Chinese characters are taken for: "fIl1jJ" */
const STROKE = /[fIl1jJtT]/g;
const STROKES_FROM = 0.42;

export function looksGarbled(selected: string): boolean {
  const text = withoutSpace(selected);
  if (DEBRIS.test(text)) return true;
  if (CHINESE.test(text) || NUMBER.test(text) || !/\d/.test(text)) return false;
  const letters = text.match(LETTER_OR_DIGIT)?.length ?? 0;
  return letters >= 4 && (text.match(STROKE)?.length ?? 0) / letters >= STROKES_FROM;
}
