/*
 * Runs the search for entities in rebuilt tables from layout tokens to finished matches, and
 * checks what is found, where it is placed and which numbers are excluded. Most tests lay out rows
 * as tokens, join them into one text and pass both to detect, so expected positions count
 * characters of that joined text. Others drive VisualTableSearch page by page, or give no text at
 * all. The name model is switched off before every test, and a test that wants to see its readings
 * installs its own.
 */
import { beforeEach, expect, it, vi } from 'vitest';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { groupBy } from '#shared/group-by.ts';
import { joinTokens, layoutToken, tableTokens } from '#tests/helpers/documents/layout-tokens.ts';
import { newNameSearch, useNameModel, useNoNameModel } from '#tests/helpers/documents/tables.ts';
import type { LayoutToken } from '../layout/layout-tokens.ts';
import {
  detectVisualTableEntities,
  type VisualTableDetectionOptions,
  VisualTableSearch,
} from './visual-table-entities.ts';

/**
 * Left edges of the columns. A row with fewer texts uses the first ones.
 */
const COLUMNS = [50, 200, 400, 560];

beforeEach(useNoNameModel);

function detect(tokens: readonly LayoutToken[], options?: VisualTableDetectionOptions) {
  // Tokens and text must come from the same joining, or the positions would point elsewhere.
  const joined = joinTokens(tokens);
  return detectVisualTableEntities(joined.tokens, joined.fullText, 'pdf_native', newNameSearch(), options);
}

/**
 * Sorting frees the expectations from the order in which matches are found.
 */
const inShort = (matches: readonly PIIMatch[]) =>
  matches.map(({ type, original }) => `${type} ${original}`).sort();

const SHAREHOLDERS = [
  ['股东名称', '注册地址', '联系电话', '持股数量'],
  ['甲科技有限公司', '深圳市南山区科技路1号', '0755-12345678转8001', '6,000,000'],
  ['乙投资中心', '广州市天河区体育路2号', '13800138000', '4,000,000'],
];

it('finds what a table of shareholders holds, each in its place', async () => {
  const readings = useNameModel({});
  const { matches, cells, amountExclusions } = await detect(tableTokens(COLUMNS, SHAREHOLDERS));
  expect(inShort(matches)).toEqual([
    'address 广州市天河区体育路2号',
    'address 深圳市南山区科技路1号',
    'landline 0755-12345678转8001',
    'mobile 13800138000',
    'org_name 乙投资中心',
    'org_name 甲科技有限公司',
  ]);
  expect(cells).toHaveLength(12);
  const company = matches.find(({ original }) => original === '甲科技有限公司')!;
  // Four headings of four characters, each with one separator after it, take up 20 places, and the
  // seven characters of the name end at 27. Its width of 70 is ten per character.
  expect(company).toMatchObject({
    pageNumber: 1,
    position: { start: 20, end: 27 },
    bbox: { x: 50, y: 120, width: 70, height: 10 },
    meta: {
      visualTable: true,
      tableId: 0,
      rowIndex: 1,
      colIndex: 0,
      textAnchorStatus: 'exact',
      visualTableBBox: { x: 50, y: 120 },
      tableCellBBox: { x: 50, y: 120, pageNumber: 1 },
    },
  });
  // The evidence has settled every name, so the model had nothing to read.
  expect(readings).toEqual([]);
  // Share counts aren't money: they are missing from the matches above and come back as
  // exclusions, so that a contract amount found in the text at the same place can be dropped.
  expect(inShort(amountExclusions)).toEqual(['contract_amount 4,000,000', 'contract_amount 6,000,000']);
});

it('keeps registered numbers from being taken for accounts and amounts', async () => {
  const { matches, amountExclusions } = await detect(
    tableTokens(COLUMNS, [
      ['专利名称', '专利号', '专利类型'],
      ['一种装置', 'ZL201810123456.7', '发明'],
      ['一种方法', '201810654321.X', '实用新型'],
    ]),
  );
  expect(inShort(matches)).toEqual(['patent_no 201810654321.X', 'patent_no ZL201810123456.7']);
  // Each of the two numbers is excluded once per type it could be mistaken for, which makes six
  // records. Exclusions made for other reasons are left out here.
  const registered = amountExclusions.filter(({ meta }) => meta.reason === 'registration_column');
  expect(registered.map(({ type }) => type)).toEqual([
    'bank_card',
    'bank_account',
    'contract_amount',
    'bank_card',
    'bank_account',
    'contract_amount',
  ]);
  expect(registered[0]).toMatchObject({
    original: 'ZL201810123456.7',
    meta: { exclusion: true, visualTable: true },
  });
});

