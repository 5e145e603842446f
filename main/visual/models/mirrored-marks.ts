// The frame around a certificate has the same ornament in all four corners, each the mirror image of the next, and a flourish
// below a title is its own. Neither handwriting nor the text of a seal ever repeats itself mirrored.
import { centreXOf, centreYOf } from '#shared/geometry/box-math.ts';
import type { Rect, Size } from '#shared/geometry/boxes.ts';
import type { RgbImage } from '../pixels.ts';

/** In cells, if the mark were a square. */
const SIDE = 48;
/** Along each side of a cell. */
const SAMPLES = 8;
/** Of the image. Nobody stamps or signs a page in its four corners. */
const CORNER = 0.25;
/** Of the image: a photo shows a frame a little off its middle, and a little askew. */
const OFF_MIDDLE = 0.08;
const ASKEW = 0.03;
/** A mark is compared as a whole, then in so many parts along each side. */
const PARTS = 3;
/** In cells. Paper bends. */
const NEAR = [-1, 0, 1].flatMap((dx) => [-1, 0, 1].map((dy) => [dx, dy] as const));
/** In squares of greys, and of that in the whole mark. Bare paper resembles nothing. */
const LEAST_VARIANCE = 25;
const LEAST_SHARE = 0.02;
/** Correlations. */
const ALIKE = { inCorners: 0.6, inItself: 0.8 };
/** A code may lie in the corner of a box. */
const UNLIKE_PARTS = 1;
/** Of 255. */
const DARKER = 25;
/** Of a mark. */
const MOST_OWN_INK = 0.02;
/** Wider than high. A cross or a circle in place of a name is its own mirror image too. */
const FLOURISH = 3;

interface Greys extends Size {
  greys: Float32Array;
}

/** Steps to the right and downwards in the mirror image for one in the mark. */
type Mirror = readonly [across: 1 | -1, down: 1 | -1];
const SIDEWAYS: Mirror = [-1, 1];
const UPSIDE_DOWN: Mirror = [1, -1];

interface Comparison {
  /** The correlation. */
  likeness: number;
  /** Of the greys of a mark. */
  variance: number;
  /** How much its mirror image is. */
  lighter: number;
}

interface Reflection extends Comparison {
  /** Where it starts. */
  x: number;
  y: number;
  mirror: Mirror;
}

export function isCornerOrnament(image: RgbImage, box: Rect): boolean {
  const isOutside = (place: number) => Math.min(place, 1 - place) < CORNER;
  if (!isOutside(centreXOf(box) / image.width) || !isOutside(centreYOf(box) / image.height)) return false;
  const [greys, mark] = inCells(image, box);
  return [SIDEWAYS, UPSIDE_DOWN].every((mirror) => {
    const reflection = findReflection(greys, mark, mirror);
    const parts = partsLike(greys, mark, reflection);
    const isAlike = parts.length > UNLIKE_PARTS && parts[UNLIKE_PARTS] >= ALIKE.inCorners;
    return isAlike && ownInk(greys, mark, reflection) <= MOST_OWN_INK;
  });
}

export function isFlourish(image: RgbImage, box: Rect): boolean {
  const isInMiddle = Math.abs(centreXOf(box) / image.width - 0.5) < OFF_MIDDLE / 2;
  if (box.width < FLOURISH * box.height || !isInMiddle) return false;
  const [greys, mark] = inCells(image, box);
  const [least = 0] = partsLike(greys, mark, findReflection(greys, mark, SIDEWAYS));
  return least >= ALIKE.inItself;
}

function inCells(image: RgbImage, { x, y, width, height }: Rect): [Greys, Rect] {
  const scale = Math.min(1, SIDE / Math.sqrt(width * height));
  const greys = shrunk(image, scale);
  const [left, top] = [Math.floor(Math.max(0, x) * scale), Math.floor(Math.max(0, y) * scale)];
  const [right, bottom] = [Math.ceil((x + width) * scale), Math.ceil((y + height) * scale)];
  const mark = {
    x: left,
    y: top,
    width: Math.min(greys.width, right) - left,
    height: Math.min(greys.height, bottom) - top,
  };
  return [greys, mark];
}

/** Each cell is the mean of its pixels, or of enough of them. */
function shrunk({ data, width, height }: RgbImage, scale: number): Greys {
  const size = { width: Math.floor(width * scale), height: Math.floor(height * scale) };
  const greys = new Float32Array(size.width * size.height);
  const step = Math.max(1, Math.floor(1 / scale / SAMPLES));
  const edge = (cell: number) => Math.floor(cell / scale);
  for (let row = 0; row < size.height; row++) {
    for (let column = 0; column < size.width; column++) {
      let [sum, count] = [0, 0];
      for (let y = edge(row); y < edge(row + 1); y += step) {
        for (let x = edge(column); x < edge(column + 1); x += step) {
          const at = 3 * (y * width + x);
          // Coloured ink is dark in one channel at least.
          sum += Math.min(data[at], data[at + 1], data[at + 2]);
          count += 1;
        }
      }
      greys[row * size.width + column] = sum / count;
    }
  }
  return { greys, ...size };
}

