/*
 * Builds small pages from texts with given places and checks which blocks the layout makes of
 * them: tables, fields or paragraphs. Units are numbered in the order of the given lines, so the
 * expected ids follow from positions in the input. Two tests go below the layout, to the grouping
 * of rows and to the index of sensitive texts, because the blocks carry no text in which a wrong
 * blank would show.
 */
import { expect, test } from 'vitest';
import { documentOfLines, type TextLine, widthOfText } from '#tests/helpers/documents/canonical-lines.ts';
import { layoutItemsFromUnits } from './layout-items.ts';
import { groupLayoutRows } from './layout-rows.ts';
import { buildSensitiveBoundaryIndex, joinFormsSensitiveText } from './sensitive-boundary.ts';
import { buildCanonicalStructureLayout } from './structure-layout.ts';

type Grid = readonly (readonly string[])[];

const gridOf = (rowCount: number, colCount: number, text: string): Grid =>
  Array.from({ length: rowCount }, () => Array.from({ length: colCount }, () => text));

/** Texts in rows and columns; ruled ones know their cells. */
function gridLines(grid: Grid, isRuled = false): TextLine[] {
  // The first row sets the column count for the whole grid, so a grid needs at least one row, and
  // its rows must be equally long.
  const [{ length: colCount }] = grid;
  // The width stays 450 however many columns there are: 4 columns stand 112.5 apart, 20 only 22.5.
  const distance = 450 / colCount;
  return grid.flatMap((row, rowIndex) =>
    row.map((text, colIndex): TextLine => {
      const [x, y, size] = [72 + distance * colIndex, 100 + 20 * rowIndex, 8];
      const bbox = { x, y, width: distance, height: 20 };
      const table = { tableId: 0, rowCount: grid.length, colCount, tableBBox: { ...bbox, width: 450 } };
      const vectorTableCell = { ...table, rowIndex, colIndex, rowSpan: 1, colSpan: 1, bbox };
      // Without ruling a unit knows nothing of its cell, and a table can be found only by how its
      // texts line up.
      return { text, x, y, size, unit: isRuled ? { structure: { pdf: { vectorTableCell } } } : {} };
    }),
  );
}

// Alignment alone doesn't make a table: 11 unruled columns, labels with values and paired headings
// line up just as well. Ruled cells make one even with 20 columns.
test.each<[string, Grid, boolean, boolean]>([
  ['a ruled table of 20 columns', gridOf(3, 20, '甲'), true, true],
  ['aligned texts in 4 columns', gridOf(3, 4, '甲乙'), false, true],
  ['aligned texts in 11 columns', gridOf(3, 11, '甲'), false, false],
  ['labels with their values', gridOf(3, 2, '甲方：').map(([label]) => [label, '某公司']), false, false],
  ['headings in two columns', gridOf(3, 2, '第一章'), false, false],
])('%s', (_, grid, isRuled, isTable) => {
  const blocks = buildCanonicalStructureLayout(documentOfLines(gridLines(grid, isRuled)));
  const tables = blocks.filter(({ kind }) => kind === 'table');
  expect(tables).toHaveLength(isTable ? 1 : 0);
  for (const { table } of tables) {
    expect(table).toMatchObject({ rowCount: grid.length, colCount: grid[0].length });
    // Cells are expected row by row: with 4 columns, row 1 and column 2 hold unit-6.
    expect(table?.cells.map(({ unitIds }) => unitIds)).toEqual(
      grid.flat().map((_text, at) => [`unit-${at}`]),
    );
  }
});

test('fields that stand side by side are blocks of their own', () => {
  const [left, right] = ['姓名：张三', '职务：经理'];
  const beside = { text: right, x: 300, y: 100 };
  // A change of font inside a text makes no second field.
  const pieces = [left.slice(0, 1), left.slice(1)].map((text, at) => ({ text, x: 72 + 12 * at, y: 100 }));
  const blocks = buildCanonicalStructureLayout(documentOfLines([...pieces, beside]));
  expect(blocks.map(({ blockId, kind, unitIds }) => [blockId, kind, unitIds])).toEqual([
    ['page-1-block-0', 'field', ['unit-0', 'unit-1']],
    ['page-1-block-1', 'field', ['unit-2']],
  ]);
});

