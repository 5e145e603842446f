// Every place at which a text stands, also across line breaks and with another kind of dash.
import { type CompactTextIndex, compactText } from '#renderer/review/model/entities/text/blank-text.ts';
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

/** Finds all that the exact search finds, for a needle without blanks at its ends. */
export function collectNormalizedTextMatches(index: CompactTextIndex, needle: string): TextSpan[] {
  const places = index.normalizedToSource;
  return collectExactTextMatches(index.normalized, compactText(needle)).map(({ start, end }) => ({
    start: places[start],
    end: places[end - 1] + 1,
  }));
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
