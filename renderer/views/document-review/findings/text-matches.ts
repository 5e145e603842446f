import type { TextSpan } from '#shared/entities/pii-match.ts';

/** Overlapping occurrences count. */
export function collectExactTextMatches(text: string, needle: string): TextSpan[] {
  const matches: TextSpan[] = [];
  if (!needle) return matches;
  for (let start = text.indexOf(needle); start >= 0; start = text.indexOf(needle, start + 1)) {
    matches.push({ start, end: start + needle.length });
  }
  return matches;
}

/** Of spans in order that overlap, the first stays. */
export function withoutOverlaps<Span extends TextSpan>(spans: readonly Span[]): Span[] {
  let reached = 0;
  return spans.filter(({ start, end }) => {
    if (start < reached) return false;
    reached = end;
    return true;
  });
}
