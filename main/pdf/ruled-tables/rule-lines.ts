// The straight lines that a page draws, as strokes or as thin filled bars.
import { bottomOf, boundsOfPoints, centreXOf, centreYOf, rightOf } from '#shared/geometry/box-math.ts';
import type { Point } from '#shared/geometry/boxes.ts';
import {
  matrixArgument,
  namedOperators,
  type PdfOperatorCodes,
  type PdfOperatorList,
} from '#shared/pdf/operator-list.ts';
import {
  applyTransform,
  isNumberList,
  multiplyPdfMatrices,
  type PdfMatrix,
  readTransform6,
} from '#shared/pdf/page-geometry.ts';

export interface RuleLine {
  horizontal: boolean;
  /** The y of a horizontal line, the x of a vertical one. */
  fixed: number;
  start: number;
  end: number;
}

interface Subpath {
  points: Point[];
  isClosed: boolean;
  isCurved: boolean;
}

const STROKING_AND_FILLING = ['fillStroke', 'eoFillStroke', 'closeFillStroke', 'closeEOFillStroke'];
const STROKING = ['stroke', 'closeStroke', ...STROKING_AND_FILLING];
const FILLING = ['fill', 'eoFill', ...STROKING_AND_FILLING];

// Codes of the library's path data.
const MOVE = 0;
const LINE = 1;
const CUBIC_CURVE = 2;
const QUADRATIC_CURVE = 3;
const CLOSE = 4;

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
  const saved: PdfMatrix[] = [];
  let matrix = toPage;
  const apply = (next: PdfMatrix | null) => (next ? multiplyPdfMatrices(matrix, next) : matrix);
  for (const { name, args } of namedOperators(operators, codes)) {
    if (name === 'save' || name === 'paintFormXObjectBegin') saved.push(matrix);
    if (name === 'restore' || name === 'paintFormXObjectEnd') matrix = saved.pop() ?? matrix;
    else if (name === 'transform') matrix = apply(matrixArgument(args));
    else if (name === 'paintFormXObjectBegin') matrix = apply(readTransform6(args[0]));
    else if (name === 'constructPath') {
      const data = (args[1] as ArrayLike<unknown> | undefined)?.[0];
      if (!isNumberList(data)) continue;
      for (const subpath of readSubpaths(data, matrix)) {
        const segments = uprightSegments(subpath);
        if (segments.length === 0) continue;
        if (stroking.has(args[0])) for (const segment of segments) rules.push(...strokedRule(segment));
        if (filling.has(args[0])) rules.push(...filledRule(subpath));
      }
    }
  }
  return rules;
}

function readSubpaths(data: ArrayLike<number>, matrix: PdfMatrix): Subpath[] {
  const subpaths: Subpath[] = [];
  let open: Subpath | undefined;
  for (let at = 0; at < data.length; ) {
    const code = data[at++];
    if (code === MOVE || !open) {
      open = { points: [], isClosed: false, isCurved: false };
      subpaths.push(open);
    }
    if (code === MOVE || code === LINE) open.points.push(applyTransform(matrix, data[at++], data[at++]));
    else if (code === CUBIC_CURVE || code === QUADRATIC_CURVE) {
      open.isCurved = true;
      at += code === CUBIC_CURVE ? 6 : 4;
    } else if (code === CLOSE) {
      open.isClosed = true;
      open = undefined;
    } else break;
  }
  return subpaths;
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
