// The tables of a page: those drawn with lines, and those that only stand in rows and columns.

import {
  type LayoutToken,
  unpackAssemblyMemberTokens,
} from '#main/canonical/document-tables/layout/layout-tokens.ts';
import type {
  VisualTableCell,
  VisualTableRegion,
} from '#main/canonical/document-tables/visual/visual-table-records.ts';
import { reconstructVisualTables } from '#main/canonical/document-tables/visual/visual-tables.ts';
import { normalizeText } from '#main/canonical/text-normalisation.ts';
import { byTopThenLeft } from '#shared/geometry/box-math.ts';
import { groupBy } from '#shared/group-by.ts';
import type { StructureLayoutTable } from '../records/structure-layout.ts';
import { collapseBlanks, gfmTable, tableCellText, withPlainBreaks } from './block-texts.ts';
import type { LayoutItem } from './layout-items.ts';
import { columnsOfRow, type LayoutRow } from './layout-rows.ts';
import { joinItemTexts, type SensitiveBoundaryIndex } from './sensitive-boundary.ts';
import { isBareLabel, isSectionHeading, startsWithNumbering } from './text-tests.ts';

interface PageTable {
  /** As Markdown. */
  text: string;
  unitIds: string[];
  table: StructureLayoutTable;
}

export interface PageTables {
  /** By the row at which each begins. */
  atRow: ReadonlyMap<LayoutRow, readonly PageTable[]>;
  /** The units that stand in a table. */
  unitIds: ReadonlySet<string>;
}

/**
 * A cell with the units its tokens come from. Pieces of one unit are traced back to it, so these
 * ids match those of the layout items.
 */
interface FoundCell extends VisualTableCell {
  unitIds: string[];
}

interface FoundTable extends VisualTableRegion {
  cells: FoundCell[];
}

/**
 * A single cell with this much structure confidence makes the whole table count as drawn with
 * lines, which spares it the tests on its wording.
 */
const RULED_CONFIDENCE = 0.99;
/**
 * Asked of the reconstruction and checked once more in isTable.
 */
const LEAST_CONFIDENCE = 0.58;
const MOST_RULED_COLUMNS = 64;
const MOST_ALIGNED_COLUMNS = 10;
const CLAUSE_TEXT = /\p{Script=Han}{4}/u;

export function tablesOfPage(
  items: readonly LayoutItem[],
  rows: readonly LayoutRow[],
  index: SensitiveBoundaryIndex,
): PageTables {
  const itemOf = new Map(items.map((item) => [item.unitId, item]));
  const atRow = new Map<LayoutRow, PageTable[]>();
  const taken = new Set<string>();
  // Clauses are kept by item object, not by id. This works because rows hold the very items of the
  // page, even after they are sorted or rebuilt.
  const clauses = new Set(rows.filter((row) => isHangingClause(row, index)).flatMap((row) => row.items));
  const inTables = new Set(items.filter((item) => !clauses.has(item)));
  // Each part is searched by itself, so no table can reach from one part into another.
  const tables = partsOfPage(rows, index).flatMap((part) =>
    findTables(part.filter((item) => inTables.has(item))),
  );
  for (const found of tables) {
    const units = new Set(found.cells.flatMap((cell) => cell.unitIds));
    const unitIds = [...units];
    // The rows run from top to bottom, so this is the topmost one that holds a unit of the table.
    const row = rows.find(({ items: inRow }) => inRow.some(({ unitId }) => units.has(unitId)));
    // A unit belongs to one table at most. A later table that shares even one unit with an earlier
    // one is dropped whole, and since the ruled part is searched first, ruled tables win.
    if (!row || unitIds.some((id) => taken.has(id))) continue;
    for (const id of unitIds) taken.add(id);
    const grid = gridOf(found, (cell) => {
      // Ids without an item on this page fall away here. If no text is left, the cell's own text
      // is used.
      const inCell = cell.unitIds.flatMap((id) => itemOf.get(id) ?? []);
      return joinItemTexts(inCell.sort(inReadingOrder), index) || cell.text;
    });
    const text = gfmTable(grid.map((cells) => cells.map(tableCellText)));
    // Several tables may begin at the same row, side by side for instance, so they are added to a
    // list.
    atRow.set(row, [...(atRow.get(row) ?? []), { text, unitIds, table: recordOf(found) }]);
  }
  return { atRow, unitIds: taken };
}

