/*
 * Follows text from its place on a page to the string that is read. Where the reading of cells is
 * tested, blocks carry their cell from the start, and groupPdfTextRows alone chooses newline,
 * blank or nothing between them. Where the cells themselves are tested, placeInCells gets its
 * blocks and a small finder that looks boxes up in a list. The test of digit boxes runs both,
 * cells first, because the rows are built from the cell written into each block.
 */
import { expect, test } from 'vitest';
import { cornersOf } from '#shared/geometry/box-math.ts';
import type { Rect } from '#shared/geometry/boxes.ts';
import type { PdfTextBlock, VectorTableCell } from '#shared/pdf/source-page.ts';
import { placeInCells } from './table-cells.ts';
import { groupPdfTextRows } from './text-rows.ts';

const SIZE = 10;

function cellAt(colIndex: number, x: number, width: number): VectorTableCell {
  return { tableId: 0, rowIndex: 0, colIndex, bbox: { x, y: 0, width, height: 100 } };
}

/** The lines of one cell, the first of which leaves so much room. */
function readCell(room: number, lines: string[]): string {
  const widthOf = (text: string) =>
    [...text].reduce((width, char) => width + (char > '\u00FF' ? SIZE : SIZE / 2), 0);
  // The text begins 5 behind the left border, and 5 plus the room stay free on the right. roomIn
  // takes those 5 off both sides, so for the first line it gives exactly the room asked for.
  const vectorTableCell = cellAt(0, 0, widthOf(lines[0]) + 10 + room);
  const blocks = lines.map((text, row): PdfTextBlock => {
    const rect = { x: 5, y: 5 + 12 * row, width: widthOf(text), height: SIZE };
    return { text, ...rect, pageNumber: 1, vectorTableCell };
  });
  return groupPdfTextRows(blocks).text;
}

// With no room left, width would join every pair, so the characters must keep them apart: two
// lines of equal length from ten characters on, an amount closed by its decimals, or what can't go
// on a mail address. The 123 still joins the card above it, being neither as long nor behind a
// complete number.
test.each([
  ['telephones of two people', ['13766554433', '18977102836']],
  ['cards, one of them longer than the cell,', ['6222021234567894', '6217001234567890', '123']],
  ['amounts', ['11,110.50', '2,469.00']],
  ['a mail address and an account', ['lin.yue@example.cn', 'lin_yue88']],
  ['a mail address with any ending and a telephone', ['lin.yue@example.io', '13766554433']],
])('%s that fill a cell are two texts', (_name, [first, ...second]) => {
  expect(readCell(0, [first, ...second])).toBe(`${first}\n${second.join('')}`);
});

// Seven digits below 13010319880 make it the start of an identity number, not a whole mobile
// number. The 3 can't leave its comma behind: together they need 1.6 heights, about 16, and only
// 12 are free.
test.each([
  ['which begins like a mobile number', 0, ['13010319880', '5061237']],
  ['before a mark that can not begin a line', 12, ['联系电话1376655443', '3，已经核实']],
  ['a mail address, cut before a wide letter', 5, ['lin.yue@exa', 'mple.cn']],
  ['a word that is longer than the cell', 0, ['Shenzhe', 'n']],
  ['a mail address, cut before its end', 0, ['lin.yue@example.com', '.cn']],
  ['a name that is written downwards, with room beside it', 30, ['李', '少', '恒']],
])('a value goes on in the next line of its cell, %s', (_name, room, lines) => {
  expect(readCell(room, lines)).toBe(lines.join(''));
});

test('words of a cell that wraps keep their blank', () => {
  // A blank and "No." would need 4 × 0.6 × 10 = 24, and nothing is free; "Maria" would need 36 and
  // has 60, so its break is meant.
  expect(readCell(0, ['Passport', 'No.'])).toBe('Passport No.');
  expect(readCell(60, ['Anna', 'Maria'])).toBe('Anna\nMaria');
});

