/*
 * Checks when findBoxedNumbers joins figures spread over separate cells into one number, and when
 * it leaves them alone. Each case builds a body of label and pieces parted by blank lines, with
 * the offsets of the cells in it.
 */
import { expect, test } from 'vitest';
import { findBoxedNumbers } from './boxed-numbers.ts';

test.each([
  ['身份证号码', '330106199207152611', 1],
  // Without a label only the check digit tells it from any other figures.
  ['备注', '33010619920715261X', 1],
  ['备注', '330106199207152611', 0],
])('behind %s a number in boxes, %s, is found %s times', (label, number, times) => {
  const body = [label, ...number].join('\n\n');
  const first = label.length + 2;
  // Two line breaks follow each figure but the last, so after a label of two characters the cells
  // start at 4, 7, 10 and so on.
  const cells = [...number].map((_, at) => ({ start: first + 3 * at, end: first + 3 * at + 1 }));
  const boxed = { type: 'id_card', position: { start: first, end: body.length } };
  expect(findBoxedNumbers(body, cells)).toMatchObject(Array(times).fill(boxed));
});

test.each([
  ['账号', ['6217', '2033', '4000'], 1],
  ['联系电话', ['138', '0013', '8000'], 1],
  // Its balances, and what was sold
  ['现金账户', ['1200', '1350', '1410'], 0],
  ['手机', ['1380', '1350', '1410'], 0],
])('behind %s, the groups %s are %s number', (label, groups, times) => {
  const body = [label, ...groups].join('\n\n');
  // The first place found counts, so no group may also occur earlier in the body.
  const cells = groups.map((group) => ({
    start: body.indexOf(group),
    end: body.indexOf(group) + group.length,
  }));
  const position = { start: cells[0].start, end: body.length };
  expect(findBoxedNumbers(body, cells)).toMatchObject(Array(times).fill({ position }));
});
