/*
 * Checks how columns of small made-up sheets are judged, from the text of their cells to the field
 * each column gets. The table cases build a sheet and run the whole structure analysis on it, so
 * headings, title, values and arithmetic all weigh in together. The arithmetic is also tested
 * alone on bare numbers, and the last test reads back the signs and weights behind one verdict.
 */
import { expect, test } from 'vitest';
import { excelAddress } from '#shared/tables/cell-address.ts';
import { emptySheet, type TableSheet } from '#shared/tables/workbook.ts';
import { analyzeExcelSheetStructure } from '../sheet-structure.ts';
import { rolesIn } from './arithmetic.ts';
import { explainColumn } from './explain-columns.ts';

/**
 * Each string is one row split at its commas, so no value may contain one. Rows and columns count
 * from 0, and the name matters: it joins the titles that speak for a column.
 */
function sheetOf(name: string, rows: readonly string[]): TableSheet {
  const plain = { type: 's', styleId: 0, hasCachedResult: true, css: {}, literals: [] };
  const cells = rows.flatMap((line, row) =>
    line
      .split(',')
      .map((text, col) => ({ ...plain, ref: excelAddress(row, col), row, col, text, display: text })),
  );
  return { ...emptySheet('1', name, ''), cells };
}

const fieldsOf = (sheet: TableSheet) => analyzeExcelSheetStructure(sheet).at(-1)?.fields;

test.each([
  {
    name: 'what a household pays, though months head its columns',
    title: '家庭开支',
    rows: ['项目,一月,二月', '房租,2800,2800', '买菜,1260.5,980.3', '水电,310.2,286.4'],
    fields: { 1: '金额', 2: '金额' },
  },
  {
    name: 'a price list whose headings no list of words knows',
    title: '回收报价',
    rows: ['型号,九成新,不通电', 'KX200,1250,300', 'KX300,1480,350', 'KX400,1900,420'],
    fields: { 1: '金额', 2: '金额' },
  },
  {
    name: 'who has bought what, and for how much',
    title: '销售明细',
    rows: [
      '客户,商品,数量,单价,金额',
      '林晓舟,螺栓,20,1.5,30',
      '郑敏,扳手,3,45,135',
      '沈慕云,电钻,2,260.5,521',
    ],
    fields: { 0: '当事人', 1: '商品', 3: '金额', 4: '金额' },
  },
  {
    name: 'marks and days are no money',
    title: '成绩统计',
    rows: ['姓名,语文,数学,出勤天数', '林晓舟,88,92,20', '郑敏,75,81,19', '沈慕云,93,90,21'],
    fields: { 0: '姓名', 1: '无', 2: '无', 3: '无' },
  },
])('columns are judged by what speaks for them together: $name', ({ title, rows, fields }) => {
  // Only the columns listed are compared: 数量 in the sales table may get any field.
  expect(fieldsOf(sheetOf(title, rows))).toMatchObject(fields);
});

test('a column from which masked sums could be worked out holds sums too', () => {
  // In each row the regions add up to the second column: 210 + 190 + 200 = 600.
  const rows = [
    '部门,合计金额,华东,华南,华北',
    '甲,600,210,190,200',
    '乙,915,305,300,310',
    '丙,1230,400,420,410',
  ];
  expect(fieldsOf(sheetOf('表1', rows))).toMatchObject({ 1: '金额', 2: '金额', 3: '金额', 4: '金额' });
});

test('arithmetic shows products, totals and balances, and takes no chance for one', () => {
  // The index in a row serves as column number; of each role only its name is kept, not the
  // columns it goes with.
  const rolesOf = (rows: number[][]) =>
    Object.fromEntries(
      [...rolesIn(rows.map((row) => new Map(row.entries())))].map(([col, roles]) => [col, [...roles.keys()]]),
    );
  expect(
    rolesOf([
      [3, 4, 12],
      [5, 2.5, 12.5],
      [7, 8, 56],
    ]),
  ).toEqual({ 0: ['factor'], 1: ['factor'], 2: ['product'] });
  // A running balance: 900 - 250 = 650, then 650 - 80 = 570. The first row has none before it to
  // check against.
  expect(
    rolesOf([
      [100, 900],
      [250, 650],
      [80, 570],
      [35, 535],
    ]),
  ).toEqual({ 0: ['part'], 1: ['total'] });
  // 1 + 5 = 6 fits in the first row only; 2 + 9 is not 30.
  expect(
    rolesOf([
      [1, 5, 6],
      [2, 9, 30],
      [4, 7, 12],
    ]),
  ).toEqual({});
});

test('the evidence for a column can be read, the heaviest first', () => {
  const sheet = sheetOf('工资表', ['姓名,实发工资', '林晓舟,5200.5', '郑敏,6100']);
  const { kind, headings, evidence } = explainColumn(sheet, { row: 1, col: 1 })!;
  expect({ kind, headings }).toEqual({ kind: 'sum', headings: ['实发工资'] });
  // The weight is the lead over the kind that comes second, not the sign's own weight for sums.
  expect(evidence.find(({ sign }) => sign === 'heading: 金额')?.weight).toBeGreaterThan(0.5);
  expect(explainColumn(sheet, { row: 9, col: 9 })).toBeUndefined();
});
