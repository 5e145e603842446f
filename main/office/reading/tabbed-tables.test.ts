/*
 * Checks which tabbed lines `readTabbedTables` takes for a table and which it leaves alone. The
 * tests go through `read`, which turns the cells into short strings of table, row, column and
 * text.
 */
import { expect, test } from 'vitest';
import { readTabbedTables } from './tabbed-tables.ts';
import { normalizeDocxText } from './text-form.ts';

const HEADER = '姓名\t岗位\t实发';

/**
 * Joins the non-blank texts with blank lines, the layout on which the cells' offsets rest, and
 * checks each cell against that body. Tables are numbered from 4.
 */
function read(...texts: string[]): string[] {
  const body = normalizeDocxText(texts.filter((text) => text.trim()).join('\n\n'));
  const paragraphs = texts.map((text) => ({ text, inTable: false }));
  return readTabbedTables(paragraphs, 4).map(({ tableId, rowIndex, colIndex, text, position }) => {
    expect(body.slice(position!.start, position!.end)).toBe(text);
    return `${tableId}/${rowIndex}/${colIndex} ${text}`;
  });
}

test('lines with the same tabs are a table, each cell of which knows its place in the text', () => {
  // Between two words the text has a blank for the tab, and beside a single character nothing.
  expect(read('工资表', '', HEADER, '张 三\t打磨\t4557.5', '李四\t\t5（元）', '批准：王五')).toEqual([
    ...['4/0/0 姓名', '4/0/1 岗位', '4/0/2 实发'],
    ...['4/1/0 张三', '4/1/1 打磨', '4/1/2 4557.5'],
    ...['4/2/0 李四', '4/2/2 5(元)'],
  ]);
  // The last column holds rising numbers like a table of contents, but its heading 金额 is no page
  // number.
  expect(read('户主\t是否\t金额', '甲\t是\t5', '乙\t否\t6')).toHaveLength(9);
});

test('what did not fit in a cell stands below its line, and other headings begin another table', () => {
  const rows = ['王五\t高铁\t318', 'G7671', '赵六\t汽车\t64'];
  expect(read(HEADER, ...rows)).toHaveLength(9);
  // 材料 alone is passed over like G7671; the heading in the line after it starts table 5.
  const tables = read(HEADER, ...rows, '材料', '姓名\t材料\t数量', ...rows).map((cell) => cell[0]);
  expect(new Set(tables)).toEqual(new Set(['4', '5']));
});

// In the contents the last column never falls: 1, 3, 3, 12. The definitions share 指 in each row,
// which leaves two columns that vary, and the indented lines have only one part with text.
test.each([
  ['two lines', [HEADER, '张三\t打磨\t4557.5']],
  ['contents', ['1.\t总则\t1', '1.1\t付款金额\t3', '2.\t违约金\t3', '附件\t报价\t- 12 -']],
  ['numbered clauses', ['1.\t甲方付款500元；', '2.\t乙方交货；', '3.\t争议由法院管辖。']],
  ['definitions', ['“甲方”\t指\t恒达公司', '“乙方”\t指\t云岭公司', '“工程”\t指\t一期工程']],
  ['indented lines', ['\t\t第一', '\t\t第二', '\t\t第三']],
  ['signatures', ['甲方：张三\t\t乙方：李四', '电话：\t\t电话：', '日期：\t\t日期：']],
])('%s are no table', (_, texts) => {
  expect(read(...texts)).toEqual([]);
});
