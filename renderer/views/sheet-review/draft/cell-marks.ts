import { groupBy } from '#shared/group-by.ts';
import { tableCellKey } from '#shared/tables/cell-address.ts';
import type { TableEntity } from '#shared/tables/table-entities.ts';

/** The marks by `tableCellKey`. */
export type CellMarks = Pick<ReadonlyMap<string, TableEntity[]>, 'get'>;

const ROWS_PER_BLOCK = 64;
const DIGIT_0 = 48;

/** Of a cell's address or key, by the row at its end. It runs for every mark of a table, so it builds no strings. */
function blockOf(address: string): number {
  let row = 0;
  for (let at = address.length - 1, worth = 1; at >= 0; at--, worth *= 10) {
    const digit = address.charCodeAt(at) - DIGIT_0;
    if (!(digit >= 0 && digit <= 9)) break;
    row += digit * worth;
  }
  return Math.floor(row / ROWS_PER_BLOCK);
}

/** Only the cells in sight are ever asked for, so the marks are sorted into cells where somebody looks. */
export function cellMarksOf(marks: readonly TableEntity[]): CellMarks {
  const blocks = groupBy(marks, ({ cellRef }) => blockOf(cellRef));
  const cellsOfBlock = new Map<number, Map<string, TableEntity[]>>();
  return {
    get(key) {
      const block = blockOf(key);
      let cells = cellsOfBlock.get(block);
      if (!cells) {
        cells = groupBy(blocks.get(block) ?? [], ({ sheetId, cellRef }) => tableCellKey(sheetId, cellRef));
        cellsOfBlock.set(block, cells);
      }
      return cells.get(key);
    },
  };
}
