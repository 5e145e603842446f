// In a photo of a table, the paper bows and what is farther away is smaller: its lines bend, and no two of them are parallel. Read as
// they lie, rows run into each other and borders cut through numbers. So the picture is drawn again as the sheet would look flat, by
// what its lines tell.
import { centreXOf, centreYOf } from '#shared/geometry/box-math.ts';
import type { Point, Rect, Size } from '#shared/geometry/boxes.ts';
import { clamp, median } from '#shared/numbers.ts';
import { type FoundLines, findPictureLines, isLong, type Line } from './picture-lines.ts';

/** In points: a line that strays farther from its row or column could be taken for the next one. */
const MOST_ASTRAY = 1.5;
const FEWEST_BENT = 3;
/** A larger picture, whose letters are tiny, would keep everybody waiting for a second and more. Its lines are read as they lie. */
const MOST_PIXELS = 6e6;
/** By how much the straight lines of a bent table grow when it is drawn flat. */
const LEAST_GAIN = 1.2;
/** How many bends are told apart in each round: what bends much is found only in part until its slope is known. */
const ROUNDS = [2, 2, 4, 6, 6];
/** Keeps the fit from running wild where no line says anything. */
const STIFFNESS = 1e-3;
/** The bend changes so slowly that a guess settles at once. */
const GUESSES = 3;
/** In pixels. Between them, a row of the flat picture is taken for straight. */
const STEP = 16;
/** In points. */
const LIGHT_STEP = 20;
/** Of the greys in such a part of a page, from the darkest. */
const PAPER = 0.85;

interface FlatLines {
  found: FoundLines;
  /** Where a box of the photo lies on the flat sheet, and the reverse; in points. Nothing where the lines are straight. */
  sheet?: { toFlat(box: Rect): Rect; fromFlat(box: Rect): Rect };
}

/** @param scale Pixels for a point. */
export function findFlatLines(greys: Uint8Array, size: Size, scale: number): FlatLines {
  const [middle, unit] = [[size.width / 2, size.height / 2], Math.max(size.width, size.height) / 2];
  /** How much of each bend the rows of the table have, and how much its columns. */
  let bends: number[][] = [[], []];
  const toFlat = ([x, y]: Point): Point => {
    const [across, down] = [(x - middle[0]) / unit, (y - middle[1]) / unit];
    return [x - unit * offsetAt(bends[1], down, across), y - unit * offsetAt(bends[0], across, down)];
  };
  const fromFlat = ([x, y]: Point): Point => {
    let guess: Point = [x, y];
    for (let turn = 0; turn < GUESSES; turn++) {
      const [flatX, flatY] = toFlat(guess);
      guess = [guess[0] + x - flatX, guess[1] + y - flatY];
    }
    return guess;
  };
  /** In the photo, [along, across] from its middle, and how much of the line it stands for. */
  const pathOf = ({ path }: Line, axis: number) =>
    path.map(({ along, across, length }) => {
      const point = fromFlat(axis === 0 ? [along, across] : [across, along]);
      return [...[axis, 1 - axis].map((side) => (point[side] - middle[side]) / unit), length / unit];
    });
  const asItLies = findPictureLines(greys, size, scale);
  if (greys.length > MOST_PIXELS) return { found: asItLies };
  const straightBefore = straightLength(asItLies, scale);
  let found = asItLies;
  let lit: Uint8Array | undefined;
  for (const [round, count] of ROUNDS.entries()) {
    const long = [found.level, found.upright].map((lines) => lines.filter((line) => isLong(line, scale)));
    if (round !== 1 && long.every((lines) => bentIn(lines, scale).length < FEWEST_BENT)) break;
    bends = long.map((lines, axis) =>
      fitBends(
        lines.map((line) => pathOf(line, axis)),
        count,
      ),
    );
    lit ??= evenlyLit(greys, size, Math.round(LIGHT_STEP * scale));
    found = findPictureLines(drawnFlat(lit, size, fromFlat), size, scale);
  }
  // What bent was a drawing, or the edge of something.
  if (!lit || straightLength(found, scale) < LEAST_GAIN * straightBefore) return { found: asItLies };
  const moved = (move: (point: Point) => Point) => (box: Rect) => {
    const [x, y] = [centreXOf(box), centreYOf(box)];
    const [toX, toY] = move([x * scale, y * scale]);
    return { ...box, x: box.x + toX / scale - x, y: box.y + toY / scale - y };
  };
  return { found, sheet: { toFlat: moved(toFlat), fromFlat: moved(fromFlat) } };
}

/** A page that only lies askew is level as soon as it is turned back. */
function bentIn(lines: readonly Line[], scale: number): Line[] {
  const slope = median(
    lines.map(({ start, end, acrossStart, acrossEnd }) => (acrossEnd - acrossStart) / (end - start)),
  );
  return lines.filter(({ path }) => {
    const strayed = path.map(({ along, across }) => across - slope * along);
    return Math.max(...strayed) - Math.min(...strayed) > MOST_ASTRAY * scale;
  });
}

