import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { placedCoarsely } from './coarse-place.ts';

/** One character of a neighbouring cell names nobody: 男 */
const MEANINGFUL = /[\p{L}\p{N}]\s*[\p{L}\p{N}]/u;
/** But 5 beside 万元 is the sum. */
const FIGURE = /^\s*[1-9]\s*$/;

/** What a finding that runs over several cells holds of one of them; nothing where that says nothing. */
export function partOfMatch(
  match: PIIMatch,
  text: string,
  cell: TextSpan,
  reason: string,
  wanted = MEANINGFUL,
): PIIMatch | undefined {
  const start = Math.max(match.position.start, cell.start);
  const part = text.slice(start, Math.min(match.position.end, cell.end));
  // The repeat of a sum may be none: 3 | 元旦值班 beside 3元 in the text.
  const isRepeat = match.meta.source === 'document_entity_consistency';
  const isFigure = match.type === 'contract_amount' && !isRepeat && FIGURE.test(part);
  if (!isFigure && !wanted.test(part)) return undefined;
  const first = start + part.search(/\S/);
  const span = { start: first, end: first + part.trim().length };
  return placedCoarsely(match, text, span, reason);
}
