/*
 * Checks the reading of XLSX files mostly from end to end: a fixture builds an archive in memory,
 * openTablePackage reads it, and the assertions look at the resulting book. Fixtures give just the
 * rows or parts that matter to a test, and a part given by its path stands in for the usual one.
 * Two tests go deeper, one calling formatValue on single values and one calling readXlsx with a
 * hand-made package to watch its progress calls.
 */
import { strToU8, unzipSync, zipSync } from 'fflate';
import { expect, test, vi } from 'vitest';
import type { TableBook } from '#shared/tables/workbook.ts';
import {
  MAIN,
  RELATED,
  relationships,
  type WorkbookFixture,
  workbookOf,
} from '#tests/helpers/documents/xlsx-fixtures.ts';
import { openTablePackage } from '../table-package.ts';
import type { PackageParts } from '../table-source.ts';
import { formatValue } from './number-format.ts';
import { readXlsx } from './read-xlsx.ts';

const SHEET = 'xl/worksheets/sheet1.xml';

// C1 belongs to a shared formula whose master, C2, comes only in the next row, so C1 has to wait
// for it. The master A2&"x" moved up one row gives A1&"x", with the literal at 3 to 6, quotes
// included.
test('reads cells and layout, whatever the prefix', async () => {
  const sheet =
    '<sheetViews><sheetView><pane ySplit="1" state="frozen"/></sheetView></sheetViews>' +
    '<cols><col min="2" max="1000000" hidden="true" width="10"/></cols><sheetData>' +
    '<row r="1" ht="30"><c r="A1" t="s"><v>0</v></c><c r="B1" s="1"><v>45292</v></c><c r="C1"><f t="shared" si="0"/></c></row>' +
    '<row r="2" hidden="1"><c r="A2" t="inlineStr"><is><t>a&amp;<![CDATA[<b]]></t></is></c><c r="B2" t="b"><v>1</v></c>' +
    '<c r="C2"><f t="shared" si="0" ref="C1:C2">A2&amp;"x"</f></c></row></sheetData><mergeCells><mergeCell ref="D4:E5"/></mergeCells>';
  // The pattern matches names in lower case only, so row, c and v get the prefix while sheetData
  // and mergeCells go without: one sheet has both kinds. The <b in the CDATA section stays as it
  // is, because a bracket follows it.
  const prefixed = `<x:worksheet xmlns:x="${MAIN}">${sheet.replace(/<\/?(?=[a-z]+[ >/])/g, '$&x:')}</x:worksheet>`;
  const strings = ['<r><t>张</t></r><r><t>三</t></r><rPh sb="0" eb="1"><t>zhang</t></rPh>'];
  const { book } = await openTablePackage(
    'a.xlsx',
    workbookOf({ rows: '', strings, parts: { [SHEET]: prefixed } }),
  );
  // Cells end at C2, so the 5 rows and columns come from the merged range D4:E5. A height of 30
  // points is 40 pixels. The hidden columns start at the second and are cut off at the sheet's
  // 16384, which leaves 16383. The phonetic zhang isn't part of the text.
  expect(book.sheets[0]).toMatchObject({
    rows: 5,
    cols: 5,
    freezeRows: 1,
    hiddenRows: [1],
    rowHeights: { 0: 40 },
    colWidths: { 1: 75 },
    hiddenCols: { length: 16_383 },
    cells: [
      { display: '张三' },
      { display: '2024-01-01', css: { fontWeight: '700' } },
      { formula: 'A1&"x"', literals: [{ text: 'x', start: 3, end: 6 }], hasCachedResult: false },
      { display: 'a&<b' },
      { display: 'TRUE' },
      { ref: 'C2' },
    ],
  });
  expect(book.sheets[0].cells[0]).not.toHaveProperty('richXml');
  expect(book.warnings).toEqual([expect.stringContaining('名单 包含隐藏内容')]);
});

