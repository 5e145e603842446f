// Brings reviewed findings into the coordinates of the document that the copy is made of.

import { canonicalUnitPageNumber } from '#main/canonical/sidecar/canonical-pages.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { matchOffsets, withMatchOffsets } from '#shared/geometry/mask-geometry.ts';
import type { CanonicalDocumentSidecar } from '#shared/pdf/canonical-sidecar.ts';
import { trimmedTextOf } from '#shared/unknown-values.ts';
import { UNSEEN } from '#shared/unseen.ts';
import { pageBoxConverter, pageOfMatch } from './match-boxes.ts';
import { boxPlacer } from './match-places.ts';

const BLANKS = new RegExp(`[\\s${UNSEEN}]+`, 'g');

/** Changes nothing on what it has answered before. */
export function normalizeReviewedMatchCoordinates(
  matches: readonly PIIMatch[],
  sourceText: string,
  document: CanonicalDocumentSidecar | undefined,
): PIIMatch[] {
  if (!Array.isArray(matches)) return [];
  if (!document?.units) return [...matches];
  const inDocument = offsetMover(sourceText, pageRanges(document));
  const measured = matches.map(pageBoxConverter(matches, document));
  const hasReadAmounts = !!document.pdfRegionEvidence?.length && document.units.length > 0;
  return (hasReadAmounts ? measured.map(boxPlacer(document)) : measured).map(inDocument);
}

function pageRanges({ units }: CanonicalDocumentSidecar): Map<number, TextSpan> {
  const ranges = new Map<number, TextSpan>();
  for (const unit of units) {
    const page = canonicalUnitPageNumber(unit);
    const { start, end } = ranges.get(page) ?? { start: unit.globalStart, end: unit.globalEnd };
    ranges.set(page, { start: Math.min(start, unit.globalStart), end: Math.max(end, unit.globalEnd) });
  }
  return ranges;
}

/** Some offsets are counted from the start of their page. They are moved where that leads to the text. */
function offsetMover(
  sourceText: string,
  ranges: ReadonlyMap<number, TextSpan>,
): (match: PIIMatch) => PIIMatch {
  return (match) => {
    const pageNumber = pageOfMatch(match);
    const page = ranges.get(pageNumber);
    const own = matchOffsets(match);
    if (pageNumber <= 1 || !page || !own) return match;
    const text =
      trimmedTextOf(match.meta.restoreOriginal) || trimmedTextOf(match.original) || trimmedTextOf(match.text);
    const fits = ({ start, end }: TextSpan) =>
      start >= page.start && end <= page.end && isSameText(sourceText.slice(start, end), text);
    const moved = { start: own.start + page.start, end: own.end + page.start };
    if (fits(own) || !fits(moved)) return match;
    return { ...withMatchOffsets(match, moved.start, moved.end), pageNumber };
  };
}

function isSameText(written: string, text: string): boolean {
  const seen = text.replace(BLANKS, '');
  return seen !== '' && written.replace(BLANKS, '') === seen;
}
