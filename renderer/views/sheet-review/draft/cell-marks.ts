import { pushToMultimap } from '#shared/group-by.ts';
import { tableCellKey } from '#shared/tables/cell-address.ts';
import { isLiveMark, type TableEntity } from '#shared/tables/table-entities.ts';

/** The live marks, by `tableCellKey`. */
export type CellMarks = Pick<ReadonlyMap<string, TableEntity[]>, 'get'>;

const keyOf = ({ sheetId, cellRef }: TableEntity) => tableCellKey(sheetId, cellRef);
const areInOneCell = (a: TableEntity, b: TableEntity) =>
  a === b || (a.cellRef === b.cellRef && a.sheetId === b.sheetId);

/** Follows one list from change to change. Most replace marks in their places, and move none. */
export function followCellMarks(): (marks: readonly TableEntity[]) => CellMarks {
  /** Of the live ones and of the others, in ascending order. */
  const placesByCell = new Map<string, number[]>();
  let known: readonly TableEntity[] = [];

  const get = (key: string) => {
    const live = placesByCell
      .get(key)
      ?.map((place) => known[place])
      .filter(isLiveMark);
    return live?.length ? live : undefined;
  };

  return (marks) => {
    let moved = 0;
    while (moved < known.length && moved < marks.length && areInOneCell(known[moved], marks[moved])) moved++;
    for (let place = known.length - 1; place >= moved; place--) placesByCell.get(keyOf(known[place]))?.pop();
    for (let place = moved; place < marks.length; place++)
      pushToMultimap(placesByCell, keyOf(marks[place]), place);
    known = marks;
    // Whoever shows the marks has to learn that there is something new.
    return { get };
  };
}