// Each fixture has one fault, and the text is a piece of the message that the user gets. ZZZ is
// column 18278, beyond the last one, XFD, which is 16384.
test.each<[Partial<WorkbookFixture>, string]>([
  [{ parts: { 'xl/vbaProject.bin': '' } }, '含宏'],
  [{ parts: { 'xl/../a': '' } }, '路径无效'],
  [{ parts: { [SHEET]: '<!DOCTYPE a [<!ENTITY b "c">]><worksheet/>' } }, '外部实体'],
  [{ rows: '<row r="1">' }, 'XML 无效'],
  [{ rows: '<row r="1"><c r="A1"/><c r="A1"/></row>' }, '重复或无序'],
  [{ rows: '<row r="1"><c r="ZZZ1"/></row>' }, '超出 XLSX 范围'],
])('refuses %j', async (fixture, text) => {
  await expect(openTablePackage('a.xlsx', workbookOf({ rows: '', ...fixture }))).rejects.toThrow(text);
});

test('spells out the long whole numbers that were saved with an exponent', async () => {
  // The first two are whole numbers and get all their digits. The third is 123456789012.345, which
  // has a fraction, so it stays as written, as do the very large 1E+30 and the tiny 1E-12.
  const saved = ['4.40304199001011E+017', '6.2284804025648896E+18', '1.23456789012345E+11', '1E+30', '1E-12'];
  const rows = `<row>${saved.map((text) => `<c><v>${text}</v></c>`).join('')}</row>`;
  const { book } = await openTablePackage('a.xlsx', workbookOf({ rows }));
  expect(book.sheets[0].cells.map(({ text }) => text)).toEqual([
    '440304199001011000',
    '6228480402564889600',
    ...saved.slice(2),
  ]);
});

test('finds parts whose names differ in case from what is said of them', async () => {
  // The relationships say Worksheets/Sheet1.xml, while the archive has the part under
  // worksheets/sheet1.xml.
  const named = relationships(['worksheet', 'Worksheets/Sheet1.xml'], ['sharedStrings', 'SharedStrings.xml']);
  const rows = '<row><c t="s"><v>0</v></c></row>';
  const source = workbookOf({
    rows,
    strings: ['<t>张三</t>'],
    parts: { 'xl/_rels/workbook.xml.rels': named },
  });
  expect((await openTablePackage('a.xlsx', source)).book.sheets[0].cells[0].text).toBe('张三');
});

test('finds parts whose paths have backslashes', async () => {
  // Both sides get backslashes, the names in the archive and the target of the relationship. The
  // relationships part is picked out by its name before the change.
  const entries = Object.entries(unzipSync(workbookOf({ rows: '<row r="1"><c r="A1"><v>7</v></c></row>' })));
  const links = strToU8(relationships(['worksheet', 'worksheets\\sheet1.xml']));
  const named = entries.map(([name, data]): [string, Uint8Array] => [
    name.replaceAll('/', '\\'),
    name === 'xl/_rels/workbook.xml.rels' ? links : data,
  ]);
  const { book } = await openTablePackage('a.xlsx', zipSync(Object.fromEntries(named)));
  expect(book.sheets[0].cells[0].text).toBe('7');
});

test('an empty cell of the kind for texts stays empty', async () => {
  // Number('') is 0, so B1 and C1 would show the first string, 张三, if their missing index were
  // taken for a number.
  const rows = '<row r="1"><c r="A1" t="s"><v>0</v></c><c r="B1" t="s"/><c r="C1" t="s"><v/></c></row>';
  const { book } = await openTablePackage('a.xlsx', workbookOf({ rows, strings: ['<t>张三</t>'] }));
  expect(book.sheets[0].cells.map(({ text }) => text)).toEqual(['张三', '', '']);
});

