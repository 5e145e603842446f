/*
 * Makes spans from loose offsets, compares them and rebuilds a text with some spans replaced.
 * `spanOf` sets the rule for a valid span, and `entitySpanOf` tries one pair of offsets after
 * another until a pair passes it.
 */
import type { TextSpan } from '#shared/entities/pii-match.ts';

interface Ranged {
  startOffset: number;
  endOffset: number;
}

type MaybePlaced = Partial<Ranged & TextSpan> & { position?: TextSpan };

function isBadOffset(value: number | undefined): boolean {
  return value === undefined || !Number.isFinite(value) || value < 0;
}

export function spanOf(start: number | undefined, end: number | undefined): TextSpan | undefined {
  if (start === undefined || end === undefined || isBadOffset(start) || isBadOffset(end)) return undefined;
  // The end is exclusive, so equal offsets would be an empty span and give undefined.
  return end > start ? { start, end } : undefined;
}

export function entitySpanOf(entity: MaybePlaced): TextSpan | undefined {
  return (
    spanOf(entity.startOffset, entity.endOffset) ??
    spanOf(entity.start, entity.end) ??
    spanOf(entity.position?.start, entity.position?.end)
  );
}

export function spanContains(outer: TextSpan, inner: TextSpan): boolean {
  return outer.start <= inner.start && outer.end >= inner.end;
}

/** `groups` are ordered by their start. */
export function applyReviewedTextGroups(
  text: string,
  groups: readonly (TextSpan & { replacement: string })[],
): string {
  let result = '';
  let cursor = 0;
  for (const group of groups) {
    // Groups may touch: 0 to 2 and 2 to 4 pass, but 2 to 4 after 0 to 3 would replace a character
    // twice.
    if (group.start < cursor) throw new Error('Reviewed groups overlap');
    result += text.slice(cursor, group.start) + group.replacement;
    cursor = group.end;
  }
  return result + text.slice(cursor);
}
