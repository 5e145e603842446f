// What the columns of a document's table hold, told as for those of a spreadsheet.

import { oncePer } from '#main/base/lazily.ts';
import { typeInField } from '#main/entities/fields/field-values.ts';
import { type Field, fieldNamed } from '#main/entities/fields/field-vocabulary.ts';
import { matterOf } from '#main/tables/recognition/columns/evidence.ts';
import { CLEARLY, type Kind } from '#main/tables/recognition/columns/judge.ts';
import { classifyHeaderField } from '#main/tables/recognition/header-fields.ts';
import { analyzeExcelSheetStructure } from '#main/tables/recognition/sheet-structure.ts';
import type { SheetCell, SheetRegion } from '#shared/tables/workbook.ts';
import { type CellField, cellFields } from './cells/cell-fields.ts';
import type { NumericTable } from './numbers/table-numbers.ts';
import { type GridCell, nearestAbove, tableGrids } from './table-grid.ts';
import type { TableCell } from './word/docx-tables.ts';

/** 王建国，青禾公司: of several names in a cell the model finds each. */
const IS_LIST = /[、，,;；]|\p{Script=Han}\s+\p{Script=Han}/u;
/** 105,467,599.68 */
export const WRITTEN_AS_SUM = /^[^\p{L}\d]*\d{1,3}(?:,\d{3})+\.\d\d[^\p{L}\d]*$/u;
/** 票号, but neither 证券代码 nor 商品编号 */
const NUMBERS_PAPERS = /(?:票|单|证书|合同)(?:编?号码?)$/;
/** What more rows hold are words, and no headings. */
const MOST_HEADER_ROWS = 2;
/** It heads 万毫升 as well as 青禾公司; and 总计 may count people. */
const AMBIGUOUS = '单位';
/** Numbers of people look much like sums. */
const LEAST_FOR_SUMS = 2;
/** 逾期30天以内, 31-60天, 1-2年: for how long sums have been owed */
const IS_AGE = /^(?:逾期)?\d+(?:[-~至]\d+)?(?:天|日|个月|月|年)(?:以[内上下])?$/;
const KINDS: ReadonlyMap<string, readonly Kind[]> = new Map([
  ['金额', ['sum']],
  ['姓名', ['person']],
  ['机构名称', ['firm']],
  ['当事人', ['person', 'firm']],
  ['联系地址', ['place']],
]);
/** What stands before a table may also be the end of a paragraph. */
const LONGEST_TITLE = 40;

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

interface HowToRead {
  title?: string;
  knownHeaders?: readonly number[];
  /** What the columns hold isn't asked, which takes the most time. */
  byHeadings?: boolean;
}

/** The tables that stand in these cells: a list may stand below the head of a form. */
export function tablesIn(cells: readonly GridCell[], how: HowToRead = {}): SheetRegion[] {
  const own = cells.filter(({ cell }) => !cell.isMergedContinuation);
  const merges = own.flatMap(({ cell: { rowIndex: r1, colIndex: c1, rowSpan, colSpan } }) =>
    rowSpan > 1 || colSpan > 1 ? [{ r1, c1, r2: r1 + rowSpan - 1, c2: c1 + colSpan - 1 }] : [],
  );
  const inOrder = own.map(asSheetCell).sort((a, b) => a.row - b.row || a.col - b.col);
  const { title = '', knownHeaders = [], byHeadings } = how;
  return analyzeExcelSheetStructure(
    { id: '', name: title, cells: inOrder, merges },
    { knownHeaders, byHeadings },
  );
}

/** The rows of a table that say what those below them hold. */
export const headingRowsOf = (cells: readonly TableCell[]): readonly number[] =>
  tablesIn(tableGrids(cells)[0]?.cells ?? [], { byHeadings: true })[0]?.headerRows ?? [];

interface JudgedTables {
  regions: readonly SheetRegion[];
  /** Of the headings, which stand above row 0. */
  height: number;
}

