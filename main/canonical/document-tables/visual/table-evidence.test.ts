/*
 * Checks two things about the cells of visual tables: the context that headings, captions and
 * earlier pages give them, and the names, addresses and numbers that are found in them as
 * evidence. Most tests that run over several pages start from layout tokens, rebuild the tables
 * from these and annotate page after page, handing on what each page has left. The other table
 * tests write cells as rows of text, so that indices and boxes follow from the position of a text
 * in its array. Cells are made anew in each test, as some tests change them in place.
 */
import { describe, expect, it } from 'vitest';
import { BlacklistManager } from '#main/entities/word-lists.ts';
import { groupBy } from '#shared/group-by.ts';
import { layoutToken, tableTokens } from '#tests/helpers/documents/layout-tokens.ts';
import { extractOrgNamesFromCellText } from '../cells/cell-org-names.ts';
import type { LayoutToken } from '../layout/layout-tokens.ts';
import { collectVisualTableEvidence } from './table-evidence.ts';
import {
  annotateVisualTableContext,
  headerPathOf,
  isEnterpriseTypeCell,
  labelledTables,
  type PageBefore,
  registrationColumnKind,
} from './visual-table-context.ts';
import type { VisualTableCell } from './visual-table-records.ts';
import { reconstructVisualTables } from './visual-tables.ts';

const COLUMNS = [50, 200, 400];

function annotated(tokens: ReturnType<typeof tableTokens>): VisualTableCell[] {
  let before: PageBefore | undefined;
  // Nothing sorts the pages here, so tokens are to be listed page by page. A page without tokens
  // makes no group: after page 1 may come page 3, with what page 1 has left, and the annotation
  // itself has to notice the gap.
  return [...groupBy(tokens, ({ pageNumber }) => pageNumber)].flatMap(([pageNumber, page]) => {
    const { cells, left } = annotateVisualTableContext(
      pageNumber,
      reconstructVisualTables(page),
      page,
      before,
    );
    before = left;
    return cells;
  });
}

/** A table written as rows; with boxes as ruled tables have them. */
function tableCells(
  rows: readonly (readonly string[])[],
  fields: Partial<VisualTableCell> = {},
): VisualTableCell[] {
  // An empty text makes no cell, yet those after it keep their column. Positions in the flat
  // result therefore shift: of 出租方 | 标的 | '' and the row below it, 名称 is cell 2, not 3. The boxes
  // touch each other, row 1 and column 2 beginning at x 200 and y 20.
  return rows.flatMap((row, rowIndex) =>
    row.flatMap((text, colIndex) =>
      text
        ? [
            {
              source: 'pdf-native' as const,
              tableId: 0,
              pageNumber: 1,
              rowIndex,
              colIndex,
              rowSpan: 1,
              colSpan: 1,
              text,
              bbox: { x: colIndex * 100, y: rowIndex * 20, width: 100, height: 20 },
              tokenIds: [],
              structureConfidence: 1,
              ...fields,
            },
          ]
        : [],
    ),
  );
}

/** The evidence of each cell in short: its mode, its text and where it begins. */
function evidenceIn(cells: readonly VisualTableCell[]) {
  // Keys are table, row and column, as in 1:0:0. Cells without evidence have no key, so comparing
  // the whole object also proves that nothing else was found.
  return Object.fromEntries(
    [...collectVisualTableEvidence(cells)].map(([key, matches]) => [
      key,
      matches.map(({ original, meta }) => [meta.matchMode, original, meta.cellCompactStart]),
    ]),
  );
}