it('reads a long cell to its end', async () => {
  // Sixteen characters repeated fifteen times put 240 characters before the address.
  const clause = '双方应当按照约定履行各自的义务。'.repeat(15);
  const { matches } = await detect(
    tableTokens(COLUMNS, [
      ['条款', '内容'],
      ['通知', `${clause}邮箱lina@example.com`],
    ]),
  );
  expect(inShort(matches)).toEqual(['email lina@example.com']);
});

// 国有企业 could also end a company's name. The label 企业类型 to its left tells that it is a kind of
// company.
it('takes the kind of a company for no company', async () => {
  const { matches } = await detect(
    tableTokens(COLUMNS, [
      ['企业名称', '甲科技有限公司'],
      ['企业类型', '国有企业'],
      ['法定代表人', '张三'],
      ['成立日期', '2001年2月3日'],
    ]),
  );
  expect(inShort(matches)).toEqual(['name_cn 张三', 'org_name 甲科技有限公司']);
});

it('finds on each page what the others say about it', async () => {
  const header = ['股东名称', '出资金额', '比例'];
  // Page 2 has no headings of its own and goes on under those of page 1. Page 3 defines 青禾商贸,
  // which page 1 lists as a shareholder.
  const rows = [
    [header, ['东甲投资中心', '1,000.00', '50%'], ['青禾商贸', '1,000.00', '50%']],
    [
      ['西甲投资中心', '1,000.00', '50%'],
      ['西乙投资中心', '1,000.00', '50%'],
    ],
    [
      ['本公司', '指', '东方纸业有限公司'],
      ['青禾商贸', '指', '青禾贸易有限公司'],
    ],
  ];
  const joined = joinTokens(
    rows.flatMap((page, index) => tableTokens(COLUMNS, page, { pageNumber: index + 1 })),
  );
  const tables = new VisualTableSearch('pdf_native', newNameSearch());
  const pages = groupBy(joined.tokens, ({ pageNumber }) => pageNumber);
  // None waits for the one before.
  await Promise.all([...pages].map(([pageNumber, tokens]) => tables.add(pageNumber, tokens)));
  const { matches, cells } = await tables.finish(joined.fullText);
  const organisations = matches.filter(({ type }) => type === 'org_name');
  expect(organisations.map(({ pageNumber, original }) => `${pageNumber} ${original}`)).toEqual([
    '1 东甲投资中心',
    '1 青禾商贸',
    '2 西甲投资中心',
    '2 西乙投资中心',
    '3 东方纸业有限公司',
    '3 青禾商贸',
    '3 青禾贸易有限公司',
  ]);
  expect(cells.filter(({ pageNumber }) => pageNumber === 2).at(-1)!.inheritedColumnLabel).toBe('比例');
  // The ids count on over the pages, and the continued table on page 2 still gets its own.
  expect(new Set(cells.map(({ tableId }) => tableId)).size).toBe(3);
  // Thrown from the callback that finish calls before each page, this has to reach the caller
  // unchanged.
  const cancelled = () => {
    throw new Error('cancelled');
  };
  await expect(tables.finish(joined.fullText, cancelled)).rejects.toThrow('cancelled');
});

it('reads a list that goes on over the pages under its headings, down to a last row alone', async () => {
  // The second row of page 1 heads the columns of both later pages. Page 3 holds a single row,
  // which must still be taken for a part of the table.
  const pages = [
    [
      ['借款人', '王小明', '合同号', 'XD2031'],
      ['还款日', '应还本金', '应还利息', '工号'],
    ],
    [
      ['2031-01-13', '15,000', '840', 'HL0013'],
      ['2031-02-13', '15,000', '770', 'HL0020'],
    ],
    [['2031-03-13', '15,000', '700', 'HL0027']],
  ];
  const { matches } = await detect(
    pages.flatMap((rows, index) => tableTokens(COLUMNS, rows, { pageNumber: index + 1 })),
  );
  const foundAs = (kind: string) =>
    matches.flatMap(({ type, pageNumber, original }) => (type === kind ? `${pageNumber} ${original}` : []));
  // 15,000 stands twice on page 2, in different rows, and both must survive the removal of
  // duplicates.
  expect(foundAs('contract_amount')).toEqual([
    ...['2 15,000', '2 840', '2 15,000', '2 770'],
    ...['3 15,000', '3 700'],
  ]);
  expect(foundAs('cert_no')).toEqual(['2 HL0013', '2 HL0020', '3 HL0027']);
});

