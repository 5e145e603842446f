import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { UNSEEN } from '#shared/unseen.ts';

const BLANK = new RegExp(`[\\s${UNSEEN}]`);

/** Takes blanks and invisible characters off the edges of a finding. One that is tied to its source stays whole. */
export function trimEntityText(match: PIIMatch): PIIMatch {
  const { original, position, meta } = match;
  if (meta.markdownSourceStart !== undefined) return match;
  let from = 0;
  let to = original.length;
  while (from < to && BLANK.test(original[from])) from++;
  while (from < to && BLANK.test(original[to - 1])) to--;
  if (from === to || to - from === original.length) return match;
  const start = position.start + from;
  const end = position.end - (original.length - to);
  const trimmed = original.slice(from, to);
  return {
    ...match,
    original: trimmed,
    position: { start, end },
    // The copies that a forced finding carries at its top level.
    ...(match.text === original && { text: trimmed }),
    ...(match.start !== undefined && { start, end }),
  };
}
