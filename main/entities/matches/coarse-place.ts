import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';

/**
 * The finding over a span that surely holds it. A stage that can't say where exactly a finding stands hands it on like
 * this: a cell too much under the mask is seen in the review, a finding that went is not.
 */
export function placedCoarsely(match: PIIMatch, text: string, span: TextSpan, reason: string): PIIMatch {
  const { start, end } = span;
  return {
    ...match,
    original: text.slice(start, end),
    position: { start, end },
    meta: { ...match.meta, anchorStatus: 'approximate', anchorReason: reason },
  };
}
