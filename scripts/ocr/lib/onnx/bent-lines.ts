// On a creased or curled sheet a line of text sags, and no rectangle holds it without its neighbours. It is followed column by
// column through the detection model's map, and straightened before it is read.
import { boundsOfPoints } from '#shared/geometry/box-math.ts';
import type { Point, Size } from '#shared/geometry/boxes.ts';
import { clamp, median } from '#shared/numbers.ts';
import { cropColumns, type Raster } from './raster.ts';

/** In thicknesses of the line. */
const SHORTEST = 4;
const LONGEST_GAP = 1.5;
const SMOOTHED_OVER = 2;
/** In thicknesses. The box of a whole line has nearly three. */
const LOW_BOX = 1.8;
/** In columns: a patch begins thinner than it is. */
const ROUNDED_END = 5;
/** So much higher or lower, the patch beside it holds another line, or two that touch. */
const OTHER_THICKNESS = 1.6;
/** A line that rises by more than some 20 degrees is a watermark, or runs around a seal. */
const STEEPEST = 0.36;
/** Most of it has to be seen by itself. */
const LEAST_SEEN = 0.6;

/** In pixels: from the column `from` on, the height of its middle in each. */
export interface BentLine {
  from: number;
  middles: readonly number[];
  thickness: number;
}

/** From `top` to before `bottom`. */
interface Run {
  top: number;
  bottom: number;
}

interface Trail extends BentLine {
  middles: number[];
  heights: number[];
  /** Columns since the line was last seen by itself. */
  gap: number;
}

/** @param ends Of the rows of one patch: the first and the last pixel of each. */
export function followLines(ends: readonly Point[]): BentLine[] {
  const found: Trail[] = [];
  let open: Trail[] = [];
  for (const [x, runs] of columnsOf(ends)) {
    const free = new Set(runs);
    for (const trail of open) follow(trail, runs, free);
    const [going, ended] = [true, false].map((goes) =>
      open.filter(({ gap, thickness }) => gap <= LONGEST_GAP * thickness === goes),
    );
    found.push(...ended);
    open = going;
    for (const { top, bottom } of free) {
      const [middle, height] = [(top + bottom - 1) / 2, bottom - top];
      open.push({ from: x, middles: [middle], heights: [height], thickness: height, gap: 0 });
    }
  }
  return [...found, ...open].flatMap(asLine);
}

/** Where two lines touch, the patch is too high, and the line goes on as it ran before. */
function follow(trail: Trail, runs: readonly Run[], free: Set<Run>): void {
  const { middles, heights, thickness } = trail;
  const back = Math.min(middles.length - 1, Math.round(thickness));
  const rise = back > 0 ? (middles[middles.length - 1] - middles[middles.length - 1 - back]) / back : 0;
  const next = middles[middles.length - 1] + clamp(rise, -STEEPEST, STEEPEST);
  const run = runs.find(({ top, bottom }) => top <= next && next < bottom);
  const height = run ? run.bottom - run.top : 0;
  const isAlike = height <= OTHER_THICKNESS * thickness && height * OTHER_THICKNESS >= thickness;
  const isBegun = heights.length >= ROUNDED_END;
  if (run && free.has(run) && (isAlike || !isBegun)) {
    free.delete(run);
    middles.push((run.top + run.bottom - 1) / 2);
    heights.push(height);
    trail.gap = 0;
    if (!isBegun) trail.thickness = height;
    else if (heights.length % 8 === 0) trail.thickness = median(heights);
  } else {
    if (run && height > thickness) free.delete(run);
    middles.push(next);
    trail.gap++;
  }
}

function asLine({ from, middles, heights, gap }: Trail): BentLine[] {
  const thickness = median(heights);
  const seen = middles.slice(0, middles.length - gap);
  const rise = Math.abs(seen[seen.length - 1] - seen[0]) / seen.length;
  if (seen.length < SHORTEST * thickness || heights.length < LEAST_SEEN * seen.length || rise > STEEPEST)
    return [];
  return [{ from, middles: smoothed(seen, Math.round((SMOOTHED_OVER * thickness) / 2)), thickness }];
}

function smoothed(values: readonly number[], reach: number): number[] {
  const sums = [0];
  for (const value of values) sums.push(sums[sums.length - 1] + value);
  return values.map((_, at) => {
    // As far to both sides, so that a slanting end keeps its slant.
    const half = Math.min(reach, at, values.length - 1 - at);
    return (sums[at + half + 1] - sums[at - half]) / (2 * half + 1);
  });
}

