/*
 * Checks that a label within the rules of a form counts as text alone, while a closed frame or a
 * pale seal around the same label doesn't. A last test bounds the time spent on a large dark
 * picture.
 */
import { expect, test } from 'vitest';
import { type Draw, drawSheet, seal } from '#tests/helpers/visual-marks.ts';
import { holdsOnlyText } from './own-text.ts';
import { decodeRgb } from './pixels.ts';

const RED = '#800000';
const CELL = { x: 100, y: 100, width: 30, height: 120 };
/**
 * One box for each character that label draws, 45 pixels apart like the baselines.
 */
const TEXTS = [0, 1].map((row) => ({ x: 105, y: 120 + 45 * row, width: 20, height: 22 }));

const label: Draw = (context) => {
  Object.assign(context, { fillStyle: RED, font: '20px "Noto Sans CJK SC", SimSun, sans-serif' });
  for (const [row, character] of [...'备注'].entries()) context.fillText(character, 105, 138 + 45 * row);
};
const ruled =
  (width: number): Draw =>
  (context) => {
    Object.assign(context, { strokeStyle: RED, lineWidth: 2 });
    context.strokeRect(CELL.x, CELL.y, CELL.width, CELL.height);
    // At 400 wide, the horizontal lines run on to x = 500, far beyond the cell's right side at
    // 130. At the cell's own width they end with it.
    context.strokeRect(CELL.x, CELL.y, width, CELL.height);
  };

test.each<[string, boolean, Draw[]]>([
  ['the label of a form', true, [label, ruled(400)]],
  // Its frame ends where the label does.
  ['a name seal', false, [label, ruled(CELL.width)]],
  ['a pale seal over a label', false, [label, ruled(400), seal({ ...CELL, x: 80, width: 70 }, '#f4d0d0')]],
])('%s is nothing but text: %s', async (_what, expected, marks) => {
  const image = await decodeRgb(await drawSheet(marks, { width: 620, height: 400 }));
  // The margin of 6 takes in the frame's strokes, so they must be explained as rules.
  const box = { x: CELL.x - 6, y: CELL.y - 6, width: CELL.width + 12, height: CELL.height + 12 };
  expect(holdsOnlyText(image, box, TEXTS)).toBe(expected);
});

test('a dark picture as large as half a page is looked at in no time', () => {
  const size = { width: 1754, height: 2480 };
  // At 40 all pixels are ink, in runs as long as the image.
  const image = { ...size, data: new Uint8Array(3 * size.width * size.height).fill(40) };
  const startedAt = performance.now();
  expect(holdsOnlyText(image, { x: 100, y: 400, width: 1500, height: 1500 }, TEXTS)).toBe(false);
  expect(performance.now() - startedAt).toBeLessThan(5000);
});
