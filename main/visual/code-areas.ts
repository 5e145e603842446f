// Where an image looks like a code, whether or not anybody could read it.
import { boundingBoxOfBoxes, intersectionArea, unionRect } from '#shared/geometry/box-math.ts';
import type { Rect, Size } from '#shared/geometry/boxes.ts';
import { median } from '#shared/numbers.ts';

/** One byte a pixel, 0 for black. */
export interface GreyImage extends Size {
  data: Uint8Array;
}

export interface CodeAreas {
  bars: Rect[];
  /** With the three rings that QR codes have in their corners. */
  squares: Rect[];
  /** Dense blocks with white around them: other matrix codes, and whatever else looks so. */
  candidates: Rect[];
  /** Dense squares within larger blocks: codes that touch a frame, and whatever else looks so. */
  embedded: Rect[];
}

/** The shorter side of a page has that many cells, each a little over a millimetre wide. */
const CELLS_ACROSS = 155;
const SMALLEST_CELL = 6;
const LEAST_BARS = { width: 7, height: 3 };
const LEAST_BLOCK = { width: 4, height: 4 };
const LARGEST_RATIO = 1.4;

/** Shares of 255: how far a cell is from white, and how much its pixels differ from the left and the upper neighbour. */
interface Cells extends Size {
  side: number;
  ink: Float32Array;
  across: Float32Array;
  down: Float32Array;
}

export function findCodeAreas(image: GreyImage): CodeAreas {
  const cells = cellsOf(image);
  const { ink, across, down, side } = cells;
  const toPixels = (block: Rect) => ({
    x: block.x * side,
    y: block.y * side,
    width: block.width * side,
    height: block.height * side,
  });
  /** A wide gap or bar can fill a cell: those beside it count too. */
  const isStriped = (along: Float32Array, against: Float32Array, next: number) => (cell: number) => {
    const near = (shares: Float32Array) =>
      ((shares[cell - next] ?? 0) + shares[cell] + (shares[cell + next] ?? 0)) / 3;
    return near(ink) >= 0.15 && near(along) >= 0.04 && near(against) <= 0.5 * near(along);
  };
  const upright = blocksOf(cells, isStriped(across, down, 1), LEAST_BARS).map(toPixels);
  const lying = blocksOf(
    cells,
    isStriped(down, across, cells.width),
    turned({ x: 0, y: 0, ...LEAST_BARS }),
  ).map(toPixels);
  const isDense = (cell: number) => ink[cell] >= 0.2 && ink[cell] < 0.95 && across[cell] + down[cell] >= 0.08;
  const bars = [
    ...upright.flatMap((block) => barsAround(image, block, side) ?? []),
    ...lying.flatMap((block) => {
      const found = barsAround(turnedImage(image, block), turned(block), side);
      return found ? turned(found) : [];
    }),
  ];
  const blocks = blocksOf(cells, isDense, LEAST_BLOCK)
    .filter((block) => isFine(cells, block) && standsAlone(cells, block))
    .map(toPixels);
  const [squares, candidates] = [[] as Rect[], [] as Rect[]];
  for (const block of blocks) {
    if (bars.some((found) => intersectionArea(found, block) > 0)) continue;
    const inked = inkedPart(image, block, side);
    (hasFinderRings(image, inked) ? squares : candidates).push(inked);
  }
  const known = [...bars, ...squares, ...candidates];
  const embedded = blocksOf(cells, isAmidst(cells, isDense), LEAST_BLOCK)
    .map(({ x, y, width, height }) => ({ x: x - 1, y: y - 1, width: width + 2, height: height + 2 }))
    .filter((block) => isSquarish(block) && isFine(cells, block))
    .map(toPixels)
    .filter((block) => !known.some((found) => intersectionArea(found, block) > 0));
  return { bars, squares, candidates, embedded };
}

/** Whether all eight neighbours are like the cell: of a frame as thin as two cells nothing is left. */
function isAmidst({ width, height }: Size, isPart: (cell: number) => boolean): (cell: number) => boolean {
  const parts = Uint8Array.from({ length: width * height }, (_, cell) => Number(isPart(cell)));
  return (cell) => {
    const x = cell % width;
    if (x === 0 || x === width - 1 || cell < width || cell >= parts.length - width) return false;
    return [cell - width, cell, cell + width].every((at) => parts[at - 1] && parts[at] && parts[at + 1]);
  };
}

const isSquarish = ({ width, height }: Size) =>
  Math.max(width, height) <= LARGEST_RATIO * Math.min(width, height);

const LEAST_EDGES = 5;

