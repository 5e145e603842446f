/*
 * Builds small Word files in memory, sends them through projectDocxSourcePages and compares units,
 * page labels and findings with values written out by hand. requestOf brings together a body, its
 * reviewed text and the texts of the pages, and the tests change parts of these to reach a certain
 * path. Where the three agree, the text is divided and labelled; where they don't, the units that
 * the request came with have to stay. The last tests cover what is taken out before the division.
 * Two tests go on to the layout, one of them as far as the Markdown.
 */
import { expect, test } from 'vitest';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import type { CanonicalDocumentSidecar, CanonicalSidecarUnit } from '#shared/pdf/canonical-sidecar.ts';
import { makeDocx, run, table } from '#tests/helpers/documents/docx-fixtures.ts';
import type { MarkdownExportRequest } from '../records/export-request.ts';
import { renderCanonicalMarkdown } from '../renderers/canonical/canonical-markdown.ts';
import { projectDocxSourcePages } from './docx-pages.ts';
import { buildOfficeStructureLayout } from './office-layout.ts';

/**
 * The wide blank here, like the soft hyphen in BODY, is missing from TEXT: such characters must
 * not count as a difference between the file and its reviewed text.
 */
const heading = `<w:p><w:pPr><w:pStyle w:val="Heading2"/></w:pPr>${run('付款　方式')}</w:p>`;
const REPEATED = '<w:trPr><w:tblHeader/></w:trPr>';
/**
 * With a string as its pattern, replace changes the first match alone, so just the row of 名称 and
 * 数量 becomes a header row.
 */
const goods = table(['名称', '数量'], ['机床甲', '二台'], ['机床乙', '三台']).replace(
  '<w:tr>',
  `<w:tr>${REPEATED}`,
);
const BODY = [heading, '甲方应当在签约后\u00ad三日内付款。', goods, '完'];
const TEXT =
  '付款方式\n\n甲方应当在签约后三日内付款。\n\n名称\n\n数量\n\n机床甲\n\n二台\n\n机床乙\n\n三台\n\n完\n[页眉] 机密';
/**
 * Page 1 holds 9 characters: 4 of the heading and 5 of the paragraph, which is therefore cut
 * before 签约. The table breaks between its second and third row.
 */
const PAGES: [label: string | null, text: string][] = [
  ['i', '付款方式甲方应当在'],
  ['1', '签约后三日内付款。名称 数量 机床甲 二台'],
  [null, '机床乙三台 完'],
];

const unit = (unitId: string, sourceRegion: string, text: string) => ({
  ...{ unitId, sourceRegion, text, kind: 'paragraph', order: 0, globalStart: 0, globalEnd: text.length },
  anchors: [],
});

function requestOf(pages = PAGES, body = BODY): MarkdownExportRequest {
  // These units are what a failed division falls back to. The cell repeats body-1, so it is
  // dropped there, and a successful division puts the file's own paragraphs in place of all but
  // the header.
  const units = [
    unit('body-0', 'body', '付款方式'),
    unit('body-1', 'body', '机床甲'),
    unit('cell', 'table', '机床甲'),
    unit('header-1', 'header', '机密'),
  ];
  return {
    sourceKind: 'docx',
    fileName: '合同.docx',
    matches: [],
    fullStar: false,
    allowExpandedRedaction: true,
    exemptedOriginals: [],
    preserveSourcePages: true,
    sourceBuffer: makeDocx({ body }),
    originalText: TEXT,
    canonicalDocument: { units } as unknown as CanonicalDocumentSidecar,
    officeSourcePages: pages.map(([label, text], index) => ({ pageNumber: index + 1, label, text })),
  };
}

