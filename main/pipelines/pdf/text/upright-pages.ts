// A page that the user has turned, or whose own text lies on its side, is read and searched upright, since lines,
// columns and tables are told by their direction. Everybody else knows the page as it stands in the file, so what
// leaves the search is turned back.
import { type PdfOcrLine, rotateOcrLinesToPage } from '#main/canonical/pdf/source-pages.ts';
import { transformOcrCachePageFromRotatedToOriginal } from '#main/ocr/pages/page-records.ts';
import type { AnalyzedPdfPage } from '#main/pdf/render/render-protocol.ts';
import type { PdfOptions } from '#main/pipelines/document-options.ts';
import type { PipelinePageEvent } from '#main/pipelines/pipeline-events.ts';
import {
  type Turn,
  turnBoxBack,
  turnFieldsBack,
  turnMatchBack,
  turnPointBack,
  turnSize,
} from '#main/pipelines/turned-back.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { boundsOfPoints, cornersOf } from '#shared/geometry/box-math.ts';
import type { Rect } from '#shared/geometry/boxes.ts';
import { type DirectedText, readingDirectionOf, uprightTurnOf } from '#shared/ocr-page.ts';
import { lineOfItem } from '#shared/pdf/item-line.ts';
import { applyTransform, multiplyPdfMatrices, type PdfMatrix } from '#shared/pdf/page-geometry.ts';
import type { PdfPageStructure } from '#shared/pdf/page-structure.ts';
import type { PdfSourcePage, PdfTextBlock } from '#shared/pdf/source-page.ts';
import { pageNumberOf } from './pdf-text.ts';
import { unplannedPage } from './road-reading.ts';

export function manualRotationOf({ manualPageRotations }: PdfOptions, pageNumber: number): number {
  const rotation = ((Number(manualPageRotations?.[pageNumber] ?? 0) % 360) + 360) % 360;
  if (rotation % 90 !== 0) throw new Error('PDF 页面旋转角度无效');
  return rotation;
}

/**
 * How far the page has to be turned clockwise until most of its text is level.
 * @param recognized What an engine read in its pictures. It counts against an invisible layer, in whose place it was
 * read, and a note stamped onto a scan doesn't turn it.
 */
export function readingTurnOf(
  { items, viewportTransform }: PdfPageStructure,
  recognized: readonly PdfOcrLine[],
): number {
  const lines: DirectedText[] = recognized.map((line) => ({
    text: line.text,
    direction: readingDirectionOf(line),
  }));
  for (const item of items) {
    const { role, str } = item;
    if (role !== 'body' && (role !== 'hidden_ocr' || recognized.length > 0)) continue;
    lines.push({ text: str, direction: lineOfItem(item, viewportTransform as PdfMatrix).direction });
  }
  return uprightTurnOf(lines);
}

/** The page with all that was read on it, turned clockwise. */
export function turnUpright(
  analysis: AnalyzedPdfPage,
  lines: readonly PdfOcrLine[],
  rotation: number,
): { structure: AnalyzedPdfPage; lines: PdfOcrLine[] } {
  const structure = turnStructure(analysis, rotation);
  const { width, height } = structure;
  return { structure, lines: rotateOcrLinesToPage(lines, 360 - rotation, width, height) };
}

/** Whoever turns a page by hand wants to have it read again, so all of it is recognised anew. */
export function asUprightPicture(analysis: AnalyzedPdfPage, rotation: number): AnalyzedPdfPage {
  return {
    ...turnStructure(analysis, rotation),
    items: analysis.items.filter(({ role }) => role !== 'body'),
    imagePlan: unplannedPage(analysis.pageNumber),
  };
}

function turnStructure(analysis: AnalyzedPdfPage, rotation: number): AnalyzedPdfPage {
  const { width, height, annotationTexts, ruledTables, viewportTransform } = analysis;
  const turns: Record<number, PdfMatrix> = {
    90: [0, 1, -1, 0, height, 0],
    180: [-1, 0, 0, -1, width, height],
    270: [0, -1, 1, 0, 0, width],
  };
  const turn = turns[rotation];
  const turnBox = (box: Rect) => boundsOfPoints(cornersOf(box).map(([x, y]) => applyTransform(turn, x, y)));
  return {
    ...analysis,
    ...turnSize(analysis, rotation),
    viewportTransform: multiplyPdfMatrices(turn, viewportTransform as PdfMatrix),
    annotationTexts: annotationTexts.map((annotation) => ({ ...annotation, bbox: turnBox(annotation.bbox) })),
    ruledTables: ruledTables.map((cells) => cells.map(turnBox)),
  };
}

export class UprightPages {
  readonly #turns = new Map<number, Turn>();

  note({ pageNumber, pageWidth: width, pageHeight: height }: PdfSourcePage, rotation: number): void {
    if (rotation !== 0) this.#turns.set(pageNumber, { rotation, ...turnSize({ width, height }, rotation) });
  }

  turnPageBack(page: PdfSourcePage): PdfSourcePage {
    const turn = this.#turns.get(page.pageNumber);
    if (!turn) return page;
    const textBlocks = page.textBlocks.map((block) => turnBlockBack(block, turn));
    return { ...page, pageWidth: turn.width, pageHeight: turn.height, textBlocks };
  }

  turnMatchesBack(matches: readonly PIIMatch[]): PIIMatch[] {
    return matches.map((match) => {
      const turn = this.#turns.get(pageNumberOf(match));
      return turn ? turnMatchBack(match, turn) : match;
    });
  }

  turnEventBack(event: PipelinePageEvent): PipelinePageEvent {
    const { ocrCachePage: page } = event;
    const turn = page && this.#turns.get(page.pageNumber);
    return {
      ...event,
      matches: this.turnMatchesBack(event.matches),
      ...(turn && {
        ocrCachePage: transformOcrCachePageFromRotatedToOriginal(
          page,
          turn.rotation,
          turn.width,
          turn.height,
        ),
      }),
    };
  }
}

function turnBlockBack(block: PdfTextBlock, turn: Turn): PdfTextBlock {
  const { sourceCharBoxes, sourceDirection = [1, 0], vectorTableCell } = block;
  return {
    ...turnFieldsBack(turnBoxBack(block, turn), turn),
    sourceDirection: turnPointBack(sourceDirection, { ...turn, width: 0, height: 0 }),
    ...(vectorTableCell && { vectorTableCell: turnFieldsBack(vectorTableCell, turn) }),
    ...(sourceCharBoxes && {
      sourceCharBoxes: sourceCharBoxes.map(({ char, bbox }) => ({
        char,
        bbox: bbox.map((point) => turnPointBack(point, turn)),
      })),
    }),
  };
}
