/*
 * Runs small blocks through assemblePdfTextLines, some of them on through groupPdfTextRows, and
 * checks what is joined, kept apart or refused. The block helper gives each piece the same box
 * unless a field is overridden, so in most cases x alone sets the gaps. Where a whole text is
 * expected, it is the result of both steps together.
 */
import { expect, test } from 'vitest';
import type { PdfTextBlock } from '#shared/pdf/source-page.ts';
import { assemblePdfTextLines } from './line-assembly.ts';
import { groupPdfTextRows } from './text-rows.ts';

/**
 * The width stays 10.1 however long the text is: a piece at 0 ends at 10.1, and one at 12 leaves a
 * gap of 1.9.
 */
const block = (text: string, x: number, fields: Partial<PdfTextBlock> = {}): PdfTextBlock => ({
  text,
  x,
  y: 10.1,
  width: 10.1,
  height: 10,
  pageNumber: 1,
  ...fields,
});

test('a line that is drawn letter by letter becomes one block that knows its letters', () => {
  const letters = [...'原告张三诉被告李四'].map((text, index) => block(text, 0.3 + 10.7 * index));
  const [line, ...rest] = assemblePdfTextLines(letters);
  expect(rest).toEqual([]);
  // The ninth letter starts at 0.3 + 8 × 10.7 = 85.9 and ends at 96, so the line is 95.7 wide.
  expect(line).toMatchObject({
    text: '原告张三诉被告李四',
    x: 0.3,
    width: expect.closeTo(95.7),
    assembledItemCount: 9,
  });
  expect(line.assembledMembers?.map(({ x }) => x)).toEqual(letters.map(({ x }) => x));
});

// Some values lie just past a limit for height 10: x 41 leaves a gap of 30.9 where 30 is allowed,
// y 16 shifts the centre by 5.9 against 5.5, and font height 15 differs by 5 against 4.5.
test.each<Partial<PdfTextBlock>>([
  { fontName: 'other' },
  { x: 41 },
  { x: 9 },
  { y: 16 },
  { fontHeight: 15 },
  { sourceRole: 'watermark' },
  { qualitySource: 'ocr' },
  { sourceGroup: 0 },
  { sourceDirection: [0, 1] },
  { vectorTableCell: { tableId: 0, rowIndex: 0, colIndex: 1 } },
])('a neighbour with %o stays apart', (fields) => {
  expect(
    assemblePdfTextLines([block('甲', 0, { sourceDirection: [1, 0] }), block('乙', 12, fields)]),
  ).toHaveLength(2);
});

test.each([
  ['13812345678 35', [block('13812345678', 0), block('35', 30)]],
  ['13812345678', [block('138', 0), block('12345678', 12)]],
  ['35', [block('3', 0), block('5', 30)]],
  // Columns of sums, and one sum in pieces
  ['15,200.00 1,800.00', [block('15,200.00', 0), block('1,800.00', 15)]],
  ['15,200.00 1,800.00', [block('15,200.00', 0), block('1,800.00', 10.2)]],
  ['800 1,300.00', [block('800', 0), block('1,300.00', 14)]],
  ['1,215,200.00', [block('1,2', 0), block('15,200', 10.2), block('.00', 20.4)]],
  // Spread names behind one another, and one that is spread wide
  ['姚远 连战', [block('姚', 0), block('远', 20), block('连', 50), block('战', 70)]],
  // One blank between names and before a unit, and none within an organisation
  ['见证人：富裕 伊凤霞', [block('见证人：富裕', 0), block('伊凤霞', 20)]],
  ['0791-83901188 M：', [block('0791-83901188', 0), block('M：', 19.5)]],
  ['岚峰矿业有限公司', [block('岚峰矿业', 0), block('有限公司', 20)]],
  // A character from another font, which is drawn when the line is done
  [
    '厂长禤伟强在场',
    [block('厂长', 0), block('伟强', 20.2), block('在场', 30.3), block('禤', 10.1, { fontName: 'other' })],
  ],
  ['（有限合伙） 海洋', [block('（有限合伙）', 0), block('海', 30), block('洋', 50)]],
  ['原告张三', [block('原告', 0), block('张', 30), block('三', 60)]],
  // The mark of a footnote
  ['13812345678 1', [block('13812345678', 0), block('1', 12, { height: 6, fontHeight: 6 })]],
  ['13812345678 6222021234567894', [block('13812345678', 0), block('6222021234567894', 16)]],
  [
    '91330212MA1XKT8J3N 91310115MA1K4BT52X',
    [block('91330212MA1XKT8J3N', 0), block('91310115MA1K4BT52X', 30)],
  ],
  ['宁波远航有限公司 上海海澜有限公司', [block('宁波远航有限公司', 0), block('上海海澜有限公司', 35)]],
  ['法定代表人：欧阳修文', [block('法定代表人：', 0), block('欧阳修文', 35)]],
])('pieces on one line are read as %j', (text, blocks) => {
  expect(groupPdfTextRows(assemblePdfTextLines(blocks)).text).toBe(text);
});

test('a block that disagrees with its members is refused', () => {
  // The second block is too far away to join, but it is needed: a single block is returned before
  // the check runs.
  const wrong = block('甲', 0, { assembledMembers: [block('甲', 5)] });
  expect(() => assemblePdfTextLines([wrong, block('乙', 200)])).toThrow('成员几何并集与组装块 bbox 不一致');
});

test('each block learns its place in the page text', () => {
  const blocks = [block('丁', 0, { y: 40 }), block('甲', 0), block('乙', 50), block('丙', 100)];
  expect(groupPdfTextRows(blocks).text).toBe('甲 乙 丙\n丁');
  // The offsets are written into the blocks passed in, which keep their order. 丁 is listed first
  // but starts at 6, after three characters, two blanks and a line break.
  expect(blocks.map(({ textStart }) => textStart)).toEqual([6, 0, 2, 4]);
});