describe('the context of a table', () => {
  const header = ['项目', '期末余额', '期初余额'];
  const figures = [
    ['货币资金', '1,234.00', '98.00'],
    ['存货', '45.00', '12.00'],
    ['固定资产', '77.00', '13.00'],
  ];
  const firstPage = [
    layoutToken('合并资产负债表', 50, 60),
    layoutToken('单位：元', 400, 80),
    ...tableTokens(COLUMNS, [header, ...figures], { pageNumber: 1 }),
  ];

  it('begins with its caption and goes on with the text above it', () => {
    // The unit stands nearest to the table and is its caption; it comes a second time in its place
    // among the text above, after the title.
    expect(annotated(firstPage)[0].tableContextBefore).toBe('单位：元 合并资产负债表 单位：元');
  });

  it('takes over the header of the page before, from page to page', () => {
    // The columns stand up to 10 units off those of the first page, which the overlap of columns
    // has to bear. Page 3 can learn the header only from page 2, which has none of its own and
    // must pass on what it took over.
    const pages = [2, 3].flatMap((pageNumber) => tableTokens([60, 195, 401], figures, { pageNumber }));
    const last = annotated([...firstPage, ...pages]).filter(({ pageNumber }) => pageNumber === 3);
    expect(last[1].inheritedColumnLabel).toBe('期末余额');
    expect(last[1].tableContextBefore).toContain('项目/期末余额/期初余额');
  });

  it('takes it over below what the page before has left over of a cell', () => {
    const paid = [
      ['2025-03-02', '改日期', '1,544.37'],
      ['2025-03-03', '货款', '60.00'],
    ];
    const pages = [
      [['日期', '摘要', '支出'], ...paid],
      [['', '', '及其他'], ...paid],
    ];
    const regions = pages.map((rows, tableId) => {
      const cells = tableCells(rows, { tableId, pageNumber: tableId + 1 });
      // On the second page the first cell is 及其他, the only one of its row, so the region gets the
      // box of that cell alone. The search for headings compares the boxes of the cells, not that
      // of the region.
      const { source, pageNumber, bbox } = cells[0];
      const place = { tableId, source, pageNumber, bbox, confidence: 1 };
      return { ...place, cells, rowCount: 3, colCount: 3, columnAnchors: COLUMNS };
    });
    const { left } = annotateVisualTableContext(1, [regions[0]], []);
    const { cells } = annotateVisualTableContext(2, [regions[1]], [], left);
    expect(cells.at(-1)!.inheritedColumnLabel).toBe('支出');
  });

  const payslip = ['姓名', '奖金', '社保'];
  // With one row of headings before them, these 45 push the second list's headings to row 46, past
  // the first 40 rows that are asked for headings. Read as one table of 48 rows, the page still
  // shows them, because its last 40 rows, from row 8 on, are asked as well.
  const members = Array.from({ length: 45 }, (_, index) => ['王小明', `138${10_000_000 + index}`, '一组']);
  // Taken as a cell of the second column, it would make that column begin at 73 instead of 200.
  // With more than two cells in a column, the leftmost is passed over.
  const title = layoutToken('青禾商贸有限公司二〇三一年五月工资明细', 73, 80);
  it.each<[string, LayoutToken[], string[][]]>([
    [
      'the foot of the page, where the next payslip has the same',
      tableTokens(COLUMNS, [payslip, ['王小明', '800', '412.50'], payslip]),
      [['李丽', '650', '398.20'], payslip, ['陈晨', '900', '405.10']],
    ],
    [
      'a second list, which began at the foot of a long page',
      tableTokens(COLUMNS, [
        ['姓名', '电话', '班组'],
        ...members,
        ['收款人', '奖金', '社保'],
        ['陈晨', '900', '405.10'],
      ]),
      [
        ['李丽', '650', '398.20'],
        ['王小明', '800', '412.50'],
      ],
    ],
    [
      'columns above which a title begins further left',
      [
        ...[title, layoutToken('单位：元', 420, 80)],
        ...tableTokens(COLUMNS, [payslip, ['王小明', '800', '412.50'], ['陈晨', '900', '405.10']]),
      ],
      [
        ['欧阳丽', '650', '398.20'],
        ['赵晓伟', '700', '388.00'],
      ],
    ],
  ])('takes it over from %s', (_name, page, rows) => {
    const cells = annotated([...page, ...tableTokens(COLUMNS, rows, { pageNumber: 2 })]);
    const [, bonus] = cells.filter(({ pageNumber }) => pageNumber === 2);
    // A label may be a path with a title at its front, so only the last part is compared.
    expect(bonus.inheritedColumnLabel?.split('/').at(-1)).toBe('奖金');
  });

  // The added column fails by number: at most three of four can be shared, and 3 is less than 0.8
  // × 4 = 3.2.
  it.each([
    [
      'another column',
      tableTokens(
        [...COLUMNS, 520],
        figures.map((row) => [...row, '5.00']),
        { pageNumber: 2 },
      ),
    ],
    ['columns elsewhere', tableTokens([50, 260, 460], figures, { pageNumber: 2 })],
    ['a page between', tableTokens(COLUMNS, figures, { pageNumber: 3 })],
  ])('takes over no header with %s', (_name, tokens) => {
    const cells = annotated([...firstPage, ...tokens]).filter(({ pageNumber }) => pageNumber > 1);
    // Without any cells the loop below would pass without checking anything.
    expect(cells.length).toBeGreaterThan(0);
    for (const cell of cells) expect(cell.inheritedColumnLabel).toBeUndefined();
  });
});

