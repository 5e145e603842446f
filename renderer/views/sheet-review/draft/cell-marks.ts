import { tableCellKey } from '#shared/tables/cell-address.ts';
import { isLiveMark, type TableEntity } from '#shared/tables/table-entities.ts';

/** The live marks, by `tableCellKey`. */
export type CellMarks = Pick<ReadonlyMap<string, TableEntity[]>, 'get'>;

/** Follows one list from change to change. Each costs what it has changed: most marks stay where they stand. */
export function followCellMarks(): (marks: readonly TableEntity[]) => CellMarks {
  const byCell = new Map<string, TableEntity[]>();
  let known: readonly TableEntity[] = [];
  const keyOf = ({ sheetId, cellRef }: TableEntity) => tableCellKey(sheetId, cellRef);

  function remove(mark: TableEntity): void {
    const others = byCell.get(keyOf(mark))?.filter((other) => other !== mark) ?? [];
    if (others.length > 0) byCell.set(keyOf(mark), others);
    else byCell.delete(keyOf(mark));
  }

  function replace(before: TableEntity, mark: TableEntity): void {
    const key = keyOf(mark);
    byCell.set(key, byCell.get(key)?.map((other) => (other === before ? mark : other)) ?? [mark]);
  }

  /** A new mode changes every mark, and moves none. */
  const takesPlaceOf = (mark: TableEntity | undefined, before: TableEntity | undefined) =>
    mark &&
    before &&
    mark.id === before.id &&
    mark.cellRef === before.cellRef &&
    isLiveMark(mark) &&
    isLiveMark(before);

  return (marks) => {
    // First all that went: a mark may only have moved.
    for (let at = 0; at < known.length; at++) {
      if (known[at] === marks[at] || !isLiveMark(known[at])) continue;
      if (takesPlaceOf(marks[at], known[at])) replace(known[at], marks[at]);
      else remove(known[at]);
    }
    for (let at = 0; at < marks.length; at++) {
      const mark = marks[at];
      if (mark !== known[at] && isLiveMark(mark) && !takesPlaceOf(mark, known[at]))
        byCell.set(keyOf(mark), [...(byCell.get(keyOf(mark)) ?? []), mark]);
    }
    known = marks;
    // Whoever shows the marks has to learn that there is something new.
    return { get: (key) => byCell.get(key) };
  };
}
