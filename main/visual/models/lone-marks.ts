// On a nearly empty sheet the model is unsure of a signature: it knows them among print. Held closer, the same strokes
// convince it, while a printed title or page number does not.
import { boundingBoxOfBoxes, centreXOf, centreYOf, scaleRect } from '#shared/geometry/box-math.ts';
import type { Rect } from '#shared/geometry/boxes.ts';
import { median } from '#shared/numbers.ts';
import type { RgbImage } from '../pixels.ts';

/** Cells along each side of the sheet. */
const GRID = 40;
const DARKER_THAN_PAPER = 40;
const MIN_INK_PIXELS = 3;
/** Of the cells; some lines of print are enough for the model. */
const MAX_INK_SHARE = 0.12;
const MAX_PATCHES = 6;
/** In cells: the strokes of one name may stand apart. */
const MAX_GAP = 2;
/** The side of a view, in those of the patch in its middle. */
const VIEW = 2;

type Cell = [column: number, row: number];

function cellsWithInk({ data, width, height }: RgbImage): Cell[] {
  // Coloured ink is dark in one channel at least.
  const valueAt = (at: number) => Math.min(data[at], data[at + 1], data[at + 2]);
  const sample = Array.from({ length: GRID ** 2 }, (_, index) =>
    valueAt(3 * Math.floor((index * width * height) / GRID ** 2)),
  );
  const ink = median(sample) - DARKER_THAN_PAPER;
  const counts = new Uint32Array(GRID ** 2);
  for (let y = 0; y < height; y++) {
    const row = Math.floor((y * GRID) / height) * GRID;
    for (let x = 0; x < width; x++) {
      if (valueAt(3 * (y * width + x)) < ink) counts[row + Math.floor((x * GRID) / width)] += 1;
    }
  }
  return Array.from(counts).flatMap((count, at): Cell[] =>
    count >= MIN_INK_PIXELS ? [[at % GRID, Math.floor(at / GRID)]] : [],
  );
}

/** The separate marks on a sheet that holds little else, in the space of `sheet`. */
export function findLonePatches(pixels: RgbImage, sheet: Rect): Rect[] {
  const open = cellsWithInk(pixels);
  if (open.length > MAX_INK_SHARE * GRID ** 2) return [];
  const patches: Cell[][] = [];
  for (let seed = open.pop(); seed; seed = open.pop()) {
    const patch = [seed];
    for (const [column, row] of patch) {
      for (let at = open.length - 1; at >= 0; at--) {
        const distance = Math.max(Math.abs(open[at][0] - column), Math.abs(open[at][1] - row));
        if (distance <= MAX_GAP) patch.push(...open.splice(at, 1));
      }
    }
    patches.push(patch);
  }
  if (patches.length > MAX_PATCHES) return [];
  return patches.map((patch) => {
    const cells = boundingBoxOfBoxes(patch.map(([x, y]) => ({ x, y, width: 1, height: 1 })));
    const box = scaleRect(cells, sheet.width / GRID, sheet.height / GRID);
    return { ...box, x: sheet.x + box.x, y: sheet.y + box.y };
  });
}

/** A square with the patch in its middle, in whole pixels. It may stand out of the sheet. */
export function viewOf(patch: Rect): Rect {
  const side = Math.round(VIEW * Math.max(patch.width, patch.height));
  const start = (centre: number) => Math.round(centre - side / 2);
  return { x: start(centreXOf(patch)), y: start(centreYOf(patch)), width: side, height: side };
}
