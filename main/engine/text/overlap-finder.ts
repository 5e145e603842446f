import { countBefore } from '#shared/count-before.ts';
import type { TextSpan } from '#shared/entities/pii-match.ts';

/** Answers which items share a character with a span, in the order in which they stand in the text. */
export function overlapFinder<T>(
  items: readonly T[],
  spanOf: (item: T) => TextSpan,
): (span: TextSpan) => T[] {
  const entries = items.map((item) => ({ item, span: spanOf(item) }));
  entries.sort((a, b) => a.span.start - b.span.start);
  // How far the items up to each one reach, so that the way back ends where none can reach the span.
  const reaches: number[] = [];
  for (const { span } of entries) reaches.push(Math.max(reaches.at(-1) ?? 0, span.end));
  return ({ start, end }) => {
    const found: T[] = [];
    for (
      let at = countBefore(entries, end, ({ span }) => span.start) - 1;
      at >= 0 && reaches[at] > start;
      at--
    ) {
      const { item, span } = entries[at];
      if (Math.max(start, span.start) < Math.min(end, span.end)) found.push(item);
    }
    return found.reverse();
  };
}