const judged = oncePer(({ grid, context, unit, columnHeader }: NumericTable): JudgedTables => {
  const height = -Math.min(0, ...grid.rowIndexes);
  const before = context.split('\n').at(-1) ?? '';
  const title = `${before.length <= LONGEST_TITLE ? before : ''} ${unit() ? `单位：${unit()}` : ''}`.trim();
  const cells = [...grid.headings, ...grid.cells].map((own) => ({
    ...own,
    cell: { ...own.cell, rowIndex: own.cell.rowIndex + height },
  }));
  const regions = tablesIn(cells, { title });
  if (regions.some(({ headerRows, isForm }) => headerRows.length > 0 || isForm)) return { regions, height };
  // 模块 | 前端 | 落地 are headings that no list knows.
  const above = [...grid.columns.keys()].flatMap((colIndex) => columnHeader(colIndex));
  const headers = [...new Set(above.map(({ rowIndex }) => rowIndex + height))];
  const isTable = headers.length > 0 && headers.length <= MOST_HEADER_ROWS;
  return { regions: isTable ? tablesIn(cells, { title, knownHeaders: headers }) : regions, height };
});

/**
 * Only what a heading says anywhere counts, or what is clear without it: with a few rows, as tables of documents often have, several
 * kinds may seem likely.
 */
const sureColumns = oncePer(
  (region: SheetRegion): ReadonlySet<number> =>
    new Set(
      Object.keys(region.fields)
        .map(Number)
        .filter((colIndex) => isSure(region, colIndex)),
    ),
);

function isSure({ headers, fields, weights = {} }: SheetRegion, colIndex: number): boolean {
  const heading = headers[colIndex]?.at(-1) ?? '';
  if (fields[colIndex] === '证照编号') return NUMBERS_PAPERS.test(heading);
  const isNamed = classifyHeaderField(heading) === fields[colIndex];
  if (isNamed && matterOf(heading) !== 'total' && heading !== AMBIGUOUS) return true;
  const kinds = KINDS.get(fields[colIndex]);
  const margin = fields[colIndex] === '金额' && !IS_AGE.test(heading) ? LEAST_FOR_SUMS : CLEARLY;
  const own = weights[colIndex] ?? {};
  return (
    kinds !== undefined &&
    Object.entries(own).every(
      ([other, weight]) => kinds.includes(other as Kind) || weight + margin <= (own[kinds[0]] ?? 0),
    )
  );
}

interface ColumnOfCell {
  /** The label that a spreadsheet's cell would be read behind. */
  field: string;
  isSure: boolean;
  /** Each row says for itself what it holds. */
  hasLabelledRows: boolean;
  heading?: GridCell;
}

function columnOf(table: NumericTable, { rowIndex, colIndex }: TableCell): ColumnOfCell | undefined {
  const { regions, height } = judged(table);
  const row = rowIndex + height;
  const region = regions.find(
    ({ range: { r1, r2, c1, c2 } }) => r1 <= row && row <= r2 && c1 <= colIndex && colIndex <= c2,
  );
  const field = region?.fields[colIndex];
  const last = region?.headerRows.at(-1) ?? Number.NEGATIVE_INFINITY;
  if (!field || row <= last) return undefined;
  return {
    field,
    isSure: sureColumns(region!).has(colIndex),
    hasLabelledRows: region?.labels !== undefined,
    heading: nearestAbove(table.grid.columns.get(colIndex), last - height + 1),
  };
}

/** A column without headings may belong to a form, where the label beside a number says what it is. */
export function isInColumnOfSums(table: NumericTable, cell: TableCell): boolean {
  const column = columnOf(table, cell);
  if (!column) return false;
  const { field, isSure, heading } = column;
  // The last rows of a table, which stand alone on a page, may not show what their column holds.
  const mayBeSum = !isSure && (field === '金额' || field === '无') && WRITTEN_AS_SUM.test(cell.text);
  if (!mayBeSum && !(isSure && field === '金额')) return false;
  return heading !== undefined || !cellFields(table.grid).has(cell);
}

/** Of the cells under headings that no list knows: 王建国 and 李娜 under 前端 */
export function fieldsByColumn(table: NumericTable): CellField[] {
  const known = cellFields(table.grid);
  return table.grid.cells.flatMap((own): CellField[] => {
    const { cell, text } = own;
    if (cell.isMergedContinuation || known.get(cell)?.isUnderHeader || IS_LIST.test(text)) return [];
    const { field: named = '', isSure, hasLabelledRows, heading: label } = columnOf(table, cell) ?? {};
    const field: Field | undefined = fieldNamed(named);
    return field && isSure && !hasLabelledRows && label && typeInField(field, text)
      ? [{ cell: own, field, label, isUnderHeader: true }]
      : [];
  });
}
