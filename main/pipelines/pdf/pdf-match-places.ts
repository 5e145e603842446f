// Where matches in the joined text of a PDF stand on its pages.

import { createHash } from 'node:crypto';
import type { PdfPageMappingIndex } from '#main/canonical/pdf/page-offsets.ts';
import { buildPdfPageMappingIndex, findPdfPageIndexForOffset } from '#main/canonical/pdf/page-offsets.ts';
import { overlapFinder } from '#main/engine/text/overlap-finder.ts';
import { findBboxForMatchInPage } from '#main/pdf/location/find-bbox-in-page.ts';
import { APPROXIMATE_BOX_NOTES } from '#main/pdf/location/reanchor-approximate-boxes.ts';
import type { PIIMatch, PIIMatchMeta, TextSpan } from '#shared/entities/pii-match.ts';
import { boundingBoxOfBoxes, isValidRect } from '#shared/geometry/box-math.ts';
import type { PageBox } from '#shared/geometry/boxes.ts';
import { generateDefaultBboxForPage } from '#shared/geometry/default-box.ts';
import { joinBoxesByLine } from '#shared/geometry/joined-boxes.ts';
import { inkReachOf } from '#shared/pdf/ink-reach.ts';
import { PDF_SOURCE_PIPELINE_VERSION } from '#shared/pdf/page-geometry.ts';
import type { PdfSourcePage, PdfTextBlock } from '#shared/pdf/source-page.ts';
import { type LocatedSpan, locatePdfSourceSpan } from '#shared/pdf/span-location.ts';

/** Nothing that is masked in a text takes more of a page; a larger box comes from a wrong place. */
const MAX_PAGE_SHARE = 0.25;
/** How far a box may lie outside the page before it is taken for a wrong one, in page sizes. */
const OUTSIDE = 0.2;
const MAX_SIZE = 1.5;

/** The line of a letterhead stands higher than its text box says. */
const LETTERHEAD = '人民检察院';
const LETTERHEAD_MIN_HEIGHT = 24;
const LETTERHEAD_RISE = 8;

/** Most names, and telephone and identity numbers. */
const KEEPS_TO_ITS_PLACES = /^[\p{Script=Han}\d]+$/u;

const REASONS = {
  locatedParts: 'PDF 来源定位已按实体偏移拆分为多个框',
  located: 'PDF 来源定位已按实体偏移裁切',
  ...APPROXIMATE_BOX_NOTES,
};

/** A match with the page that it starts on. */
/** Answers which of its blocks a stretch of the page's text touches. */
export const blockFinder = ({ textBlocks }: Pick<PdfSourcePage, 'textBlocks'>) =>
  overlapFinder(textBlocks, ({ textStart = 0, textEnd = 0 }) => ({ start: textStart, end: textEnd }));

interface PagePlace {
  page: PdfSourcePage;
  /** On the page, not in the joined text. */
  span: TextSpan;
  /** Those that the span touches. */
  blocks: PdfTextBlock[];
  located: LocatedSpan | undefined;
}

/** Whether an entity may go on over a stretch of text: it may not pass from one table cell into the next. */
export function isPdfSpanWithinSameCell(
  start: number,
  end: number,
  pages: readonly PdfSourcePage[],
  index: PdfPageMappingIndex,
): boolean {
  const pageIndex = findPdfPageIndexForOffset(start, index);
  if (findPdfPageIndexForOffset(end - 1, index) !== pageIndex) return false;
  const offset = index.pageOffsets[pageIndex] ?? 0;
  const places = new Set<string>();
  for (const { textStart, textEnd, sourceRole, startsCell, vectorTableCell: cell } of pages[pageIndex]
    ?.textBlocks ?? []) {
    if (!Number.isFinite(textStart) || !Number.isFinite(textEnd)) continue;
    if (textStart! >= end - offset || textEnd! <= start - offset) continue;
    if (startsCell && textStart! > start - offset) return false;
    const place = cell ? `${cell.tableId}:${cell.rowIndex}:${cell.colIndex}` : 'body';
    places.add(`${sourceRole || 'body'}:${place}`);
  }
  return places.size <= 1;
}

