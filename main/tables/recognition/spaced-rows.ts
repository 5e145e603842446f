// Some programs end each line of a list twice, and an empty row stands below each filled one. Nothing ends there.
import { isListedLabel } from '#main/entities/fields/field-vocabulary.ts';
import { hasOrgSuffix } from '#shared/entities/org-suffix.ts';
import type { SheetCell, SheetRegion, TableSheet } from '#shared/tables/workbook.ts';
import { fieldOfColumn, NAME_FIELDS } from './header-fields.ts';

const FEWEST_ROWS = 4;
const SHARE_SPACED = 0.9;

type Sheet = Pick<TableSheet, 'id' | 'cells' | 'merges'>;

interface ClosedUp {
  sheet: Sheet;
  /** Of a row of the sheet. */
  rowOf(row: number): number;
  /** The region where it stands in the sheet. */
  spaced(region: SheetRegion): SheetRegion;
}

const ROWS_TO_LOOK_AT = 20;

/** Other sheets, which may be long, are told by their first rows. */
function beginsSpaced(filled: readonly SheetCell[]): boolean {
  let [rows, apart, last] = [0, 0, filled[0]?.row ?? 0];
  for (const { row } of filled) {
    if (row === last) continue;
    rows++;
    if (row - last === 2) apart++;
    last = row;
    if (rows === ROWS_TO_LOOK_AT) break;
  }
  return 2 * apart >= rows;
}

/** 单位 and 收件人, but not 海州银行 */
export const mayBeLabel = (text: string): boolean => isListedLabel(text.trim()) || !hasOrgSuffix(text.trim());

const WIDEST_GAP = 20;
const LONGEST_HEADING = 12;

/** 名称 | 价格 above some empty rows, which somebody may have cleared: the list begins below them. Gives the rows that it keeps. */
function rowsWithoutGap(filled: readonly SheetCell[], isColumnWord: (cell: SheetCell) => boolean): number[] {
  const isHeading = (cell: SheetCell) =>
    cell.formula === undefined &&
    cell.text.length <= LONGEST_HEADING &&
    !/\d/.test(cell.text) &&
    isColumnWord(cell);
  const top = filled[0]?.row;
  const end = filled.findIndex(({ row }) => row !== top);
  const next = filled[end]?.row;
  const headings = filled.slice(0, end);
  if (end < 2 || next - top < 2 || next - top > WIDEST_GAP || !headings.every(isHeading)) return [];
  // Below 类别 | 备注 and 日期 | 海州银行 the sums would be lost, and below 姓名 | 班组 without it the names.
  const tellsColumn = ({ text }: SheetCell) => {
    const field = fieldOfColumn(text);
    return field === '金额' || (NAME_FIELDS.includes(field) && mayBeLabel(text));
  };
  if (!headings.some(tellsColumn)) return [];
  const below = filled.slice(end, 2 * end).filter(({ row }) => row === next);
  if (2 * below.filter(isHeading).length >= below.length) return [];
  const last = filled.reduce((lowest, { row }) => Math.max(lowest, row), next);
  return [top, ...Array.from({ length: last - next + 1 }, (_, index) => next + index)];
}

function rowsWithoutSpace(filled: readonly SheetCell[]): number[] {
  if (!beginsSpaced(filled)) return [];
  const rows = [...new Set(filled.map(({ row }) => row))].sort((a, b) => a - b);
  const apart = rows.filter((row, index) => row - rows[index - 1] === 2).length;
  return rows.length < FEWEST_ROWS || apart < SHARE_SPACED * (rows.length - 1) ? [] : rows;
}

/** The same list without the empty rows, if it is one. `filled` are its cells that are not blank. */
export function closedUp(
  sheet: Sheet,
  filled: readonly SheetCell[],
  isColumnWord: (cell: SheetCell) => boolean,
): ClosedUp | undefined {
  const spaced = rowsWithoutSpace(filled);
  const rows = spaced.length > 0 ? spaced : rowsWithoutGap(filled, isColumnWord);
  if (rows.length === 0) return undefined;
  const places = new Map(rows.map((row, index) => [row, index]));
  const rowOf = (row: number) =>
    places.get(row) ??
    Math.max(
      0,
      rows.findLastIndex((other) => other < row),
    );
  return {
    sheet: {
      ...sheet,
      cells: filled.map((cell) => ({ ...cell, row: rowOf(cell.row) })),
      merges: sheet.merges.map((merge) => ({ ...merge, r1: rowOf(merge.r1), r2: rowOf(merge.r2) })),
    },
    rowOf,
    spaced({ range, headerRows, ...region }) {
      const r1 = rows[range.r1];
      return {
        ...region,
        id: `${sheet.id}:${r1}:${range.c1}`,
        range: { ...range, r1, r2: rows[range.r2] },
        headerRows: headerRows.map((row) => rows[row]),
      };
    },
  };
}
