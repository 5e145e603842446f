import type { PIIMatch, PIIMatchMeta } from '#shared/entities/pii-match.ts';

export function matchAt(
  type: string,
  original: string,
  start: number,
  meta: PIIMatchMeta = {},
  confidence = 0.9,
): PIIMatch {
  return { type, original, position: { start, end: start + original.length }, confidence, meta };
}

/** At the first place of the text. */
export function matchIn(text: string, original: string, meta: PIIMatchMeta = {}, type = 'name_cn'): PIIMatch {
  return matchAt(type, original, text.indexOf(original), meta);
}

export const places = (matches: PIIMatch[]) =>
  matches.map(({ original, position }) => `${original}@${position.start}`);

export const textsOf = (matches: PIIMatch[]) => matches.map(({ original }) => original);
