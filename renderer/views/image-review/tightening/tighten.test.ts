/*
 * Checks the tightening on made-up pictures, whose reader computes pixels from a list of stroke
 * rectangles, so no canvas is needed. The cases cover shrinking one box, parting two stacked
 * boxes, and choosing which findings are treated.
 */
import { expect, test } from 'vitest';
import { toPageEntity } from '#renderer/review/pages/findings/page-entity.ts';
import type { Rect } from '#shared/geometry/boxes.ts';
import type { PixelReader } from './pixels.ts';
import { separateStackedLines, tightenBoxToInk, tightenDetectedBoxes } from './tighten.ts';

const PICTURE = { width: 400, height: 200 };
const rect = (x: number, y: number, width: number, height: number): Rect => ({ x, y, width, height });
const LOOSE = rect(10, 10, 200, 40);

/**
 * Follows the contract of a pixel reader: four values a pixel, row by row, with coordinates
 * counted from the window's corner.
 */
function pictureWith(strokes: Rect[], ink = 0, ground = 255): PixelReader {
  const isInk = (x: number, y: number) =>
    strokes.some((at) => x >= at.x && x < at.x + at.width && y >= at.y && y < at.y + at.height);
  return ({ x, y, width, height }) =>
    Array.from({ length: width * height }, (_, at) => {
      const grey = isInk(x + (at % width), y + Math.floor(at / width)) ? ink : ground;
      return [grey, grey, grey, 255];
    }).flat();
}

// The ink spans 30 to 130 and 20 to 40; one pixel of fringe on each side gives 29, 19, 102, 22.
// Ink of 230 on 255 differs by 25, below the contrast of 42. The speck is 2 wide where 16 is the
// least.
test.each([
  ['dark text', pictureWith([rect(30, 20, 100, 20)]), rect(29, 19, 102, 22)],
  ['light text on a dark screen', pictureWith([rect(30, 20, 100, 20)], 230, 20), rect(29, 19, 102, 22)],
  [
    'a number in groups, whole',
    pictureWith([rect(20, 20, 30, 20), rect(70, 20, 120, 20)]),
    rect(19, 19, 172, 22),
  ],
  ['nothing where the text is too pale', pictureWith([rect(30, 20, 100, 20)], 230), LOOSE],
  ['nothing for a speck', pictureWith([rect(30, 20, 2, 2)]), LOOSE],
])('a box shrinks to %s', (_name, read, expected) => {
  expect(tightenBoxToInk(LOOSE, PICTURE, read)).toEqual(expected);
});

// The gap is 2, so the cut would leave 28 - 2 - 10 = 16. Text 15 high ends above it. Text 20 high
// has ink in the cut rows that runs past the lower box, so the height stays 20.
test.each([
  ['ends above the next line', 15, 16],
  ['keeps the foot of its characters', 20, 20],
])('a box that reaches into another %s', (_name, textHeight, expected) => {
  const boxes = [rect(10, 10, 100, 20), rect(10, 28, 50, 20)];
  separateStackedLines(boxes, PICTURE, pictureWith([rect(20, 10, 80, textHeight), rect(20, 29, 30, 16)]));
  expect(boxes[0].height).toBe(expected);
});

test('only what detection placed is tightened, and only once', () => {
  const read = pictureWith([rect(30, 20, 100, 20)]);
  const finding = (id: string, type: string, meta = {}) =>
    toPageEntity({ type, original: id, pageNumber: 1, meta: { bbox: LOOSE, ...meta } }, id);
  const treated = tightenDetectedBoxes(
    [
      finding('found', 'name_cn'),
      finding('face', 'face'),
      finding('moved', 'name_cn', { userAdjusted: true }),
      finding('drawn', 'name_cn', { operationSource: 'user' }),
      finding('round', 'other', { shape: 'circle' }),
    ],
    PICTURE,
    read,
  );
  expect(treated).toMatchObject([{ id: 'found', meta: { bbox: { x: 29, width: 102 } } }]);
  // The first pass marked the finding as treated, so a second pass finds nothing to do.
  expect(tightenDetectedBoxes(treated, PICTURE, read)).toEqual([]);
});