test('digits with a box each are one number, though recognition puts some across two of them', () => {
  const digits = '13766554433';
  const cells = Array.from(digits, (_, at) => cellAt(at, 20 * at, 20));
  const cellOf = ({ x, width }: Rect) =>
    cells.find(({ bbox }) => x >= bbox!.x - 1 && x + width <= bbox!.x + bbox!.width + 1);
  // The third box spans 32 to 52. Its middle half, 37 to 47, fits neither cell, so the digit stays
  // with the one before: column 1 holds "37" and column 2 nothing. The run is unbroken all the
  // same, as a text of two digits counts for two columns.
  const sourceCharBoxes = Array.from(digits, (char, at) => ({
    char,
    bbox: cornersOf({ x: 20 * at - (at === 2 ? 8 : 0), y: 0, width: 20, height: 20 }),
  }));
  const line = { text: digits, x: 0, y: 0, width: 220, height: 20, pageNumber: 1, sourceCharBoxes };
  expect(groupPdfTextRows(placeInCells([line], cellOf)).text).toBe(digits);
});

test('a text that stands mostly in one cell and ends in the next is parted', () => {
  const cells = [cellAt(0, 0, 60), cellAt(1, 60, 20)];
  // Like the finder of real pages, by where most of a text stands.
  const cellOf = ({ x, width }: Rect) => cells.find(({ bbox }) => x + width / 2 < bbox!.x + bbox!.width);
  // The blank reaches over the line between the cells.
  const advances = [...Array<number>(9).fill(5), 20, 5];
  const line = { text: '10,000.00 8', x: 5, y: 0, width: 70, height: 10, pageNumber: 1, advances };
  const placed = placeInCells([line], cellOf);
  // A blank stays in the part before it, hence the trim.
  expect(placed.map(({ text, vectorTableCell: cell }) => [text.trim(), cell])).toEqual([
    ['10,000.00', cells[0]],
    ['8', cells[1]],
  ]);
});

test('so are numbers of which recognition has made one, with blanks between them and a border for a character', () => {
  const cells = [cellAt(0, 0, 150), cellAt(1, 150, 110)];
  const cellOf = ({ x, width }: Rect) => cells.find(({ bbox }) => x + width / 2 < bbox!.x + bbox!.width);
  const sourceCharBoxes = Array.from('110101199003071138123456|', (char, at) => ({
    char,
    bbox: cornersOf({ x: 10 * at, y: 0, width: 10, height: 12 }),
  }));
  // The blanks have no boxes: 27 characters stand against 25. The comparison passes only once
  // blanks between digits are dropped, and the parts are then spelt from the boxes.
  const text = '110101199 003071 138123456|';
  const line = { text, x: 0, y: 0, width: 250, height: 12, pageNumber: 1, sourceCharBoxes };
  expect(placeInCells([line], cellOf).map((part) => part.text)).toEqual(['110101199003071', '138123456']);
});

test('a digit at the edge of a cell stays with its number, one of the next cell does not', () => {
  const cells = [cellAt(0, 0, 44), cellAt(1, 44, 60)];
  const cellOf = ({ x, width }: Rect) => cells.find(({ bbox }) => x + width / 2 < bbox!.x + bbox!.width);
  const read = (text: string, lastAt: number) => {
    const sourceCharBoxes = Array.from(text, (char, at) => ({
      char,
      bbox: cornersOf({ x: at === text.length - 1 ? lastAt : 10 * at, y: 0, width: 10, height: 12 }),
    }));
    const line = { text, x: 0, y: 0, width: lastAt + 10, height: 12, pageNumber: 1, sourceCharBoxes };
    return placeInCells([line], cellOf).map((part) => part.text);
  };
  // The middle of the 0 is at 45, behind the border at 44, but its step of 10 is no longer than
  // that between the digits before it. At 60 the step is 30, more than 1.4 × 10, and the 8 is
  // parted.
  expect(read('39.50', 40)).toEqual(['39.50']);
  expect(read('39.58', 60)).toEqual(['39.5', '8']);
});

