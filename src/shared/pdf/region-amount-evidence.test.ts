import { expect, it } from 'vitest';
import type { Rect } from '../geometry/boxes.ts';
import type {
  CanonicalDocumentSidecar,
  CanonicalSidecarUnit,
  PdfRegionEvidence,
} from './canonical-sidecar.ts';
import { mergePdfRegionEvidence } from './region-amount-evidence.ts';
import { charBoxFromRect, isRegionAmountText, safeRegionAmountFailureCode } from './region-amount-rules.ts';

const LINES: [text: string, y: number, page: number][] = [
  ['金额1,234.5元', 100, 1],
  ['备注', 200, 1],
  ['下页', 100, 2],
];

/** OCR lines in which each character is 10 wide, on pages of 500 by 500. */
function ocrDocument(lines = LINES): CanonicalDocumentSidecar {
  let offset = 0;
  const units = lines.map(([text, y, pageNumber], order): CanonicalSidecarUnit => {
    const [globalStart, globalEnd] = [offset, offset + text.length];
    offset = globalEnd + 1;
    const rect = { x: 0, y, width: text.length * 10, height: 10 };
    const charBoxes = [...text].map((char, index) =>
      charBoxFromRect(char, { x: index * 10, y, width: 10, height: 10 }),
    );
    return {
      unitId: `u${order}`,
      order,
      text,
      kind: 'ocr_line',
      sourceRegion: 'image',
      globalStart,
      globalEnd,
      pageNumber,
      structure: { kind: 'ocr_line', ocr: { charBoxes } },
      quality: { source: 'ocr' },
      anchors: [
        {
          anchorId: `a${order}`,
          status: 'ok',
          coordinateSpace: 'pdf_rendered_page',
          start: globalStart,
          end: globalEnd,
          rects: [rect],
        },
      ],
    };
  });
  return {
    schemaVersion: 'canonical-document-sidecar-0.1',
    fileType: 'scanned_pdf',
    text: lines.map(([text]) => text).join('\n'),
    units,
    pages: [1, 2].map((pageNumber) => ({
      pageId: `page-${pageNumber}`,
      pageNumber,
      width: 500,
      height: 500,
      assetType: 'rendered_page',
      coordinateSpace: 'pdf_rendered_page',
    })),
    extractionMeta: { builtAt: '', builderVersion: '0.1.0', adapter: 'pdf-ocr-pages', sourceContracts: [] },
  };
}

/** Evidence from an image of the page at twice its size. */
function evidence(text: string, { x, y, width, height }: Rect, pageNumber = 1): PdfRegionEvidence {
  const bbox = { x: x * 2, y: y * 2, width: width * 2, height: height * 2 };
  return { text, bbox, pageNumber, pageWidth: 1000, pageHeight: 1000, confidence: 1, source: 'crop' };
}

function expectInStep(document: CanonicalDocumentSidecar | null): CanonicalDocumentSidecar {
  for (const unit of document?.units ?? []) {
    expect(document?.text.slice(unit.globalStart, unit.globalEnd)).toBe(unit.text);
    expect(unit.anchors[0]).toMatchObject({ start: unit.globalStart, end: unit.globalEnd });
  }
  return document as CanonicalDocumentSidecar;
}

const AMOUNT = { x: 20, y: 100, width: 80, height: 10 };

it('corrects the text of the unit that the amount lies on, and can do so twice', () => {
  const before = ocrDocument();
  const accepted = [evidence('1,234.56元', AMOUNT)];
  const once = expectInStep(mergePdfRegionEvidence(before, accepted));
  expect(once.text).toBe('金额1,234.56元\n备注\n下页');
  expect(once.units[0].structure?.ocr).toMatchObject({
    regionAmountSpans: [{ text: '1,234.56元', start: 2, end: 11, bbox: AMOUNT }],
    charBoxes: [{ char: '金' }, { char: '额' }, { char: '1,234.56元' }],
  });
  expect(once.pdfRegionEvidence).toMatchObject([{ resolved: true }]);
  expect(mergePdfRegionEvidence(once, accepted)).toEqual(once);
  expect(before).toEqual(ocrDocument());
});

it('adds a line where the page has no text, behind the page', () => {
  const merged = expectInStep(
    mergePdfRegionEvidence(ocrDocument(), [evidence('500元', { x: 300, y: 400, width: 40, height: 10 })]),
  );
  expect(merged.text).toBe('金额1,234.5元\n备注\n500元\n下页');
  expect(merged.units.map((unit) => [unit.order, unit.unitId])).toEqual([
    [0, 'u0'],
    [1, 'u1'],
    [2, 'region-source-1-300.000-400.000'],
    [3, 'u2'],
  ]);
  const empty = mergePdfRegionEvidence(ocrDocument([]), [evidence('500元', AMOUNT, 7)]);
  expect(expectInStep(empty).text).toBe('500元');
  expect(empty?.pages?.at(-1)).toMatchObject({ pageNumber: 7, width: 1000 });
});

it('changes no text that it cannot match', () => {
  const partly = { x: 45, y: 95, width: 30, height: 30 };
  const merged = mergePdfRegionEvidence(ocrDocument(), [evidence('88元', partly)]);
  expect(merged?.text).toBe(ocrDocument().text);
  expect(merged?.pdfRegionEvidence).toMatchObject([{ text: '88元', resolved: false }]);

  const outOfStep = { ...ocrDocument(), text: '别的文字' };
  expect(mergePdfRegionEvidence(outOfStep, [evidence('1,234.56元', AMOUNT)])?.text).toBe('别的文字');
});

it('keeps the evidence until there is a document', () => {
  const pending = mergePdfRegionEvidence(null, [evidence('1元', AMOUNT), evidence('2元', AMOUNT)]);
  expect(pending).toMatchObject({ units: [], pdfRegionEvidence: [{ text: '2元', resolved: false }] });
  const more = mergePdfRegionEvidence(pending, [evidence('3元', AMOUNT, 2)]);
  expect(more?.pdfRegionEvidence?.map((entry) => entry.text)).toEqual(['2元', '3元']);
  expect(mergePdfRegionEvidence(undefined, [])).toBeNull();
});

it.each([
  ['人民币1,234.50元', true],
  ['￥3000', true],
  ['1.5万元', true],
  ['（1,000）', true],
  ['壹万贰仟元整', true],
  ['1,23,456', false],
  ['12元34', false],
  ['(1,000', false],
])('knows whether %s is an amount', (text, expected) => {
  expect(isRegionAmountText(text)).toBe(expected);
});

it('lets no unknown failure code through to the page', () => {
  expect(['OCR_TIMEOUT', 'CANCELLED', 'toString', 3].map(safeRegionAmountFailureCode)).toEqual([
    'OCR_TIMEOUT',
    ...Array(3).fill('REGION_RECOGNITION_FAILED'),
  ]);
});
