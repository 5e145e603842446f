import { groupBy, pushToMultimap } from '#shared/group-by.ts';
import { tableCellKey } from '#shared/tables/cell-address.ts';
import { isLiveMark, type TableEntity } from '#shared/tables/table-entities.ts';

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
class CellIndex {
  readonly #blocks = new Map<number, TableEntity[]>();
  readonly #cellsOfBlock = new Map<number, Map<string, TableEntity[]>>();

  add(mark: TableEntity): void {
    const block = blockOf(mark.cellRef);
    pushToMultimap(this.#blocks, block, mark);
    this.#cellsOfBlock.delete(block);
  }

  get(key: string): TableEntity[] | undefined {
    const block = blockOf(key);
    let cells = this.#cellsOfBlock.get(block);
    if (!cells) {
      const marks = this.#blocks.get(block) ?? [];
      cells = groupBy(marks, ({ sheetId, cellRef }) => tableCellKey(sheetId, cellRef));
      this.#cellsOfBlock.set(block, cells);
    }
    return cells.get(key);
  }
}

/** What the page asks of a table's marks whenever they change. */
interface MarkLists {
  live: readonly TableEntity[];
  /** Of the live ones the few on pictures and in formulas. */
  besideValues: readonly TableEntity[];
  byCell: CellMarks;
  hasDeleted: boolean;
}

interface KnownLists extends MarkLists {
  marks: readonly TableEntity[];
  index: CellIndex;
}

/** By the first mark, which a list keeps when it grows. */
const lastLists = new WeakMap<TableEntity, KnownLists>();

/** A run adds marks at the end, again and again: those before them aren't looked at anew. */
export function markListsOf(marks: readonly TableEntity[]): MarkLists {
  const last = lastLists.get(marks[0]);
  if (last?.marks === marks) return last;
  const earlier = last?.marks.every((mark, at) => mark === marks[at]) ? last : undefined;
  const index = earlier?.index ?? new CellIndex();
  const added: TableEntity[] = [];
  let hasDeleted = earlier?.hasDeleted ?? false;
  for (let at = earlier?.marks.length ?? 0; at < marks.length; at++) {
    const mark = marks[at];
    hasDeleted ||= mark.deleted;
    if (!isLiveMark(mark)) continue;
    added.push(mark);
    index.add(mark);
  }
  const live = earlier?.live.concat(added) ?? added;
  const addedBeside = added.filter(({ target }) => target !== 'value');
  const besideValues = earlier?.besideValues.concat(addedBeside) ?? addedBeside;
  // Whoever holds the earlier lists has to see that these are others.
  const byCell = { get: (key: string) => index.get(key) };
  const lists = { marks, index, live, besideValues, byCell, hasDeleted };
  if (marks.length > 0) lastLists.set(marks[0], lists);
  return lists;
}
