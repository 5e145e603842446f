import type { PIIMatch, PIIMatchMeta } from '#shared/entities/pii-match.ts';

export function matchAt(
  type: string,
  original: string,
  start: number,
  meta: PIIMatchMeta = {},
  confidence = 0.9,
): PIIMatch {
  return { type, original, masked: '*', position: { start, end: start + original.length }, confidence, meta };
}

export const textsOf = (matches: PIIMatch[]) => matches.map(({ original }) => original);