test('a text that is longer than its cell runs on over the border, also where its font changes', () => {
  const cells = [cellAt(0, 0, 84), cellAt(1, 84, 104), cellAt(2, 188, 60)];
  const cellOf = ({ x, width }: Rect) => cells.find(({ bbox }) => x + width / 2 < bbox!.x + bbox!.width);
  const line = { y: 0, height: 10, pageNumber: 1, qualitySource: 'native_text' as const };
  // The last 8 has its middle at 85.5, past the border at 84, and is kept by its even distance
  // from the digits before. 号 begins 0.2 behind it and inherits its cell, though by its own middle
  // it would fall into the second.
  const blocks = [
    { ...line, text: '中山西路1288', x: 28, width: 60, advances: [10, 10, 10, 10, 5, 5, 5, 5] },
    { ...line, text: '号新联大厦', x: 88.2, width: 50 },
    { ...line, text: '13766554433', x: 190, width: 55 },
  ];
  expect(placeInCells(blocks, cellOf).map(({ vectorTableCell: cell }) => cell?.colIndex)).toEqual([0, 0, 2]);
});

test('a table in a cell is read row by row where its cell is', () => {
  const blockAt = (text: string, x: number, y: number, vectorTableCell?: VectorTableCell): PdfTextBlock => {
    const width = 10 * text.length;
    return { text, x, y, width, height: SIZE, pageNumber: 1, vectorTableCell };
  };
  const outer = { tableId: 0, tableBBox: { x: 0, y: 0, width: 400, height: 120 } };
  const inner = { tableId: 1, tableBBox: { x: 60, y: 20, width: 200, height: 60 } };
  const cell = (
    table: typeof outer,
    rowIndex: number,
    colIndex: number,
    [x, y, width, height]: number[],
  ) => ({
    ...table,
    rowIndex,
    colIndex,
    bbox: { x, y, width, height },
  });
  const rows = [0, 1].flatMap((row) => {
    const [y, height] = [20 + 30 * row, 30];
    const name = cell(inner, row, 0, [60, y, 50, height]);
    const place = cell(inner, row, 1, [110, y, 50, height]);
    return [
      blockAt(['林晓舟', '郑敏'][row], 65, y + 2, name),
      blockAt('青禾市青', 115, y + 2, place),
      blockAt('溪区', 115, y + 16, place),
    ];
  });
  // The outer table has no text in column 1 of its middle row. The inner one goes there by its
  // place, before the cell at 300, although its blocks come last in the list.
  const blocks = [
    blockAt('名单', 5, 5, cell(outer, 0, 0, [0, 0, 400, 18])),
    blockAt('成员', 5, 25, cell(outer, 1, 0, [0, 18, 50, 70])),
    blockAt('保密', 310, 25, cell(outer, 1, 2, [300, 18, 100, 70])),
    blockAt('说明', 5, 100, cell(outer, 2, 0, [0, 88, 400, 32])),
    ...rows,
  ];
  expect(groupPdfTextRows(blocks).text).toBe(
    '名单\n成员\n林晓舟 青禾市青溪区\n郑敏 青禾市青溪区\n保密\n说明',
  );
});

test('a number in the next line belongs to the label that ends the one above', () => {
  const blockAt = (text: string, x: number, y: number) => {
    return { text, x, y, width: 10 * text.length, height: SIZE, pageNumber: 1 };
  };
  const line = ['医院：青禾市第一医院', '病案号：', '医保卡号：'].map((text, at) =>
    blockAt(text, 120 * at, 0),
  );
  // Without cells, only the distance of 15 makes a new row, so the number follows the last label
  // although it stands under the first.
  expect(groupPdfTextRows([...line, blockAt('A01234567', 0, 15)]).text).toMatch(/医保卡号：\nA01234567$/);
});