test.each([
  ['双方在平等自愿的基础上，'.repeat(3), 1],
  [`${'甲'.repeat(34)}（车牌`, 1],
  ['原告张三，', 2],
])('"%s" and a line with a colon below it are %i block(s)', (line, count) => {
  // The middle line has a colon and could pass for a field. It has to join a line of 36 or 37
  // characters above it, but not one of 5, which ends too early to run on.
  const texts = [line, '就租赁事宜达成如下协议：甲', `${'甲'.repeat(35)}。`];
  const lines = texts.map((text, at) => ({ text, x: 72, y: 100 + 18 * at }));
  const blocks = buildCanonicalStructureLayout(documentOfLines(lines));
  // The index of the block that holds the middle line shows whether it was joined: 0 with the line
  // above, 1 in a block of its own.
  expect(blocks.findIndex(({ unitIds }) => unitIds.includes('unit-1'))).toBe(count - 1);
});

test('a mask leaves no gap where digits in another font went with their text', () => {
  const pieces = [
    { text: '租金为***', x: 72, y: 100 },
    { text: '', x: 127, y: 100.1 },
    { text: '（含税）', x: 169, y: 100 },
  ];
  const document = documentOfLines(pieces);
  // Its place is that of "118,250".
  document.units[1].anchors[0].rects![0].width = 40;
  // The empty piece now reaches from 127 to 167, which leaves 2 before the next one, and only a
  // gap above 2 counts. The empty index can't add a blank either.
  const [row] = groupLayoutRows(layoutItemsFromUnits(document), buildSensitiveBoundaryIndex([]));
  expect(row.text).toBe('租金为***（含税）');
});

test('pieces that no longer make up their line are refused', () => {
  const text = '甲方乙方';
  const members = ['甲方', '丙方'].map((piece, at) => {
    return { text: piece, x: 72 + 24 * at, y: 100, width: widthOfText(piece), height: 12 };
  });
  // The pieces are as long as the text, four characters, and differ in one, so comparing lengths
  // would not be enough.
  const document = documentOfLines([{ text, unit: { structure: { pdf: { assemblyMembers: members } } } }]);
  expect(() => buildCanonicalStructureLayout(document)).toThrow('成员文本拼接与块文本不一致（token=unit-0）');
});

test.each([
  ['联系王小', '明先生', true],
  ['联系王小 ', '明先生', false],
  ['联系王', '大明', false],
  // As it is written in Markdown, and long after the place where a text can begin.
  [`${'甲'.repeat(5000)}SK\\-`, '２０24号', true],
  ['SK–2', '024', true],
  [`${'甲'.repeat(500)}SK${'\u200B'.repeat(99)}`, '-2024', true],
])('%s + %s', (left, right, isFormed) => {
  // "明" is too short to be cut and adds nothing to the index. The longest text has 7 characters,
  // so the first look takes 2 * (7 + 8) = 30 from each side; the 99 invisible characters make it
  // double that to 120 before "SK" comes into view.
  const index = buildSensitiveBoundaryIndex(['王小明', 'SK-2024', '明']);
  expect(joinFormsSensitiveText(left, right, index)).toBe(isFormed);
});

test('a table without lines ends at a text that runs across its columns', () => {
  const table = gridLines(gridOf(3, 4, '甲乙'));
  const below = ['以上款项均已核对无误，双方对此没有任何争议，特此说明并签字', '确认为准。'];
  // These stand at x 72 and 297, exactly where the first and third columns of the table begin, and
  // still must not be drawn into it.
  const signatures = ['签字：覃玉梅', '日期：五月'].map((text, at) => ({ text, x: 72 + 225 * at, y: 210 }));
  const texts = below.map((text, at) => ({ text, x: 72, y: 160 + 20 * at }));
  const blocks = buildCanonicalStructureLayout(documentOfLines([...table, ...texts, ...signatures]));
  expect(blocks.map(({ kind, unitIds }) => [kind, unitIds.length])).toEqual([
    ['table', 12],
    ['paragraph', 2],
    ['field', 1],
    ['field', 1],
  ]);
});
