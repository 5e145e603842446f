// The masking program knows no offsets of the reviewed text. It is told a place by the line that holds it.
import type { LinePlace } from '#shared/docx/masking-run.ts';
import type { TextSpan } from '#shared/entities/pii-match.ts';
import { foldedText } from '../reading/folded-text.ts';

export function linePlacesOf(text: string, spans: readonly TextSpan[]): LinePlace[] {
  if (spans.length === 0) return [];
  const sorted = spans.toSorted((a, b) => a.start - b.start);
  const counts = new Map<string, number>();
  const places: Omit<LinePlace, 'lineCount'>[] = [];
  let lineStart = 0;
  let next = 0;
  for (const written of text.split('\n')) {
    const line = foldedText(written);
    const nth = counts.get(line) ?? 0;
    const lineEnd = lineStart + written.length;
    counts.set(line, nth + 1);
    // Places are counted in the folded line, whose length may differ from the written one, so the
    // folded length of what precedes an offset gives its new position.
    const foldedOffset = (offset: number) => foldedText(written.slice(0, offset - lineStart)).length;
    // Sorted spans let one index serve all lines. A span that runs past its line is used up
    // without a place: in "ab\ncd", 3 to 5 becomes 0 to 2 of the second line, while 1 to 4 yields
    // nothing.
    for (; next < sorted.length && sorted[next].start <= lineEnd; next++) {
      const { start, end } = sorted[next];
      if (end <= lineEnd) places.push({ line, nth, start: foldedOffset(start), end: foldedOffset(end) });
    }
    lineStart = lineEnd + 1;
  }
  // How often a line occurs is known once the whole text has been walked.
  return places.map((place) => ({ ...place, lineCount: counts.get(place.line) ?? 0 }));
}