/**
 * No table without lines goes on below a line that runs across its columns: the text under it, or the signatures under
 * that.
 */
function partsOfPage(rows: readonly LayoutRow[], index: SensitiveBoundaryIndex): LayoutItem[][] {
  const ruled: LayoutItem[] = [];
  const parts: LayoutItem[][] = [[]];
  let columns: LayoutRow[] = [];
  for (const row of rows) {
    // One drawn cell sends the whole row to the ruled part. All such rows share that part, and
    // they leave the remembered columns as they are.
    if (row.items.some(({ vectorTableCell }) => vectorTableCell)) {
      ruled.push(...row.items);
      continue;
    }
    const own = columnsOfRow(row, index);
    const crossed = columns.filter(({ x, right }) => x < row.right && right > row.x);
    // With columns from 50 to 150 and from 300 to 400, a lone text from 40 to 420 crosses both and
    // ends the part. One from 50 to 140 crosses a single column and stays. The crossing row itself
    // goes into no part.
    if (own.length === 1 && crossed.length > 1) {
      parts.push([]);
      columns = [];
      continue;
    }
    // A row with one column does not replace the remembered ones, so a later line is still
    // compared with the last real columns.
    if (own.length > 1) columns = own;
    parts[parts.length - 1].push(...row.items);
  }
  // The ruled part has to stay in front, because tablesOfPage gives a disputed unit to the table
  // found first.
  return [ruled, ...parts].filter((part) => part.length > 0);
}

/** "2.1" and its text stand in two columns as well, line below line. */
function isHangingClause(row: LayoutRow, index: SensitiveBoundaryIndex): boolean {
  if (row.items.some(({ vectorTableCell }) => vectorTableCell)) return false;
  const [number, ...texts] = columnsOfRow(row, index);
  // "2.1" beside "甲方应当付款" is a clause, "2.1" beside "40" is not: the second column needs four Han
  // characters in a row. A third column also makes it an ordinary row.
  return texts.length === 1 && startsWithNumbering(number.text) && CLAUSE_TEXT.test(texts[0].text);
}

const inReadingOrder = (a: LayoutItem, b: LayoutItem) => a.y - b.y || a.x - b.x || a.order - b.order;

function findTables(items: readonly LayoutItem[]): FoundTable[] {
  const tokens = tokensOf(items);
  // A token that is no piece of another has no owner and stands for itself.
  const ownerOf = new Map(tokens.map(({ id, ownerTokenId = id }) => [id, ownerTokenId]));
  // Lines above are cut off before isTable counts the rows. A title over a single row of columns
  // thus shrinks from two rows to one and is refused.
  return reconstructVisualTables(tokens, {
    minRows: 2,
    minColumns: 2,
    minRegionConfidence: LEAST_CONFIDENCE,
  })
    .map((region) => ({
      ...region,
      cells: region.cells.map((cell) => ({
        ...cell,
        unitIds: [...new Set(cell.tokenIds.map((id) => ownerOf.get(id) ?? id))],
      })),
    }))
    .map(withoutLinesAbove)
    .filter(isTable)
    .sort(byTopThenLeft);
}

/** A line of the text layer may run over several columns, so its pieces are looked at. */
function tokensOf(items: readonly LayoutItem[]): LayoutToken[] {
  // A place made up from the order tells nothing about columns, so such texts are left out.
  const tokens = items
    .filter(({ hasRect }) => hasRect)
    .map((item): LayoutToken => {
      const { unitId, source, pageNumber, text, x, y, width, height, confidence = 1 } = item;
      const { vectorTableCell, charBoxes, assemblyMembers } = item;
      return {
        id: unitId,
        source,
        pageNumber,
        text,
        bbox: { x, y, width, height },
        confidence,
        ...(vectorTableCell && { vectorTableCell }),
        ...(charBoxes && { charBoxes }),
        ...(assemblyMembers && { assemblyMembers }),
      };
    });
  // The texts of the items went through the same two steps for breaks and blanks, so the baseline
  // takes the same form.
  return unpackAssemblyMemberTokens(tokens, {
    memberBaseline: (text) => collapseBlanks(withPlainBreaks(normalizeText(text).text)),
  });
}

