// The detection model's boxes often end a few pixels inside the outermost strokes, and a mask that leaves these in
// sight tells what it hides.
import type { Point } from '#shared/geometry/boxes.ts';
import { cropQuad, greyLevels, greysOf, type Raster, sizeOfQuad } from './raster.ts';

/** Of a line's thickness. Ink that runs on further is a rule, a seal or, beside the line, its neighbour. */
const REACH = { atEnds: 0.2, besideLine: 0.1 };
const MIN_REACH = 3;
/** Of the way from paper to ink: the soft edge of a stroke can be read too. */
const TRACE = 0.2;

/** The box, with each side moved out to the ends of the strokes that it cuts. */
export function withWholeInk(tile: Raster, box: readonly Point[]): Point[] {
  const { width, height } = sizeOfQuad(box);
  const thickness = Math.min(width, height);
  if (thickness < 1) return [...box];
  const isInk = inkTest(greysOf(cropQuad(tile, box)));
  let grown = [...box];
  for (const side of [0, 1, 2, 3]) {
    const isEnd = (side % 2 === 1) === width > height;
    const reach = Math.max(MIN_REACH, Math.round((isEnd ? REACH.atEnds : REACH.besideLine) * thickness));
    // A strip with the side's own row of pixels at its foot.
    const strip = cropQuad(tile, [...sideOf(box, side, reach), ...sideOf(box, side, -1).reverse()]);
    const corners = sideOf(grown, side, overhangIn(greysOf(strip).map(isInk), strip.width));
    grown = grown.with(side, corners[0]).with((side + 1) % 4, corners[1]);
  }
  return grown;
}

/** Its two corners, moved outwards. */
function sideOf(box: readonly Point[], side: number, distance: number): Point[] {
  const [from, to, , before] = [0, 1, 2, 3].map((step) => box[(side + step) % 4]);
  const [x, y] = [from[0] - before[0], from[1] - before[1]];
  const share = distance / Math.max(1, Math.hypot(x, y));
  return [from, to].map((corner) => [corner[0] + x * share, corner[1] + y * share]);
}

export function inkTest(greys: Uint8Array): (grey: number) => number {
  const [dark, paper, light] = [0.01, 0.5, 0.99].map(greyLevels(greys));
  // White on a dark ground, as on a dark screen or in the head of a table.
  const ink = paper - dark > light - paper ? dark : light;
  return (grey) => Number((grey - paper) / (ink - paper) > TRACE);
}

/** How many rows the ink at the foot of a strip goes up. What runs on beyond the top is not the line's. */
function overhangIn(ink: Uint8Array, width: number): number {
  takeOut(ink, width, 0);
  const foot = ink.length - width;
  return (foot - takeOut(ink, width, foot)) / Math.max(1, width);
}

/** Removes the ink that hangs together with a row, and answers where the highest row of that ink starts. */
function takeOut(ink: Uint8Array, width: number, row: number): number {
  let highest = row;
  const next = Array.from({ length: width }, (_, column) => row + column);
  for (let at = next.pop(); at !== undefined; at = next.pop()) {
    if (!ink[at]) continue;
    ink[at] = 0;
    const column = at % width;
    highest = Math.min(highest, at - column);
    const [from, to] = [Math.max(0, column - 1), Math.min(width - 1, column + 1)];
    for (const start of [at - column - width, at - column, at - column + width]) {
      for (let x = from; x <= to; x++) next.push(start + x);
    }
  }
  return highest;
}
