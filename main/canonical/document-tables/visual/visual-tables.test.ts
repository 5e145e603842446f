import { expect, it } from 'vitest';
import { pdfTextItemToBlock } from '#main/canonical/pdf/source-pages.ts';
import { layoutToken, tableTokens } from '#tests/helpers/documents/layout-tokens.ts';
import {
  analysePages,
  drawChinese,
  makePdf,
  PAGE_HEIGHT,
  type PdfTools,
} from '#tests/helpers/documents/pdf-fixtures.ts';
import {
  type LayoutToken,
  orderLayoutTokensByPhysicalLine,
  unpackAssemblyMemberTokens,
} from '../layout/layout-tokens.ts';
import type { VisualTableRegion } from './visual-table-records.ts';
import { reconstructVisualTables } from './visual-tables.ts';

/** The table as its reader sees it: a row for each row, an empty text where there is no cell. */
function rowsOf({ cells, rowCount, colCount }: VisualTableRegion): string[][] {
  const rows = Array.from({ length: rowCount }, () => Array.from({ length: colCount }, () => ''));
  for (const { rowIndex, colIndex, text } of cells) rows[rowIndex][colIndex] += text;
  return rows;
}

const tablesIn = (tokens: readonly LayoutToken[]) => reconstructVisualTables(tokens).map(rowsOf);

const ACCOUNTS = [
  ['项目', '2023年', '2022年'],
  ['货币资金', '1,234,567.00', '98,000.50'],
  ['应收账款', '45,000.00', '—'],
  ['存货', '(2,300.00)', '1,111.11'],
];

it('rebuilds a table from the text layer of a PDF', async () => {
  const draw = (tools: PdfTools) => {
    drawChinese(tools, '本公司主要财务数据如下，以下数据均已经审计。', { x: 60, y: 720 });
    for (const [row, texts] of ACCOUNTS.entries()) {
      const y = 680 - row * 22;
      drawChinese(tools, texts[0], { x: 60, y });
      for (const [column, text] of texts.slice(1).entries()) {
        const right = 320 + column * 140;
        if (/[年—]/.test(text)) drawChinese(tools, text, { x: right - 12 * text.length, y });
        else {
          const width = tools.latin.widthOfTextAtSize(text, 12);
          tools.page.drawText(text, { x: right - width, y, size: 12, font: tools.latin });
        }
      }
    }
  };
  const [structure] = await analysePages(await makePdf(draw));
  const tokens = structure!.items
    .filter(({ str }) => str.trim() !== '')
    .map((item, index): LayoutToken => {
      const { text, x, y, width, height } = pdfTextItemToBlock(item, structure!);
      return {
        id: `pdf-1-${index}`,
        source: 'pdf-native',
        pageNumber: 1,
        text,
        bbox: { x, y, width, height },
        confidence: 1,
      };
    });
  const tables = reconstructVisualTables(tokens);
  expect(tables.map(rowsOf)).toEqual([ACCOUNTS]);
  expect(tables[0].bbox.y).toBeGreaterThan(PAGE_HEIGHT - 720);
});

it('rebuilds a table from the lines that OCR recognised, whose boxes never quite line up', () => {
  const rows = [
    ['股东名称', '出资额', '比例'],
    ['甲科技有限公司', '300万元', '60%'],
    ['乙投资中心', '200万元', '40%'],
  ];
  const tokens = rows.flatMap((row, line) =>
    row.map((text, column): LayoutToken => {
      const shift = ((line * 7 + column * 5) % 5) - 2;
      const left = [120, 640, 980][column] + shift;
      const width = text.length * 30;
      const bbox = { x: left, y: 400 + line * 64 + shift, width, height: 34 + shift };
      const charBoxes = Array.from(text, (char, index) => {
        const x = left + index * 30;
        return { char, bbox: [[x, bbox.y] as [number, number], [x + 30, bbox.y + 34] as [number, number]] };
      });
      return {
        id: `image-1-${line * 3 + column}-0`,
        source: 'image',
        pageNumber: 1,
        text,
        bbox,
        confidence: 0.97,
        charBoxes,
      };
    }),
  );
  const [table] = reconstructVisualTables(tokens);
  expect(rowsOf(table!)).toEqual(rows);
  expect(table!.cells[3]).toMatchObject({
    source: 'image',
    tokenIds: ['image-1-3-0'],
    rowIndex: 1,
    colIndex: 0,
  });
});

it('keeps the numbers of a person in the column of the name', () => {
  const rows = [
    ['姓名', '覃玉梅', '欧阳建国'],
    ['身份证号', '450103198805061237', '440106197903124519'],
    ['联系电话', '13862745698', '13766554433'],
  ];
  const tokens = rows.flatMap((row, line) =>
    row.map((text, column) => layoutToken(text, [50, 150, 255][column], 100 + 20 * line)),
  );
  expect(tablesIn(tokens)).toEqual([rows]);
});

