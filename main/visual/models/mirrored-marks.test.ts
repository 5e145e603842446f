/*
 * Draws sheets with known marks, decodes them to RGB and checks the verdict of the two mirror
 * judges against the expected one. The corner cases share one ornament, drawn bare or with a seal
 * over it, and add seals without an ornament. The flourish case sets a symmetrical curve against a
 * signature in the same box.
 */
import { expect, test } from 'vitest';
import { type Draw, drawSheet, seal, signature } from '#tests/helpers/visual-marks.ts';
import { decodeRgb } from '../pixels.ts';
import { isCornerOrnament, isFlourish } from './mirrored-marks.ts';

const SHEET = { width: 1000, height: 700 };
const CORNER = { x: 30, y: 30, width: 120, height: 120 };

/** A scroll, a leaf and a dot in each corner. */
const frame: Draw = (context) => {
  Object.assign(context, { strokeStyle: '#b08050', fillStyle: '#b08050', lineWidth: 4 });
  // Directions from a corner into the sheet. Scaling by -1 mirrors the same strokes: a local x of
  // 5 lands at 35 on the left and at 965 on the right.
  for (const [across, down] of [
    [1, 1],
    [-1, 1],
    [1, -1],
    [-1, -1],
  ]) {
    context.save();
    context.translate(across > 0 ? 30 : SHEET.width - 30, down > 0 ? 30 : SHEET.height - 30);
    context.scale(across, down);
    context.beginPath();
    context.moveTo(5, 110);
    context.bezierCurveTo(90, 90, 10, 20, 115, 8);
    context.stroke();
    context.beginPath();
    context.ellipse(35, 30, 26, 9, 0.9, 0, 2 * Math.PI);
    context.fill();
    context.fillRect(70, 55, 12, 12);
    context.restore();
  }
};
const flourish: Draw = (context) => {
  context.lineWidth = 5;
  for (const across of [-1, 1]) {
    context.beginPath();
    context.moveTo(500, 340);
    // Both halves leave the sheet's middle, x = 500, and end equally far from it, at 310 and 690.
    context.bezierCurveTo(500 + 60 * across, 250, 500 + 90 * across, 430, 500 + 190 * across, 310);
    context.stroke();
  }
};

test.each<[string, boolean, Draw[]]>([
  ['an ornament', true, [frame]],
  ['a seal on an ornament', false, [frame, seal(CORNER)]],
  ['a pale seal on an ornament', false, [frame, seal(CORNER, '#f0a8a8')]],
  ['a seal in one corner', false, [seal(CORNER)]],
  [
    'one of two seals below a contract',
    false,
    [seal({ ...CORNER, y: 550 }), seal({ ...CORNER, x: 850, y: 550 })],
  ],
])('%s is repeated in all corners: %s', async (what, expected, marks) => {
  const image = await decodeRgb(await drawSheet(marks, SHEET));
  // The centre of the lower box, 610 of 700, is still in the outer quarter, so its place alone
  // doesn't settle the case.
  const box = what.startsWith('one of two') ? { ...CORNER, y: 550 } : CORNER;
  expect(isCornerOrnament(image, box)).toBe(expected);
});

test('a flourish is its own mirror image, a signature isn’t', async () => {
  // Centred on x = 500 and four times as wide as high, so both marks pass the checks of place and
  // shape, and the mirror comparison decides.
  const box = { x: 300, y: 290, width: 400, height: 100 };
  const judge = async (mark: Draw) => isFlourish(await decodeRgb(await drawSheet([mark], SHEET)), box);
  expect([await judge(flourish), await judge(signature(box))]).toEqual([true, false]);
});