/** From left to right. */
function columnsOf(ends: readonly Point[]): [x: number, runs: Run[]][] {
  const columns = new Map<number, Run[]>();
  const rows: [y: number, left: number, right: number][] = [];
  for (let at = 0; at < ends.length; at += 2) rows.push([ends[at][1], ends[at][0], ends[at + 1][0]]);
  rows.sort((a, b) => a[0] - b[0]);
  for (const [y, left, right] of rows) {
    for (let x = left; x <= right; x++) {
      const runs = columns.get(x);
      const last = runs?.[runs.length - 1];
      if (last?.bottom === y) last.bottom++;
      else if (runs) runs.push({ top: y, bottom: y + 1 });
      else columns.set(x, [{ top: y, bottom: y + 1 }]);
    }
  }
  return [...columns].sort(([a], [b]) => a - b);
}

/** In the pixels of another size of the same image. */
export function scaledLine({ from, middles, thickness }: BentLine, map: Size, tile: Size): BentLine {
  const [across, down] = [tile.width / map.width, tile.height / map.height];
  const start = Math.round(from * across);
  const end = Math.min(tile.width, Math.round((from + middles.length) * across));
  return {
    from: start,
    thickness: thickness * down,
    middles: Array.from({ length: end - start }, (_, column) => {
      const at = clamp((column + 0.5) / across - 0.5, 0, middles.length - 1);
      const [left, right] = [middles[Math.floor(at)], middles[Math.ceil(at)]];
      return (left + (right - left) * (at % 1) + 0.5) * down - 0.5;
    }),
  };
}

/** The stretches of a line that lie in none of the quadrilaterals. */
export function unreadParts(line: BentLine, read: readonly (readonly Point[])[]): BentLine[] {
  const { from, middles, thickness } = line;
  const isOpen = new Uint8Array(middles.length).fill(1);
  for (const quad of read) {
    const xs = quad.map(([x]) => x);
    const first = Math.max(0, Math.floor(Math.min(...xs)) - from);
    const last = Math.min(middles.length - 1, Math.ceil(Math.max(...xs)) - from);
    for (let at = first; at <= last; at++) if (holds(quad, [from + at, middles[at]])) isOpen[at] = 0;
  }
  const parts: BentLine[] = [];
  for (let start = isOpen.indexOf(1); start >= 0; ) {
    const next = isOpen.indexOf(0, start);
    const end = next < 0 ? middles.length : next;
    if (end - start >= SHORTEST * thickness)
      parts.push({ from: from + start, middles: middles.slice(start, end), thickness });
    start = isOpen.indexOf(1, end);
  }
  return parts;
}

/** Where the detection's map parts a bent line, half a character may be left, and is read as another: 扌 of 担 */
export function isScrapOf({ from, middles, thickness }: BentLine, quad: readonly Point[]): boolean {
  const { x, y, width, height } = boundsOfPoints(quad);
  const middle = middles[Math.round(x + width / 2) - from];
  const isLow = height < LOW_BOX * thickness && width < SHORTEST * thickness;
  return isLow && Math.abs(y + height / 2 - middle) <= thickness;
}

/** The corners run clockwise. */
function holds(quad: readonly Point[], [x, y]: Point): boolean {
  return quad.every(([fromX, fromY], index) => {
    const [toX, toY] = quad[(index + 1) % quad.length];
    return (toX - fromX) * (y - fromY) - (toY - fromY) * (x - fromX) >= 0;
  });
}

export interface StraightenedLine {
  image: Raster;
  inPage: (point: Point) => Point;
  /** For a level box of the image, one that holds all that lies in it on the page. */
  around: (box: readonly Point[]) => Point[];
}

/** The line as if it lay straight, with so much of what is around it, and the way back. */
export function straightenedLine(
  page: Raster,
  { from, middles }: BentLine,
  reach: { atEnds: number; besideLine: number },
): StraightenedLine {
  const [atEnds, besideLine] = [reach.atEnds, reach.besideLine].map(Math.ceil);
  const topOf = (column: number) =>
    middles[clamp(Math.round(column - atEnds), 0, middles.length - 1)] - besideLine;
  const size = { width: middles.length + 2 * atEnds, height: 2 * besideLine + 1 };
  const start = from - atEnds;
  const onPage = (x: number, y: number): Point => [clamp(start + x, 0, page.width), clamp(y, 0, page.height)];
  return {
    image: cropColumns(page, start, size, topOf),
    inPage: ([x, y]) => onPage(x, y + topOf(x)),
    around: (box) => {
      const { x: left, y: top, width, height } = boundsOfPoints(box);
      const [first, last] = [topOf(left), topOf(left + width)];
      const sags = Array.from(
        { length: Math.ceil(width) + 1 },
        (_, at) => topOf(left + at) - first - ((last - first) * at) / width,
      );
      const [upper, lower] = [top + Math.min(...sags), top + height + Math.max(...sags)];
      return [
        onPage(left, first + upper),
        onPage(left + width, last + upper),
        onPage(left + width, last + lower),
        onPage(left, first + lower),
      ];
    },
  };
}