it('searches the wanted pages only, with what the others say about them', async () => {
  const header = ['股东名称', '出资金额', '比例'];
  const rows = (name: string) => [
    [`${name}甲投资中心`, '1,000.00', '50%'],
    [`${name}乙投资中心`, '1,000.00', '50%'],
  ];
  // Page 2 isn't wanted, yet its headings are needed to label the columns of page 3.
  const tokens = [
    ...tableTokens(COLUMNS, [header, ...rows('东')], { pageNumber: 2 }),
    ...tableTokens(COLUMNS, rows('西'), { pageNumber: 3 }),
  ];
  const { matches, amountExclusions, cells } = await detect(tokens, { targetPageNumbers: new Set([3]) });
  expect(new Set([...matches, ...amountExclusions].map(({ pageNumber }) => pageNumber))).toEqual(
    new Set([3]),
  );
  expect(matches.filter(({ type }) => type === 'org_name')).toHaveLength(2);
  expect(cells.at(-1)!.inheritedColumnLabel).toBe('比例');
  // A wanted page that doesn't exist leaves nothing to search, while the cells of all pages are
  // still handed back.
  const elsewhere = await detect(tokens, { targetPageNumbers: new Set([9]) });
  expect(elsewhere).toMatchObject({ matches: [], amountExclusions: [] });
  expect(elsewhere.cells).toHaveLength(cells.length);
});

it('hands out the tables one by one and stops when the caller does', async () => {
  const tokens = [1, 2, 3].flatMap((pageNumber) => tableTokens(COLUMNS, SHAREHOLDERS, { pageNumber }));
  const onProgress = vi.fn();
  const onTableProcessed = vi.fn();
  const all = await detect(tokens, { onTableProcessed, onProgress });
  expect(
    onTableProcessed.mock.calls.map(([table, ...counts]) => [
      table.regions.length,
      table.cells.length,
      table.matches.length,
      ...counts,
    ]),
  ).toEqual([
    [3, 12, 6, 1, 3],
    [3, 12, 6, 2, 3],
    [3, 12, 6, 3, 3],
  ]);
  // Progress is told before a table is searched: 2 of 3 means that the third is about to begin.
  expect(onProgress).toHaveBeenCalledWith(2, 3);
  // Going table by table must give the same result as the way without options, which searches page
  // by page.
  expect(all).toEqual(await detect(tokens));

  const stop = vi.fn(() => {
    throw new Error('cancelled');
  });
  await expect(detect(tokens, { onTableProcessed: stop })).rejects.toThrow('cancelled');
  // The callback is awaited, so its error ends the search before the second table.
  expect(stop).toHaveBeenCalledTimes(1);
});

it('keeps the box of a match without a place in the text', async () => {
  const matches = (
    await detectVisualTableEntities(tableTokens(COLUMNS, SHAREHOLDERS), '', 'image', newNameSearch())
  ).matches;
  expect(inShort(matches)).toEqual([
    'address 广州市天河区体育路2号',
    'address 深圳市南山区科技路1号',
    'landline 0755-12345678转8001',
    'mobile 13800138000',
    'org_name 乙投资中心',
    'org_name 甲科技有限公司',
  ]);
  for (const { bbox, position, meta } of matches) {
    // Without a text to stand in, a match keeps the box of its token and gets an empty span.
    expect([bbox?.height, position, meta.textAnchorStatus]).toEqual([10, { start: 0, end: 0 }, 'bbox-only']);
  }
});

it('names a firm as the text does, though recognition has read its end twice', async () => {
  const firm = '青禾贸易有限公司';
  const tokens = tableTokens(COLUMNS, [
    ['申报单位', firm, '联系电话', '13800138000'],
    ['申请人', '王小明', '联系电话', '13900139000'],
  ]);
  // At ten units per character the firm starts at 200, so 230 is where its fourth character
  // stands: the extra token repeats 易有限公 on top of it. Appended last, it shifts no position in the
  // text.
  const { matches } = await detect([...tokens, layoutToken('易有限公', 230, 102)]);
  const found = matches.find(({ type }) => type === 'org_name');
  expect(found).toMatchObject({ original: firm, position: { start: 5, end: 13 } });
});

it('locates matches in tokens that the text layer had joined', async () => {
  const [first, ...others] = tableTokens(COLUMNS, SHAREHOLDERS.slice(1));
  // The first two cells become one token whose members keep their own boxes. The match must name
  // the member, not the joined token.
  const joined = layoutToken(first!.text + others[0].text, 50, 100, {
    assemblyMembers: [first!, others[0]].map(({ text, bbox }) => ({ text, ...bbox })),
  });
  const { matches } = await detect([joined, ...others.slice(1)]);
  expect(matches.find(({ original }) => original === '甲科技有限公司')).toMatchObject({
    position: { start: 0, end: 7 },
    meta: { tokenIds: [`${joined.id}::member-0`] },
  });
});