it('takes running text in two columns for no table, whose cells would end with its lines', () => {
  const columns = [
    [
      '甲方：覃玉梅，',
      '住南宁市西乡塘区大学',
      '路100号3栋。',
      '甲方将款项汇入乙方在中国工商银行',
      '广州天河支行开立的账户。',
    ],
    [
      '乙方：欧阳建国，',
      '住广州市天河区体育西',
      '路103号1508房。',
      '乙方收到款项后，应当在三日内向甲',
      '方出具收据。',
    ],
  ];
  const tokens = columns.flatMap((lines, column) =>
    lines.map((text, line) => layoutToken(text, 50 + 250 * column, 100 + 15 * line)),
  );
  expect(tablesIn(tokens)).toEqual([]);
});

it('leaves what wraps under the text that it goes on with', () => {
  const tokens = [
    ...[layoutToken('性别女', 20, 100), layoutToken('民族壮', 90, 100)],
    ...[layoutToken('住址南宁市西乡塘区大学路100号', 20, 115), layoutToken('3栋2单元501房', 55, 130)],
    ...[layoutToken('公民身份号码', 20, 170), layoutToken('450103198805061237', 93, 170)],
  ];
  expect(tablesIn(tokens)[0][0]).toEqual(['性别女住址南宁市西乡塘区大学路100号3栋2单元501房', '民族壮']);
});

it('reads a cell from its left, though a slanted photo has its end higher up', () => {
  const tokens = [
    ...[layoutToken('姓', 20, 103), layoutToken('名：覃玉梅', 60, 101), layoutToken('性别：女', 220, 100)],
    ...[layoutToken('院系：数理学院', 20, 123), layoutToken('学制：四年', 220, 120)],
    ...[layoutToken('专业：统计', 20, 143), layoutToken('年级：大三', 220, 140)],
  ];
  expect(tablesIn(tokens)[0][0]).toEqual(['姓名：覃玉梅', '性别：女']);
});

it('joins the lines of a wrapped cell and keeps headings apart', () => {
  const columns = [50, 150, 400];
  const wrapped = tableTokens(
    columns,
    [
      ['甲公司', '深圳市南山区科技园南区', '王小明'],
      ['', '某某大厦十二层', ''],
      ['乙公司', '广州市天河区体育东路', '李大伟'],
    ],
    { rowHeight: 14 },
  );
  expect(tablesIn(wrapped)).toEqual([
    [
      ['甲公司', '深圳市南山区科技园南区某某大厦十二层', '王小明'],
      ['乙公司', '广州市天河区体育东路', '李大伟'],
    ],
  ]);
  const unit = wrapped.map((token) =>
    token.text === '某某大厦十二层' ? { ...token, text: '单位：元' } : token,
  );
  expect(tablesIn(unit)[0]).toHaveLength(3);
});

it('gives a date set in two pieces one column, and a column of dashes none', () => {
  const rows = [
    ['项目', '2023年', '', '数量'],
    ['收入', '1,000.00', '—', '12'],
    ['成本', '900.00', '—', '7'],
    ['利润', '100.00', '—', '5'],
  ];
  const tokens = tableTokens([50, 150, 300, 400], rows);
  tokens.splice(2, 0, layoutToken('12月31日', 240, 100));
  const [table] = reconstructVisualTables(tokens);
  expect(table!.columnAnchors).toHaveLength(3);
  expect(rowsOf(table!)[0]).toEqual(['项目', '2023年12月31日', '数量']);
});

it.each<[string, string[][]]>([
  [
    'the signatures under a judgment',
    [
      ['审判长', '王小明'],
      ['审判员', '李大伟'],
      ['书记员', '张三'],
    ],
  ],
  [
    'the articles of a contract',
    [
      ['第一条', '甲方将房屋出租给乙方'],
      ['第二条', '租金按月支付'],
      ['第十三条', '本合同自签字之日起生效'],
    ],
  ],
  [
    'a numbered list',
    [
      ['1.', '本公司应当在收到通知后，于三十日内向对方支付全部款项，并承担相应费用。'],
      ['2.', '双方应当遵守保密义务，未经许可，不得向任何第三方披露本协议的内容。'],
      ['3.', '因履行本协议发生争议的，由双方协商解决，协商不成的，提交仲裁。'],
    ],
  ],
])('does not take %s for a table', (_name, rows) => {
  expect(tablesIn(tableTokens([50, 120], rows))).toEqual([]);
});