/** A row of a code crosses more edges than one of the largest characters does. */
function isFine({ across, down, width, side }: Cells, block: Rect): boolean {
  const edges = (steps: Float32Array, length: number) => {
    let sum = 0;
    for (let y = block.y; y < block.y + block.height; y++) {
      for (let x = block.x; x < block.x + block.width; x++) sum += steps[y * width + x];
    }
    return (sum / (block.width * block.height)) * length * side;
  };
  return edges(across, block.width) >= LEAST_EDGES && edges(down, block.height) >= LEAST_EDGES;
}

/** A character has others beside it; a code may have its number there, or a line below. */
function standsAlone({ ink, ...size }: Cells, { x, y, width, height }: Rect): boolean {
  const inkIn = (left: number, top: number, across: number, down: number) => {
    let sum = 0;
    for (let row = Math.max(0, top); row < Math.min(size.height, top + down); row++) {
      for (let column = Math.max(0, left); column < Math.min(size.width, left + across); column++) {
        sum += ink[row * size.width + column];
      }
    }
    return sum / (across * down);
  };
  const sides = [
    inkIn(x - 2, y, 1, height),
    inkIn(x + width + 1, y, 1, height),
    inkIn(x, y - 2, width, 1),
    inkIn(x, y + height + 1, width, 1),
  ];
  return sides.filter((share) => share > 0.1).length <= 1;
}

/** The block without the white in its outermost cells, and with what it leaves out of a code there. */
function inkedPart({ data, width, height }: GreyImage, block: Rect, side: number): Rect {
  let [left, top, right, bottom] = [width, height, 0, 0];
  const reach = Math.ceil(side / 2);
  for (let y = Math.max(0, block.y - reach); y < Math.min(height, block.y + block.height + reach); y++) {
    for (let x = Math.max(0, block.x - reach); x < Math.min(width, block.x + block.width + reach); x++) {
      if (data[y * width + x] > 160) continue;
      [left, right, top, bottom] = [
        Math.min(left, x),
        Math.max(right, x),
        Math.min(top, y),
        Math.max(bottom, y),
      ];
    }
  }
  return right < left ? block : { x: left, y: top, width: right - left + 1, height: bottom - top + 1 };
}

const SMALLEST_QR = 21;
const LARGEST_QR = 101;

function hasFinderRings({ data, width }: GreyImage, box: Rect): boolean {
  const shape = box.width / box.height;
  if (shape < 0.9 || shape > 1.1) return false;
  let best = 0;
  for (let modules = SMALLEST_QR; modules <= LARGEST_QR; modules += 4) {
    const valueAt = (column: number, row: number) => {
      const x = box.x + ((column + 0.5) * box.width) / modules;
      const y = box.y + ((row + 0.5) * box.height) / modules;
      return data[Math.floor(y) * width + Math.floor(x)];
    };
    const corners = [0, 1, 2, 3].map((corner) => {
      let [light, dark] = [0, 0];
      for (let row = 0; row < 7; row++) {
        for (let column = 0; column < 7; column++) {
          const ring = Math.max(Math.abs(column - 3), Math.abs(row - 3));
          const value = valueAt(
            corner % 2 ? modules - 7 + column : column,
            corner > 1 ? modules - 7 + row : row,
          );
          if (ring === 2) light += value / 16;
          else dark += value / 33;
        }
      }
      return (light - dark) / 255;
    });
    best = Math.max(best, corners.sort((a, b) => b - a)[2]);
  }
  return best >= 0.3;
}

function cellsOf({ data, width, height }: GreyImage): Cells {
  const side = Math.max(SMALLEST_CELL, Math.round(Math.min(width, height) / CELLS_ACROSS));
  const size = { width: Math.floor(width / side), height: Math.floor(height / side) };
  const count = size.width * size.height;
  const [ink, across, down] = [0, 1, 2].map(() => new Float32Array(count));
  for (let y = 0; y < size.height * side; y++) {
    const above = y > 0 ? width : 0;
    let cell = Math.floor(y / side) * size.width;
    for (let x = 0; x < size.width * side; cell++) {
      let light = 0;
      let stepsAcross = 0;
      let stepsDown = 0;
      for (const end = x + side; x < end; x++) {
        const at = y * width + x;
        const value = data[at];
        light += value;
        stepsAcross += Math.abs(value - data[x > 0 ? at - 1 : at]);
        stepsDown += Math.abs(value - data[at - above]);
      }
      ink[cell] += 255 * side - light;
      across[cell] += stepsAcross;
      down[cell] += stepsDown;
    }
  }
  const whole = 255 * side * side;
  for (const shares of [ink, across, down]) for (let cell = 0; cell < count; cell++) shares[cell] /= whole;
  return { side, ...size, ink, across, down };
}