it('reads the header path through merged headers', () => {
  const cells = tableCells([
    ['出租方', '标的', ''],
    ['名称', '坐落', '面积'],
    ['甲', '乙', '丙'],
  ]);
  // Only the span tells that 标的 reaches over columns 1 and 2; its box stays 100 wide. It has to be
  // set before the tables are labelled.
  cells[1].colSpan = 2;
  const [table] = labelledTables(cells);
  expect(cells.map((cell) => headerPathOf(table!, cell)).slice(2)).toEqual([
    '出租方',
    '标的',
    '标的',
    '出租方/名称',
    '标的/坐落',
    '标的/面积',
  ]);
});

it.each([
  [['专利号', '专利名称'], 'patent'],
  [['申请号', '名称'], undefined],
  [['不动产权证书号', '坐落'], 'land_cert'],
  [['注册商标', '类别'], 'other'],
  [['登记号', '软件名称'], 'other'],
  [['金额', '发明'], undefined],
])('tells what a column headed %j registers: %s', (header, kind) => {
  // The cell asked about is the 1 below the first heading. The second heading belongs to the
  // neighbouring column: 发明 there doesn't turn 金额 into a patent column.
  const cells = tableCells([header, ['1', '2']]);
  expect(registrationColumnKind(labelledTables(cells)[0], cells[2])).toBe(kind);
});

it('knows the kind of a company from its name', () => {
  const cells = tableCells([
    ['企业类型', '有限责任公司（自然人投资或控股）'],
    ['企业名称', '有限责任公司'],
    ['公司类型', '甲有限责任公司'],
  ]);
  const [table] = labelledTables(cells);
  // Label and text must both fit: in the second row the label asks for a name, and in the third 甲
  // makes the text a name instead of a kind.
  expect(cells.filter((cell) => isEnterpriseTypeCell(table!, cell))).toEqual([cells[1]]);
});

it.each([
  ['深圳市甲科技有限公司、乙投资中心（有限合伙）', ['深圳市甲科技有限公司', '乙投资中心(有限合伙)']],
  ['甲基金管理有限公司', ['甲基金管理有限公司']],
  ['某某市发展和改革委员会，本公司，有限责任公司', ['某某市发展和改革委员会']],
  ['曾用名甲科技有限公司', []],
  ['小型企业，服务全部由符合政策要求的中小企业承接', []],
  ['阳光五金企业', ['阳光五金企业']],
  ['上海甲企业管理有限公司，乙合伙企业', ['上海甲企业管理有限公司', '乙合伙企业']],
  ['Acme Holdings Co., Ltd. 及其子公司', ['Acme Holdings Co., Ltd.']],
  ['including incidents', []],
  ['甲方将款项汇入乙方在中国工商银行，住南宁市西乡塘区大学', []],
  ['注册资本伍佰万元整名称深圳市甲科技有限公司类型有限责任公司', ['深圳市甲科技有限公司']],
  ['称深圳市甲科技有限公司(盖章)', ['深圳市甲科技有限公司']],
])('finds the organisations in "%s"', (text, names) => {
  // Names come back with half-width brackets, and without labels run together with them, such as
  // 名称 and 类型. A kind of company alone is no name, nor is the inc in "including".
  expect(extractOrgNamesFromCellText(text)).toEqual(names);
});

