// The reviewed text, cut into the pages that it came from.
import { canonicalUnitPageNumber } from '#main/canonical/sidecar/canonical-pages.ts';
import type { TextSpan } from '#shared/entities/pii-match.ts';
import { groupBy } from '#shared/group-by.ts';
import type { CanonicalDocumentSidecar, CanonicalSidecarUnit } from '#shared/pdf/canonical-sidecar.ts';

/** What stands between two pages goes with the first of them. A page without any text of its own has none. */
export function sourcePageTexts(
  { units, text }: CanonicalDocumentSidecar,
  reviewedText: string,
): Map<number, string> {
  const source = reviewedText || text;
  const ranges = pageRanges(units, source);
  // Pages are ordered by where they begin in the text, not by number, since each one is cut off at
  // the start of the next.
  const pages = [...ranges].sort(([a, first], [b, second]) => first.start - second.start || a - b);
  return new Map(
    pages.flatMap(([pageNumber, { start, end }], index) => {
      const nextStart = pages[index + 1]?.[1].start ?? source.length;
      // With starts at 3 and 10 in a text of 15, the pages are 0 to 10 and 10 to 15. If a page's
      // own units reach beyond the next start, its end wins, and the two pages overlap.
      const pageText = source.slice(index === 0 ? 0 : start, Math.max(end, nextStart)).trim();
      return pageText ? [[pageNumber, pageText] as const] : [];
    }),
  );
}

/**
 * The cursor only moves forward, so repeated texts are matched one after the other. A unit that
 * isn't found is skipped and leaves the cursor where it was.
 */
function pageRanges(units: readonly CanonicalSidecarUnit[], source: string): Map<number, TextSpan> {
  const ranges = new Map<number, TextSpan>();
  let cursor = 0;
  for (const unit of inReadingOrder(units)) {
    const start = placeOf(unit, source, cursor);
    if (start < 0) continue;
    cursor = start + unit.text.length;
    const pageNumber = canonicalUnitPageNumber(unit);
    const range = ranges.get(pageNumber);
    ranges.set(pageNumber, { start: range?.start ?? start, end: cursor });
  }
  return ranges;
}

/**
 * The recorded position counts only if it isn't behind the cursor and the text really stands
 * there. Otherwise the next occurrence is taken, which copes with text inserted during the review.
 */
function placeOf({ text, globalStart }: CanonicalSidecarUnit, source: string, cursor: number): number {
  if (!text) return -1;
  return globalStart >= cursor && source.startsWith(text, globalStart)
    ? globalStart
    : source.indexOf(text, cursor);
}

/**
 * Sorts a copy, so the document's own units keep their order.
 */
function inReadingOrder(units: readonly CanonicalSidecarUnit[]): CanonicalSidecarUnit[] {
  return [...units].sort(
    (a, b) => a.order - b.order || canonicalUnitPageNumber(a) - canonicalUnitPageNumber(b),
  );
}

/** A line for each unit, as it stands. */
export function pageUnitTexts({ units }: CanonicalDocumentSidecar): Map<number, string> {
  const pages = groupBy(inReadingOrder(units), canonicalUnitPageNumber);
  return new Map(
    [...pages].map(([pageNumber, ofPage]) => [
      pageNumber,
      ofPage
        .map(({ text }) => text)
        .join('\n')
        .trim(),
    ]),
  );
}
