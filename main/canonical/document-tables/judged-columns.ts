// What the columns of a document's table hold, by the same evidence as those of a spreadsheet.

import { oncePer } from '#main/base/lazily.ts';
import { type Field, fieldNamed } from '#main/entities/fields/field-vocabulary.ts';
import type { Column } from '#main/tables/recognition/columns/column.ts';
import { columnsFrom, SAMPLE_CELLS } from '#main/tables/recognition/columns/columns-of-region.ts';
import { CLEARLY, fieldFor, type Kind, type Opinion } from '#main/tables/recognition/columns/judge.ts';
import { opinionsOf } from '#main/tables/recognition/columns/judge-regions.ts';
import { groupBy } from '#shared/group-by.ts';
import type { SheetCell } from '#shared/tables/workbook.ts';
import { type CellField, cellFields } from './cells/cell-fields.ts';
import { isTitle, type NumericTable } from './numbers/table-numbers.ts';
import type { GridCell } from './table-grid.ts';
import type { TableCell } from './word/docx-tables.ts';

/** 王建国，青禾公司: of several names in a cell the model finds each. */
const IS_LIST = /[、，,;；]|\p{Script=Han}\s+\p{Script=Han}/u;
/** What stands before a table may also be the end of a paragraph. */
const LONGEST_TITLE = 40;
const NAMES: ReadonlySet<Kind> = new Set<Kind>(['person', 'firm', 'place']);

const asSheetCell = ({ cell, text }: GridCell): SheetCell => ({
  ref: '',
  row: cell.rowIndex,
  col: cell.colIndex,
  text,
  display: text,
  type: 's',
  styleId: 0,
  hasCachedResult: false,
  css: {},
  literals: [],
});

const lastHeadingRow = (table: NumericTable, colIndex: number): number =>
  table.columnHeader(colIndex).at(-1)?.rowIndex ?? -1;

/** Before the table, and in it above the headings. */
function titlesOf(table: NumericTable): string[] {
  const before = table.context.split('\n').at(-1) ?? '';
  const above = table.grid.cells.filter(
    (cell) => isTitle(cell) && cell.cell.rowIndex <= lastHeadingRow(table, 0),
  );
  const unit = table.unit();
  return [
    ...(before.length <= LONGEST_TITLE ? [before] : []),
    ...above.map(({ text }) => text),
    ...(unit ? [`单位：${unit}`] : []),
  ];
}

function columnsOf(table: NumericTable): ReadonlyMap<number, Column> {
  const samples = new Map(
    [...table.grid.columns].map(([colIndex, column]) => {
      const below = column.filter(
        ({ cell }) => !cell.isMergedContinuation && cell.rowIndex > lastHeadingRow(table, colIndex),
      );
      return [colIndex, below.slice(0, SAMPLE_CELLS).map(asSheetCell)] as const;
    }),
  );
  const cells = [...samples.values()].flat().sort((a, b) => a.row - b.row || a.col - b.col);
  const headings = [...samples.keys()].map((colIndex) => [
    colIndex,
    table.columnHeader(colIndex).map(({ text }) => text),
  ]);
  return columnsFrom({
    samples,
    rows: [...groupBy(cells, ({ row }) => row).values()],
    headings: Object.fromEntries(headings),
    titles: titlesOf(table),
  });
}

/** Only what is clear counts: with a few rows, as tables of documents often have, several kinds may seem likely. */
const clearOpinions = oncePer((table: NumericTable): ReadonlyMap<number, Opinion> => {
  const isClear = ({ kind, weights }: Opinion) =>
    Object.entries(weights).every(
      ([other, weight]) => other === kind || weight + CLEARLY <= (weights[kind] ?? 0),
    );
  return new Map([...opinionsOf(columnsOf(table))].filter(([, opinion]) => isClear(opinion)));
});

/** A column without headings may belong to a form, where the label beside a number says what it is. */
export function isInColumnOfSums(table: NumericTable, cell: TableCell): boolean {
  if (clearOpinions(table).get(cell.colIndex)?.kind !== 'sum') return false;
  const lastHeading = lastHeadingRow(table, cell.colIndex);
  return lastHeading < 0 ? !cellFields(table.grid).has(cell) : cell.rowIndex > lastHeading;
}

/** Names and places under headings that no list knows: 王建国 and 李娜 under 前端 */
export function namesByColumn(table: NumericTable): CellField[] {
  const known = cellFields(table.grid);
  return [...clearOpinions(table)].flatMap(([colIndex, opinion]) => {
    const column = table.grid.columns.get(colIndex)!;
    const label = column.find(({ cell }) => cell.rowIndex === lastHeadingRow(table, colIndex));
    const field: Field | undefined = fieldNamed(fieldFor(opinion, undefined, false).field ?? '');
    if (!NAMES.has(opinion.kind) || !label || !field) return [];
    return column
      .filter(({ cell, text }) => {
        const isKnown = known.get(cell)?.isUnderHeader;
        return cell.rowIndex > label.cell.rowIndex && !isKnown && !IS_LIST.test(text);
      })
      .map((cell) => ({ cell, field, label, isUnderHeader: true }));
  });
}