describe('table evidence', () => {
  it('follows the short names that a glossary row defines', () => {
    const glossary = tableCells([['甲科技、甲', '指', '深圳市甲科技有限公司']]);
    const cells = tableCells(
      [
        ['支付给甲科技的款项', '乙、甲'],
        ['某甲', '上海甲科技服务有限公司'],
      ],
      { tableId: 1 },
    );
    const all = [...glossary, ...cells];
    // 甲 is defined too, but a single character is not followed, so 乙、甲 yields nothing. Inside
    // 上海甲科技服务有限公司 the short name gives way to the longer legal name. In 支付给甲科技的款项 it begins at 3,
    // after 支付给.
    expect(evidenceIn(all)).toEqual({
      '0:0:0': [['document_glossary_occurrence', '甲科技', 0]],
      '0:0:2': [['complete_legal_name', '深圳市甲科技有限公司', 0]],
      '1:0:0': [['document_glossary_occurrence', '甲科技', 3]],
      '1:1:1': [['complete_legal_name', '上海甲科技服务有限公司', 0]],
    });
    const [match] = collectVisualTableEvidence(all).get('1:0:0')!;
    expect(match).toMatchObject({
      type: 'org_name',
      meta: {
        source: 'table_evidence_pdf-native',
        definedFullOrg: '深圳市甲科技有限公司',
        glossaryEvidence: { confirmedByDefinition: true },
      },
    });
  });

  it('takes a name of two characters only where it stands alone', () => {
    const cells = tableCells([
      ['甲乙', '指', '深圳市甲乙科技有限公司'],
      ['丙、甲乙', '某甲乙丙', 'ABC'],
    ]);
    expect(evidenceIn(cells)['0:1:0']).toEqual([['document_glossary_occurrence', '甲乙', 2]]);
    expect(evidenceIn(cells)['0:1:1']).toBeUndefined();
  });

  it('reads names, addresses and registered numbers where the header announces them', () => {
    const cells = tableCells([
      ['股东名称', '注册地址', '专利号', '金额'],
      ['受让方甲科技有限公司等', '深圳市南山区科技路1号（集群注册）', '201810123456.7', '201810123456.7'],
      ['张三', '经营范围：某市区内销售', 'ZL201810123456X', '12'],
    ]);
    // The same number counts below 专利号 and not below 金额. The address ends before its bracket, and
    // a heading alone isn't enough: 张三 and the 经营范围 text give no evidence.
    expect(evidenceIn(cells)).toEqual({
      '0:1:0': [['complete_legal_name', '受让方甲科技有限公司', 0]],
      '0:1:1': [['explicit_address_field', '深圳市南山区科技路1号', 0]],
      '0:1:2': [['explicit_patent_column', '201810123456.7', 0]],
      '0:2:2': [['explicit_patent_column', 'ZL201810123456X', 0]],
    });
  });

  it('joins a name that a page break split', () => {
    const upper = tableCells([
      ['序号', '股东名称'],
      ['1', '深圳市甲科技'],
    ]);
    const lower = tableCells(
      [
        ['', '股份有限公司'],
        ['2', '张三'],
      ],
      { tableId: 1, pageNumber: 2 },
    );
    const evidence = collectVisualTableEvidence([...upper, ...lower]);
    // Each half stays with its own cell and keeps its own text as the original; only the full name
    // is common to both.
    const halves = [evidence.get('0:1:1'), evidence.get('1:0:1')].flatMap((matches) => matches ?? []);
    expect(halves.map(({ original, meta }) => [original, meta.matchMode, meta.definedFullOrg])).toEqual([
      ['深圳市甲科技', 'cross_page_legal_name', '深圳市甲科技股份有限公司'],
      ['股份有限公司', 'cross_page_legal_name', '深圳市甲科技股份有限公司'],
    ]);
    // Moves the right edge of the lower name from 200 to 190, so the halves no longer stand in the
    // same column borders. Neither half counts by itself, hence no evidence at all. The cells are
    // changed in place, so this must follow the first check.
    for (const cell of lower) cell.bbox = { ...cell.bbox, width: 90 };
    expect(collectVisualTableEvidence([...upper, ...lower]).size).toBe(0);
  });

  it('leaves out organisations that are no party to anything', () => {
    // Takes a listed name that the extraction does find. With any other, the empty result below
    // would say nothing about the list.
    const listed = [...BlacklistManager.getInstance().orgNameBlacklist].find((name) =>
      extractOrgNamesFromCellText(name).includes(name),
    );
    expect(listed).toBeDefined();
    expect(evidenceIn(tableCells([['名称', listed!]]))).toEqual({});
  });
});