test('lists what people write beside the cells as a last sheet, and only where there is something', async () => {
  const paragraph = (text: string) => `<a:p><a:r><a:t>${text}</a:t></a:r></a:p>`;
  // Gives the words of the added sheet without its first three cells and its first column, so the
  // list goes in pairs of place and text. It is empty when no sheet was added.
  const textsOf = async (fixture: Partial<WorkbookFixture>) => {
    const { sheets } = (await openTablePackage('a.xlsx', workbookOf({ rows: '', ...fixture }))).book;
    const cells = sheets.length > 1 ? sheets[1].cells.slice(3) : [];
    return cells.filter(({ col }) => col > 0).map(({ display }) => display);
  };
  const sheets = (...names: string[]) =>
    `<workbook xmlns:r="r"><sheets>${names.map((name, index) => `<sheet name="${name}" sheetId="${index + 1}" r:id="rId${index + 1}"/>`).join('')}</sheets></workbook>`;
  // The words are reached through a chain of relationships: the workbook names a chart sheet, that
  // a drawing, and the drawing a chart and a diagram.
  const parts = {
    'xl/workbook.xml': sheets('Sheet1', '图表'),
    'xl/_rels/workbook.xml.rels': relationships(
      ['worksheet', 'worksheets/sheet1.xml'],
      ['chartsheet', 'chartsheets/sheet1.xml'],
    ),
    'xl/chartsheets/sheet1.xml': '<chartsheet/>',
    'xl/chartsheets/_rels/sheet1.xml.rels': relationships(['drawing', '../drawings/drawing1.xml']),
    'xl/drawings/drawing1.xml': `<wsDr>${paragraph('说明')}${paragraph('1')}</wsDr>`,
    'xl/drawings/_rels/drawing1.xml.rels': relationships(
      ['chart', '../charts/chart1.xml'],
      ['diagramData', '../diagrams/data1.xml'],
    ),
    'xl/charts/chart1.xml': `<chartSpace>${paragraph('标题')}<strRef><f>Sheet1!A1</f><strCache><pt><v>单元格</v></pt></strCache></strRef></chartSpace>`,
    'xl/diagrams/data1.xml': `<dataModel>${paragraph('流程')}</dataModel>`,
  };
  const after =
    '<autoFilter ref="A1:B2"><filters><filter val="单元格"/></filters></autoFilter><extLst><dataValidation><formula1><f>"李晓梅,赵志强"</f></formula1></dataValidation></extLst>';
  // Missing on purpose are the paragraph 1, the name Sheet1, and 单元格 from the chart's cache and
  // from the filter.
  expect(await textsOf({ after, parts })).toEqual([
    ...['数据验证', '李晓梅,赵志强'],
    ...['图形或文本框', '说明', '图表', '标题', '图形或文本框', '流程'],
    ...['工作表名称', '图表'],
  ]);
  // Everyday words make no sheet even with a month before them, as in 3月工资, while names of persons
  // and companies do.
  const named = (name: string) => textsOf({ parts: { 'xl/workbook.xml': sheets(name) } });
  expect(await Promise.all(['余额', '关联公司', '花名册', '3月工资'].map(named))).toEqual([[], [], [], []]);
  for (const name of ['王建国3月', '高 晓明', '华信公司', '宏远建材有限公司', '【姓名001】'])
    expect(await named(name)).toEqual(['工作表名称', name]);
  // What an office program writes around page numbers by itself is no reason for a sheet.
  const footer = (text: string) =>
    textsOf({
      after: `<headerFooter><oddFooter>${text}</oddFooter></headerFooter>`,
      parts: { 'xl/workbook.xml': sheets('Sheet1') },
    });
  expect(await Promise.all(['第&amp;P页 共&amp;N页', 'Page &amp;P of &amp;N'].map(footer))).toEqual([[], []]);
});

test('refuses what is no archive', async () => {
  await expect(openTablePackage('a.xlsx', Buffer.alloc(99))).rejects.toThrow('无法读取 XLSX');
});

