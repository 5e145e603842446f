// The model leaves out most gaps between Chinese words and between numbers, and two names or sums in one piece are neither.
import { median } from '#shared/numbers.ts';
import type { Span } from './line-decoding.ts';
import { greysOf, type Raster } from './raster.ts';
import { inkTest } from './whole-ink.ts';

/** Characters that are equally wide, and how much further than usual two of them stand apart with a gap between them. */
const KINDS = [
  { kind: /^[\u3400-\u9fff]$/, apart: 1.12 },
  { kind: /^\d$/, apart: 1.25 },
];
/** Of the line's height. */
const LEAST_GAP = 0.13;
/** Fewer don't tell what is usual. */
const FEWEST_PAIRS = 3;

interface Pair {
  /** The index of its second character. */
  at: number;
  /** Between the middles of their ink. */
  distance: number;
  isParted: boolean;
  /** The middle of the blank between them. */
  middle: number;
}

export function insertDroppedGaps(spans: Span[], image: Raster, frameWidth: number): Span[] {
  const blanks = blanksBetween(spans, image, frameWidth);
  const gaps = new Map<number, number>();
  for (const { kind, apart } of KINDS) {
    const stretches: Pair[][] = [];
    for (let at = 1; at < spans.length; at++) {
      if (!kind.test(spans[at - 1].char) || !kind.test(spans[at].char)) continue;
      const [[, before], [start, end], [behind]] = blanks.slice(at - 1, at + 2);
      const distance = (end + behind - before - start) / 2;
      const isParted = end - start >= LEAST_GAP * image.height;
      const pair = { at, distance, isParted, middle: (start + end) / 2 };
      if (stretches.at(-1)?.at(-1)?.at === at - 1) stretches.at(-1)!.push(pair);
      else stretches.push([pair]);
    }
    const close = stretches.flat().filter(({ isParted }) => !isParted);
    if (close.length < FEWEST_PAIRS) continue;
    const usual = median(close.map(({ distance }) => distance));
    for (const stretch of stretches) {
      const parted = stretch.filter(({ distance, isParted }) => isParted && distance > apart * usual);
      // 法定代表人：王 建 国 is one name, set wide.
      if (parted.length < stretch.length) for (const { at, middle } of parted) gaps.set(at, middle);
    }
  }
  if (gaps.size === 0) return spans;
  return spans.flatMap((span, at) => {
    const middle = gaps.get(at);
    if (middle === undefined) return span;
    const frame = middle / frameWidth - 0.5;
    return [{ char: ' ', first: frame, last: frame }, span];
  });
}

/** The widest blank before each character and behind the last one, as [start, end) in columns of the image. */
function blanksBetween(spans: readonly Span[], image: Raster, frameWidth: number): [number, number][] {
  const { width } = image;
  const greys = greysOf(image);
  const isInk = inkTest(greys);
  // The thin strokes of 上 or 子 are pale in a photo, but no paper.
  const inked = new Uint8Array(width);
  for (const [at, grey] of greys.entries()) inked[at % width] |= isInk(grey);
  const centres = spans.map(({ first, last }) => Math.round(((first + last + 1) / 2) * frameWidth));
  return [...centres, width].map((to, index) => {
    const from = index > 0 ? centres[index - 1] : 0;
    let widest: [number, number] = [(from + to) >> 1, (from + to) >> 1];
    let start = from;
    for (let column = from; column <= to; column++) {
      if (column < to && !inked[column]) continue;
      if (column - start > widest[1] - widest[0]) widest = [start, column];
      start = column + 1;
    }
    return widest;
  });
}
