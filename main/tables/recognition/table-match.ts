import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';

/** A finding that the table itself proves. */
export const tableMatch = (
  type: string,
  original: string,
  { start, end }: TextSpan,
  meta: PIIMatch['meta'] = {},
): PIIMatch => ({ type, original, position: { start, end }, confidence: 1, meta });