test.each([
  ['110101199003071234', 'yyyy-mm-dd', '110101199003071234'],
  ['42', '000000', '000042'],
  ['0.125', '0.0%', '12.5%'],
  ['1234.5', '[Red]#,##0.00;0', '1,234.50'],
  ['3', '0" day"', '3'],
  ['0.37361111111111112', 'h:mm', '08:58'],
  ['45964.373611111114', 'yyyy/m/d h:mm;@', '2025-11-03 08:58'],
  ['45964.999999', 'yyyy"年"m"月"d"日" hh:mm:ss', '2025-11-04 00:00:00'],
  ['1.1041666666666667', '[h]:mm', '26:30'],
  ['45964', 'm"月"', '2025-11-03'],
  ['45964', '[$-804]aaaa;@', '2025-11-03'],
  ['1234.5', '#,##0.00_);[Red]\\(#,##0.00\\)', '1,234.50'],
  ['12', 'General"元/m"', '12'],
])('shows %s in the format %s', (text, format, shown) => {
  expect(formatValue(text, 'n', format)).toBe(shown);
});

test('a whole number has its plain digits, however a program has written it', async () => {
  // 1.25E1 is 12.5 and so not whole, and it stays as written. 1E300 is whole but stays too, and so
  // does the last cell, 101.0, because its type is text.
  const written = [
    ...['8.6971432E7', '101.0', '-1.5E3', '4.40304199001011E+017', '0.0'],
    ...['1.5', '1.25E1', '1E-3', '1E300'],
  ];
  const rows = `<row>${written.map((value) => `<c><v>${value}</v></c>`).join('')}<c t="str"><v>101.0</v></c></row>`;
  const { book } = await openTablePackage('a.xlsx', workbookOf({ rows }));
  expect(book.sheets[0].cells.map(({ display }) => display)).toEqual([
    ...['86971432', '101', '-1500', '440304199001011000', '0'],
    ...['1.5', '1.25E1', '1E-3', '1E300', '101.0'],
  ]);
});

test('knows the formats that a file names by number alone', async () => {
  const cells = [
    ['20', '0.37361111111111112', '08:58'],
    ['21', '0.5', '12:00:00'],
    ['31', '45964', '2025-11-03'],
    ['32', '0.75', '18:00'],
    ['46', '1.5', '36:00:00'],
  ];
  // The sheet of styles has no numFmts, so the ids alone must tell the format. The cell at
  // position n uses format n. Under id 46 the hours run past a day: 1.5 gives 36:00:00.
  const styles = `<styleSheet xmlns="${MAIN}"><cellXfs>${cells.map(([id]) => `<xf numFmtId="${id}"/>`).join('')}</cellXfs></styleSheet>`;
  const rows = `<row>${cells.map(([, value], index) => `<c s="${index}"><v>${value}</v></c>`).join('')}</row>`;
  const { book } = await openTablePackage('a.xlsx', workbookOf({ rows, parts: { 'xl/styles.xml': styles } }));
  expect(book.sheets[0].cells.map(({ display }) => display)).toEqual(cells.map(([, , shown]) => shown));
});

test('tells after each sheet how many the workbook declares', async () => {
  // No relationship has the id rId9, so the second sheet is declared but can't be read. Progress
  // is therefore called once, with 1 read of 2 declared.
  const sheets = ['rId1', 'rId9'].map((id) => `<sheet name="${id}" sheetId="1" r:id="${id}"/>`).join('');
  const workbook = `<workbook xmlns="${MAIN}" xmlns:r="${RELATED}"><sheets>${sheets}</sheets></workbook>`;
  const files = unzipSync(workbookOf({ rows: '', parts: { 'xl/workbook.xml': workbook } }));
  const parts: PackageParts = {
    entries: new Map(Object.entries(files).map(([name, { length }]) => [name, { size: length }])),
    async *entryStream(name) {
      yield files[name];
    },
  };
  const onSheetProgress = vi.fn();
  const strings = { add() {}, get: () => undefined };
  const book: TableBook = { sourceFingerprint: '', sheets: [], warnings: [], cellCount: 0 };
  await readXlsx(parts, book, { strings, onRows() {}, onSheetProgress });
  expect(onSheetProgress.mock.calls).toEqual([[1, 2]]);
});
