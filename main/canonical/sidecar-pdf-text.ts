import {
  CANONICAL_SIDECAR_VERSION,
  type CanonicalDocumentSidecar,
  type CanonicalSidecarUnit,
} from '../../src/shared/pdf/canonical-sidecar.ts';
import type { PdfSourcePage, PdfTextBlock } from '../../src/shared/pdf/source-page.ts';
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
  const { pageNumber, pageWidth, pageHeight } = page;
  const blockId = `page-${pageNumber}-block-${blockIndex}`;
  const recognised = block.qualitySource === 'ocr';
  const status = place.exact ? 'ok' : 'approximate';
  const globalStart = pageStart + place.start;
  const globalEnd = pageStart + place.end;
  return {
    unitId: block.sourceId || blockId,
    order,
    text: block.text,
    kind: recognised ? 'ocr_line' : 'pdf_text_block',
    sourceRegion: recognised ? 'image' : 'body',
    globalStart,
    globalEnd,
    pageNumber,
    structure: {
      kind: 'pdf_text_block',
      pdf: {
        blockIndex,
        ...(block.sourceRole && { sourceRole: block.sourceRole }),
        ...(block.sourceId && { sourceId: block.sourceId }),
        ...(block.sourceCharBoxes && { charBoxes: block.sourceCharBoxes }),
        ...(block.assembledMembers && { assemblyMembers: block.assembledMembers }),
        rawTextLength: page.rawText.length,
        pageWidth,
        pageHeight,
        ...(block.fontName && { fontName: block.fontName }),
        ...(block.fontFamily && { fontFamily: block.fontFamily }),
        ...(Number.isFinite(block.fontHeight) && { fontHeight: block.fontHeight }),
        ...(block.fontWeightHint && { fontWeightHint: block.fontWeightHint }),
        ...(block.vectorTableCell && { vectorTableCell: block.vectorTableCell }),
      },
    },
    quality: qualityOf(block.qualitySource ?? 'native_text', undefined, status),
    anchors: [
      {
        anchorId: `${blockId}-anchor`,
        status,
        coordinateSpace: 'pdf_text',
        pageNumber,
        start: globalStart,
        end: globalEnd,
        rects: [{ x: block.x, y: block.y, width: block.width, height: block.height }],
        ...(!place.exact && reasonFor('approximate_pdf_text_offset')),
      },
    ],
  };
}
