// A watermark repeats a name all over a picture, at even distances. Much of it is too pale or too crossed to be read, but where
// it stands follows from the places that were.
import type { OcrTextLine } from '#main/canonical/ocr-canonical-text.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { boundingBoxOfBoxes, clipRect, isValidRect, shareWithin } from '#shared/geometry/box-math.ts';
import type { Point, Rect, Size } from '#shared/geometry/boxes.ts';
import { matchBoxes } from '#shared/geometry/mask-geometry.ts';
import { findWatermarkNames, MARKED_KINDS, type ReadMark, type WatermarkNames } from './watermark-names.ts';

/** Fewer may lie evenly by chance. */
const FEWEST_MARKS = 6;
/** For each mark, those to the nearest others. */
const SHORT_WAYS = 3;
const MOST_STEPS = 30;
/** Of these ways. */
const EVEN_SHARE = 0.85;
/** Of the picture. A photo in a long screenshot has a watermark of its own, which ends soon after the last mark that was read. */
const ALL_OVER = 0.5;
/** So many times as long as wide is a screenshot. */
const LONG = 2;
/** Of a box. A short piece of a slanting line is often read as a level one, whose mask leaves a part of the name's height. */
const COVERED = 0.75;
/** In squares of the tolerance: between smaller steps anything would fit. */
const LEAST_CELL = 25;

const plus = ([x, y]: Point, [dx, dy]: Point): Point => [x + dx, y + dy];
const minus = ([x, y]: Point, [dx, dy]: Point): Point => [x - dx, y - dy];
const lengthOf = ([x, y]: Point): number => Math.hypot(x, y);

/** Only marks that lie unevenly are worth to look at the picture once more. */
type FindByInk = (marks: readonly ReadMark[]) => Promise<Point[]>;

/** With the places of a watermark's names and numbers that weren't read. Boxes are in the measure of the picture. */
export async function withRepeatedMarks(
  matches: readonly PIIMatch[],
  lines: readonly OcrTextLine[],
  picture: Size,
  findByInk: FindByInk,
): Promise<PIIMatch[]> {
  const all = [...matches];
  for (const isOfKind of MARKED_KINDS) {
    const names = findWatermarkNames(matches.filter(isOfKind), lines);
    if (names && names.marks.length >= FEWEST_MARKS)
      all.push(...(await unreadMarks(names, all, picture, findByInk)));
  }
  return all;
}

async function unreadMarks(
  names: WatermarkNames,
  matches: readonly PIIMatch[],
  picture: Size,
  findByInk: FindByInk,
): Promise<PIIMatch[]> {
  const read = names.marks.map(({ centre }) => centre);
  const steps = stepsBetween(read, toleranceOf(names));
  const unread = steps ? unreadPlaces(read, steps, names.boxes, picture) : await findByInk(names.marks);
  const covered = matches.flatMap((match) => matchBoxes(match));
  return [...unread, ...read].flatMap((place) => {
    const [dx, dy] = minus(place, names.centre);
    const boxes = names.boxes
      .map((box) => clipRect({ ...box, x: box.x + dx, y: box.y + dy }, picture.width, picture.height))
      .filter(isValidRect)
      // What was found in a mark covers its name, or a part of it.
      .filter((box) => !covered.some((other) => shareWithin(box, other) >= COVERED));
    covered.push(...boxes);
    return boxes.length > 0 ? markAt(names.match, boxes) : [];
  });
}

/**
 * The two steps by which all marks can be reached, if there are any. Many marks are missing, so that neighbours are rare; but
 * of all steps that fit, the longest leave the fewest places between the marks.
 */
