// The cells of the ruled tables that a picture shows.
import { type CellFinder, cellsElsewhere } from '#main/canonical/pdf/table-cells.ts';
import { boundsOfPoints } from '#shared/geometry/box-math.ts';
import type { Rect, Size, SourceCharBox } from '#shared/geometry/boxes.ts';
import { findFlatLines } from './flat-lines.ts';
import { levelLines } from './picture-lines.ts';
import { ruledCellFinder, tablesOfLines } from './table-hints.ts';

/** The rows of a table that lies on its side would be taken for its columns, and one on its head read backwards. */
export function areUpright(lines: readonly { bbox: Rect; charBoxes?: readonly SourceCharBox[] }[]): boolean {
  const upright = lines.filter(({ bbox, charBoxes = [] }) => {
    const [first, last] = [charBoxes[0], charBoxes.at(-1)].map((box) => box && boundsOfPoints(box.bbox).x);
    return bbox.width > bbox.height && !(Number(first) > Number(last));
  });
  return upright.length > lines.length / 2;
}

/** For texts whose places are given in points. @param scale Pixels for a point. */
export function pictureCellFinder(greys: Uint8Array, { width, height }: Size, scale: number): CellFinder {
  const { found, sheet } = findFlatLines(greys, { width, height }, scale);
  const { lines, tilt } = levelLines(found, { width, height }, scale);
  const tables = tablesOfLines(lines, { width: width / scale, height: height / scale });
  const cellOf = ruledCellFinder(tables, tilt);
  return sheet ? cellsElsewhere(cellOf, sheet.toFlat, sheet.fromFlat) : cellOf;
}
