// Text can be drawn as outlines. Frames and table rules are straight and upright, a bullet, a tick or the ring of a logo
// hardly turns; anything else may be writing and has to be looked at.
import { bottomOf, boundingBoxOfBoxes, boundsOfPoints, rightOf, unionRect } from '../geometry/box-math.ts';
import type { Point, Rect } from '../geometry/boxes.ts';
import { type PdfOperatorCodes, type PdfOperatorList, placedOperators } from './operator-list.ts';
import type { PdfMatrix } from './page-geometry.ts';
import { readSubpaths, type Subpath } from './path-data.ts';

const TOLERANCE = 0.01;
const RECTANGLE = 4;
/**
 * Round once for each of two convex shapes, and a little for rounding. "11" makes three turns and 丁 two and a half:
 * no two characters are as plain as this.
 */
const MAX_PLAIN_TURNS = 2.2;
/** In points. What is larger than any character is no part of a text. */
const REACH = { least: 2, most: 72 };
/** How far apart the characters of one text may stand, in their heights: a form has a box for each digit. */
const SPACED = 2;
/** More drawings than a page is read for one by one. */
const MAX_GROUPS = 400;

interface Group {
  box: Rect;
  turns: number;
  reach: number;
}

/**
 * The boxes of what is drawn and may be writing, on the page; one for each group that stands close together.
 * @returns "everywhere" where there are too many to tell them apart.
 */
export function findFreeDrawings(
  operatorList: PdfOperatorList,
  ops: PdfOperatorCodes,
  toViewport: Readonly<PdfMatrix>,
): Rect[] | 'everywhere' {
  let groups: Group[] = [];
  const bars: Rect[] = [];
  for (const { args, matrix } of placedOperators(operatorList, ops, ['constructPath'], toViewport)) {
    // Two points are a line, and nothing that could be filled.
    const least = [ops.fill, ops.eoFill, ops.endPath].includes(args[0] as number) ? 3 : 2;
    const subpaths = readSubpaths(args, matrix).filter(({ points }) => points.length >= least);
    if (subpaths.length === 0) continue;
    const box = boundsOfPoints(subpaths.flatMap(({ points }) => points));
    if (!Object.values(box).every(Number.isFinite)) return 'everywhere';
    if (isRectilinear(subpaths, args[0] === ops.stroke) || areInLine(subpaths)) {
      if (Math.max(box.width, box.height) <= REACH.most) bars.push(box);
      continue;
    }
    groups = withDrawing(groups, { box, turns: turnsOf(subpaths), reach: reachOf(box) });
    if (groups.length > MAX_GROUPS) return 'everywhere';
  }
  return groups.filter(({ turns }) => turns > MAX_PLAIN_TURNS).map((group) => withBars(group, bars));
}

/** 一 and a dash are plain bars, and belong to the text beside them. */
function withBars(group: Group, bars: readonly Rect[]): Rect {
  return bars.reduce(
    (box, bar) => (areClose(group.box, bar, group.reach) ? unionRect(box, bar) : box),
    group.box,
  );
}

/**
 * With the text that goes on beside it: half a number is none, and a name is often told by the word before it.
 * @param lines Of the page's own text.
 */
export function withTextBeside(drawing: Rect, lines: readonly Rect[]): Rect {
  let box = drawing;
  const isBeside = (line: Rect) => {
    const reach = Math.min(line.width, line.height);
    return line.width >= line.height
      ? holdsHalf(drawing.y, drawing.height, line.y, line.height) &&
          isNear(box.x, box.width, line.x, line.width, reach)
      : holdsHalf(drawing.x, drawing.width, line.x, line.width) &&
          isNear(box.y, box.height, line.y, line.height, reach);
  };
  let left = lines;
  for (let found = left.filter(isBeside); found.length > 0; found = left.filter(isBeside)) {
    const taken = new Set(found);
    left = left.filter((line) => !taken.has(line));
    box = boundingBoxOfBoxes([box, ...found]);
  }
  return box;
}