it('takes numbered rows with figures for a table', () => {
  const rows = [
    ['1.', '1,000.00', '20%'],
    ['2.', '2,000.00', '40%'],
    ['3.', '2,100.00', '42%'],
  ];
  expect(tablesIn(tableTokens([50, 120, 300], rows))).toEqual([rows]);
});

it('never mixes pages or kinds of text, and never lowers its limits below two', () => {
  const row = ['甲公司', '1,000.00', '20%'];
  const tokens = [
    ...tableTokens([50, 150, 300], [row]),
    ...tableTokens([50, 150, 300], [row], { top: 120, source: 'pdf-ocr' }),
    ...tableTokens([50, 150, 300], [row], { top: 120, pageNumber: 2 }),
  ];
  expect(reconstructVisualTables(tokens, { minRows: 1, minColumns: 0, minRegionConfidence: 0 })).toEqual([]);
});

/** A table with ruled lines, two columns of which the text itself doesn't show. */
function ruledTokens(texts: readonly string[], tableId: number, top: number): LayoutToken[] {
  return texts.map((text, index) => {
    const [rowIndex, colIndex] = [index >> 1, index % 2];
    const tableBBox = { x: 40, y: top, width: 200, height: 60 };
    const bbox = { x: 40 + colIndex * 100, y: top + rowIndex * 30, width: 100, height: 30 };
    return layoutToken(text, bbox.x + 5, bbox.y + 5, {
      vectorTableCell: {
        tableId,
        rowIndex,
        colIndex,
        rowSpan: 1,
        colSpan: 1,
        rowCount: 2,
        colCount: 2,
        bbox,
        tableBBox,
      },
    });
  });
}

it('takes ruled tables as they are and numbers them before the others', () => {
  const loose = tableTokens([50, 150, 300], ACCOUNTS, { top: 400 });
  const tables = reconstructVisualTables([
    ...loose,
    ...ruledTokens(['名称', '甲公司', '地址', '深圳'], 7, 100),
  ]);
  expect(tables.map(({ tableId, confidence }) => [tableId, confidence])).toEqual([
    [0, 1],
    [1, expect.any(Number)],
  ]);
  expect(tables[0]).toMatchObject({
    columnAnchors: [40, 140],
    bbox: { x: 40, y: 100, width: 200, height: 60 },
  });
  expect(rowsOf(tables[0])).toEqual([
    ['名称', '甲公司'],
    ['地址', '深圳'],
  ]);
});

it('keeps words apart that stand below each other in a cell', () => {
  const lines = [
    ['Passport', 'No.', 'Passport No.'],
    ['04 Apr', '2026', '04 Apr 2026'],
    ['wangxiaoming', '1988', 'wangxiaoming1988'],
  ];
  const [head, ...others] = ruledTokens(['', 'E12345678', '名称', '甲公司'], 0, 100);
  for (const [upper, lower, text] of lines) {
    const cell = [upper, lower].map((part, index) => {
      const globalTextStart = 20 * index;
      const place = { globalTextStart, globalTextEnd: globalTextStart + part.length };
      const { vectorTableCell } = head;
      return layoutToken(part, 45, 102 + 12 * index, { vectorTableCell, ...place });
    });
    expect(rowsOf(reconstructVisualTables([...cell, ...others])[0])[0][0]).toBe(text);
  }
});

it('reads the tokens of a ruled table with too few texts like any others', () => {
  const tokens = [
    ...ruledTokens(['名称', '金额', '甲公司'], 0, 100),
    ...tableTokens([45, 145], [['合计', '12.00']], { top: 160 }),
  ];
  const tables = reconstructVisualTables(tokens, { minRegionConfidence: 0.4 });
  expect(tables).toHaveLength(1);
  expect(tables[0].confidence).toBeLessThan(1);
  expect(tables[0].cells).toHaveLength(5);
});

it.each([0, 100])('takes the headings above the first drawn line into the table: %i', (emptyColumn) => {
  const tokens = ruledTokens(['王小明', '86712345', '李丽', '86712346'], 0, 100);
  // 签字 heads a column that nobody has filled in, with borders or without.
  for (const { vectorTableCell } of tokens) vectorTableCell!.tableBBox!.width += emptyColumn;
  const tables = reconstructVisualTables([
    layoutToken('通讯录', 120, 70),
    ...['姓名', '电话', '签字'].map((text, column) => layoutToken(text, 45 + 100 * column, 88)),
    ...tokens,
  ]);
  expect(tables.map(rowsOf)).toEqual([
    [
      ['姓名', '电话'],
      ['王小明', '86712345'],
      ['李丽', '86712346'],
    ],
  ]);
});

