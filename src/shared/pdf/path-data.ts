// The shapes that a page draws, as the library hands them out: codes and coordinates in one list.
import type { Point } from '../geometry/boxes.ts';
import { applyTransform, isNumberList, type PdfMatrix } from './page-geometry.ts';

export interface Subpath {
  /** Those that steer a curve too. */
  points: Point[];
  isClosed: boolean;
  isCurved: boolean;
}

const MOVE = 0;
const LINE = 1;
const CLOSE = 4;
/** For moves, lines, the two kinds of curves, and closing. */
const POINTS_OF = [1, 1, 3, 2, 0];

/** @param args Of the operator that paints the path; one that holds nothing has no data. */
export function readSubpaths(args: ArrayLike<unknown>, matrix: Readonly<PdfMatrix>): Subpath[] {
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
    for (let count = POINTS_OF[code]; count > 0; count--) {
      open.points.push(applyTransform(matrix, data[at++], data[at++]));
    }
    if (code === CLOSE) {
      open.isClosed = true;
      open = undefined;
    } else if (code !== MOVE && code !== LINE) {
      open.isCurved = true;
    }
  }
  return subpaths;
}