function stepsBetween(centres: readonly Point[], near: number): [Point, Point] | undefined {
  const ways = centres
    .flatMap((from, index) => centres.slice(index + 1).map((to) => minus(to, from)))
    .map((way) => (way[1] < 0 ? minus([0, 0], way) : way))
    .sort((a, b) => lengthOf(a) - lengthOf(b));
  // Over a long way small errors add up.
  const short = ways.slice(0, SHORT_WAYS * centres.length);
  const steps: Point[] = [];
  for (const way of short) {
    if (steps.length === MOST_STEPS) break;
    if (steps.some((step) => lengthOf(minus(step, way)) < 2 * near)) continue;
    const alike = short.filter((other) => lengthOf(minus(other, way)) < near);
    const [x, y] = alike.reduce(plus, [0, 0]);
    if (alike.length > 1) steps.push([x / alike.length, y / alike.length]);
  }
  let best: [Point, Point] | undefined;
  let most = LEAST_CELL * near * near;
  for (const [index, first] of steps.entries()) {
    for (const second of steps.slice(index + 1)) {
      const cell = Math.abs(crossOf(first, second));
      if (cell <= most) continue;
      const fitting = short.filter((way) => lengthOf(restOf(way, first, second)) < near);
      if (fitting.length < EVEN_SHARE * short.length) continue;
      best = [first, second];
      most = cell;
    }
  }
  return best && shortest(best);
}

/** Other steps to the same places. Long ones would pass over the corners of the picture. */
function shortest([first, second]: [Point, Point]): [Point, Point] {
  if (lengthOf(second) < lengthOf(first)) return shortest([second, first]);
  const times = Math.round((first[0] * second[0] + first[1] * second[1]) / lengthOf(first) ** 2);
  if (times === 0) return [first, second];
  return shortest([first, minus(second, [times * first[0], times * first[1]])]);
}

function crossOf([ax, ay]: Point, [bx, by]: Point): number {
  return ax * by - ay * bx;
}

/** What is left of a way after whole steps. */
function restOf(way: Point, first: Point, second: Point): Point {
  const cell = crossOf(first, second);
  const [along, aside] = [crossOf(way, second) / cell, crossOf(first, way) / cell].map(Math.round);
  return minus(way, [along * first[0] + aside * second[0], along * first[1] + aside * second[1]]);
}

/** A misread character shifts the middle of a name a little. */
function toleranceOf({ boxes, length }: WatermarkNames): number {
  const { width, height } = boundingBoxOfBoxes(boxes);
  return Math.hypot(width, height) / length / 2;
}

function neighboursOf(centre: Point, steps: readonly Point[]): Point[] {
  return steps.flatMap((step) => [plus(centre, step), minus(centre, step)]);
}

function unreadPlaces(
  centres: readonly Point[],
  steps: [Point, Point],
  boxes: readonly Rect[],
  { width, height }: Size,
): Point[] {
  const apart = Math.min(...steps.map(lengthOf)) / 2;
  const half = boundingBoxOfBoxes(boxes);
  const places = [...centres];
  const [isInWidth, isInHeight] = [
    { axis: 0, length: width, margin: half.width / 2 },
    { axis: 1, length: height, margin: half.height / 2 },
  ].map(({ axis, length, margin }) => {
    const seen = places.map((place) => place[axis]);
    const [first, last] = [Math.min(...seen), Math.max(...seen)];
    const step = 1.5 * Math.max(...steps.map((way) => Math.abs(way[axis])));
    const isAllOver = last - first >= ALL_OVER * length || length < LONG * Math.min(width, height);
    const [from, to] = isAllOver ? [-margin, length + margin] : [first - step, last + step];
    return (at: number) => at > Math.max(from, -margin) && at < Math.min(to, length + margin);
  });
  const reaches = ([x, y]: Point) => isInWidth(x) && isInHeight(y);
  // The list grows while it is walked: each new place has neighbours of its own.
  for (const place of places) {
    for (const next of neighboursOf(place, steps)) {
      if (reaches(next) && !places.some((other) => lengthOf(minus(other, next)) < apart)) places.push(next);
    }
  }
  return places.slice(centres.length);
}

/** Nothing of the text belongs to it. */
function markAt({ type, original, confidence }: PIIMatch, boxes: readonly Rect[]): PIIMatch {
  const placed = boxes.map((box) => ({ ...box, coordinateSpace: 'image' }));
  return {
    type,
    original,
    position: { start: 0, end: 0 },
    confidence,
    meta: {
      source: 'document_entity_consistency',
      anchorStatus: 'ok',
      no_text_replace: true,
      bbox: placed[0],
      ...(placed.length > 1 && { bboxes: placed }),
    },
  };
}
