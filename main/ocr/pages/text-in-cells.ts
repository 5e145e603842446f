// In a blurred picture the strokes of small print run together into lines that look like the rules of a table, and its
// text would be cut into pieces, names among them. But no cell begins with a comma.
import type { CellFinder } from '#main/canonical/pdf/table-cells.ts';
import { boundsOfPoints } from '#shared/geometry/box-math.ts';
import type { SourceCharBox } from '#shared/geometry/boxes.ts';

const MARK_BEHIND_WORD = /[，。；：、）]/;
const LEAST_CUT = 2;
/** Of such marks in the text of a table. Those in the cells of a true one stand with their words. */
const MOST_CUT = 0.2;

/** @param lines Those of the picture, in the units in which the cells are asked for. */
export function withoutFalseTables(
  lines: readonly { charBoxes?: readonly SourceCharBox[] }[],
  cellOf: CellFinder,
): CellFinder {
  const read = lines.map(({ charBoxes = [] }) =>
    charBoxes.map(({ char, bbox }) => {
      const { x, width, ...rest } = boundsOfPoints(bbox);
      return { char, cell: cellOf({ ...rest, x: x + width / 4, width: width / 2 }) };
    }),
  );
  const tables = new Map<number, { marks: number; cut: number }>();
  for (const line of read) {
    for (const [index, { char, cell }] of line.entries()) {
      if (index === 0 || !MARK_BEHIND_WORD.test(char)) continue;
      const before = line[index - 1].cell;
      for (const tableId of new Set([before, cell].flatMap((one) => one?.tableId ?? []))) {
        const { marks, cut } = tables.get(tableId) ?? { marks: 0, cut: 0 };
        tables.set(tableId, { marks: marks + 1, cut: cut + Number(before !== cell) });
      }
    }
  }
  const untrue = new Set(
    [...tables].flatMap(([tableId, { marks, cut }]) =>
      cut >= LEAST_CUT && cut > MOST_CUT * marks ? tableId : [],
    ),
  );
  if (untrue.size === 0) return cellOf;
  // What else cuts the same lines is no table either.
  const inLines = read.map((line) => new Set(line.flatMap(({ cell }) => cell?.tableId ?? [])));
  for (let size = 0; size < untrue.size; ) {
    size = untrue.size;
    for (const tableIds of inLines) {
      if ([...tableIds].some((tableId) => untrue.has(tableId))) {
        for (const tableId of tableIds) untrue.add(tableId);
      }
    }
  }
  return (block) => {
    const cell = cellOf(block);
    return cell && untrue.has(cell.tableId) ? undefined : cell;
  };
}
