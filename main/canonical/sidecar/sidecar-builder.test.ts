import { expect, it } from 'vitest';
import type { DocxStructuredInput } from '#shared/docx/structured-input.ts';
import { OcrTextDocument } from '../ocr-canonical-text.ts';
import { CanonicalDocumentBuilder } from './sidecar-builder.ts';

const BOX = { x: 1, y: 2, width: 30, height: 10 };

it('describes the units of a DOCX file and says which have no exact place', () => {
  const unit = { sourceRegion: 'body', kind: 'paragraph', anchorStatus: 'ok', anchor: {} };
  const sidecar = {
    schemaVersion: 'docx-structured-input-0.1',
    units: [
      { ...unit, unitId: 'a', text: '甲' },
      { ...unit, unitId: 'b', text: '乙方', anchorStatus: 'missing' },
      {
        ...unit,
        unitId: 'c',
        text: '丙',
        anchorStatus: 'approximate',
        anchor: { reason: '在页眉中' },
        context: { rowHeaderText: '姓名', nearbyLabels: ['a', 1], column: 2 },
      },
    ],
    unsupportedRegions: [{ region: 'header', reason: '近似', userVisible: true }],
  } as unknown as DocxStructuredInput;
  const document = CanonicalDocumentBuilder.fromDocxStructuredInput({ fileName: 'a.docx', sidecar });
  expect(document).toMatchObject({ text: '甲\n乙方\n丙', fileType: 'docx', warnings: ['header:近似'] });
  expect(document.units.map((built) => [built.globalStart, built.globalEnd])).toEqual([
    [0, 1],
    [2, 4],
    [5, 6],
  ]);
  expect(document.units[1]).toMatchObject({
    quality: { warnings: ['anchor:missing'] },
    anchors: [{ reason: '当前无法稳定映射回原 DOCX 位置。', reasonCode: 'missing_docx_anchor' }],
  });
  expect(document.units[2]).toMatchObject({
    context: { rowHeaderText: '姓名', nearbyLabels: ['a'], extra: { column: 2 } },
    anchors: [{ reason: '在页眉中', reasonCode: 'approximate_docx_anchor' }],
  });
  expect(CanonicalDocumentBuilder.summarize(document)).toMatchObject({ unitCount: 3, pageCount: 0 });
});

it('finds the blocks of a PDF page in its text, and marks those that stand out of order', () => {
  const block = (text: string) => ({ text, pageNumber: 1, ...BOX });
  const document = CanonicalDocumentBuilder.fromPdfTextExtraction({
    fileName: 'a.pdf',
    fullText: '甲\n乙\n丙',
    pageTexts: [
      {
        pageNumber: 1,
        text: '甲\n乙\n丙',
        rawText: '甲\n乙\n丙',
        textBlocks: [block('乙'), { ...block('甲'), qualitySource: 'ocr', sourceId: 'x' }, block('丁')],
        pageWidth: 600,
        pageHeight: 800,
      },
    ],
  });
  expect(document.units.map((unit) => [unit.unitId, unit.globalStart, unit.anchors[0].status])).toEqual([
    ['page-1-block-0', 2, 'ok'],
    ['x', 0, 'approximate'],
    ['page-1-block-2', 3, 'approximate'],
  ]);
  expect(document.units[1]).toMatchObject({ kind: 'ocr_line', sourceRegion: 'image' });
  expect(document.warnings).toContain('page-1-block-1:pdf_text_offset_approximate');
});

it('gives recognised lines without a box a reason, in PDFs and in pictures', () => {
  const scanned = CanonicalDocumentBuilder.fromPdfOcrPages({
    fileName: 'a.pdf',
    fileType: 'scanned_pdf',
    pages: [{ pageNumber: 3, lines: [{ text: '有框', bbox: BOX }, { text: '' }, { text: '无框' }] }],
  });
  expect(scanned.text).toBe('有框无框');
  expect(scanned.units.map((unit) => unit.unitId)).toEqual(['page-3-line-0', 'page-3-line-2']);
  expect(scanned.warnings).toEqual(['page-3-line-2:missing_ocr_bbox']);

  const texts = [{ text: '无框', confidence: 0.5, bbox: [] }];
  const image = CanonicalDocumentBuilder.fromImageCanonicalText({
    fileName: 'a.png',
    canonicalText: OcrTextDocument.fromOCR([{ success: true, texts }], 'file'),
  });
  expect(image).toMatchObject({ fileType: 'image', warnings: ['missing_page_size'] });
  expect(image.units[0].anchors[0]).toMatchObject({ status: 'missing', reasonCode: 'missing_ocr_bbox' });
});