/** Every match comes back with a box. */
export function mapMatchesToPdfPages(
  matches: readonly PIIMatch[],
  text: string,
  pages: PdfSourcePage[],
  index?: PdfPageMappingIndex,
): PIIMatch[] {
  if (pages.length === 0) return [];
  const mapping = index ?? buildPdfPageMappingIndex(pages, text.length);
  const indexOfPage = new Map(pages.map(({ pageNumber }, pageIndex) => [pageNumber, pageIndex]));
  const finders = new Map<PdfSourcePage, (span: TextSpan) => PdfTextBlock[]>();
  const blocksAt = (page: PdfSourcePage, span: TextSpan) => {
    const find = finders.get(page) ?? blockFinder(page);
    finders.set(page, find);
    return find(span);
  };
  const placeOn = (pageIndex: number, { position }: PIIMatch): PagePlace => {
    const page = pages[pageIndex];
    const { sourceVersion } = page;
    const offset = mapping.pageOffsets[pageIndex] ?? 0;
    const span = { start: position.start - offset, end: position.end - offset };
    const blocks = blocksAt(page, span);
    const located = locatePdfSourceSpan({ sourceVersion, textBlocks: blocks }, span.start, span.end);
    return { page, span, blocks, located };
  };
  return matches.map((match) => {
    const pageNumber = match.pageNumber ?? match.meta?.pageNumber ?? 0;
    const tableBox = match.meta?.visualTableBBox;
    if (pageNumber > 0 && tableBox) {
      const pageIndex = indexOfPage.get(pageNumber);
      const place = pageIndex === undefined ? undefined : placeOn(pageIndex, match);
      return placeTableMatch(match, pageNumber, tableBox, place);
    }
    return placeTextMatch(match, placeOn(findPdfPageIndexForOffset(match.position.start, mapping), match));
  });
}

/** A match of a table that was found in the page's picture knows its cell. */
function placeTableMatch(
  match: PIIMatch,
  pageNumber: number,
  box: PageBox,
  place: PagePlace | undefined,
): PIIMatch {
  const boxes = withAllInk(match.meta.visualTableBboxes ?? [box], match, place);
  const boxFields = { bbox: boxes[0], ...(boxes.length > 1 && { bboxes: boxes }) };
  const source =
    place?.page.sourceVersion === PDF_SOURCE_PIPELINE_VERSION
      ? {
          pdfSourceVersion: PDF_SOURCE_PIPELINE_VERSION,
          pdfSourceOccurrenceId:
            place.located?.sourceId ?? tableOccurrenceId(match.original, pageNumber, boxes),
          pdfSourceRole: place.located?.role ?? 'body',
          ...(place.located && ocrPlace(place)),
        }
      : {};
  return {
    ...match,
    ...boxFields,
    pageNumber,
    meta: { ...match.meta, ...source, ...boxFields, anchorStatus: 'ok', pageNumber },
  };
}

function tableOccurrenceId(original: string, pageNumber: number, boxes: readonly PageBox[]): string {
  const hash = createHash('sha256')
    .update(JSON.stringify([original, boxes]))
    .digest('hex');
  return `p${pageNumber}:table:${hash.slice(0, 24)}`;
}

function ocrPlace({ page, span }: PagePlace): Partial<PIIMatchMeta> {
  return {
    region: 'image_ocr',
    ocrImageWidth: page.pageWidth || 0,
    ocrImageHeight: page.pageHeight || 0,
    ocrTextStart: span.start,
    ocrTextEnd: span.end,
  };
}

function placeTextMatch(match: PIIMatch, place: PagePlace): PIIMatch {
  const { page, located } = place;
  const { boxes, anchorReason } = boxesOnPage(match, place);
  const raised = raiseLetterhead(match.original, withAllInk(boxes, match, place));
  const boxFields = raised.length > 1 ? { bboxes: raised } : { bbox: raised[0] };
  const { pageNumber } = page;
  const { bbox: _box, bboxes: _boxes, ...fields } = match;
  const { bbox: _metaBox, bboxes: _metaBoxes, ...meta } = match.meta ?? {};
  return {
    ...fields,
    ...boxFields,
    pageNumber,
    meta: {
      ...meta,
      anchorStatus: 'approximate',
      anchorReason,
      ...boxFields,
      pageNumber,
      ...(located && {
        pdfSourceVersion: PDF_SOURCE_PIPELINE_VERSION,
        pdfSourceOccurrenceId: located.sourceId,
        pdfSourceRole: located.role,
        ...ocrPlace(place),
      }),
    },
  };
}

