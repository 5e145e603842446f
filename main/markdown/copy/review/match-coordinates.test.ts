import { expect, test } from 'vitest';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { PDF_PAGE_TOP_ORIGIN } from '#shared/geometry/mask-geometry.ts';
import type { CanonicalDocumentSidecar, CanonicalSidecarUnit } from '#shared/pdf/canonical-sidecar.ts';
import { normalizeReviewedMatchCoordinates } from './match-coordinates.ts';

/** A line each, 100 wide and 10 high, on pages of 1000 × 2000 pixels. */
function scannedDocument(lines: [pageNumber: number, text: string][]): CanonicalDocumentSidecar {
  let next = 0;
  const units = lines.map(([pageNumber, text], order): CanonicalSidecarUnit => {
    const [globalStart, globalEnd] = [next, next + text.length];
    next = globalEnd + 1;
    const rects = [{ x: 0, y: 20 * order, width: 100, height: 10 }];
    const anchor = {
      anchorId: '',
      status: 'ok' as const,
      coordinateSpace: 'pdf_rendered_page',
      pageNumber,
      rects,
    };
    const place = { pageNumber, globalStart, globalEnd, anchors: [anchor] };
    return { unitId: `u${order}`, order, text, kind: 'ocr_line', sourceRegion: 'image', ...place };
  });
  const pages = [1, 2, 3].map((pageNumber) => ({
    pageId: `${pageNumber}`,
    pageNumber,
    assetType: '',
    coordinateSpace: '',
    width: 1000,
    height: 2000,
  }));
  const extractionMeta = { builtAt: '', builderVersion: '', adapter: '', sourceContracts: [] };
  const text = lines.map(([, line]) => line).join('\n');
  return { schemaVersion: '1', fileType: 'scanned_pdf', text, units, pages, extractionMeta };
}

const matchOf = (original: string, pageNumber: number, start: number, meta = {}): PIIMatch => {
  const position = { start, end: start + original.length };
  return { type: 'other', original, masked: '某', position, confidence: 1, pageNumber, meta };
};

function normalize(matches: PIIMatch[], document: CanonicalDocumentSidecar): PIIMatch[] {
  const answer = normalizeReviewedMatchCoordinates(matches, document.text, document);
  expect(normalizeReviewedMatchCoordinates(answer, document.text, document)).toEqual(answer);
  return answer;
}

test('offsets that are counted from the start of a page are moved into the document', () => {
  const document = scannedDocument([
    [1, '甲方：张三'],
    [3, '乙方：李四'],
  ]);
  const moved = normalize(
    [matchOf('李四', 3, 3), matchOf('李四', 3, 9), matchOf('王五', 3, 3), matchOf('张三', 1, 3)],
    document,
  );
  expect(moved.map(({ position }) => position.start)).toEqual([9, 9, 3, 3]);
});

test('boxes come into the space of the lines, whatever they were measured in', () => {
  const document = scannedDocument([[1, '甲方：张三']]);
  const box = { x: 10, y: 20, width: 30, height: 40 };
  const drawn = { manual: true, manualRegionOnly: true, bboxCoordinateSpace: PDF_PAGE_TOP_ORIGIN, bbox: box };
  const read = {
    bbox: box,
    ocrImageWidth: 2000,
    ocrImageHeight: 4000,
    ocrCropWidthPts: 250,
    ocrCropHeightPts: 500,
  };
  const [region, finding] = normalize([matchOf('区域', 1, 0, drawn), matchOf('张三', 1, 3, read)], document);
  expect(region.meta.bbox).toEqual({ x: 40, y: 80, width: 120, height: 160 });
  expect(finding.meta).toMatchObject({ bbox: { x: 5, y: 10, width: 15, height: 20 }, ocrImageWidth: 1000 });

  // Nothing tells how large the page is.
  const [alone] = normalize([matchOf('区域', 1, 0, drawn)], document);
  expect(alone.meta).toMatchObject({ bbox: box, pdfRegionCoordinatesUnresolved: true });
});

test('in a document with amounts from regions a repeated amount is told apart by its box', () => {
  const bbox = { x: 0, y: 0, width: 1, height: 1 };
  const evidence = { text: '5元', bbox, pageNumber: 1, pageWidth: 1, pageHeight: 1 };
  const document = scannedDocument([
    [1, '1,000元'],
    [1, '1,000元'],
    [1, '其他'],
  ]);
  const amountAt = (y: number) =>
    matchOf('1,000元', 1, 90, {
      bbox: { x: 0, y, width: 100, height: 10 },
      ocrImageWidth: 1000,
      ocrImageHeight: 2000,
    });
  const matches = [amountAt(20), amountAt(40)];
  expect(normalize(matches, document)).toEqual(matches);
  const [placed, lost] = normalize(matches, { ...document, pdfRegionEvidence: [evidence] });
  expect(placed.position).toEqual({ start: 7, end: 13 });
  expect(lost.meta.pdfRegionCoordinatesUnresolved).toBe(true);
});
