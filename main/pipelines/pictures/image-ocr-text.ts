// OCR of a picture puts blanks and line breaks into names and numbers that have none.
import type { PIIMatch } from '#shared/entities/pii-match.ts';

const WIDE_BLANKS = /[\u00a0\u2000-\u200b\u202f\u205f\u3000]/g;
/** Between two Chinese characters, or one and a digit: 北 京 市 1 号. Latin words keep their blanks. */
const GAPS = [/(?<=[\u4e00-\u9fff])\s+(?=[\u4e00-\u9fff\d])/g, /(?<=\d)\s+(?=[\u4e00-\u9fff])/g, /[\r\n]/g];

export function cleanImageOcrSpaces(text: string): string {
  return GAPS.reduce((cleaned, gap) => cleaned.replace(gap, ''), text.replace(WIDE_BLANKS, ' '));
}

export function cleanImageOcrEntityText(matches: readonly PIIMatch[]): PIIMatch[] {
  return matches.flatMap((match) => {
    const original = cleanImageOcrSpaces(match.original);
    if (!original.trim()) return [];
    return [{ ...match, original }];
  });
}
