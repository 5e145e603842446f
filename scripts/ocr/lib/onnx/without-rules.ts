// A detected box reaches over the rules of a narrow cell, and the model takes them for strokes: 必修 between two of them is
// read as 国. Small print suffers most.
import { greyLevels, greysOf, type Raster } from './raster.ts';
import { inkTest } from './whole-ink.ts';

/** Of the pixels in a row or a column. Cut close, a line of text has upright strokes nearly as high as its box. */
const WHOLE = { row: 0.85, column: 0.95 };
/** Of the line's thickness, from each side: further in, a rule is a dash, or strikes the text out. */
const REACH = 0.35;

/** With paper in place of such rules and of what stands beyond them. */
export function withoutRules(image: Raster): Raster {
  const { width, height } = image;
  const greys = greysOf(image);
  const isInk = inkTest(greys);
  const [rows, columns] = [new Uint32Array(height), new Uint32Array(width)];
  for (let at = 0, y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      const ink = isInk(greys[at++]);
      rows[y] += ink;
      columns[x] += ink;
    }
  }
  const reach = REACH * Math.min(width, height);
  const [top, bottom] = betweenRules(rows, WHOLE.row * width, reach);
  if (bottom - top === height) return image;
  const [left, right] = betweenRules(columns, WHOLE.column * height, reach);
  const data = new Uint8Array(image.data.length).fill(greyLevels(greys)(0.5));
  for (let y = top; y < bottom; y++) {
    const [from, to] = [left, right].map((x) => 3 * (y * width + x));
    data.set(image.data.subarray(from, to), from);
  }
  return { ...image, data };
}

/** Where the first of them ends, and the last begins. */
function betweenRules(ink: Uint32Array, whole: number, reach: number): [number, number] {
  let [from, to] = [0, ink.length];
  for (let step = 0; step < reach; step++) {
    if (ink[step] >= whole) from = step + 1;
    if (ink[ink.length - 1 - step] >= whole) to = ink.length - 1 - step;
  }
  return [from, to];
}
