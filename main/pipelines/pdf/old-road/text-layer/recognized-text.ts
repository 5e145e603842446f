// What was found and read in the pictures joins what the text layer has given.
import {
  addedDocumentEntityOccurrences,
  completeDocumentEntityOccurrences,
  type DocumentEntityRegistry,
  registerDocumentEntitySeeds,
} from '#main/entities/document-occurrences.ts';
import type { TextFindings } from '#main/pipelines/pdf/text/detection/document-detection.ts';
import {
  joinPdfPages,
  locateTextPdfMatches,
  type PdfText,
  pageNumberOf,
  shiftMatch,
} from '#main/pipelines/pdf/text/pdf-text.ts';
import type { TextPdfRun } from '#main/pipelines/pdf/text/text-pdf-run.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { scaleRect } from '#shared/geometry/box-math.ts';
import type { PdfSourcePage } from '#shared/pdf/source-page.ts';
import { dropDuplicatesOfOcrMatches } from './ocr-duplicates.ts';
import type { RecognizedPage } from './picture-boxes.ts';

/** What the pictures name is looked for in the text too; where both say the same, the picture's box stays. */
export function mergeSupplementMatches(
  { engine }: TextPdfRun,
  pdf: PdfText,
  { matches, unlocated }: Pick<TextFindings, 'matches' | 'unlocated'>,
  inPictures: readonly PIIMatch[],
): PIIMatch[] {
  if (inPictures.length === 0) return matches;
  const registry: DocumentEntityRegistry = new Map();
  registerDocumentEntitySeeds(inPictures, registry);
  const completed = engine.applyWorkspaceForceSkip(
    completeDocumentEntityOccurrences(pdf.text, unlocated, {
      registry,
      canPropagateSpan: pdf.isWithinSameCell,
    }),
  );
  const keyOf = ({ type, position }: PIIMatch) => `${type}:${position.start}:${position.end}`;
  const replaced = new Set(addedDocumentEntityOccurrences(completed, unlocated).map(keyOf));
  const inText = [
    ...matches.filter((match) => !replaced.has(keyOf(match))),
    ...locateTextPdfMatches(addedDocumentEntityOccurrences(unlocated, completed), pdf),
  ];
  return [...dropDuplicatesOfOcrMatches(inText, inPictures), ...inPictures];
}

/**
 * A page without a usable text of its own takes the text that was recognised on it. The findings move with their
 * text, so that their positions hold in the text that is answered.
 */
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
