// A page without a usable text of its own takes the text that was recognised on it.
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { scaleRect } from '#shared/geometry/box-math.ts';
import type { PdfSourcePage } from '#shared/pdf/source-page.ts';
import { joinPdfPages, type PdfText, pageNumberOf, shiftMatch } from '../pdf-text.ts';
import type { RecognizedPage } from './picture-boxes.ts';

/** The findings move with their text, so that their positions hold in the text that is answered. */
export function mergeRecognizedText(
  before: PdfText,
  matches: PIIMatch[],
  recognized: ReadonlyMap<number, RecognizedPage>,
): { pdf: PdfText; matches: PIIMatch[] } {
  if (recognized.size === 0) return { pdf: before, matches };
  const pdf = joinPdfPages(
    before.pages.map((page) => withRecognizedText(page, recognized.get(page.pageNumber))),
  );
  const pageIndexes = new Map(pdf.pages.map(({ pageNumber }, pageIndex) => [pageNumber, pageIndex]));
  const move = (match: PIIMatch): PIIMatch => {
    const pageIndex = pageIndexes.get(pageNumberOf(match)) ?? 0;
    const offset = pdf.index.pageOffsets[pageIndex];
    const isReplaced = recognized.has(pageNumberOf(match));
    if (match.meta.transportSource === 'text_pdf_image_ocr') {
      return isReplaced ? withTextReplaced(shiftMatch(match, offset), true) : match;
    }
    const moved = shiftMatch(match, offset - before.index.pageOffsets[pageIndex]);
    return isReplaced ? withTextReplaced(moved, false) : moved;
  };
  return { pdf, matches: matches.map(move) };
}

function withTextReplaced(match: PIIMatch, standsInText: boolean): PIIMatch {
  return { ...match, meta: { ...match.meta, no_text_replace: !standsInText } };
}

function withRecognizedText(page: PdfSourcePage, recognized: RecognizedPage | undefined): PdfSourcePage {
  if (!recognized) return page;
  const { text, lines, ranges, frame } = recognized;
  const textBlocks = ranges.map(({ itemIndex, start, end }) => ({
    ...scaleRect(lines[itemIndex].bbox, page.pageWidth / frame.width, page.pageHeight / frame.height),
    text: lines[itemIndex].text,
    pageNumber: page.pageNumber,
    qualitySource: 'ocr' as const,
    textStart: start,
    textEnd: end,
  }));
  return { ...page, text, rawText: text, textBlocks };
}