/** Where the mirror image of a mark is found best. */
function findReflection(image: Greys, mark: Rect, mirror: Mirror): Reflection {
  const [across, down] = mirror;
  const [reachX, reachY] = [across, down].map((step, axis) =>
    Math.round((step < 0 ? OFF_MIDDLE : ASKEW) * (axis === 0 ? image.width : image.height)),
  );
  const startX = across < 0 ? image.width - 1 - mark.x : mark.x;
  const startY = down < 0 ? image.height - 1 - mark.y : mark.y;
  let best = { x: startX, y: startY, likeness: 0, variance: 0, lighter: 0 };
  for (let y = startY - reachY; y <= startY + reachY; y++) {
    for (let x = startX - reachX; x <= startX + reachX; x++) {
      const found = compare(image, mark, { x, y, mirror }, 2);
      if (found.likeness > best.likeness) best = { x, y, ...found };
    }
  }
  return { ...best, mirror };
}

/** How like the parts of a mark are to their reflections. The least alike come first. */
function partsLike(image: Greys, mark: Rect, { x, y, mirror, variance }: Reflection): number[] {
  const edges = (length: number) =>
    Array.from({ length: PARTS + 1 }, (_, part) => Math.floor((part * length) / PARTS));
  const [columns, rows] = [edges(mark.width), edges(mark.height)];
  const parts = rows.slice(1).flatMap((bottom, row) =>
    columns.slice(1).flatMap((right, column) => {
      const [left, top] = [columns[column], rows[row]];
      const part = { x: mark.x + left, y: mark.y + top, width: right - left, height: bottom - top };
      const near = NEAR.map(([dx, dy]) =>
        compare(image, part, { x: x + mirror[0] * left + dx, y: y + mirror[1] * top + dy, mirror }),
      );
      const isBare = near[0].variance < Math.max(LEAST_VARIANCE, LEAST_SHARE * variance);
      return isBare ? [] : Math.max(...near.map(({ likeness }) => likeness));
    }),
  );
  return parts.sort((a, b) => a - b);
}

/**
 * Which share of a mark is dark where its reflection is not: what was stamped or written over an ornament. That fills its box,
 * so the part with most of it, where a code may lie, is left out.
 */
function ownInk({ greys, width, height }: Greys, mark: Rect, { x, y, mirror, lighter }: Reflection): number {
  const counts = new Array<number>(PARTS ** 2).fill(0);
  for (let row = 0; row < mark.height; row++) {
    for (let column = 0; column < mark.width; column++) {
      const near = NEAR.map(([dx, dy]) => {
        const [otherX, otherY] = [x + mirror[0] * column + dx, y + mirror[1] * row + dy];
        const isInside = otherX >= 0 && otherY >= 0 && otherX < width && otherY < height;
        return isInside ? greys[otherY * width + otherX] : 255;
      });
      const grey = greys[(mark.y + row) * width + mark.x + column];
      if (grey >= Math.min(...near) - lighter - DARKER) continue;
      const part =
        Math.floor((row * PARTS) / mark.height) * PARTS + Math.floor((column * PARTS) / mark.width);
      counts[part] += 1;
    }
  }
  const all = counts.reduce((sum, count) => sum + count, 0);
  return (all - Math.max(...counts)) / (mark.width * mark.height);
}

function compare(
  { greys, width, height }: Greys,
  part: Rect,
  { x: startX, y: startY, mirror: [across, down] }: Pick<Reflection, 'x' | 'y' | 'mirror'>,
  stride = 1,
): Comparison {
  let [count, own, other, ownSquares, otherSquares, products] = [0, 0, 0, 0, 0, 0];
  for (let y = 0; y < part.height; y += stride) {
    const otherY = startY + down * y;
    for (let x = 0; x < part.width; x += stride) {
      const otherX = startX + across * x;
      const grey = greys[(part.y + y) * width + part.x + x];
      const isInside = otherX >= 0 && otherY >= 0 && otherX < width && otherY < height;
      const mirrored = isInside ? greys[otherY * width + otherX] : 255;
      count += 1;
      own += grey;
      other += mirrored;
      ownSquares += grey * grey;
      otherSquares += mirrored * mirrored;
      products += grey * mirrored;
    }
  }
  const variance = ownSquares / count - (own / count) ** 2;
  const mirroredVariance = otherSquares / count - (other / count) ** 2;
  const common = products / count - (own * other) / count ** 2;
  return {
    likeness: common / Math.sqrt(Math.max(1, variance) * Math.max(1, mirroredVariance)),
    variance,
    lighter: (other - own) / count,
  };
}