const RENTS = [
  ['房号', '月租', '押金', '电话'],
  ['101', '3,400.00', '5,100.00', '86712345'],
  ['102', '900.00', '4,800.00', '86712346'],
  ['103', '1,800.00', '300.00', '86712347'],
];
const rentTokens = (source: LayoutToken['source']): LayoutToken[] =>
  RENTS.flatMap((row, line) =>
    row.map((text, column) => {
      const isSum = text.includes('.');
      const x = 50 + 100 * column + (isSum ? 96 - 5 * text.length : 0);
      return layoutToken(text, x, 100 + 15 * line, { source });
    }),
  );

it.each(['pdf-native', 'image'] as const)(
  'puts a heading on the left and the sums on the right into one column, however close the next one begins: %s',
  (source) => {
    expect(tablesIn(rentTokens(source))).toEqual([RENTS]);
  },
);

it('does so on a page that begins below the headings of a payslip', () => {
  const slips = [RENTS[1], RENTS[0], RENTS[2]];
  const tokens = slips.flatMap((row, line) =>
    row.map((text, column) => {
      const x = 50 + 100 * column + (text.includes('.') ? 96 - 5 * text.length : 0);
      return layoutToken(text, x, 100 + 15 * line);
    }),
  );
  expect(tablesIn(tokens)).toEqual([slips]);
});

it('parts headings that fill their columns and touch each other', () => {
  const heads = ['客户', '期末欠款账期（天）', '业务员'];
  const values = [
    ['青禾商贸', '35000', '30', '王小明'],
    ['云舟物流', '4200', '60', '李丽'],
    ['海桐建设', '18600', '45', '陈晨'],
  ];
  const rights = [0, 138, 190, 0];
  const tokens = [
    ...heads.map((text, index) => layoutToken(text, [50, 100, 194][index], 85)),
    ...values.flatMap((row, line) =>
      row.map((text, column) =>
        layoutToken(
          text,
          rights[column] ? rights[column] - 5 * text.length : [50, 0, 0, 194][column],
          100 + 15 * line,
        ),
      ),
    ),
  ];
  expect(tablesIn(tokens)[0]).toEqual([['客户', '期末欠款', '账期（天）', '业务员'], ...values]);
});

it('does so below a line that only dates the list', () => {
  const dated = ['日期', '2031-06-06'].map((text, column) => layoutToken(text, 50 + 100 * column, 85));
  expect(tablesIn([...dated, ...rentTokens('pdf-native')])[0].slice(1)).toEqual(RENTS);
});

it('takes joined tokens apart, but only when nothing of their text is lost', () => {
  const members = [
    { text: '甲公司', x: 50, y: 100, width: 30, height: 10 },
    { text: '20%', x: 200, y: 100, width: 15, height: 10 },
  ];
  const joined = layoutToken('甲公司20%', 50, 100, { id: 'a', globalTextStart: 5, assemblyMembers: members });
  const [first, second] = unpackAssemblyMemberTokens([joined]);
  expect(first).toMatchObject({ id: 'a::member-0', ownerTokenId: 'a', globalTextStart: 5, globalTextEnd: 8 });
  expect(second).toMatchObject({ text: '20%', globalTextStart: 8, globalTextEnd: 11, bbox: { x: 200 } });
  expect(second).not.toHaveProperty('assemblyMembers');

  // 甲 公 司 was drawn with blanks that its text doesn't have.
  const drawn = [{ ...members[0], text: '甲 公 司 ' }, members[1]];
  expect(unpackAssemblyMemberTokens([{ ...joined, assemblyMembers: drawn }])).toEqual([first, second]);

  const spaced = { ...joined, text: '甲公司 20%', globalTextStart: undefined };
  expect(() => unpackAssemblyMemberTokens([spaced])).toThrow(/保真断言失败.*（token=a）$/);
  const memberBaseline = (text: string) => text.replace('司2', '司 2');
  expect(unpackAssemblyMemberTokens([spaced], { memberBaseline })[1]).not.toHaveProperty('globalTextStart');
});

it('reads the tokens of a slanted page line by line', () => {
  const place = (text: string, x: number, y: number) => layoutToken(text, x, y);
  const tokens = [place('丙', 300, 104), place('丁', 50, 113), place('甲', 50, 100), place('乙', 170, 102)];
  expect(orderLayoutTokensByPhysicalLine(tokens).map(({ text }) => text)).toEqual(['甲', '乙', '丙', '丁']);
});

it('reads a page of many tokens', () => {
  const row = Array.from({ length: 40 }, (_, index) => String(index * 1000));
  const columns = row.map((_, index) => index * 100);
  const tokens = tableTokens(columns, Array(500).fill(row));
  expect(reconstructVisualTables(tokens)[0].cells).toHaveLength(20_000);
});