const holdsHalf = (from: number, length: number, start: number, extent: number): boolean =>
  Math.min(from + length, start + extent) - Math.max(from, start) >= extent / 2;

const isNear = (from: number, length: number, start: number, extent: number, reach: number): boolean =>
  start <= from + length + reach && from <= start + extent + reach;

/** Whether all lines run along the page's edges, and what they fill is one rectangle. */
export function isRectilinear(subpaths: readonly Subpath[], isStroked: boolean): boolean {
  const isStraight = ({ points, isClosed, isCurved }: Subpath) =>
    !isCurved &&
    points.every((point, index) => !isSlanted(point, points[index + 1] ?? (isClosed ? points[0] : point)));
  if (!subpaths.every(isStraight)) return false;
  return isStroked || subpaths.reduce((sum, subpath) => sum + cornersOf(subpath).length, 0) <= RECTANGLE;
}

/** The dashes of a line, or the grounds of the cells in a row. */
function areInLine(subpaths: readonly Subpath[]): boolean {
  if (!subpaths.every((subpath) => isRectilinear([subpath], false))) return false;
  const [first, ...others] = subpaths.map(({ points }) => boundsOfPoints(points));
  const share = (side: keyof Rect) => others.every((box) => Math.abs(box[side] - first[side]) <= TOLERANCE);
  return (share('y') && share('height')) || (share('x') && share('width'));
}

const isSlanted = ([x, y]: Point, [nextX, nextY]: Point): boolean =>
  Math.abs(nextX - x) > TOLERANCE && Math.abs(nextY - y) > TOLERANCE;

/** Without points that lie on the one before them; a closed path may end where it began. */
function cornersOf({ points }: Subpath): Point[] {
  return points.filter((point, index) => !isSame(point, points[index === 0 ? points.length - 1 : index - 1]));
}

const isSame = ([x, y]: Point, [otherX, otherY]: Point): boolean =>
  Math.abs(x - otherX) <= TOLERANCE && Math.abs(y - otherY) <= TOLERANCE;

/** How often a pen that follows the outlines turns round in all. */
function turnsOf(subpaths: readonly Subpath[]): number {
  let turned = 0;
  for (const subpath of subpaths) {
    const corners = cornersOf(subpath);
    for (const [index, [x, y]] of corners.entries()) {
      const [beforeX, beforeY] = corners.at(index - 1)!;
      const [nextX, nextY] = corners[(index + 1) % corners.length];
      const [inX, inY, outX, outY] = [x - beforeX, y - beforeY, nextX - x, nextY - y];
      turned += Math.abs(Math.atan2(inX * outY - inY * outX, inX * outX + inY * outY));
    }
  }
  return turned / (2 * Math.PI);
}

function reachOf({ width, height }: Rect): number {
  const size = Math.max(width, height);
  return size > REACH.most ? REACH.least : Math.max(REACH.least, size);
}

function withDrawing(groups: Group[], drawing: Group): Group[] {
  const apart: Group[] = [];
  let joined = drawing;
  for (const group of groups) {
    if (!areClose(group.box, drawing.box, Math.max(group.reach, drawing.reach))) apart.push(group);
    else {
      joined = {
        box: unionRect(joined.box, group.box),
        turns: joined.turns + group.turns,
        reach: Math.max(joined.reach, group.reach),
      };
    }
  }
  return [...apart, joined];
}

/** Down the page less is enough: the lines of a text are read as well one by one, and bullets stand below one another. */
function areClose(first: Rect, second: Rect, reach: number): boolean {
  const across = SPACED * reach;
  return (
    first.x <= rightOf(second) + across &&
    second.x <= rightOf(first) + across &&
    first.y <= bottomOf(second) + reach &&
    second.y <= bottomOf(first) + reach
  );
}
