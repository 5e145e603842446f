import { isValidRect } from '#shared/geometry/box-math.ts';
import {
  CANONICAL_SIDECAR_VERSION,
  type CanonicalDocumentSidecar,
  type CanonicalSidecarPage,
  type CanonicalSidecarUnit,
} from '#shared/pdf/canonical-sidecar.ts';
import type { OcrTextDocument, OcrTextLine, OcrTextPage } from '../ocr-canonical-text.ts';
import { extractionMeta, PageJoin, qualityOf } from './sidecar-parts.ts';

const MISSING_BOX = { reason: 'OCR 行存在，但未得到有效 bbox。', reasonCode: 'missing_ocr_bbox' };

export function fromImageCanonicalText(input: {
  fileName: string;
  canonicalText: OcrTextDocument;
  assetPath?: string;
}): CanonicalDocumentSidecar {
  const { fileName, canonicalText, assetPath } = input;
  const join = new PageJoin();
  const units: CanonicalSidecarUnit[] = [];
  const pages = canonicalText.pages.map((page): CanonicalSidecarPage => {
    const pageNumber = page.pageIndex + 1;
    const normalizedText = page.normalizedText ?? page.fullText;
    const offsetMap = page.offsetMap ?? Array.from({ length: page.fullText.length }, (_, offset) => offset);
    const pageStart = join.add(page.fullText, normalizedText, offsetMap);
    for (const line of page.lines) units.push(imageLineUnit(line, units.length, pageNumber, pageStart));
    return {
      pageId: `page-${pageNumber}`,
      pageNumber,
      assetType: 'source_image',
      coordinateSpace: 'image',
      ...pageSize(page),
      normalizedTextLength: normalizedText.length,
      ...(assetPath && { assetPath }),
    };
  });
  const warnings = pages.flatMap((page) => page.warnings ?? []);
  return {
    schemaVersion: CANONICAL_SIDECAR_VERSION,
    fileName,
    fileType: 'image',
    ...join.finish(),
    units,
    pages,
    extractionMeta: extractionMeta('canonical-text-ocr', canonicalText.version, {
      legacy: { canonicalText: true },
    }),
    ...(warnings.length > 0 && { warnings }),
  };
}

function pageSize(page: OcrTextPage): Pick<CanonicalSidecarPage, 'width' | 'height' | 'warnings'> {
  const width = Number.isFinite(page.bbox?.width) ? page.bbox?.width : undefined;
  const height = Number.isFinite(page.bbox?.height) ? page.bbox?.height : undefined;
  return {
    ...(width !== undefined && { width }),
    ...(height !== undefined && { height }),
    ...((width === undefined || height === undefined) && { warnings: ['missing_page_size'] }),
  };
}

function imageLineUnit(
  line: OcrTextLine,
  order: number,
  pageNumber: number,
  pageStart: number,
): CanonicalSidecarUnit {
  const unitId = `page-${pageNumber}-line-${line.lineIndex}`;
  const globalStart = pageStart + line.charOffsets[0];
  const globalEnd = pageStart + line.charOffsets[1];
  const { x, y, width, height } = line.bbox;
  const located = isValidRect(line.bbox);
  const status = located ? 'ok' : 'missing';
  return {
    unitId,
    order,
    text: line.text,
    normalizedText: line.normalizedText,
    offsetMap: line.offsetMap,
    kind: 'ocr_line',
    sourceRegion: 'image',
    globalStart,
    globalEnd,
    pageNumber,
    structure: {
      kind: 'ocr_line',
      ocr: {
        lineIndex: line.lineIndex,
        charOffsets: line.charOffsets,
        normalizedCharOffsets: line.normalizedCharOffsets,
        charBoxCount: line.charBoxes?.length ?? 0,
        ...(line.charBoxes && { charBoxes: line.charBoxes }),
      },
      ...(line.vectorTableCell && { pdf: { vectorTableCell: line.vectorTableCell } }),
    },
    quality: qualityOf('ocr', line.confidence, status),
    anchors: [
      {
        anchorId: `${unitId}-anchor`,
        status,
        coordinateSpace: 'image',
        pageNumber,
        start: globalStart,
        end: globalEnd,
        ...(located ? { rects: [{ x, y, width, height }] } : MISSING_BOX),
      },
    ],
  };
}
