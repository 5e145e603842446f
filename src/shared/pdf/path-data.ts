// The shapes that a page draws, as the library hands them out: codes and coordinates in one list.
import type { Point } from '../geometry/boxes.ts';
import { applyTransform, isNumberList, type PdfMatrix } from './page-geometry.ts';

export interface Subpath {
  /** Those that steer a curve too, unless it was asked for as lines. */
  points: Point[];
  isClosed: boolean;
  isCurved: boolean;
}

const MOVE = 0;
const LINE = 1;
const CLOSE = 4;
/** For moves, lines, the two kinds of curves, and closing. */
const POINTS_OF = [1, 1, 3, 2, 0];
const LINES_OF_CURVE = 8;

/**
 * @param args Of the operator that paints the path; one that holds nothing has no data.
 * @param asLines Whether the points are to lie on the path.
 */
export function readSubpaths(
  args: ArrayLike<unknown>,
  matrix: Readonly<PdfMatrix>,
  asLines = false,
): Subpath[] {
  const data = (args[1] as ArrayLike<unknown> | undefined)?.[0];
  if (!isNumberList(data)) return [];
  const subpaths: Subpath[] = [];
  let open: Subpath | undefined;
  for (let at = 0; at < data.length; ) {
    const code = data[at++];
    if (!(code in POINTS_OF)) break;
    if (code === MOVE || !open) {
      open = { points: [], isClosed: false, isCurved: false };
      subpaths.push(open);
    }
    const points: Point[] = [];
    for (let count = POINTS_OF[code]; count > 0; count--) {
      points.push(applyTransform(matrix, data[at++], data[at++]));
    }
    const start = open.points.at(-1);
    open.points.push(...(asLines && points.length > 1 && start ? linesAlong([start, ...points]) : points));
    if (code === CLOSE) {
      open.isClosed = true;
      open = undefined;
    } else if (code !== MOVE && code !== LINE) {
      open.isCurved = true;
    }
  }
  return subpaths;
}

/** Points on a curve after its start, from those that steer it. */
function linesAlong(steering: readonly Point[]): Point[] {
  return Array.from({ length: LINES_OF_CURVE }, (_, index) => {
    const share = (index + 1) / LINES_OF_CURVE;
    let points = steering;
    while (points.length > 1) {
      points = points.slice(1).map(([x, y], before): Point => {
        const [fromX, fromY] = points[before];
        return [fromX + share * (x - fromX), fromY + share * (y - fromY)];
      });
    }
    return points[0];
  });
}
