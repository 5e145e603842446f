import { describe, expect, it } from 'vitest';
import type { CanonicalDocumentSidecar } from '#shared/pdf/canonical-sidecar.ts';
import {
  canonicalDocumentRichness,
  canonicalTextCoverage,
  mergeAccumulatedPdfOcrCanonical,
  mergeCanonicalDocumentsByPage,
  selectRichestCanonicalDocument,
} from './canonical-merge.ts';

interface Options extends Partial<CanonicalDocumentSidecar> {
  source?: string;
  watermarkPages?: number[];
}

/** Texts by page; each becomes one unit. */
function pdf(pages: Record<number, string[]>, { source = 'ocr', watermarkPages, ...more }: Options = {}) {
  const units = Object.entries(pages).flatMap(([page, texts]) =>
    texts.map((text) => ({ pageNumber: Number(page), text })),
  );
  return {
    schemaVersion: 'canonical-document-sidecar-0.1',
    fileName: `${source}.pdf`,
    fileType: 'pdf',
    text: units.map((unit) => unit.text).join('\n'),
    units: units.map((unit, order) => ({
      unitId: `${source}-${order}`,
      order,
      kind: 'ocr_line',
      sourceRegion: 'image',
      globalStart: 0,
      globalEnd: 0,
      quality: { source },
      anchors: [],
      ...unit,
    })),
    pages: Object.keys(pages).map((page) => ({
      pageId: `page-${page}`,
      pageNumber: Number(page),
      assetType: 'rendered_page',
      coordinateSpace: 'pdf_rendered_page',
    })),
    extractionMeta: { builtAt: '', builderVersion: '0.1.0', adapter: source, sourceContracts: [source] },
    ...(watermarkPages && {
      watermarks: {
        version: 1 as const,
        format: 'pdf' as const,
        pages: watermarkPages.map((pageNumber) => ({
          pageNumber,
          operators: [],
          texts: [],
          textItemKeys: [],
        })),
      },
    }),
    ...more,
  } satisfies CanonicalDocumentSidecar;
}

const analysed = (watermarkPages?: number[]): Options => ({
  source: 'native_text',
  watermarkPages,
  extractionMeta: {
    builtAt: '',
    builderVersion: '0.1.0',
    adapter: 'canonical-text-pdf',
    sourceContracts: ['text'],
    pdfSourceVersion: 'pdf-sources-v1',
  },
});

describe('merging by page', () => {
  const native = pdf({ 1: ['甲', '乙'], 3: ['原文'] }, { source: 'native_text' });

  it('keeps the better page and takes the new ones', () => {
    const merged = mergeCanonicalDocumentsByPage(native, pdf({ 3: ['识别'], 4: ['丙'] }));
    expect(merged?.text).toBe('甲\n乙\n\n原文\n\n丙');
    expect(merged?.units[1]).toMatchObject({
      order: 1,
      globalStart: 2,
      context: { prevUnitId: 'native_text-0', nextUnitId: 'native_text-2' },
    });
    expect(merged?.extractionMeta.sourceContracts).toEqual([
      'native_text',
      'ocr',
      'canonical-page-merge-0.1',
    ]);
    expect(merged?.warnings).toEqual(['partial-pages-merged']);
  });

  it.each<[string, Options, object]>([
    ['is to be replaced', {}, { replacePageNumbers: [3] }],
    ['has a new watermark record', { watermarkPages: [3] }, {}],
  ])('takes the new page when it %s', (_case, incoming, options) => {
    const merged = mergeCanonicalDocumentsByPage(native, pdf({ 3: ['识别'] }, incoming), options);
    expect(merged?.text).toBe('甲\n乙\n\n识别');
  });

  it('leaves documents that are no PDFs whole', () => {
    const word = pdf({ 1: ['文档'] }, { fileType: 'docx' });
    expect(mergeCanonicalDocumentsByPage(word, native)).toBe(native);
    expect(mergeCanonicalDocumentsByPage(native, word)).toBe(native);
    expect(mergeCanonicalDocumentsByPage(null, undefined)).toBeNull();
  });

  it.each<[string, number[] | undefined, string]>([
    ['every analysed page', undefined, '一\n\n二\n\n三识别'],
    ['the pages with a watermark record', [2], '一识别\n\n二\n\n三识别'],
  ])('protects %s from recognised text', (_case, watermarkPages, expected) => {
    const accumulated = pdf({ 1: ['一'], 2: ['二'] }, analysed(watermarkPages));
    const recognised = pdf({ 1: ['一识别'], 2: ['二识别'], 3: ['三识别'] });
    const merged = mergeAccumulatedPdfOcrCanonical(accumulated, recognised, { replacePageNumbers: [1, 2] });
    expect(merged?.text).toBe(expected);
  });
});

describe('picking a document', () => {
  it('measures how much of a text it covers', () => {
    const text = Array.from({ length: 400 }, (_, index) => `第${index}条`).join('');
    const half = pdf({ 1: [text.slice(0, text.length / 2)] });
    expect(canonicalTextCoverage(pdf({ 1: [text] }), text.replaceAll('条', '条 \n'))).toBe(1);
    expect(canonicalTextCoverage(half, text)).toBeCloseTo(0.5, 1);
    // In two halves that changed places, one can be followed in order.
    const swapped = pdf({ 1: [text.slice(text.length / 2), text.slice(0, text.length / 2)] }, { text: '' });
    expect(canonicalTextCoverage(swapped, text)).toBeCloseTo(0.5, 1);
    expect([
      canonicalTextCoverage(half, ''),
      canonicalTextCoverage(null, ''),
      canonicalTextCoverage(null, 'a'),
    ]).toEqual([0, 1, 0]);
  });

  it('prefers the richest one that covers the source text', () => {
    const rich = pdf({ 1: Array(9).fill('别的内容') });
    const poor = pdf({ 1: ['合同正文'] });
    const candidates = [
      { document: rich, source: 'rich' },
      { document: poor, source: 'poor' },
      { document: null, source: 'none' },
    ];
    expect(selectRichestCanonicalDocument(candidates).source).toBe('rich');
    expect(selectRichestCanonicalDocument(candidates, { sourceText: '合同正文' })).toMatchObject({
      source: 'poor',
      textCoverage: 1,
      richness: canonicalDocumentRichness(poor),
    });
    expect(selectRichestCanonicalDocument([])).toEqual({
      document: null,
      source: null,
      richness: -1,
      textCoverage: 0,
    });
  });
});