test('paragraphs and cells go to the pages that show them', () => {
  const request = requestOf();
  // A footer that is only a running page number must not turn up on the page for unlocated units,
  // so it is missing from the list expected below.
  request.canonicalDocument?.units.push(unit('footer-1', 'footer', '- 2 -') as CanonicalSidecarUnit);
  const { canonicalDocument, sourcePageLabels } = projectDocxSourcePages(request);
  const units = canonicalDocument?.units ?? [];
  expect(sourcePageLabels).toEqual([
    { pageNumber: 1, label: 'i' },
    { pageNumber: 2, label: '1' },
    { pageNumber: 3, label: null },
    { pageNumber: 4, label: null },
  ]);
  expect(units.map(({ unitId, pageNumber, text }) => [unitId, pageNumber, text])).toEqual([
    ['office-source-0', 1, '付款方式'],
    ['office-source-1:source-page-1', 1, '甲方应当在'],
    ['office-source-1:source-page-2', 2, '签约后三日内付款。'],
    ['office-source-2', 2, '名称'],
    ['office-source-3', 2, '数量'],
    ['office-source-4', 2, '机床甲'],
    ['office-source-5', 2, '二台'],
    ['office-source-6', 3, '机床乙'],
    ['office-source-7', 3, '三台'],
    ['office-source-8', 3, '完'],
    ['header-1', 4, '机密'],
  ]);
  // The header unit has the offsets that the helper gave it, counted from 0 and not from its place
  // in TEXT, so it can't be checked this way.
  for (const { globalStart, globalEnd, text, sourceRegion } of units) {
    if (sourceRegion !== 'header') expect(TEXT.slice(globalStart, globalEnd)).toBe(text);
  }
  expect(canonicalDocument?.pages?.map(({ pageId }) => pageId)).toEqual([
    ...['office-source-1', 'office-source-2', 'office-source-3', 'office-unlocated'],
  ]);

  const layout = buildOfficeStructureLayout(canonicalDocument as CanonicalDocumentSidecar);
  // The ids pair the page with the order of the block's first unit. The cut paragraph takes orders
  // 1 and 2 and the first four cells 3 to 6, so the rest of the table begins at 7.
  expect(layout.map(({ blockId, kind, headingLevel }) => [blockId, kind, headingLevel])).toEqual([
    ['office-1-0', 'heading', 2],
    ['office-1-1', 'paragraph', undefined],
    ['office-2-2', 'paragraph', undefined],
    ['office-2-3', 'table', undefined],
    ['office-3-7', 'table', undefined],
    ['office-3-9', 'paragraph', undefined],
    ['office-4-10', 'paragraph', undefined],
  ]);
  // The header row is written again on the page that the table goes on to.
  expect(layout[4]).toMatchObject({
    unitIds: ['office-source-2', 'office-source-3', 'office-source-6', 'office-source-7'],
    sourceTableId: 'office-table-0',
    repeatedHeader: true,
    splitTableRow: false,
    table: { rowCount: 2, colCount: 2 },
  });
});

const LEVELS = [
  ['chineseCounting', '第%1条'],
  ['decimal', '%2.'],
  ['bullet', ''],
];
/**
 * No level names a start or a restart, so each begins at 1 and begins again after a numbered
 * paragraph of a level above it.
 */
const numbering =
  '<w:numbering xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main"><w:abstractNum w:abstractNumId="0">' +
  LEVELS.map(
    ([format, pattern], level) =>
      `<w:lvl w:ilvl="${level}"><w:numFmt w:val="${format}"/><w:lvlText w:val="${pattern}"/></w:lvl>`,
  ).join('') +
  '</w:abstractNum><w:num w:numId="1"><w:abstractNumId w:val="0"/></w:num></w:numbering>';
const counted = (level: number, text = '') =>
  `<w:p><w:pPr><w:numPr><w:ilvl w:val="${level}"/><w:numId w:val="1"/></w:numPr></w:pPr>${run(text)}</w:p>`;

test('clauses, list items and rows have the numbers that the word processor counts', () => {
  // 第二条 clears the count of level 1, so 其他 is 1 again and the empty table cell, of the same level,
  // becomes 2. The typed 第九条 is plain text and isn't counted.
  const body = [
    ...[counted(0, '付款'), counted(1, '签约后付三成'), counted(1, '交货后付七成'), counted(2, '现金')],
    ...[counted(0, '甲方违约的，应当赔偿。'), counted(1, '其他'), '第九条 通知'],
    table(['序号', '名称'], [[counted(1)], '机床']),
  ];
  // The counted numbers are absent here, as they are from the file's text; the cell with nothing
  // but a number leaves no trace.
  const text =
    '付款\n签约后付三成\n交货后付七成\n现金\n甲方违约的，应当赔偿。\n其他\n第九条 通知\n序号\n名称\n机床';
  const { canonicalDocument } = projectDocxSourcePages({
    ...requestOf([['1', text]]),
    sourceBuffer: makeDocx({ body, parts: { 'word/numbering.xml': numbering } }),
    originalText: text,
  });
  const document = canonicalDocument as CanonicalDocumentSidecar;
  const layout = buildOfficeStructureLayout(document);
  // The piece cut off at the end belongs to no clause: the header unit of requestOf still follows
  // the body.
  expect(renderCanonicalMarkdown(document, [], { layout }).markdown.split('\n\n').slice(0, -1)).toEqual([
    '## 第一条 付款',
    '1. 签约后付三成',
    '2. 交货后付七成',
    '- 现金',
    '第二条 甲方违约的，应当赔偿。',
    '1. 其他',
    '## 第九条 通知',
    '| 序号 | 名称 |\n| --- | --- |\n| 2. | 机床 |',
  ]);
});

