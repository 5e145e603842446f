import { describe, expect, it } from 'vitest';
import type { DesensitizationApplyRequest } from '#bridge/contract/export.ts';
import { sha256 } from '#main/base/sha256.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import type { CanonicalDocumentSidecar } from '#shared/pdf/canonical-sidecar.ts';
import {
  assertAllEntitiesLocated,
  assertPdfTextAnchors,
  assertReviewCurrent,
  type TextSanitizer,
} from './export-prechecks.ts';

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

describe('the places of matches on a PDF that leaves as text', () => {
  const document = { text: '合计 100 元', units: [] } as unknown as CanonicalDocumentSidecar;
  let exported: PIIMatch[];
  const sanitizerWith = (result: object): TextSanitizer => ({
    normalizeReviewedMatchCoordinates: (matches) => [...matches],
    sanitizeCanonicalForMarkdown: ({ matches }) => {
      exported = matches;
      return result as never;
    },
  });

  it('count an amount once that was found in the text and in a selected region', () => {
    const sanitizer = sanitizerWith({ complete: true, document: { text: '合计 ** 元' } });
    const size = (scale: number) => ({ ocrImageWidth: 1000 * scale, ocrImageHeight: 1000 * scale });
    const at = (x: number, scale = 1) => ({
      ...size(scale),
      bbox: { x: x * scale, y: 10 * scale, width: 50 * scale, height: 20 * scale },
    });
    const [first, again, elsewhere] = [match('100', at(10)), match('１00', at(11, 2)), match('100', at(90))];
    const dropped = { ...match('200', at(10)), deleted: true };
    expect(assertPdfTextAnchors('', document, [first, again, elsewhere, dropped], sanitizer)).toBe(
      '合计 ** 元',
    );
    expect(exported).toEqual([first, elsewhere]);
  });

  it('name the pages on which a match has none', () => {
    const sanitizer = sanitizerWith({
      complete: false,
      operations: [3, 1, 3, 2].map((pageNumber, id) => ({ operationId: `o${id}`, pageNumber })),
      ledger: {
        entries: [
          { status: 'unresolved', operationIds: ['o0', 'o1', 'o2'] },
          { status: 'applied', operationIds: ['o3'] },
        ],
      },
    });
    expect(() => assertPdfTextAnchors('', document, [match('100')], sanitizer)).toThrow(
      'PDF_TEXT_ANCHOR_REQUIRED: 第 1、3 页的手章遮挡',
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
