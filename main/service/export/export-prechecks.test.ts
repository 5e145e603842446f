import { describe, expect, it } from 'vitest';
import type { DesensitizationApplyRequest } from '#bridge/contract/export.ts';
import { sha256 } from '#main/base/sha256.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import type { CanonicalDocumentSidecar } from '#shared/pdf/canonical-sidecar.ts';
import { assertAllEntitiesLocated, assertPdfTextAnchors, assertReviewCurrent } from './export-prechecks.ts';

function match(original: string, meta: PIIMatch['meta'] = {}, type = 'contract_amount'): PIIMatch {
  return { type, original, masked: '**', position: { start: 0, end: 1 }, confidence: 1, meta };
}

describe('the review that a Markdown export rests on', () => {
  const source = Buffer.from('source');
  const reviewed = {
    sourceRef: { id: 's1', fileName: 'a.pdf' },
    reviewDocumentText: '全文',
    deletedPageNumbers: [2],
    matches: [],
    reviewSnapshot: {
      version: 1,
      sourceRefId: 's1',
      textSha256: sha256('全文'),
      canonicalSha256: sha256('null'),
      scopeSha256: sha256('[null,[2]]'),
    },
  } satisfies DesensitizationApplyRequest;
  const withSource = (sourceSha256: string) => ({
    ...reviewed,
    reviewSnapshot: undefined,
    reviewCanonicalDocument: { reviewSource: { version: 1, sourceSha256 } } as CanonicalDocumentSidecar,
  });

  it('passes while nothing has changed', () => {
    assertReviewCurrent(reviewed, source);
    assertReviewCurrent(withSource(sha256('source')), source);
  });

  it.each<[string, DesensitizationApplyRequest]>([
    ['another deleted page', { ...reviewed, deletedPageNumbers: [2, 3] }],
    ['another text', { ...reviewed, reviewDocumentText: '全文。' }],
    ['another source', { ...reviewed, sourceRef: { id: 's2', fileName: 'a.pdf' } }],
    ['other bytes', withSource(sha256('other'))],
    ['a digest in capitals', withSource(sha256('source').toUpperCase())],
  ])('is refused with %s', (_case, request) => {
    expect(() => assertReviewCurrent(request, source)).toThrow(
      expect.objectContaining({
        code: 'MARKDOWN_REVIEW_STALE',
        markdownReport: expect.objectContaining({ issueCode: 'MD-E108' }),
      }),
    );
  });
});

describe('the text of a PDF that leaves as text', () => {
  const lines = ['合计 100 元', '另付 100 元'];
  const text = lines.join('\n');
  const units = lines.map((line, order) => {
    const globalStart = text.indexOf(line);
    const place = { globalStart, globalEnd: globalStart + line.length, pageNumber: order + 1, anchors: [] };
    return { unitId: `u${order}`, order, text: line, kind: 'paragraph', sourceRegion: 'body', ...place };
  });
  const document = { text, units, extractionMeta: {} } as unknown as CanonicalDocumentSidecar;
  const amount = (original: string, masked: string, meta: PIIMatch['meta']) => ({
    ...match(original, meta),
    masked,
    position: { start: 3, end: 6 },
    pageNumber: 1,
  });

  it('counts an amount once that was found in the text and in a selected region', () => {
    const at = (x: number, scale = 1) => ({
      ocrImageWidth: 1000 * scale,
      ocrImageHeight: 1000 * scale,
      bbox: { x: x * scale, y: 10 * scale, width: 50 * scale, height: 20 * scale },
    });
    const dropped = { ...match('另付', at(10)), deleted: true };
    const found = [amount('100', '约数', at(10)), amount('１00', '**', at(11, 2)), dropped];
    expect(assertPdfTextAnchors('', document, found)).toBe('合计 约数 元\n\n另付 100 元');
  });

  it('is refused for a match whose place nobody knows', () => {
    const lost = { ...amount('100', '**', { pdfRegionCoordinatesUnresolved: true }), position: undefined };
    expect(() => assertPdfTextAnchors('', document, [lost as never])).toThrow(
      'PDF_TEXT_ANCHOR_REQUIRED: 第 1 页的手章遮挡',
    );
  });
});

it('stops for what the detectors found without a place, not for what the user marked', () => {
  const missing = { anchorStatus: 'missing' };
  const located = { ...missing, bbox: { x: 0, y: 0, width: 5, height: 5 } };
  const matches = [match('a', { ...missing, manual: true }), match('b', located), match('c')];
  assertAllEntitiesLocated(matches, 'PDF 导出');
  expect(() => assertAllEntitiesLocated([...matches, match('d', missing)], 'PDF 导出')).toThrow(
    'PDF 导出：有 1 个实体未定位',
  );
});
