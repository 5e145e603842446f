// The straight lines that a page draws, as strokes or as thin filled bars.
import { bottomOf, boundsOfPoints, centreXOf, centreYOf, rightOf } from '#shared/geometry/box-math.ts';
import type { Point } from '#shared/geometry/boxes.ts';
import { type PdfOperatorCodes, type PdfOperatorList, placedOperators } from '#shared/pdf/operator-list.ts';
import type { PdfMatrix } from '#shared/pdf/page-geometry.ts';
import { readSubpaths, type Subpath } from '#shared/pdf/path-data.ts';

export interface RuleLine {
  horizontal: boolean;
  /** The y of a horizontal line, the x of a vertical one. */
  fixed: number;
  start: number;
  end: number;
}

const STROKING_AND_FILLING = ['fillStroke', 'eoFillStroke', 'closeFillStroke', 'closeEOFillStroke'];
const STROKING = ['stroke', 'closeStroke', ...STROKING_AND_FILLING];
const FILLING = ['fill', 'eoFill', ...STROKING_AND_FILLING];

const STRAIGHT = 0.1;
const MIN_LENGTH = 2;
const MAX_THICKNESS = 1.5;

export function readRuleLines(
  operators: PdfOperatorList,
  codes: PdfOperatorCodes,
  toPage: PdfMatrix,
): RuleLine[] {
  const [stroking, filling] = [STROKING, FILLING].map(
    (names) => new Set<unknown>(names.map((name) => codes[name])),
  );
  const rules: RuleLine[] = [];
  for (const { args, matrix } of placedOperators(operators, codes, ['constructPath'], toPage)) {
    for (const subpath of readSubpaths(args, matrix)) {
      const segments = uprightSegments(subpath);
      if (segments.length === 0) continue;
      if (stroking.has(args[0])) for (const segment of segments) rules.push(...strokedRule(segment));
      if (filling.has(args[0])) rules.push(...filledRule(subpath));
    }
  }
  return rules;
}

/** None unless all of them run along an axis. */
function uprightSegments({ points, isClosed, isCurved }: Subpath): [Point, Point][] {
  if (isCurved || points.length < 2) return [];
  const ends = [...points.slice(1), ...(isClosed ? [points[0]] : [])];
  const segments = ends.map((end, index): [Point, Point] => [points[index], end]);
  const isUpright = ([from, to]: [Point, Point]) =>
    Math.abs(to[0] - from[0]) < STRAIGHT || Math.abs(to[1] - from[1]) < STRAIGHT;
  return segments.every(isUpright) ? segments : [];
}

function strokedRule(segment: [Point, Point]): RuleLine[] {
  return barRule(segment, STRAIGHT);
}

function filledRule({ points, isClosed }: Subpath): RuleLine[] {
  return isClosed && points.length === 4 ? barRule(points, MAX_THICKNESS) : [];
}

function barRule(points: Point[], maxThickness: number): RuleLine[] {
  const box = boundsOfPoints(points);
  if (box.height <= maxThickness && box.width > MIN_LENGTH) {
    return [{ horizontal: true, fixed: centreYOf(box), start: box.x, end: rightOf(box) }];
  }
  if (box.width <= maxThickness && box.height > MIN_LENGTH) {
    return [{ horizontal: false, fixed: centreXOf(box), start: box.y, end: bottomOf(box) }];
  }
  return [];
}
