// From the detection model's map of text probabilities to one turned rectangle for each line.
import type { Point, Size } from '#shared/geometry/boxes.ts';
import { median } from '#shared/numbers.ts';
import { type BentLine, followLines, scaledLine } from './bent-lines.ts';

const TEXT_THRESHOLD = 0.3;
const BOX_THRESHOLD = 0.6;
/** The model marks only the core of a line. The usual 1.5 reads as well, but leaves the tops of characters out. */
const UNCLIP_RATIO = 1.9;
const MIN_SIDE = 3;
/** In thicknesses: shorter is the cut through a stroke that rises by more than some 20 degrees. */
const ROW_RATIO = 3;
/** A line on curved paper, or a label in large type and its value below in small, lies in a rectangle thicker than itself. */
const BENT_RATIO = { length: 6, thickness: 2.2 };
/** Of the length of such a line. */
const MOST_PARTED = 0.5;

export interface ProbabilityMap extends Size {
  data: Float32Array;
}

/** Spans `along` in the direction (cos, sin), and `across` at a right angle to it. */
interface TurnedRect {
  cos: number;
  sin: number;
  along: [number, number];
  across: [number, number];
}

export interface TextBoxes {
  /** In pixels of the tile that the map was made from. */
  boxes: Point[][];
  /** Something was written or stamped across the lines. */
  isOverlaid: boolean;
  /** What may be lines that no box holds; most of them are in the boxes, too. */
  bent: BentLine[];
}

export function findTextBoxes(map: ProbabilityMap, tile: Size): TextBoxes {
  const { rects, tangles, bent } = rectsIn(map);
  const parted = untangled(map, tangles).flatMap((part) => rectsIn(part).rects);
  // Straight parts are read better than the whole, but they may be few.
  const whole = bent.filter((rect) => {
    const parts = parted.filter((part) => holdsMiddle(rect, part));
    return parts.reduce((sum, part) => sum + lengthOf(part), 0) < MOST_PARTED * lengthOf(rect);
  });
  const scale = (value: number, from: number, to: number) =>
    Math.min(to, Math.max(0, Math.round((value / from) * to)));
  const boxes = [...rects, ...parted, ...whole].map((rect) => {
    const [length, thickness] = [rect.along, rect.across].map(([from, to]) => to - from + 1);
    // The outline runs through the middles of its pixels.
    const growth = 0.5 + growthOf(length, thickness);
    return inCornerOrder(cornersOf(rect, growth)).map(
      ([x, y]): Point => [scale(x + 0.5, map.width, tile.width), scale(y + 0.5, map.height, tile.height)],
    );
  });
  const followed = tangles.flatMap((ends) => followLines(ends).map((line) => scaledLine(line, map, tile)));
  return { boxes, isOverlaid: parted.length > 0, bent: followed };
}

/** The smallest rectangle around a rectangle with a round offset is that rectangle, grown on every side by so much. */
export function growthOf(length: number, thickness: number): number {
  return (length * thickness * UNCLIP_RATIO) / (2 * (length + thickness));
}

/** A tangle is a patch that doesn't fill its rectangle. Some of them look like one line that bends. */
function rectsIn(map: ProbabilityMap): { rects: TurnedRect[]; tangles: Point[][]; bent: TurnedRect[] } {
  const rects: TurnedRect[] = [];
  const tangles: Point[][] = [];
  const bent: TurnedRect[] = [];
  for (const outline of outlinesOf(map)) {
    const hull = convexHull([...outline]);
    if (hull.length < 3) continue;
    const rect = smallestRect(hull);
    const sides = [rect.along, rect.across].map(([from, to]) => to - from);
    if (Math.min(...sides) < MIN_SIDE) continue;
    // A character and the mark at its foot don't fill a rectangle, but are too short for a tangle.
    const isShort = Math.max(...sides) < ROW_RATIO * Math.min(...sides);
    const isFilled = (isShort ? meanOf(map, outline) : meanInside(map, rect)) >= BOX_THRESHOLD;
    if (isFilled) rects.push(rect);
    else tangles.push(outline);
    if (!isFilled && isBentLine(map, outline, sides)) bent.push(rect);
  }
  return { rects, tangles, bent };
}

const lengthOf = ({ along, across }: TurnedRect) => Math.max(along[1] - along[0], across[1] - across[0]);

function holdsMiddle({ cos, sin, along, across }: TurnedRect, part: TurnedRect): boolean {
  const [u, v] = [part.along, part.across].map(([from, to]) => (from + to) / 2);
  const [x, y] = [u * part.cos - v * part.sin, u * part.sin + v * part.cos];
  const isIn = ([from, to]: [number, number], at: number) => from <= at && at <= to;
  return isIn(along, x * cos + y * sin) && isIn(across, y * cos - x * sin);
}

function isBentLine(map: ProbabilityMap, outline: readonly Point[], sides: readonly number[]): boolean {
  const [thickness, length] = [Math.min(...sides), Math.max(...sides)];
  return (
    length >= BENT_RATIO.length * thickness &&
    thickness <= BENT_RATIO.thickness * thicknessOf(runsOf(outline, map.width), map) &&
    meanOf(map, outline) >= BOX_THRESHOLD
  );
}

/**
 * A watermark or a seal that touches a line makes one patch with it, and the name below would be lost. Parts them into
 * a map of what runs along the rows and a map of the rest.
 */
function untangled({ data, width, height }: ProbabilityMap, tangles: readonly Point[][]): ProbabilityMap[] {
  if (tangles.length === 0) return [];
  const [lines, rest] = [new Float32Array(data.length), new Float32Array(data.length)];
  for (const ends of tangles) {
    const runs = runsOf(ends, width);
    const minLength = ROW_RATIO * thicknessOf(runs, { data, width, height });
    for (const { start, end } of runs) {
      (end - start < minLength ? rest : lines).set(data.subarray(start, end), start);
    }
  }
  return [lines, rest].map((part) => ({ data: part, width, height }));
}

