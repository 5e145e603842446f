// A watermark may repeat a pattern of several marks, and these then lie too unevenly for the places of the unread ones to follow
// from the others. But all are printed alike: where the page is dark and pale as at a mark that was read, there is another.
import type { OcrTextLine } from '#main/canonical/ocr-canonical-text.ts';
import type { Point, Size } from '#shared/geometry/boxes.ts';
import { median } from '#shared/numbers.ts';
import { greysOfPicture } from './picture-greys.ts';
import type { ReadMark } from './watermark-names.ts';

/** In pixels. In a smaller line the strokes run together. */
const LINE_HEIGHT = 24;
/** Of the characters of the mark that was read best: fewer resemble more of the page. */
const WHOLE = 0.8;
/** Of the pixels of a mark, from the darkest on. */
const INK = 0.05;
/** Of the way from the paper to the ink. Under darker print nothing can be seen. */
const TRACE = { least: 0.5, most: 1.3 };
/** Pixels with ink that are compared, and as many without. The first tell whether the others are worth it. */
const SAMPLES = { first: 60, all: 400 };
/** How much more often the page is dark where the mark has ink than where it has none. */
const ALIKE = { first: 0.2, all: 0.4 };
/** Of the samples. Some lie outside the page or under other print. */
const LEAST_SEEN = 0.4;
const [UNSEEN, BARE, INKED] = [0, 1, 2];

interface Greys extends Size {
  greys: Uint8Array;
}

interface Pattern {
  /** From the middle of the name. */
  inked: Point[];
  bare: Point[];
  /** Greys: paler than the one is bare, and darker than the other is print. */
  palest: number;
  darkest: number;
}

interface Place {
  x: number;
  y: number;
  likeness: number;
}

/**
 * Answers the middles of the names.
 * @param picture Its size, like the places of the marks, is that after its bytes are turned clockwise by `rotation`.
 */
export async function findMarksByInk(
  marks: readonly ReadMark[],
  picture: Size & { bytes: Uint8Array },
  rotation: number,
): Promise<Point[]> {
  const most = Math.max(...marks.map(({ read }) => read));
  const whole = marks.filter(({ read }) => read >= WHOLE * most);
  const scale = Math.min(1, LINE_HEIGHT / median(whole.map(({ line }) => heightOf(line))));
  const page = await greysOfPicture(picture.bytes, picture, rotation, scale);
  const patterns = whole.map((mark) => patternOf(mark, page, scale));
  // Other print crosses the others, or crosses them more.
  const clearest = patterns.reduce((best, pattern) => (pattern.darkest > best.darkest ? pattern : best));
  const found: Place[] = [];
  for (const place of placesLike(clearest, page).sort((a, b) => b.likeness - a.likeness)) {
    if (found.every(({ x, y }) => Math.hypot(place.x - x, place.y - y) >= LINE_HEIGHT)) found.push(place);
  }
  return found.map(({ x, y }) => [x / scale, y / scale]);
}

function heightOf({ bbox: { polygon = [] } }: OcrTextLine): number {
  const [[x, y], , , [belowX, belowY]] = polygon;
  return Math.max(1, Math.hypot(belowX - x, belowY - y));
}

function patternOf({ line, centre }: ReadMark, page: Greys, scale: number): Pattern {
  const pixels = pixelsOf(line, page, scale);
  const greyAt = ([x, y]: Point) => page.greys[y * page.width + x];
  const greys = pixels.map(greyAt).sort((a, b) => a - b);
  const [ink, paper] = [INK, 0.5].map((share) => greys[Math.floor(share * greys.length)]);
  const [palest, darkest] = [TRACE.least, TRACE.most].map((share) => paper - share * (paper - ink));
  const middle: Point = [Math.round(centre[0] * scale), Math.round(centre[1] * scale)];
  const sampled = (isWanted: (pixel: Point) => boolean) =>
    spread(pixels.filter(isWanted), SAMPLES.all).map(([x, y]): Point => [x - middle[0], y - middle[1]]);
  return {
    inked: sampled((pixel) => greyAt(pixel) < palest),
    bare: sampled((pixel) => greyAt(pixel) >= palest),
    palest,
    darkest,
  };
}

/** Those inside the line, which may slant. */
function pixelsOf({ bbox: { polygon = [] } }: OcrTextLine, { width, height }: Size, scale: number): Point[] {
  const [from, to, , below] = polygon.map(([x, y]): Point => [x * scale, y * scale]);
  const steps = ([x, y]: Point) => Math.max(1, Math.ceil(Math.hypot(x - from[0], y - from[1])));
  const [along, down] = [steps(to), steps(below)];
  const pixels: Point[] = [];
  for (let column = 0; column < along; column++) {
    for (let row = 0; row < down; row++) {
      const [x, y] = [0, 1].map((axis) =>
        Math.floor(
          from[axis] + ((to[axis] - from[axis]) * column) / along + ((below[axis] - from[axis]) * row) / down,
        ),
      );
      if (x >= 0 && x < width && y >= 0 && y < height) pixels.push([x, y]);
    }
  }
  return pixels;
}

/** So many of them, in an order in which the first few come from everywhere too. */
function spread<T>(items: readonly T[], count: number): T[] {
  const taken = Math.min(count, items.length);
  // Steps by the golden section fill a stretch evenly, however soon they end.
  return Array.from(
    { length: taken },
    (_, index) => items[Math.floor(((index * 0.618034) % 1) * items.length)],
  );
}

function placesLike({ inked, bare, palest, darkest }: Pattern, { greys, width, height }: Greys): Place[] {
  // With a margin in which nothing is seen. A name that is cut off by the edge may have its middle there.
  const margin = LINE_HEIGHT + Math.ceil(Math.max(...[...inked, ...bare].flat().map(Math.abs)));
  const stride = width + 2 * margin;
  const seen = new Uint8Array(stride * (height + 2 * margin)).fill(UNSEEN);
  const indexOf = (x: number, y: number) => (y + margin) * stride + x + margin;
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      const grey = greys[y * width + x];
      if (grey >= darkest) seen[indexOf(x, y)] = grey < palest ? INKED : BARE;
    }
  }
  const [onInk, besideInk] = [inked, bare].map((samples) =>
    Int32Array.from(samples, ([x, y]) => y * stride + x),
  );
  const shareOfInk = (at: number, samples: Int32Array, count: number) => {
    let [all, dark] = [0, 0];
    for (let index = 0; index < count; index++) {
      const state = seen[at + samples[index]];
      if (state !== UNSEEN) all++;
      if (state === INKED) dark++;
    }
    return all >= LEAST_SEEN * count ? dark / all : Number.NaN;
  };
  const likenessAt = (at: number, most: number) =>
    shareOfInk(at, onInk, Math.min(most, onInk.length)) -
    shareOfInk(at, besideInk, Math.min(most, besideInk.length));
  const places: Place[] = [];
  for (let y = -LINE_HEIGHT; y < height + LINE_HEIGHT; y++) {
    for (let x = -LINE_HEIGHT; x < width + LINE_HEIGHT; x++) {
      const at = indexOf(x, y);
      if (!(likenessAt(at, SAMPLES.first) >= ALIKE.first)) continue;
      const likeness = likenessAt(at, SAMPLES.all);
      if (likeness >= ALIKE.all) places.push({ x, y, likeness });
    }
  }
  return places;
}
