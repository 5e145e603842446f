// Detection's boxes follow the lines of OCR and are loose. They shrink once to what is written in them.
// What is cut away is always blank, or stays under another box: anything else would be readable in the export.
import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import {
  isApproximateFallbackBox,
  pageBoxesOf,
  storedBoxesOf,
  withPageBoxes,
} from '#renderer/review/pages/geometry/entity-boxes.ts';
import {
  bottomOf,
  centreYOf,
  clipRect,
  intersectionOf,
  rightOf,
  shareWithin,
} from '#shared/geometry/box-math.ts';
import type { Rect, Size } from '#shared/geometry/boxes.ts';
import { clamp, median } from '#shared/numbers.ts';
import { isUserAddedEntity } from '#shared/workspace/finding-origin.ts';
import type { PixelReader } from './pixels.ts';

/** Their outline is more than their dark pixels. */
const LOOSE_TYPES = new Set(['portrait', 'face', 'seal', 'signature_seal']);
const LEAST_SIDE = 10;
const INK_CONTRAST = 42;
const LEAST_ALPHA = 10;
/** The soft edge of a stroke is too pale to count as ink. */
const FRINGE = 1;
/** Less than this share of a side is a speck, and the text too pale to be seen. */
const LEAST_SHARE = 0.08;

function windowOf(box: Rect, picture: Size): Rect {
  const [x, y] = [Math.floor(box.x), Math.floor(box.y)];
  const whole = { x, y, width: Math.ceil(rightOf(box)) - x, height: Math.ceil(bottomOf(box)) - y };
  return clipRect(whole, picture.width, picture.height);
}

/** Around all that stands out from the ground, darker or (in a screenshot of a dark screen) lighter. */
function inkWithin(window: Rect, read: PixelReader, fromRow = 0): Rect | undefined {
  const { width, height } = window;
  if (!(width > 0 && height > 0)) return undefined;
  const data = read(window);
  const luminanceAt = (x: number, y: number) => {
    const at = 4 * (y * width + x);
    return data[at + 3] < LEAST_ALPHA
      ? 255
      : 0.2126 * data[at] + 0.7152 * data[at + 1] + 0.0722 * data[at + 2];
  };
  const step = Math.max(1, Math.floor(Math.min(width, height) / 10));
  const border: number[] = [];
  for (let x = 0; x < width; x += step) border.push(luminanceAt(x, 0), luminanceAt(x, height - 1));
  for (let y = 0; y < height; y += step) border.push(luminanceAt(0, y), luminanceAt(width - 1, y));
  const ground = border.sort((a, b) => a - b)[Math.floor(0.9 * border.length)];

  let [left, top, right, bottom] = [width, height, 0, 0];
  for (let y = fromRow; y < height; y++) {
    for (let x = 0; x < width; x++) {
      if (Math.abs(luminanceAt(x, y) - ground) <= INK_CONTRAST) continue;
      left = Math.min(left, x);
      right = Math.max(right, x + 1);
      top = Math.min(top, y);
      bottom = y + 1;
    }
  }
  return right > left
    ? { x: window.x + left, y: window.y + top, width: right - left, height: bottom - top }
    : undefined;
}

export function tightenBoxToInk(box: Rect, picture: Size, read: PixelReader): Rect {
  const ink = Math.min(box.width, box.height) >= LEAST_SIDE && inkWithin(windowOf(box, picture), read);
  if (!ink || ink.width < LEAST_SHARE * box.width || ink.height < LEAST_SHARE * box.height) return box;
  const { x, y, width, height } = ink;
  const withFringe = { x: x - FRINGE, y: y - FRINGE, width: width + 2 * FRINGE, height: height + 2 * FRINGE };
  return intersectionOf(withFringe, box) ?? box;
}

/** Shortens, in place, the boxes that reach into the box of the next line. */
export function separateStackedLines(boxes: readonly Rect[], picture: Size, read: PixelReader): void {
  const lines = boxes
    .filter(({ width, height }) => width > 6 && height > 6)
    .sort((a, b) => centreYOf(a) - centreYOf(b));
  const usual = median(lines.map(({ height }) => height));
  const gap = clamp(Math.round(0.12 * usual), 2, 10);
  for (const [index, upper] of lines.slice(0, -1).entries()) {
    const lower = lines[index + 1];
    const areLines = Math.max(upper.height, lower.height) <= 1.8 * usual;
    const height = Math.round(lower.y - gap - upper.y);
    if (
      !areLines ||
      centreYOf(lower) - centreYOf(upper) < 0.6 * usual ||
      height < 2 ||
      height >= upper.height
    )
      continue;
    const bared = inkWithin(windowOf(upper, picture), read, height);
    if (!bared || shareWithin(bared, lower) >= 1) upper.height = height;
  }
}

function isEligible(entity: ReviewEntity): boolean {
  const { deleted, type, meta } = entity;
  if (deleted || meta.userAdjusted || meta.ocrTightenedV4 || LOOSE_TYPES.has(type)) return false;
  return !isUserAddedEntity(entity) && !isApproximateFallbackBox(entity);
}

/** Answers with the findings that were treated, marked so that it never happens again. */
export function tightenDetectedBoxes(
  entities: readonly ReviewEntity[],
  picture: Size,
  read: PixelReader,
): ReviewEntity[] {
  const treated = entities.filter(isEligible).flatMap((entity) => {
    const boxes = pageBoxesOf(entity, { 1: picture });
    const isPlain =
      boxes.length === storedBoxesOf(entity).length && boxes.every(({ shape }) => shape === 'rect');
    if (boxes.length === 0 || !isPlain) return [];
    return { entity, boxes: boxes.map((box) => ({ ...box, ...tightenBoxToInk(box, picture, read) })) };
  });
  separateStackedLines(
    treated.flatMap(({ boxes }) => boxes),
    picture,
    read,
  );
  return treated.map(({ entity, boxes }) =>
    withPageBoxes({ ...entity, meta: { ...entity.meta, ocrTightenedV4: true } }, boxes),
  );
}
