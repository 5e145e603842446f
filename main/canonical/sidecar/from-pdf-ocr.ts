import { isValidRect } from '#shared/geometry/box-math.ts';
import type { OcrPage } from '#shared/ocr-page.ts';
import {
  CANONICAL_SIDECAR_VERSION,
  type CanonicalDocumentSidecar,
  type CanonicalSidecarPage,
  type CanonicalSidecarUnit,
} from '#shared/pdf/canonical-sidecar.ts';
import { normalizeOcrDetectionText } from '../ocr-whitespace.ts';
import {
  extractionMeta,
  PageCursor,
  PageJoin,
  qualityOf,
  reasonFor,
  renderedPage,
  type TextPlace,
} from './sidecar-parts.ts';

const MISSING_BOX = {
  reason: 'OCR 行存在，但当前没有有效的 bbox 可回指。',
  reasonCode: 'missing_ocr_bbox',
};

export function fromPdfOcrPages(input: {
  fileName: string;
  fileType: string;
  pages: readonly OcrPage[];
}): CanonicalDocumentSidecar {
  const { fileName, fileType, pages } = input;
  const join = new PageJoin();
  const units: CanonicalSidecarUnit[] = [];
  const warnings: string[] = [];
  const pageRecords = pages.map((page): CanonicalSidecarPage => {
    const pageText =
      typeof page.ocrText === 'string' ? page.ocrText : page.lines.map((line) => line.text).join('');
    const normalized = normalizeOcrDetectionText(pageText);
    const pageStart = join.add(pageText, normalized.text, normalized.offsetMap);
    const cursor = new PageCursor(pageText);
    for (const [lineIndex, line] of page.lines.entries()) {
      if (!line.text) continue;
      const place = cursor.locate(line.text);
      units.push(pdfOcrLineUnit(page, line, lineIndex, units.length, pageStart, place));
      const lineId = `page-${page.pageNumber}-line-${lineIndex}`;
      if (!place.exact) warnings.push(`${lineId}:ocr_text_offset_approximate`);
      if (!isValidRect(line.bbox)) warnings.push(`${lineId}:missing_ocr_bbox`);
    }
    return { ...renderedPage(page), normalizedTextLength: normalized.text.length };
  });
  return {
    schemaVersion: CANONICAL_SIDECAR_VERSION,
    fileName,
    fileType,
    ...join.finish(),
    units,
    pages: pageRecords,
    extractionMeta: extractionMeta('pdf-ocr-pages', 'ocr-cache-pdf-0.1'),
    ...(warnings.length > 0 && { warnings }),
  };
}

function pdfOcrLineUnit(
  page: OcrPage,
  line: OcrPage['lines'][number],
  lineIndex: number,
  order: number,
  pageStart: number,
  place: TextPlace,
): CanonicalSidecarUnit {
  const { pageNumber, pageWidth, pageHeight } = page;
  const unitId = `page-${pageNumber}-line-${lineIndex}`;
  const normalized = normalizeOcrDetectionText(line.text);
  const status = !isValidRect(line.bbox) ? 'missing' : place.exact ? 'ok' : 'approximate';
  const globalStart = pageStart + place.start;
  const globalEnd = pageStart + place.end;
  return {
    unitId,
    order,
    text: line.text,
    normalizedText: normalized.text,
    offsetMap: normalized.offsetMap,
    kind: 'ocr_line',
    sourceRegion: 'image',
    globalStart,
    globalEnd,
    pageNumber,
    structure: {
      kind: 'ocr_line',
      ocr: {
        lineIndex,
        charBoxCount: line.charBoxes?.length ?? 0,
        pageWidth,
        pageHeight,
        ...(line.charBoxes && { charBoxes: line.charBoxes }),
      },
    },
    quality: qualityOf('ocr', line.confidence, status),
    anchors: [
      {
        anchorId: `${unitId}-anchor`,
        status,
        coordinateSpace: 'pdf_rendered_page',
        pageNumber,
        start: globalStart,
        end: globalEnd,
        ...(isValidRect(line.bbox) && { rects: [line.bbox] }),
        ...(status === 'missing' && MISSING_BOX),
        ...(status === 'approximate' && reasonFor('approximate_ocr_text_offset')),
      },
    ],
  };
}
