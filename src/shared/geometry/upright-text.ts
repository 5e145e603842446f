// On a scan that lies askew or on its side, the boxes of the lines overlap or stand side by side. Their order can
// only be told after the page is turned back.
import { median } from '../numbers.ts';
import { boundsOfPoints, centreXOf, centreYOf, cornersOf } from './box-math.ts';
import type { Point, Rect } from './boxes.ts';
import { partCrossing } from './crossing-text.ts';
import { type PositionedText, splitIntoColumns } from './text-columns.ts';

const QUARTER = Math.PI / 2;
/** In radians; over the width of a page it makes a fifth of a line. */
const LEVEL = 0.004;
const MIN_CHARACTERS = 3;

export interface SpeltText extends PositionedText {
  /** The corners of each character, in the order of the text, where they are known. */
  characters?: readonly (readonly Point[])[];
}

export interface UprightText<T> extends PositionedText {
  item: T;
  /** By which the page was turned back for it, unless it lies level. */
  angle?: number;
}

function directionOf({ characters }: SpeltText): number | undefined {
  if (!characters || characters.length < MIN_CHARACTERS) return undefined;
  const [from, to] = [characters[0], characters[characters.length - 1]].map(boundsOfPoints);
  const angle = Math.atan2(centreYOf(to) - centreYOf(from), centreXOf(to) - centreXOf(from));
  return Number.isFinite(angle) ? angle : undefined;
}

/** The direction in which most characters run. Text that doesn't tell is level. */
function angleOf(items: readonly SpeltText[]): number {
  const skews: number[][] = [[], [], [], []];
  for (const item of items) {
    const angle = directionOf(item) ?? 0;
    const quarters = Math.round(angle / QUARTER);
    for (const _ of item.text) skews[(quarters + 4) % 4].push(angle - quarters * QUARTER);
  }
  const most = skews.reduce((best, other) => (other.length > best.length ? other : best));
  return most.length > 0 ? skews.indexOf(most) * QUARTER + median(most) : 0;
}

export function turnedBack({ rect, characters }: Omit<SpeltText, 'text'>, angle: number): Rect {
  const [cos, sin] = [Math.cos(angle), Math.sin(angle)];
  const points = characters?.length ? characters.flat() : cornersOf(rect);
  return boundsOfPoints(points.map(([x, y]): Point => [x * cos + y * sin, y * cos - x * sin]));
}

/** The columns of a page in reading order, with the boxes that its texts have when it is held upright. */
export function uprightColumns<T extends SpeltText>(
  items: readonly T[],
  split: (pieces: readonly UprightText<T>[]) => UprightText<T>[][] = splitIntoColumns,
): UprightText<T>[][] {
  const [level, crossing] = partCrossing(items, directionOf);
  if (crossing.length > 0) return [...uprightColumns(level, split), ...uprightColumns(crossing, split)];
  const angle = items.some(({ characters }) => characters?.length) ? angleOf(items) : 0;
  const asItLies = (item: T) => ({ item, text: item.text, rect: item.rect });
  if (Math.abs(angle) < LEVEL) return split(items.map(asItLies));
  // What was typed onto a scan on its side isn't turned with it.
  const isTurned = ({ characters }: T) => Math.abs(angle) < QUARTER / 2 || Boolean(characters?.length);
  return [
    items.filter(isTurned).map((item) => ({ ...asItLies(item), rect: turnedBack(item, angle), angle })),
    items.filter((item) => !isTurned(item)).map(asItLies),
  ].flatMap((part) => (part.length > 0 ? split(part) : []));
}
