/*
 * Runs whole Markdown sources through the adapter and compares the tables it finds, written as
 * short strings, with what a reader would see. Lookalikes must give no table at all. The last
 * group goes on to the writer, and back through the column fitting, to check that a mask keeps the
 * drawing aligned and can be undone.
 */
import { describe, expect, test } from 'vitest';
import { MarkdownInputAdapter } from '../markdown-input-adapter.ts';
import { MarkdownSourceWriter } from '../markdown-source-writer.ts';
import { applyPatches } from '../reviewed-document.ts';
import { fitColumns } from './fitted-columns.ts';
import { textOfCell } from './wrapped-cells.ts';

const parse = (source: string) => new MarkdownInputAdapter().parse('a.md', Buffer.from(source));

/** Row by row, as "甲|乙 丙|丁". */
function tablesIn(source: string): string[] {
  return parse(source).sidecar.tables.map(({ cells, rowCount }) =>
    Array.from({ length: rowCount }, (_, row) =>
      cells
        .filter(({ rowIndex }) => rowIndex === row)
        .map((cell) => textOfCell(cell, source))
        .join('|'),
    ).join(' '),
  );
}

/**
 * The phone number is wrapped over two lines of one cell, so it has to be read and masked as
 * 0754-88361725.
 */
const GRID = `+------+---------+
| 姓名 | 电话    |
+======+=========+
| 欧阳 | 0754-8  |
|      | 8361725 |
+------+---------+`;

// In the grid without lines between its rows, "|  |4 |5 |" is a row of its own although its first
// cell is empty: two of three cells are filled, more than half. In GRID the "=" rule forbids that,
// and the half-empty line continues the row above.
test.each([
  [
    'dashes',
    '名册\n\n  姓名   备注\n  ------ ------\n  张三   \\*a\n  李四   \n\n完',
    ['姓名|备注 张三|*a 李四|'],
  ],
  [
    'rows of several lines',
    '  -----------\n  姓名   地址\n  ------ ----\n  张三   甲路\n         1号\n\n  李四   乙路\n  -----------',
    ['姓名|地址 张三|甲路1号 李四|乙路'],
  ],
  ['a grid', GRID, ['姓名|电话 欧阳|0754-88361725']],
  [
    'rows without lines between them',
    '+--+--+--+\n|a |b |c |\n+--+--+--+\n|1 |2 |3 |\n|  |4 |5 |\n+--+--+--+\n|6 |  |7 |\n+--+--+--+',
    ['a|b|c 1|2|3 |4|5 6||7'],
  ],
  ['tabs, right below a title', '名册\n姓名\t电话\n张三\t1\n李四\t2\r\n', ['姓名|电话 张三|1 李四|2']],
  [
    'a code block in a list',
    '- 名册\n\n  ```\n  见下\n  | a | b |\n  |---|---|\n  | * | 1 |\n  ```',
    ['a|b *|1'],
  ],
])('reads a table drawn with %s', (_form, source, tables) => expect(tablesIn(source)).toEqual(tables));

// Each of these resembles a table in one respect only: tabs whose first line holds values instead
// of headings, labels with their values, indented code, boxes beside each other, a single column,
// or text running across the dashes.
test.each([
  '第一章\t1\n第二章\t3\n第三章\t7',
  '2018-2021\t甲公司\t经理\n2015-2018\t乙公司\t会计\n2012-2015\t丙公司\t出纳',
  '公司\t甲公司\n地址\t乙路1号\n电话\t86712345',
  '1.\t甲\t乙\n2.\t丙\t丁\n3.\t戊\t己',
  '```\n\tName\tstring\n\tAge\tint\n\tId\tint\n```',
  '```\n+-----+    +-----+\n| 甲  | -> | 乙  |\n+-----+    +-----+\n```',
  '+------+\n| 注意 |\n+------+',
  '-----\n\n甲 -- 乙\n\n-----',
  '甲乙丙丁戊己\n--- ---\n甲乙丙丁戊己',
])('reads %j as before', (source) => {
  expect(tablesIn(source)).toEqual([]);
});

describe('a mask', () => {
  const mask = '【姓名001】';
  const writeWith = (source: string, original: string) => {
    const parsed = parse(source);
    // The text must be that of a cell in the first table, with its wrapped lines joined.
    const cell = parsed.sidecar.tables[0].cells.find((own) => textOfCell(own, source) === original)!;
    const { scanStart, scanEnd } = cell;
    const operation = { operationId: '1', original, replacement: mask, scanStart, scanEnd };
    const operations = [{ ...operation, region: 'table', entityType: 'name_cn' }];
    const result = new MarkdownSourceWriter().write({ ...parsed, operations });
    expect(result.report).toMatchObject({ passed: true, format: 'preserved' });
    return result.success ? result.source : '';
  };

  test('widens its column, and takes the place of all lines of its cell', () => {
    // The mask is 11 columns wide, as each Chinese character or bracket takes two. With a blank on
    // either side that makes 13, so the border grows from 9 signs to 13. The line that held
    // 8361725 is gone.
    expect(writeWith(GRID, '0754-88361725')).toBe(`+------+-------------+
| 姓名 | 电话        |
+======+=============+
| 欧阳 | 【姓名001】 |
+------+-------------+`);
  });

  test('leaves a table that comes back as it was', () => {
    const source =
      '  姓名            欠款\n  ------------- ------\n  张三            1.50\n  李四           12.00';
    // The mask fits into the 13 dashes of its column, so nothing widens: it takes the place of the
    // name and seven blanks, 4 + 7 = 11 columns.
    const masked = writeWith(source, '张三');
    expect(masked).toBe(source.replace('张三       ', mask));
    const start = masked.indexOf(mask);
    const back = [{ start, end: start + mask.length, text: '张三' }];
    // Restoring the name has to give those seven blanks back, or the amounts would move to the
    // left.
    expect(applyPatches(masked, fitColumns(masked, back))).toBe(source);
  });
});
