/*
 * Checks that the pages of a PDF are rebuilt from the reviewed text, and that any contradiction
 * gives undefined. One helper places three fixed lines in a given text by searching for them, so
 * each case is made just by changing the text, the match or the kind of source.
 */
import { expect, it } from 'vitest';
import type { CanonicalDocumentSidecar } from '#shared/pdf/canonical-sidecar.ts';
import type { MarkdownExportRequest } from '../records/export-request.ts';
import { buildReviewedPdfTextDocument } from './reviewed-pdf-text.ts';

/**
 * Two lines on page 1 and one on page 2: the least that shows both the joining of lines and the
 * border between pages.
 */
const LINES = [
  { text: '甲方张三', pageNumber: 1 },
  { text: '签订合同。', pageNumber: 1 },
  { text: '李四到场。', pageNumber: 2 },
];

function requestOf(originalText: string, original = '张三', more: Partial<MarkdownExportRequest> = {}) {
  const units = LINES.map(({ text, pageNumber }, order) => {
    // A line that isn't in the text gets -1 here, which the code under test refuses as a start.
    const globalStart = originalText.indexOf(text);
    return {
      unitId: `u${order}`,
      order,
      text,
      pageNumber,
      globalStart,
      globalEnd: globalStart + text.length,
      anchors: [],
    };
  });
  const start = originalText.indexOf(original);
  const position = { start, end: start + original.length };
  return {
    sourceKind: 'text-pdf',
    originalText,
    canonicalDocument: { units, pages: [], text: '' } as unknown as CanonicalDocumentSidecar,
    matches: [{ type: 'name_cn', original, masked: '某人', position, confidence: 1, meta: {} }],
    ...more,
  } as MarkdownExportRequest;
}

// Page 1 reaches from 0 to 10 with the line break inside it, and page 2 from 12 to 17. Only two
// line breaks lie between them, which is allowed.
it('makes one unit of each page, as the text was reviewed', () => {
  const document = buildReviewedPdfTextDocument(requestOf('甲方张三\n签订合同。\n\n李四到场。'));
  expect(document?.units.map(({ text, pageNumber }) => [pageNumber, text])).toEqual([
    [1, '甲方张三\n签订合同。'],
    [2, '李四到场。'],
  ]);
});

// Each row breaks one rule and keeps the others. In the third, the match runs from 7 to 13, while
// page 1 ends at 10 and page 2 starts at 11, so neither holds it whole.
it.each([
  ['a text between the pages', requestOf('甲方张三\n签订合同。\n附件\n李四到场。')],
  ['a line that the review does not have', requestOf('甲方张三\n签订合同。')],
  ['a reviewed text on two pages', requestOf('甲方张三\n签订合同。\n李四到场。', '合同。\n李四')],
  ['a reviewed text at another place', requestOf('甲方张三\n签订合同。\n李四到场。', '王五')],
  ['a picture', requestOf('甲方张三\n签订合同。\n李四到场。', '张三', { sourceKind: 'image' })],
])('makes nothing of %s', (_case, request) => {
  expect(buildReviewedPdfTextDocument(request)).toBeUndefined();
});