/** In cells: the boxes of what hangs together and fills them. */
function blocksOf({ width, height }: Size, isPart: (cell: number) => boolean, least: Size): Rect[] {
  const seen = new Uint8Array(width * height);
  const blocks: Rect[] = [];
  for (let start = 0; start < seen.length; start++) {
    if (seen[start] || !isPart(start)) continue;
    seen[start] = 1;
    const open = [start];
    let [left, top, right, bottom, count] = [width, height, 0, 0, 0];
    for (let cell = open.pop(); cell !== undefined; cell = open.pop()) {
      const [x, y] = [cell % width, Math.floor(cell / width)];
      count += 1;
      [left, right] = [Math.min(left, x), Math.max(right, x)];
      [top, bottom] = [Math.min(top, y), Math.max(bottom, y)];
      const around = [x > 0 ? cell - 1 : -1, x < width - 1 ? cell + 1 : -1, cell - width, cell + width];
      for (const next of around) {
        if (next < 0 || next >= seen.length || seen[next] || !isPart(next)) continue;
        seen[next] = 1;
        open.push(next);
      }
    }
    const block = { x: left, y: top, width: right - left + 1, height: bottom - top + 1 };
    const isFilled = count >= 0.6 * block.width * block.height;
    if (isFilled && block.width >= least.width && block.height >= least.height) blocks.push(block);
  }
  return blocks;
}

const turned = ({ x, y, width, height }: Rect): Rect => ({ x: y, y: x, width: height, height: width });

/** Mirrored at its diagonal: the columns that the block takes, as rows. */
function turnedImage({ data, width, height }: GreyImage, block: Rect): GreyImage {
  const result = { data: new Uint8Array(data.length), width: height, height: width };
  for (let y = 0; y < height; y++) {
    for (let x = block.x; x < block.x + block.width; x++) result.data[x * height + y] = data[y * width + x];
  }
  return result;
}

const STEEPEST = 0.3;

const LEAST_RUNS = 28;
/** Of the widths of bars and gaps, in means. */
const LEAST_SPREAD = 0.2;
/**
 * Of the differences between pixels, those that run from top to bottom. A blurred code and one of several rows have
 * less, but are higher than a line of text.
 */
const LEAST_STRAIGHTNESS = { low: 0.7, high: 0.3 };
const HIGH = 5;

/** Bars of different widths, each straight from top to bottom. Stripes are alike, and lines of text have gaps. */
function barsAround(image: GreyImage, block: Rect, side: number): Rect | undefined {
  let best = { slope: 0, variance: 0 };
  for (let slope = -STEEPEST; slope <= STEEPEST; slope += Math.max(0.01, 1 / block.height)) {
    const variance = varianceOf(profileOf(image, block, slope));
    if (variance > best.variance) best = { slope, variance };
  }
  const profile = profileOf(image, { ...block, x: 0, width: image.width }, best.slope);
  const within = profile.subarray(block.x, block.x + block.width);
  const runs = runsOf(within).slice(1);
  // The lines of a table are all thin, however far apart.
  const spreads = [0, 1].map((first) => {
    const alike = runs.filter((_, at) => at % 2 === first);
    return Math.sqrt(varianceOf(alike)) / meanOf(alike);
  });
  const straightness = best.variance / meanOf(rowsOf(image, block).map(varianceOf));
  const needed = block.height < HIGH * side ? LEAST_STRAIGHTNESS.low : LEAST_STRAIGHTNESS.high;
  const areBars = runs.length >= LEAST_RUNS && Math.min(...spreads) >= LEAST_SPREAD && straightness >= needed;
  if (!areBars || hasGaps(image, block, side, best.slope)) return undefined;

  // The block may be only a part of the code, and its edges lie within cells.
  const threshold = meanOf(within);
  const isBar = (at: number) => profile[at] < threshold;
  const gap = Math.max(2 * side, 1.5 * Math.max(...runs));
  const middle = block.x + Math.floor(block.width / 2);
  const lean = Math.abs(best.slope) * (block.height / 2);
  const start = outermost(middle, -1, gap, isBar);
  const end = outermost(middle, 1, gap, isBar);
  const x = Math.max(0, Math.floor(start - lean));
  const y = Math.max(0, block.y - Math.ceil(side / 2));
  return {
    x,
    y,
    width: Math.min(image.width, Math.ceil(end + lean) + 1) - x,
    height: Math.min(image.height, block.y + block.height + Math.ceil(side / 2)) - y,
  };
}

/** A short code has ten. */
const FEWEST_BARS = 10;
/** Of the bars of a code, those that end with the others. */
const ALIKE = { share: 0.6, length: 0.25 };