function boxesOnPage(
  { original, type }: PIIMatch,
  { page, span, located }: PagePlace,
): { boxes: PageBox[]; anchorReason: string } {
  const { textBlocks, text } = page;
  const candidates =
    located?.rects ?? findBboxForMatchInPage(span.start, span.end, original, textBlocks, text, type) ?? [];
  const boxes = joinBoxesByLine(candidates.flatMap((box) => fitIntoPage(box, page) ?? []));
  if (boxes.length === 0) {
    const box = generateDefaultBboxForPage(original, textBlocks);
    return { boxes: [box], anchorReason: REASONS.unknown };
  }
  const [one, several] = located
    ? [REASONS.located, REASONS.locatedParts]
    : [REASONS.estimated, REASONS.estimatedParts];
  return { boxes, anchorReason: boxes.length > 1 ? several : one };
}

/** The part of a box that lies on the page, or nothing for a box that can't be right. */
function fitIntoPage(box: PageBox, { pageWidth, pageHeight }: PdfSourcePage): PageBox | undefined {
  if (!isValidRect(box)) return undefined;
  const { x, y, width, height } = box;
  if (!(pageWidth > 0 && pageHeight > 0)) {
    return { ...box, width: Math.max(1, width), height: Math.max(1, height) };
  }
  const isFarOff = (start: number, size: number, pageSize: number) =>
    start < -OUTSIDE * pageSize || start > (1 + OUTSIDE) * pageSize || size > MAX_SIZE * pageSize;
  if (isFarOff(x, width, pageWidth) || isFarOff(y, height, pageHeight)) return undefined;
  const [left, fittedWidth] = clampRange(x, width, pageWidth);
  const [top, fittedHeight] = clampRange(y, height, pageHeight);
  const share = Math.max(1, fittedWidth * fittedHeight) / Math.max(1, pageWidth * pageHeight);
  if (share > MAX_PAGE_SHARE) return undefined;
  return { ...box, x: left, y: top, width: fittedWidth, height: fittedHeight };
}

function clampRange(start: number, size: number, limit: number): [start: number, size: number] {
  const from = Math.max(0, Math.min(start, limit - 1));
  const to = Math.max(from + 1, Math.min(start + size, limit));
  return [from, to - from];
}

/** Whatever found the boxes, they end with the places of the characters. */
function withAllInk(boxes: PageBox[], { original }: PIIMatch, place?: PagePlace): PageBox[] {
  const block = place?.blocks.find(({ descent }) => descent);
  if (!block?.descent || (!block.slant && KEEPS_TO_ITS_PLACES.test(original))) return boxes;
  const { descent, fontHeight = 0, slant = 0, sourceDirection: [across, down] = [1, 0] } = block;
  const { before, behind, below } = inkReachOf(original, slant);
  const tail = Math.max(0, below * fontHeight - descent);
  return boxes.map((box) => {
    const moved = (along: number, under: number) => ({
      ...box,
      x: box.x + along * across - under * down,
      y: box.y + along * down + under * across,
    });
    const reached = [moved(-before * fontHeight, 0), moved(behind * fontHeight, tail)];
    return { ...box, ...boundingBoxOfBoxes([box, ...reached]) };
  });
}

function raiseLetterhead(original: string, boxes: PageBox[]): PageBox[] {
  if (boxes[0].height < LETTERHEAD_MIN_HEIGHT || !original.includes(LETTERHEAD)) return boxes;
  return boxes.map((box) => ({
    ...box,
    y: box.y - LETTERHEAD_RISE,
    height: box.height + LETTERHEAD_RISE,
  }));
}
