import { advanceRunsOf } from '#shared/pdf/advance-runs.ts';
import {
  CANONICAL_SIDECAR_VERSION,
  type CanonicalDocumentSidecar,
  type CanonicalSidecarAnchor,
  type CanonicalSidecarUnit,
  type PdfUnitStructure,
} from '#shared/pdf/canonical-sidecar.ts';
import type { PdfSourcePage, PdfTextBlock } from '#shared/pdf/source-page.ts';
import {
  extractionMeta,
  PageCursor,
  qualityOf,
  reasonFor,
  renderedPage,
  type TextPlace,
} from './sidecar-parts.ts';

// The text-PDF pipeline joins its pages with one line feed.
const PAGE_SEPARATOR = '\n';

export type PdfPageText = Pick<
  PdfSourcePage,
  'pageNumber' | 'text' | 'rawText' | 'textBlocks' | 'pageWidth' | 'pageHeight'
>;

export function fromPdfTextExtraction(input: {
  fileName: string;
  fileType?: string;
  fullText: string;
  pageTexts: readonly PdfPageText[];
}): CanonicalDocumentSidecar {
  const { fileName, fileType = 'pdf', fullText, pageTexts } = input;
  const units: CanonicalSidecarUnit[] = [];
  const warnings: string[] = [];
  let pageStart = 0;
  for (const page of pageTexts) {
    const cursor = new PageCursor(page.text);
    for (const [blockIndex, block] of page.textBlocks.entries()) {
      const place = cursor.locate(block.text);
      units.push(pdfBlockUnit(page, block, blockIndex, units.length, pageStart, place));
      if (!place.exact) {
        warnings.push(`page-${page.pageNumber}-block-${blockIndex}:pdf_text_offset_approximate`);
      }
    }
    pageStart += page.text.length + PAGE_SEPARATOR.length;
  }
  return {
    schemaVersion: CANONICAL_SIDECAR_VERSION,
    fileName,
    fileType,
    text: fullText,
    units,
    pages: pageTexts.map((page) => renderedPage(page)),
    extractionMeta: extractionMeta('canonical-text-pdf', 'text-pdf-extraction-0.1', { lineAssembly: 1 }),
    ...(warnings.length > 0 && { warnings }),
  };
}

function pdfBlockUnit(
  page: PdfPageText,
  block: PdfTextBlock,
  blockIndex: number,
  order: number,
  pageStart: number,
  place: TextPlace,
): CanonicalSidecarUnit {
  const { pageNumber } = page;
  const blockId = `page-${pageNumber}-block-${blockIndex}`;
  const recognised = block.qualitySource === 'ocr';
  const status = place.exact ? 'ok' : 'approximate';
  const globalStart = pageStart + place.start;
  const globalEnd = pageStart + place.end;
  const { x, y, width, height } = block;
  const anchor: CanonicalSidecarAnchor = {
    anchorId: `${blockId}-anchor`,
    status,
    coordinateSpace: 'pdf_text',
    pageNumber,
    start: globalStart,
    end: globalEnd,
    rects: [{ x, y, width, height }],
  };
  if (!place.exact) Object.assign(anchor, reasonFor('approximate_pdf_text_offset'));
  return {
    unitId: block.sourceId || blockId,
    order,
    text: block.text,
    kind: recognised ? 'ocr_line' : 'pdf_text_block',
    sourceRegion: recognised ? 'image' : 'body',
    globalStart,
    globalEnd,
    pageNumber,
    structure: { kind: 'pdf_text_block', pdf: structureOf(page, block, blockIndex) },
    quality: qualityOf(block.qualitySource ?? 'native_text', undefined, status),
    anchors: [anchor],
  };
}

/** Filled field by field: a long document has very many blocks, and spreads would leave several records for each. */
function structureOf(page: PdfPageText, block: PdfTextBlock, blockIndex: number): PdfUnitStructure {
  const pdf: PdfUnitStructure = { blockIndex };
  if (block.sourceRole) pdf.sourceRole = block.sourceRole;
  if (block.sourceId) pdf.sourceId = block.sourceId;
  if (block.sourceCharBoxes) pdf.charBoxes = block.sourceCharBoxes;
  if (block.sourceDirection && block.sourceDirection[0] < 1) pdf.direction = block.sourceDirection;
  const advanceRuns = advanceRunsOf(block);
  if (advanceRuns) pdf.advanceRuns = advanceRuns;
  // A number for each character would multiply the size of what is sent and stored.
  if (block.assembledMembers)
    pdf.assemblyMembers = block.assembledMembers.map(({ advances: _advances, ...member }) => member);
  pdf.rawTextLength = page.rawText.length;
  pdf.pageWidth = page.pageWidth;
  pdf.pageHeight = page.pageHeight;
  if (block.fontName) pdf.fontName = block.fontName;
  if (block.fontFamily) pdf.fontFamily = block.fontFamily;
  if (Number.isFinite(block.fontHeight)) pdf.fontHeight = block.fontHeight;
  if (block.fontWeightHint) pdf.fontWeightHint = block.fontWeightHint;
  if (block.vectorTableCell) pdf.vectorTableCell = block.vectorTableCell;
  return pdf;
}