interface Run {
  start: number;
  end: number;
}

function runsOf(ends: readonly Point[], width: number): Run[] {
  return ends.flatMap(([left, y], index) =>
    index % 2 === 0 ? { start: y * width + left, end: y * width + ends[index + 1][0] + 1 } : [],
  );
}

/** How far most columns of a patch reach down. */
function thicknessOf(runs: readonly Run[], { data, width }: ProbabilityMap): number {
  const heights: number[] = [];
  for (const { start, end } of runs) {
    for (let top = start; top < end; top++) {
      if (data[top - width] > TEXT_THRESHOLD) continue;
      let below = top + width;
      while (data[below] > TEXT_THRESHOLD) below += width;
      heights.push((below - top) / width);
    }
  }
  return median(heights);
}

/** For each connected patch of text, the ends of its rows of pixels. */
function* outlinesOf({ data, width, height }: ProbabilityMap): Generator<Point[]> {
  const seen = new Uint8Array(data.length);
  const isOpen = (at: number) => data[at] > TEXT_THRESHOLD && !seen[at];
  for (let start = 0; start < data.length; start++) {
    if (!isOpen(start)) continue;
    const ends: Point[] = [];
    const seeds = [start];
    for (let seed = seeds.pop(); seed !== undefined; seed = seeds.pop()) {
      if (seen[seed]) continue;
      const y = Math.floor(seed / width);
      const row = y * width;
      let left = seed - row;
      let right = left;
      while (left > 0 && isOpen(row + left - 1)) left--;
      while (right < width - 1 && isOpen(row + right + 1)) right++;
      seen.fill(1, row + left, row + right + 1);
      ends.push([left, y], [right, y]);
      for (const next of [y - 1, y + 1]) {
        if (next < 0 || next >= height) continue;
        let inRun = false;
        for (let x = Math.max(0, left - 1); x <= Math.min(width - 1, right + 1); x++) {
          const open = isOpen(next * width + x);
          if (open && !inRun) seeds.push(next * width + x);
          inRun = open;
        }
      }
    }
    yield ends;
  }
}

function convexHull(points: Point[]): Point[] {
  const turn = (a: Point, b: Point, c: Point) =>
    (b[0] - a[0]) * (c[1] - a[1]) - (b[1] - a[1]) * (c[0] - a[0]);
  const half = (sorted: Point[]) => {
    const chain: Point[] = [];
    for (const point of sorted) {
      while (chain.length > 1 && turn(chain[chain.length - 2], chain[chain.length - 1], point) <= 0)
        chain.pop();
      chain.push(point);
    }
    return chain.slice(0, -1);
  };
  points.sort((a, b) => a[0] - b[0] || a[1] - b[1]);
  return [...half(points), ...half(points.reverse())];
}

/** One of its sides lies on an edge of the hull. */
function smallestRect(hull: Point[]): TurnedRect {
  const range = (values: number[]): [number, number] => [Math.min(...values), Math.max(...values)];
  const area = ({ along, across }: TurnedRect) => (along[1] - along[0]) * (across[1] - across[0]);
  return hull
    .map((from, index): TurnedRect => {
      const to = hull[(index + 1) % hull.length];
      const length = Math.hypot(to[0] - from[0], to[1] - from[1]);
      const cos = (to[0] - from[0]) / length;
      const sin = (to[1] - from[1]) / length;
      const along = range(hull.map(([x, y]) => x * cos + y * sin));
      return { cos, sin, along, across: range(hull.map(([x, y]) => y * cos - x * sin)) };
    })
    .reduce((best, rect) => (area(rect) < area(best) ? rect : best));
}

/** Clockwise. */
function cornersOf({ cos, sin, along, across }: TurnedRect, growth: number): Point[] {
  const [start, end] = [along[0] - growth, along[1] + growth];
  const [top, bottom] = [across[0] - growth, across[1] + growth];
  const at = (u: number, v: number): Point => [u * cos - v * sin, u * sin + v * cos];
  return [at(start, top), at(end, top), at(end, bottom), at(start, bottom)];
}

/** Begins with the edge that runs most nearly to the right, which is the top one at any skew. */
function inCornerOrder(corners: Point[]): Point[] {
  const rightness = corners.map(([x, y], index) => {
    const [nextX, nextY] = corners[(index + 1) % 4];
    return (nextX - x) / Math.hypot(nextX - x, nextY - y);
  });
  const first = rightness.indexOf(Math.max(...rightness));
  return [...corners.slice(first), ...corners.slice(0, first)];
}

function meanOf({ data, width }: ProbabilityMap, ends: readonly Point[]): number {
  let sum = 0;
  let count = 0;
  for (let index = 0; index < ends.length; index += 2) {
    const [left, y] = ends[index];
    for (let x = left; x <= ends[index + 1][0]; x++) {
      sum += data[y * width + x];
      count++;
    }
  }
  return sum / count;
}

function meanInside(
  { data, width, height }: ProbabilityMap,
  { cos, sin, along, across }: TurnedRect,
): number {
  let sum = 0;
  let count = 0;
  for (let v = across[0]; v <= across[1]; v++) {
    for (let u = along[0]; u <= along[1]; u++) {
      const x = Math.round(u * cos - v * sin);
      const y = Math.round(u * sin + v * cos);
      if (x < 0 || y < 0 || x >= width || y >= height) continue;
      sum += data[y * width + x];
      count++;
    }
  }
  return count > 0 ? sum / count : 0;
}
