// Comparison form of a text. It can be shorter than its input, so offsets into it are not offsets into
// the input.

import { withoutRadicals } from '#shared/pdf/radicals.ts';

const SPECIAL_SPACES = /[\u00A0\u2000-\u200B\u202F\u205F\u3000]/g;
// 张 三: the look-ahead leaves the second character free to open the next pair.
const SPACE_BETWEEN_IDEOGRAPHS = /([\u4E00-\u9FFF])\s+(?=[\u4E00-\u9FFF])/g;
// 阿里 · 木: white space before the sign is what marks a stray break.
const SPACED_JOINER = /([\u4E00-\u9FFF])\s+([·•-])\s*(?=[\u4E00-\u9FFF])/g;
const DASHES = /[\u2010-\u2015\u2212\uFE58\uFE63\uFF0D]/g;
// Most texts hold none of the characters that any step below looks for.
const CHANGEABLE = /[\s\u200B\u2010-\u2015\u2027\u2212\u2E80-\u2FDF\u30FB\uFE58\uFE63\uFF0D…⋯（）]/;

export function normalizeForMatch<T extends string | null | undefined>(text: T): T | string {
  if (!text || !CHANGEABLE.test(text)) return text;
  return withoutRadicals(text)
    .replace(SPECIAL_SPACES, ' ')
    .replace(SPACE_BETWEEN_IDEOGRAPHS, '$1')
    .replace(SPACED_JOINER, '$1$2')
    .replace(/[\u30FB\u2027]/g, '·')
    .replace(DASHES, '-')
    .replace(/…{2,}|⋯/g, '…')
    .replace(/（/g, '(')
    .replace(/）/g, ')')
    .replace(/[ \t]{2,}/g, ' ');
}