/**
 * One cell with a vertical merge is enough to refuse the whole file, even where it is the only
 * one.
 */
const merged = goods.replace('<w:tcPr>', '<w:tcPr><w:vMerge w:val="restart"/>');
// The cases fail at different checks: the first and third in the soundness of the pages, the
// second in the comparison of texts, the others while the file is read.
test.each<[string, MarkdownExportRequest]>([
  ['no labels', requestOf(PAGES.map(([, text]) => [null, text]))],
  ['another text', requestOf([['1', '付款']])],
  ['a label that is none', requestOf([['第一页', PAGES.map(([, text]) => text).join('')]])],
  ['merged cells', requestOf(PAGES, [heading, BODY[1], merged, '完'])],
  ['a table in a cell', requestOf(PAGES, [heading, BODY[1], table([[goods]]), '完'])],
  ['a damaged file', { ...requestOf(), sourceBuffer: Buffer.from('PK') }],
])('pages in doubt give no labels, and every text stays once: %s', (_, request) => {
  // The unit "cell" is missing because the body units hold 机床甲 already; that clean-up doesn't
  // depend on the pages.
  const { sourcePageLabels, canonicalDocument } = projectDocxSourcePages(request);
  expect(sourcePageLabels).toBeUndefined();
  expect(canonicalDocument?.units.map(({ unitId }) => unitId)).toEqual(['body-0', 'body-1', 'header-1']);
});

test('what the user had removed from the masked copy is in no other copy either', () => {
  const matches = [
    { original: '甲', meta: { region: 'body' } },
    { original: '甲', meta: { region: 'header_footer' } },
    // The user left it readable in the text.
    { original: '机床', meta: { region: 'comment' } },
  ] as PIIMatch[];
  // This copy has neither header nor comment, so both regions count as removed although the
  // request names none.
  const masked = makeDocx({ body: BODY });
  const copied = projectDocxSourcePages({ ...requestOf(), matches, sanitizedSourceBuffer: masked });
  expect(copied.matches).toEqual([matches[0]]);
  expect(copied.canonicalDocument?.units.some(({ sourceRegion }) => sourceRegion === 'header')).toBe(false);
});

test('what the user added in a removed comment has no place in the copy', () => {
  const originalText = `${TEXT}\n[批注] 付款`;
  // The places are 0, 17 and 63. No finding names a region, so only the blanked comment line,
  // where the third lies, can decide.
  const matches = [0, TEXT.lastIndexOf('付款'), originalText.lastIndexOf('付款')].map((start) => ({
    original: '付款',
    position: { start, end: start + 2 },
    meta: {},
  })) as PIIMatch[];
  // Of 付款 it has no more than a part.
  matches.push({ ...matches[2], original: '付' });
  const copied = projectDocxSourcePages({
    ...{ ...requestOf(), matches, originalText },
    sanitizedSourceBuffer: makeDocx({ body: BODY }),
  });
  // The added 付 goes as well: what counts is whether its position, 63 to 65, is blank, not how
  // long its original is.
  expect(copied.matches).toEqual(matches.slice(0, 2));
});

test('a watermark is no text of the copy, unless the document holds it too', () => {
  const art = (text: string) =>
    `<w:p><w:r><w:pict><v:shape><v:textpath string="${text}"/></v:shape></w:pict></w:r></w:p>`;
  // 清单 is drawn in the header and in the body, 清和律师 in the header alone, so only the latter is a
  // mere watermark.
  const sourceBuffer = makeDocx({
    body: [...BODY, art('清单')],
    headers: { default: ['清和律师', '清单'].map(art) },
  });
  const originalText = `${TEXT}\n[图表] 清和律师\n[图表] 清单`;
  const copied = projectDocxSourcePages({ ...requestOf(), sourceBuffer, originalText });
  // The nine characters of the lost line have become nine blanks, which are taken out here to
  // leave an empty line.
  expect(copied.originalText.replace(/ {2,}/, '')).toBe(`${TEXT}\n\n[图表] 清单`);
});