const isRuledTable = ({ cells }: FoundTable): boolean =>
  cells.some(({ structureConfidence }) => structureConfidence >= RULED_CONFIDENCE);

/** A title, or the head of the page, is no row of the columns below it. */
function withoutLinesAbove(table: FoundTable): FoundTable {
  const rows = groupBy(
    table.cells.filter(({ text }) => text.trim() !== ''),
    ({ rowIndex }) => rowIndex,
  );
  // The first row with at least two filled cells. If there is none, the minimum of nothing is
  // Infinity, and the table is returned unchanged.
  const first = Math.min(...[...rows].flatMap(([rowIndex, cells]) => (cells.length > 1 ? rowIndex : [])));
  if (isRuledTable(table) || !Number.isFinite(first)) return table;
  // With a title in row 0 and the column heads in row 1, `first` is 1: the heads move to row 0 and
  // five rows become four. The title's cells go, and their units with them, so it can still be
  // read as a line of text.
  const cells = table.cells
    .filter(({ rowIndex }) => rowIndex >= first)
    .map((cell) => ({ ...cell, rowIndex: cell.rowIndex - first }));
  return { ...table, cells, rowCount: table.rowCount - first };
}

function isTable(table: FoundTable): boolean {
  const isRuled = isRuledTable(table);
  return (
    table.rowCount >= 2 &&
    table.colCount >= 2 &&
    table.colCount <= (isRuled ? MOST_RULED_COLUMNS : MOST_ALIGNED_COLUMNS) &&
    table.confidence >= LEAST_CONFIDENCE &&
    (isRuled || readsLikeTable(table))
  );
}

/** Headings with their page numbers stand in two columns as well, and so do fields with their values. */
function readsLikeTable(table: FoundTable): boolean {
  // A single section heading in any cell is enough to refuse the table.
  if (table.cells.some(({ text }) => isSectionHeading(text))) return false;
  const grid = gridOf(table, ({ text }) => text);
  const fields = grid.filter(([first]) => isBareLabel(first));
  const inColumns = grid.filter((row) => row.filter((text) => text !== '').length >= 2);
  // Of four rows, two that begin with a bare label already refuse the table, as 4 is not less than
  // 4; one is allowed. Two rows must also have at least two filled cells.
  return 2 * fields.length < grid.length && inColumns.length >= 2;
}

/** Without the rows and columns that stayed empty. */
function gridOf({ rowCount, colCount, cells }: FoundTable, textOf: (cell: FoundCell) => string): string[][] {
  const grid = Array.from({ length: rowCount }, () => Array<string>(colCount).fill(''));
  for (const cell of cells) {
    const { rowIndex, colIndex } = cell;
    // A cell that spans several places fills only its first one. Cells outside the counted rows or
    // columns are skipped.
    if (rowIndex < rowCount && colIndex < colCount) grid[rowIndex][colIndex] = textOf(cell).trim();
  }
  const rows = grid.filter((row) => row.some((text) => text !== ''));
  // A column goes only if it is empty in all remaining rows, and then from each of them, so the
  // rows keep equal lengths.
  const isUsed = Array.from({ length: colCount }, (_, column) => rows.some((row) => row[column] !== ''));
  return rows.map((row) => row.filter((_, column) => isUsed[column]));
}

/**
 * Counts and indexes are those of the found table, including empty rows and columns that the
 * Markdown leaves out, so positions in the two may differ.
 */
const recordOf = ({ rowCount, colCount, cells }: FoundTable): StructureLayoutTable => ({
  rowCount,
  colCount,
  cells: cells.map(({ rowIndex, colIndex, rowSpan = 1, colSpan = 1, unitIds }) => ({
    rowIndex,
    colIndex,
    rowSpan,
    colSpan,
    unitIds,
  })),
});
