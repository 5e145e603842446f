/*
 * Small packages are built in memory and read back as flat lists of cells, mostly to pin down what
 * a cell takes from its surroundings. Numbering, merged cells and line ends depend on the table
 * itself. Inherited headings, context and units depend on the paragraphs and tables around it, so
 * the order of the body's entries matters in those tests.
 */
import { expect, test } from 'vitest';
import {
  hyperlink,
  makeDocx,
  packDocx,
  paragraph,
  table,
  textBox,
} from '#tests/helpers/documents/docx-fixtures.ts';
import { extractDocxTableCells } from './docx-tables.ts';

const textsOf = (body: string[]) =>
  extractDocxTableCells(makeDocx({ body })).map(
    ({ tableId, rowIndex, colIndex, text }) => `${tableId}/${rowIndex}/${colIndex} ${text}`,
  );

test('cells are numbered by table, row and grid column; nested tables have records of their own', () => {
  const cell = (properties: string, text: string) =>
    `<w:tc><w:tcPr>${properties}</w:tcPr>${paragraph(text)}</w:tc>`;
  // The empty cell gets no record but still takes two grid columns, which puts 丙 in column 2.
  const spanned = `<w:tbl><w:tr>${cell('<w:gridSpan w:val="2"/>', '')}${cell('', '丙')}</w:tr></w:tbl>`;
  // The nested table is numbered as soon as the one around it is, so it gets 1 and the next table
  // of the body gets 2.
  expect(textsOf([table([['甲', '乙', table(['内'])], '张 三'], ['', '（一）']), spanned])).toEqual([
    '0/0/0 甲乙',
    '0/0/1 张三',
    '0/1/1 (一)',
    '1/0/0 内',
    '2/0/2 丙',
  ]);
});

test('rows and cells of a form stand in its content controls', () => {
  const cell = (text: string) => `<w:tc>${paragraph(text)}</w:tc>`;
  const control = (content: string) => `<w:sdt><w:sdtContent>${content}</w:sdtContent></w:sdt>`;
  const rows = [
    `<w:tr>${cell('姓名')}${control(cell('张三'))}</w:tr>`,
    control(`<w:tr>${cell('月薪')}<w:customXml w:element="a">${cell('9800')}</w:customXml></w:tr>`),
  ];
  expect(textsOf([`<w:tbl>${rows.join('')}</w:tbl>`])).toEqual([
    '0/0/0 姓名',
    '0/0/1 张三',
    '0/1/0 月薪',
    '0/1/1 9800',
  ]);
});

test('the second part of a table that was cut in two has the header of the first, and another table below it none', () => {
  const list = table(['户主', '余额'], ['张三', '3500']);
  const others = [table(['姓名', '王五']), '', table(['目标', '2021'], ['产能', '350'])];
  // An empty paragraph doesn't part two tables, but 说明 does, so 赵六 inherits nothing. The tables
  // between them head themselves: 姓名 is a listed label, and 2021 counts as a year, not as a value.
  const body = [list, '', table(['李四', '4200']), '', ...others, '说明', table(['赵六', '1'])];
  const labels = extractDocxTableCells(makeDocx({ body })).flatMap(({ text, inheritedColumnLabel }) =>
    inheritedColumnLabel ? `${inheritedColumnLabel} ${text}` : [],
  );
  expect(labels).toEqual(['户主 李四', '余额 4200']);
});

// Each case gives the line above, the only row of the table and the headings expected. 资 and （元）
// hold no digit and fill two of three columns, so they complete the headings: 基本工 + 资 = 基本工资. 模块,
// 前端 and 落地 fill all three without a digit and so are a header themselves. A colon in the line, or
// fewer than three texts, rules it out.
test.each([
  ['headings in tabs', ['经手人', '交通费', '住宿费'], ['张三', '318', '276'], '经手人 交通费 住宿费'],
  [
    'their second line in the table',
    ['姓名', '基本工', '实发'],
    ['', '资', '（元）'],
    '姓名 基本工资 实发(元)',
  ],
  ['a table with headings of its own', ['姓名', '部门', '日期'], ['模块', '前端', '落地'], ''],
  ['values', ['姓名：张三', '部门', '日期'], ['甲', '2', '3'], ''],
  ['other columns', ['姓名', '部门'], ['甲', '2', '3'], ''],
])('the line above a table may head it: %s', (_, line, row, headings) => {
  // Only the last line of the paragraph can hold headings, so the break keeps 处理如下： with its colon
  // out of them. The tab before the first heading is trimmed away and adds no column.
  const inTabs = line.flatMap((text) => ['<w:r><w:tab/></w:r>', text]);
  const above = paragraph('处理如下：', '<w:r><w:br/></w:r>', ...inTabs);
  const cells = extractDocxTableCells(makeDocx({ body: [above, table(row)] }));
  expect((cells[0].headingsAbove ?? []).map(({ text }) => text).join(' ')).toBe(headings);
});

test('a cell reads in document order, whatever surrounds its pieces', () => {
  const linked = paragraph('邮箱', hyperlink('mailto:a@b.cn', 'a@b.cn'), '，电话见下');
  expect(textsOf([table([[linked]])])).toEqual(['0/0/0 邮箱a@b.cn，电话见下']);
});

