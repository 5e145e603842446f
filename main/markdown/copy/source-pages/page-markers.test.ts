import { expect, test } from 'vitest';
import type { CanonicalDocumentSidecar } from '#shared/pdf/canonical-sidecar.ts';
import type { MarkdownExportRequest } from '../records/export-request.ts';
import type { MarkdownPageSpan } from '../records/render-candidate.ts';
import { addSourcePageMarkers, SOURCE_PAGE_NOTICE } from './page-markers.ts';

const MARKDOWN = '甲\n\n乙\n';
const SPANS: MarkdownPageSpan[] = [
  { pageNumber: 2, start: 3, end: 4 },
  { pageNumber: 1, start: 0, end: 1 },
];

function requestOf(pages: (number | undefined)[], more: Partial<MarkdownExportRequest> = {}) {
  const units = pages.map((pageNumber) => ({ text: '文', pageNumber, anchors: [] }));
  const canonicalDocument = { units, extractionMeta: { sourceContracts: ['a'] } };
  return { sourceKind: 'text-pdf', canonicalDocument, ...more } as unknown as MarkdownExportRequest;
}

test('a PDF is marked by its own pages, also where one gave no text', () => {
  const { markdown, report } = addSourcePageMarkers(MARKDOWN, SPANS, requestOf([1, 2, 3]));
  expect(markdown.split('\n\n')).toEqual([
    SOURCE_PAGE_NOTICE,
    '-----------原文第 1 页------------',
    '甲',
    '-----------原文第 2 页------------',
    '乙',
    '-----------原文第 3 页------------',
    '【系统定位说明：本页未提取到可导出的正文，请回原文件核对。】\n',
  ]);
  expect(report).toMatchObject({ status: 'preserved', labeledPages: 3 });
});

test('a Word file is marked by its printed numbers, which may repeat or miss', () => {
  const sourcePageLabels = [
    { pageNumber: 1, label: '1' },
    { pageNumber: 2, label: '1' },
    { pageNumber: 3, label: null },
  ];
  const request = requestOf([1, 2, 3], { sourceKind: 'docx', sourcePageLabels });
  const { markdown, report } = addSourcePageMarkers(MARKDOWN, SPANS, request);
  expect(markdown.split('\n\n').slice(4, 8)).toEqual([
    '-----------原文第 1 页------------',
    '【系统定位说明：此处对应原文件顺序第 2 页；原文存在重复页码，请同时注明顺序页。】',
    '乙',
    '【系统定位说明：以下内容无可核验的原文页码】',
  ]);
  expect(report).toMatchObject({ status: 'partial', labeledPages: 2 });
});

const page = (label: string | null) => [{ pageNumber: 1, label, text: '' }];
const word = (officeSourcePages?: MarkdownExportRequest['officeSourcePages']) =>
  requestOf([1], { sourceKind: 'docx', officeSourcePages });
const fallback = { units: [{}], extractionMeta: { sourceContracts: ['markdown-export-fallback'] } };
test.each<[string, MarkdownExportRequest, MarkdownPageSpan[]?]>([
  ['no-verifiable-labels', word(page(null))],
  ['office-body-unverified', word(page('1'))],
  ['office-no-page-fields', word([])],
  ['office-pagination-unavailable', word()],
  ['source-provenance-unavailable', requestOf([1, undefined])],
  [
    'source-provenance-unavailable',
    requestOf([1], { canonicalDocument: fallback as unknown as CanonicalDocumentSidecar }),
  ],
  ['page-spans-unavailable', requestOf([1]), []],
  ['page-spans-invalid', requestOf([1]), [{ pageNumber: 1, start: 0, end: 1 }]],
  ['page-spans-invalid', requestOf([1]), [...SPANS, { pageNumber: 2, start: 4, end: 5 }]],
  ['no-verifiable-labels', requestOf([1_000_000]), [{ pageNumber: 1_000_000, start: 0, end: 5 }]],
])('without proof the text stays as it is: %s', (reasonCode, request, spans = SPANS) => {
  expect(addSourcePageMarkers(MARKDOWN, spans, request)).toMatchObject({
    markdown: MARKDOWN,
    report: { status: 'unavailable', labeledPages: 0, reasonCode },
  });
});