/** The whole of a code, of whose bars only a stretch was read. Nothing where letters were taken for bars. */
export function barsThrough(image: GreyImage, line: Rect): Rect | undefined {
  if (line.height > line.width) {
    const whole = { x: 0, y: 0, width: image.width, height: image.height };
    const found = barsThrough(turnedImage(image, whole), turned(line));
    return found && turned(found);
  }
  const { data, width } = image;
  const row = Math.round(line.y + line.height / 2);
  const within = data.subarray(row * width + line.x, row * width + line.x + line.width);
  const darkest = (Math.min(...within) + Math.max(...within)) / 2;
  const isDark = (x: number, y: number) => x >= 0 && x < width && data[y * width + x] < darkest;
  const bars: Rect[] = [];
  for (let x = line.x; x < line.x + line.width; x++) {
    if (!isDark(x, row)) continue;
    const bar = { x, y: row, width: 1, height: 1 };
    while (isDark(x + 1, row)) x++;
    bar.width = x + 1 - bar.x;
    bars.push(unionRect(barEnd(bar, -1, image.height, isDark), barEnd(bar, 1, image.height, isDark)));
  }
  const usual = median(bars.map(({ height }) => height));
  const alike = bars.filter(({ height }) => Math.abs(height - usual) <= Math.max(1, ALIKE.length * usual));
  const isCode = bars.length >= FEWEST_BARS && alike.length >= ALIKE.share * bars.length;
  return isCode ? boundingBoxOfBoxes([line, ...alike]) : undefined;
}

/** All of a bar in one direction. It may lean, but grows no wider before it ends or meets a frame. */
function barEnd(bar: Rect, step: 1 | -1, height: number, isDark: (x: number, y: number) => boolean): Rect {
  let found = bar;
  let part = bar;
  for (let y = bar.y + step; y >= 0 && y < height; y += step) {
    const middle = Math.floor(part.x + part.width / 2);
    const x = [middle, middle - 1, middle + 1].find((near) => isDark(near, y));
    if (x === undefined) break;
    let [left, right] = [x, x];
    while (x - left <= 2 * bar.width && isDark(left - 1, y)) left--;
    while (right - x <= 2 * bar.width && isDark(right + 1, y)) right++;
    part = { x: left, y, width: right + 1 - left, height: 1 };
    if (part.width > 2 * bar.width + 1) break;
    found = unionRect(found, part);
  }
  return found;
}

/** Looks at the middle only: the corners of a code that lies aslant are white. */
function hasGaps(image: GreyImage, block: Rect, side: number, slope: number): boolean {
  const third = Math.floor(block.width / 3);
  const rows = rowsOf(image, { ...block, x: block.x + third, width: third });
  const edge = side + Math.ceil((Math.abs(slope) * block.width * 2) / 3);
  const inks = rows.slice(edge, -edge).map((row) => 255 - meanOf(row));
  return Math.min(...inks) < 0.5 * meanOf(inks);
}

/** The last place from here on that is part of it, over gaps of some length. */
function outermost(from: number, step: 1 | -1, gap: number, isPart: (at: number) => boolean): number {
  let last = from;
  for (let at = from; Math.abs(at - last) <= gap; at += step) if (isPart(at)) last = at;
  return last;
}

const rowsOf = ({ data, width }: GreyImage, { x, y, ...size }: Rect) =>
  Array.from({ length: size.height }, (_, row) =>
    data.subarray((y + row) * width + x, (y + row) * width + x + size.width),
  );

const ROWS_LOOKED_AT = 24;

function profileOf({ data, width }: GreyImage, box: Rect, slope: number): Float32Array {
  const profile = new Float32Array(box.width);
  const middle = box.y + box.height / 2;
  const step = Math.max(1, box.height / ROWS_LOOKED_AT);
  let count = 0;
  for (let row = box.y; row < box.y + box.height; row += step) {
    const y = Math.floor(row);
    const shift = slope * (y - middle);
    const whole = Math.floor(shift);
    const rest = shift - whole;
    for (let at = 0; at < box.width; at++) {
      const x = Math.min(width - 2, Math.max(0, box.x + at + whole));
      profile[at] += data[y * width + x] * (1 - rest) + data[y * width + x + 1] * rest;
    }
    count += 1;
  }
  return profile.map((sum) => sum / count);
}

function meanOf(values: ArrayLike<number>): number {
  let sum = 0;
  for (let at = 0; at < values.length; at++) sum += values[at];
  return sum / values.length;
}

function varianceOf(values: ArrayLike<number>): number {
  const mean = meanOf(values);
  let squares = 0;
  for (let at = 0; at < values.length; at++) squares += (values[at] - mean) ** 2;
  return squares / values.length;
}

/** The widths of the bars and gaps, to fractions of a pixel. */
function runsOf(profile: Float32Array): number[] {
  const mean = meanOf(profile);
  const runs: number[] = [];
  let last = 0;
  for (let at = 1; at < profile.length; at++) {
    const [before, after] = [profile[at - 1] - mean, profile[at] - mean];
    if (before > 0 === after > 0) continue;
    const edge = at - 1 + before / (before - after);
    runs.push(edge - last);
    last = edge;
  }
  return runs;
}
