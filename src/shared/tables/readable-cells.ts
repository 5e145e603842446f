// What the marks of a workbook leave readable.
import { holdTogether } from '../entities/joint-cover.ts';
import type { TextSpan } from '../entities/pii-match.ts';
import { groupBy, pushToMultimap } from '../group-by.ts';
import { excelPosition, tableCellKey } from './cell-address.ts';
import { maskedSpans, selectedExcelEntities, type TableEntity } from './table-entities.ts';
import { MAX_SHEET_COLUMNS } from './table-limits.ts';
import type { CellHit } from './table-text.ts';
import type { SheetCell } from './workbook.ts';

/** Of marks only where they lie: a ledger has hundreds of thousands, and they travel to the thread that searches it. */
export interface MaskedPlaces {
  /** By the id of the sheet, in the values of cells. */
  values: Record<string, [cellRef: string, start: number, end: number][]>;
  formulas: TableEntity[];
}

export function maskedPlacesOf(entities: readonly TableEntity[]): MaskedPlaces {
  const places: MaskedPlaces = { values: {}, formulas: [] };
  for (const mark of selectedExcelEntities(entities)) {
    const { sheetId, cellRef, target, start, end } = mark;
    if (target === 'formula') places.formulas.push(mark);
    if (target !== 'value') continue;
    places.values[sheetId] ??= [];
    places.values[sheetId].push([cellRef, start, end]);
  }
  return places;
}

const NOTHING: readonly TextSpan[] = [];
const placeIn = ({ row, col }: Pick<SheetCell, 'row' | 'col'>) => row * MAX_SHEET_COLUMNS + col;

/** Indexes them once, for a workbook that is searched block by block. */
export function readableIn({ values, formulas }: MaskedPlaces) {
  const bySheet = new Map(
    Object.entries(values).map(([sheetId, marks]) => {
      const byCell = new Map<number, TextSpan[]>();
      for (const [cellRef, start, end] of marks)
        pushToMultimap(byCell, placeIn(excelPosition(cellRef)), { start, end });
      return [sheetId, byCell];
    }),
  );
  const spansIn = (sheetId: string, cell: SheetCell) => bySheet.get(sheetId)?.get(placeIn(cell)) ?? NOTHING;
  const byFormula = groupBy(formulas, ({ sheetId, cellRef }) => tableCellKey(sheetId, cellRef));
  return {
    /** Most of a large table is masked, and needs no search. */
    isAllMasked: (sheetId: string, cell: SheetCell): boolean =>
      cell.literals.length === 0 &&
      spansIn(sheetId, cell).some(({ start, end }) => start === 0 && end === cell.text.length),
    shows(hit: CellHit, cell: SheetCell): boolean {
      const inValue = spansIn(hit.sheetId, cell);
      const inFormula = byFormula.get(tableCellKey(hit.sheetId, cell.ref)) ?? [];
      if (hit.target === 'value') return !holdTogether([...inValue, ...maskedSpans(cell, inFormula)], hit);
      const masked = [
        ...inValue.map(({ start, end }) => cell.text.slice(start, end)),
        ...inFormula.map(({ text }) => text),
      ];
      return !masked.some((text) => text.includes(hit.text));
    },
  };
}
