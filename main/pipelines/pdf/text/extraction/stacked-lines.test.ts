/*
 * Checks that characters recognised one below the other become one line, and that columns of
 * tables and forms stay as they are.
 */
import { expect, test } from 'vitest';
import { joinStackedLines } from './stacked-lines.ts';

const line = (text: string, x: number, y: number) => ({
  text,
  bbox: { x, y, width: 15 * text.length, height: 24 },
});
/**
 * Boxes are 24 high, so a step of 30 is 1.25 sizes and can be joined, while 60 is 2.5 and too far.
 */
const column = (text: string, x: number, step: number) =>
  [...text].map((char, at) => line(char, x, 50 + step * at));
const PARAGRAPH = [line('本合同一式两份', 100, 60), line('双方各执一份', 100, 140)];

test.each([
  ['a name that runs down the page', [...column('证人欧阳建国', 300, 30), ...PARAGRAPH], ['证人欧阳建国']],
  [
    'two such lines',
    [...column('欧阳建国', 300, 30), ...column('司徒浩然', 260, 33)],
    ['欧阳建国', '司徒浩然'],
  ],
  [
    'a column of a table',
    [...column('男女男男', 300, 30), ...[50, 80, 110, 140].map((y) => line('张三丰', 100, y))],
    [],
  ],
  ['the rows of a form', column('有无有无', 300, 60), []],
])('one line for each character: %s', (_, lines, expected) => {
  const read = joinStackedLines(lines);
  expect(read.filter(({ charBoxes }) => charBoxes).map(({ text }) => text)).toEqual(expected);
  // Joining may neither lose nor repeat a character.
  expect(read.map(({ text }) => text).join('')).toHaveLength(lines.map(({ text }) => text).join('').length);
});