function straightLength({ level, upright }: FoundLines, scale: number): number {
  const lengths = [level, upright].flatMap((lines) => {
    const long = lines.filter((line) => isLong(line, scale));
    const bent = new Set(bentIn(long, scale));
    return long.map((line) => (bent.has(line) ? 0 : line.end - line.start));
  });
  return lengths.reduce((sum, length) => sum + length, 0);
}

/** What takes the points of a line off it, and how that changes from line to line: first its slope, then its bows. */
const bendsAt = (along: number, across: number): number[] =>
  [along, along ** 2, along ** 3].flatMap((bend) => [bend, bend * across]);

/** The sum of these bends, each with its share. It is asked for all over a picture. */
function offsetAt(shares: readonly number[], along: number, across: number): number {
  let sum = 0;
  for (let at = shares.length - 2; at >= 0; at -= 2)
    sum = (sum + shares[at] + shares[at + 1] * across) * along;
  return sum;
}

/** The share of each bend that leaves the points of every line most nearly in a row. */
function fitBends(lines: readonly number[][][], count: number): number[] {
  const sums = Array.from({ length: count }, (_, at) =>
    Array.from({ length: count + 1 }, (__, other) => (at === other ? STIFFNESS : 0)),
  );
  for (const line of lines) {
    const points = line.map(([along, across]) => [...bendsAt(along, across).slice(0, count), across]);
    const whole = line.reduce((sum, [, , length]) => sum + length, 0);
    const means = points[0].map(
      (_, at) => points.reduce((sum, point, index) => sum + line[index][2] * point[at], 0) / whole,
    );
    for (const [index, point] of points.entries()) {
      const own = point.map((value, at) => value - means[at]);
      for (const [at, row] of sums.entries()) {
        for (const other of row.keys()) row[other] += line[index][2] * own[at] * own[other];
      }
    }
  }
  return solved(sums);
}

/** The unknowns of equations whose last column stands behind the equals sign. */
function solved(equations: readonly number[][]): number[] {
  for (const [at, own] of equations.entries()) {
    for (const other of equations) {
      const share = other === own ? 0 : other[at] / own[at];
      for (const column of other.keys()) other[column] -= share * own[column];
    }
  }
  return equations.map((own, at) => own[own.length - 1] / own[at]);
}

function drawnFlat(
  greys: Uint8Array,
  { width, height }: Size,
  fromFlat: (point: Point) => Point,
): Uint8Array {
  const flat = new Uint8Array(width * height).fill(255);
  for (let y = 0; y < height; y++) {
    let to = fromFlat([0, y]);
    for (let left = 0; left < width; left += STEP) {
      const [fromX, fromY] = to;
      to = fromFlat([left + STEP, y]);
      const [stepX, stepY] = [(to[0] - fromX) / STEP, (to[1] - fromY) / STEP];
      for (let x = left; x < Math.min(width, left + STEP); x++) {
        const column = Math.round(fromX + (x - left) * stepX);
        const row = Math.round(fromY + (x - left) * stepY);
        const isInside = column >= 0 && column < width && row >= 0 && row < height;
        if (isInside) flat[y * width + x] = greys[row * width + column];
      }
    }
  }
  return flat;
}

/** In a shadow, paper is darker than the lines beside it. @param step Between two places where the light is measured. */
function evenlyLit(greys: Uint8Array, { width, height }: Size, step: number): Uint8Array {
  const [columns, rows] = [width, height].map((length) => Math.ceil(length / step));
  const lights = Array.from({ length: rows }, (_, row) =>
    Array.from({ length: columns }, (__, column) => {
      const seen: number[] = [];
      for (let y = row * step; y < Math.min(height, (row + 1) * step); y += 3) {
        for (let x = column * step; x < Math.min(width, (column + 1) * step); x += 3)
          seen.push(greys[y * width + x]);
      }
      return Math.max(1, seen.sort((a, b) => a - b)[Math.floor(PAPER * seen.length)]);
    }),
  );
  const lit = new Uint8Array(greys.length);
  for (let y = 0; y < height; y++) {
    const down = clamp((y + 0.5) / step - 0.5, 0, rows - 1);
    const [upper, lower] = [lights[Math.floor(down)], lights[Math.ceil(down)]];
    for (let x = 0; x < width; x++) {
      const across = clamp((x + 0.5) / step - 0.5, 0, columns - 1);
      const [left, right] = [Math.floor(across), Math.ceil(across)];
      const above = upper[left] + (upper[right] - upper[left]) * (across - left);
      const below = lower[left] + (lower[right] - lower[left]) * (across - left);
      const paper = above + (below - above) * (down - Math.floor(down));
      lit[y * width + x] = Math.min(255, (255 * greys[y * width + x]) / paper);
    }
  }
  return lit;
}
