// The pages of a PDF as one text.
import { buildPdfPageMappingIndex, type PdfPageMappingIndex } from '#main/canonical/pdf/page-offsets.ts';
import { translateDocumentEntityReplacesSpans } from '#main/entities/document-occurrences.ts';
import { reanchorApproximateBoxes } from '#main/pdf/location/reanchor-approximate-boxes.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import type { PdfSourcePage } from '#shared/pdf/source-page.ts';
import { isPdfSpanWithinSameCell, mapMatchesToPdfPages } from '../pdf-match-places.ts';

export interface PdfText {
  pages: PdfSourcePage[];
  /** The page texts with a line feed between them. */
  text: string;
  index: PdfPageMappingIndex;
  /** Whether a span stays on one page, and there in one table cell. */
  isWithinSameCell(start: number, end: number): boolean;
}

export function joinPdfPages(pages: PdfSourcePage[]): PdfText {
  const text = pages.map((page) => page.text).join('\n');
  const index = buildPdfPageMappingIndex(pages, text.length);
  const isWithinSameCell = (start: number, end: number) => isPdfSpanWithinSameCell(start, end, pages, index);
  return { pages, text, index, isWithinSameCell };
}

/** Gives each match its page and its boxes. */
export function locateTextPdfMatches(
  matches: readonly PIIMatch[],
  { text, pages, index }: PdfText,
): PIIMatch[] {
  return reanchorApproximateBoxes(mapMatchesToPdfPages(matches, text, pages, index), pages, index);
}

export function shiftMatch(match: PIIMatch, offset: number): PIIMatch {
  const { start, end } = match.position;
  return {
    ...translateDocumentEntityReplacesSpans(match, offset),
    position: { start: start + offset, end: end + offset },
  };
}

/** 0 for a match that has not been located. */
export const pageNumberOf = (match: PIIMatch): number => match.pageNumber ?? match.meta?.pageNumber ?? 0;

export function groupByPage(matches: readonly PIIMatch[]): Map<number, PIIMatch[]> {
  const byPage = new Map<number, PIIMatch[]>();
  for (const match of matches) {
    const ofPage = byPage.get(pageNumberOf(match));
    if (ofPage) ofPage.push(match);
    else byPage.set(pageNumberOf(match), [match]);
  }
  return byPage;
}