test('a value ends where a line below it begins with a label, and goes on over any other line end', () => {
  const broken = paragraph(
    '<w:r><w:t>住址：海州市</w:t><w:br/><w:t>锦绣路8号</w:t><w:br/><w:t>目前情况：在职</w:t></w:r>',
  );
  // In the last cell 维修 and 基金 are first joined into a listed label, and only then is the line end
  // before it kept. 已核对 stays on its own line, as no colon or bracket follows 维修 directly.
  expect(
    textsOf([
      table([
        ['现居地址：海州市', '目前情况（必填）：在职'],
        [broken],
        ['欧阳', '建国'],
        ['姓名：欧阳', '建国', '性别：男'],
        ['已核对', '维修', '基金（元）：45600'],
      ]),
    ]),
  ).toEqual([
    '0/0/0 现居地址：海州市\n目前情况(必填)：在职',
    '0/0/1 住址：海州市锦绣路8号\n目前情况：在职',
    '0/0/2 欧阳建国',
    '0/0/3 姓名：欧阳建国\n性别：男',
    '0/0/4 已核对\n维修基金(元)：45600',
  ]);
});

test('a vertical merge repeats the text of its first cell, but not over what stands hidden in it', () => {
  const cell = (merge: string, text: string, span = 1) =>
    `<w:tc><w:tcPr><w:gridSpan w:val="${span}"/>${merge}</w:tcPr>${paragraph(text)}</w:tc>`;
  const start = '<w:vMerge w:val="restart"/>';
  // The second merge starts without text, so its continuation in row 1 has nothing to repeat and
  // gets no record. In row 2 an unmerged cell closes column 0 only, and column 1 still repeats 张三.
  // The hidden 13750 is read as a cell of its own.
  const rows = [
    cell(start, '张三', 2) + cell(start, ''),
    cell('<w:vMerge/>', '', 2) + cell('<w:vMerge/>', ''),
    cell('', '') + cell('<w:vMerge w:val="continue"/>', ''),
    cell('', '李四') + cell('<w:vMerge/>', '13750'),
  ];
  const xml = `<w:tbl>${rows.map((row) => `<w:tr>${row}</w:tr>`).join('')}</w:tbl>`;
  const cells = extractDocxTableCells(makeDocx({ body: [xml] }));
  const merged = { source: 'docx', tableId: 0, text: '张三' };
  const continuation = { ...merged, rowSpan: 1, isMergedContinuation: true };
  // A rowSpan of 2 marks the start of a merge, however many rows it covers.
  expect(cells).toEqual([
    { ...merged, rowIndex: 0, colIndex: 0, rowSpan: 2, colSpan: 2 },
    { ...continuation, rowIndex: 1, colIndex: 0, colSpan: 2, mergeOwnerRowIndex: 0 },
    // Its merge began in the column before.
    { ...continuation, rowIndex: 2, colIndex: 1, colSpan: 1 },
    { ...merged, text: '李四', rowIndex: 3, colIndex: 0, rowSpan: 1, colSpan: 1 },
    { ...merged, text: '13750', rowIndex: 3, colIndex: 1, rowSpan: 1, colSpan: 1 },
  ]);
});

test('a table knows the last three paragraphs before it, also inside cells and text boxes', () => {
  const body = [
    ...['一', '二', '', '三', '四'],
    table([['五', table(['内'])]]),
    paragraph(textBox('六', table(['框']))),
    '七',
    table(['末']),
  ];
  const contexts = new Map(
    extractDocxTableCells(makeDocx({ body })).map(({ text, tableContextBefore }) => [
      text,
      tableContextBefore,
    ]),
  );
  // The empty paragraph isn't counted. Inside a cell or text box the list goes on from the
  // paragraphs outside: 五 pushes 二 out for the nested table.
  expect(contexts.get('五')).toBe('二\n三\n四');
  expect(contexts.get('内')).toBe('三\n四\n五');
  expect(contexts.get('框')).toBe('三\n四\n六');
  expect(contexts.get('末')).toMatch(/^三\n四|^四\n/);
  const long = makeDocx({ body: ['长'.repeat(700), table(['甲'])] });
  // The cut keeps the end of the text, which is nearest to the table.
  expect(extractDocxTableCells(long)[0].tableContextBefore).toHaveLength(600);
});

test('the paragraph below a table may give its unit, unless the one above has said what was counted', () => {
  // 单位：人 stands above the first table, so 单位：万元 below it gives no unit. 丙, 丁 and 戊 then push 单位：万元
  // out of the three paragraphs that the second table knows, and the note below that table can
  // count, even past an empty paragraph.
  const body = [
    '单位：人',
    table([['甲']]),
    '单位：万元',
    '丙',
    '丁',
    '戊',
    table([['乙']]),
    '',
    '注：单位均为元',
  ];
  const units = extractDocxTableCells(makeDocx({ body })).map(({ unitOutside }) => unitOutside);
  expect(units).toEqual([undefined, '元']);
});

test('a package without a document has no tables; a damaged one is an error', () => {
  // No main part, or a main part without a body, gives an empty list; an unclosed element or a
  // file that is no ZIP throws instead.
  expect(extractDocxTableCells(packDocx({ 'other.xml': '<a/>' }))).toEqual([]);
  expect(extractDocxTableCells(packDocx({ 'word/document.xml': '<w:document/>' }))).toEqual([]);
  expect(() => extractDocxTableCells(packDocx({ 'word/document.xml': '<w:document>' }))).toThrow();
  expect(() => extractDocxTableCells(Buffer.from('no package'))).toThrow();
});
