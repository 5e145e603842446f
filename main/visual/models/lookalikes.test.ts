/*
 * Draws marks on a sheet, decodes it to pixels and asks isLikeSeal and isLikeSignature about a
 * given box. The confidence of 0.8 lies below the limit of 0.9, so the pixels decide; at 0.95 the
 * same box passes unseen. The order of the drawings matters, as later ones cover earlier ones.
 */
import { expect, test } from 'vitest';
import type { Rect } from '#shared/geometry/boxes.ts';
import { type Draw, drawSheet, seal } from '#tests/helpers/visual-marks.ts';
import { decodeRgb } from '../pixels.ts';
import { isLikeSeal, isLikeSignature } from './lookalikes.ts';

const SHEET = { width: 620, height: 620 };
const ROUND = { x: 200, y: 200, width: 120, height: 120 };
/**
 * Its sides are 30 to 120, a ratio of 0.25 and under the 0.4 of a narrow box.
 */
const CELL = { x: 300, y: 200, width: 30, height: 120 };
const BROWN = '#a0522d';

const ruled =
  (colour: string, ...boxes: Rect[]): Draw =>
  (context) => {
    Object.assign(context, { strokeStyle: colour, lineWidth: 3 });
    for (const { x, y, width, height } of boxes) context.strokeRect(x, y, width, height);
  };
const print: Draw = (context) => {
  context.font = '16px "Noto Sans CJK SC", SimSun, sans-serif';
  context.fillStyle = 'black';
  for (let y = 220; y < 320; y += 25) context.fillText('被告应当支付工资二万元', 180, y);
};
/**
 * The outer rules run from x 100 to 500 at y 200 and 320, past both ends of the cell. isCell wants
 * them unbroken from 270 up to 360, one cell width to either side.
 */
const table = ruled(BROWN, { x: 100, y: 200, width: 400, height: 120 }, CELL);

test.each<[string, boolean, Rect, Draw[]]>([
  ['a seal', true, ROUND, [seal(ROUND)]],
  ['a seal over print', true, ROUND, [print, seal(ROUND)]],
  ['a photocopied seal', true, ROUND, [seal(ROUND, '#444')]],
  ['an emblem behind the text', false, ROUND, [seal(ROUND, '#d7def0'), print]],
  ['a red frame around words', false, ROUND, [print, ruled('#e02020', ROUND)]],
  ['a narrow cell', false, CELL, [table]],
  [
    'the slice of a seal at the edge of its page',
    true,
    { ...ROUND, x: 580, width: 40 },
    [seal({ ...ROUND, x: 580 })],
  ],
])('%s is like a seal: %s', async (_what, expected, box, marks) => {
  const image = await decodeRgb(await drawSheet(marks, SHEET));
  // For the slice, 580 + 40 reaches the sheet's width of 620, so it counts as lying at the edge.
  expect(isLikeSeal(image, { ...box, confidence: 0.8 })).toBe(expected);
  // What the model is sure of stays.
  expect(isLikeSeal(image, { ...box, confidence: 0.95 })).toBe(true);
});

test('a signature leaves most of the paper free, and a portrait doesn’t', async () => {
  const stroke: Draw = (context) => {
    Object.assign(context, { lineWidth: 5, strokeStyle: '#223' });
    context.beginPath();
    context.moveTo(200, 300);
    context.bezierCurveTo(230, 150, 260, 380, 320, 210);
    context.stroke();
  };
  // The paper colour is a median, which falls in the middle of this gradient. Fewer than half of
  // the pixels are within 30 of it, too few for a signature.
  const portrait: Draw = (context) => {
    const shades = context.createLinearGradient(200, 200, 320, 320);
    shades.addColorStop(0, '#fff');
    shades.addColorStop(1, '#124');
    context.fillStyle = shades;
    context.fillRect(200, 200, 120, 120);
  };
  const judge = async (mark: Draw) =>
    isLikeSignature(await decodeRgb(await drawSheet([mark], SHEET)), { ...ROUND, confidence: 0.8 });
  expect([await judge(stroke), await judge(portrait)]).toEqual([true, false]);
});
