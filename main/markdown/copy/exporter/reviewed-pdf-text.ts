// When a PDF's single lines don't lead to the reviewed places, its pages still may: one unit a page, cut from the text
// that was reviewed. Nothing is guessed, so any contradiction gives no document at all.

import type { TextSpan } from '#shared/entities/pii-match.ts';
import type { CanonicalDocumentSidecar, CanonicalSidecarUnit } from '#shared/pdf/canonical-sidecar.ts';
import type { MarkdownExportRequest } from '../records/export-request.ts';
import { buildReviewedOperations, type ReviewedOperation } from '../review/reviewed-operations.ts';
import { normalizeAnchoredSensitiveText } from '../text-forms.ts';

/**
 * Offsets count in the reviewed text, with the end not included.
 */
interface PageRange extends TextSpan {
  pageNumber: number;
}

export function buildReviewedPdfTextDocument(
  request: MarkdownExportRequest,
): CanonicalDocumentSidecar | undefined {
  const { sourceKind, originalText: text, canonicalDocument, matches } = request;
  // Both kinds of PDF pass by the ending of their name. A blank text or a document without units
  // leaves nothing to cut pages from.
  if (!sourceKind.endsWith('-pdf') || !text.trim() || !canonicalDocument?.units.length) return undefined;
  const pages = pageRangesOf(canonicalDocument, text);
  if (!pages) return undefined;
  const operations = buildReviewedOperations(matches, text);
  // One operation that doesn't fit is enough to refuse. Without any operations the test holds, and
  // the document is still built.
  if (!operations.every((operation) => standsOnOnePage(operation, text, pages))) return undefined;
  // The normalized text and its offset map go with the old text, so they are left out when the
  // text and the units are replaced.
  const { normalizedText: _, offsetMap: __, ...document } = canonicalDocument;
  return { ...document, text, units: pages.map((page, order) => pageUnit(page, order, text)) };
}

/** Where each page stands in the text: in their order, with nothing but blanks between them. */
function pageRangesOf(
  { units, pages = [] }: CanonicalDocumentSidecar,
  text: string,
): PageRange[] | undefined {
  const byPage = new Map<number, PageRange>();
  for (const unit of units) {
    // A blank unit gives no place, but its page is still expected below. A page with nothing but
    // blank units therefore ends in undefined.
    if (!unit.text.trim()) continue;
    const place = placeOf(unit, text);
    if (!place) return undefined;
    const range = byPage.get(place.pageNumber);
    // The range grows to take in each further unit, in whatever order they come. Lines at 0 to 4
    // and 5 to 10 make one page from 0 to 10, and what stands between them is part of it.
    byPage.set(place.pageNumber, {
      pageNumber: place.pageNumber,
      start: Math.min(place.start, range?.start ?? place.start),
      end: Math.max(place.end, range?.end ?? place.end),
    });
  }
  // Pages are expected if a unit names them or the page list has them, except those listed with a
  // text length of 0.
  const expected = [
    ...units.flatMap((unit) => pageNumberOf(unit) ?? []),
    ...pages.flatMap((page) => (page.normalizedTextLength === 0 ? [] : page.pageNumber)),
  ];
  if (!expected.every((pageNumber) => byPage.has(pageNumber))) return undefined;

  const ranges = [...byPage.values()].sort((a, b) => a.pageNumber - b.pageNumber);
  // With a single page there is no border to get wrong, so it takes the whole text, including
  // anything before its first line or after its last.
  if (ranges.length === 1) return [{ ...ranges[0], start: 0, end: text.length }];
  let end = 0;
  for (const range of ranges) {
    // After a page ending at 10, one starting at 12 is fine if only blanks lie between; one
    // starting at 9 would overlap. Sorting by page number comes first, so pages standing in
    // another order in the text are refused here.
    if (range.start < end || text.slice(end, range.start).trim()) return undefined;
    end = range.end;
  }
  // Leftover text after the last page belongs to no page. This also refuses the case without any
  // ranges, since the text is known not to be blank.
  return text.slice(end).trim() ? undefined : ranges;
}

/**
 * The unit's own number goes before that of its first anchor.
 */
const pageNumberOf = ({ pageNumber, anchors }: CanonicalSidecarUnit) => pageNumber ?? anchors[0]?.pageNumber;

function placeOf(unit: CanonicalSidecarUnit, text: string): PageRange | undefined {
  const { globalStart: start, globalEnd: end, anchors } = unit;
  const pageNumber = pageNumberOf(unit);
  if (!Number.isInteger(pageNumber) || pageNumber! < 1) return undefined;
  const isPlaced = Number.isInteger(start) && Number.isInteger(end) && start >= 0 && start < end;
  // An anchor without a page number counts as being on the unit's page.
  const isOnOnePage = anchors.every((anchor) => (anchor.pageNumber ?? pageNumber) === pageNumber);
  // The text has to agree to the letter at the stated place. It isn't searched for elsewhere, as
  // the same words may occur twice.
  if (!isPlaced || !isOnOnePage || text.slice(start, end) !== unit.text) return undefined;
  return { pageNumber: pageNumber!, start, end };
}

function standsOnOnePage(operation: ReviewedOperation, text: string, pages: readonly PageRange[]): boolean {
  const { sourceStart: start = -1, sourceEnd: end = -1, original, pageNumber } = operation;
  // The end is checked against the length because slice would silently cut a range that runs too
  // far. Missing offsets become -1 and fail here as well.
  if (start < 0 || end <= start || end > text.length) return false;
  const found = normalizeAnchoredSensitiveText(text.slice(start, end));
  // Both sides are normalized in the same way before they are compared, so this check is looser
  // than the one for units.
  if (found !== normalizeAnchoredSensitiveText(original)) return false;
  const page = pages.find((range) => range.start <= start && end <= range.end);
  // A page number on the operation must agree with the page found by its offsets; without one, the
  // offsets decide.
  return page !== undefined && (pageNumber ?? page.pageNumber) === page.pageNumber;
}

/**
 * Unit and anchor carry the same offsets into the reviewed text, which is also the new document's
 * text. The id comes from the page number, of which there is one range each: page 2 gets
 * "reviewed-pdf-text-2" and, if page 1 comes before it, order 1.
 */
function pageUnit({ pageNumber, start, end }: PageRange, order: number, text: string): CanonicalSidecarUnit {
  const unitId = `reviewed-pdf-text-${pageNumber}`;
  return {
    unitId,
    order,
    pageNumber,
    text: text.slice(start, end),
    kind: 'plain_text',
    sourceRegion: 'body',
    globalStart: start,
    globalEnd: end,
    quality: { source: 'manual' },
    anchors: [
      { anchorId: `${unitId}-anchor`, status: 'ok', coordinateSpace: 'pdf_text', pageNumber, start, end },
    ],
  };
}
