// Rebuilds tables from text that stands in rows and columns, with or without ruled lines.

import { normalizeForMatch } from '#main/entities/normalize-for-match.ts';
import { bottomOf, boundingBoxOfBoxes, rightOf } from '#shared/geometry/box-math.ts';
import { beginsWithValueOf, splitIntoPageColumns } from '#shared/geometry/text-columns.ts';
import { groupBy } from '#shared/group-by.ts';
import { median } from '#shared/numbers.ts';
import { findColumnAnchors, nearestColumn } from '../layout/column-anchors.ts';
import { type ColumnGroup, type GroupedLine, groupLine } from '../layout/column-groups.ts';
import { findGutters, placeInColumns } from '../layout/column-gutters.ts';
import {
  joinedText,
  type LayoutToken,
  orderLayoutTokensByPhysicalLine,
  physicalLinesOf,
  unpackAssemblyMemberTokens,
} from '../layout/layout-tokens.ts';
import { readRuledTables } from '../layout/ruled-tables.ts';
import { RunningMedian } from '../layout/running-median.ts';
import { findTableBlocks, isNumberedList, isSignatureOrArticleBlock } from '../layout/table-blocks.ts';
import { withHeadingLines } from './heading-lines.ts';
import type { VisualTableRegion } from './visual-table-records.ts';

export interface VisualTableOptions {
  /** At least 2, like `minColumns`. */
  minRows?: number;
  minColumns?: number;
  minRegionConfidence?: number;
  /** The tables are numbered from here on, ruled ones first. */
  firstTableId?: number;
  /** Whether a row that stands alone belongs to a table on the page before or the next one. */
  isPart?: (row: VisualTableRegion) => boolean;
}

/** A piece of a line with the index of its column. */
interface PlacedGroup extends ColumnGroup {
  column: number;
  /** The number of columns over which it runs. */
  span: number;
}

interface PlacedLine extends GroupedLine {
  groups: PlacedGroup[];
}

export function reconstructVisualTables(
  tokens: readonly LayoutToken[],
  {
    minRows = 2,
    minColumns = 2,
    minRegionConfidence = 0.58,
    firstTableId = 0,
    isPart = () => false,
  }: VisualTableOptions = {},
): VisualTableRegion[] {
  const usable = unpackAssemblyMemberTokens(tokens).filter(
    ({ text, bbox }) => normalizeForMatch(text).trim() !== '' && bbox.width > 0 && bbox.height > 0,
  );
  const ruled = readRuledTables(usable, firstTableId);
  const regions: VisualTableRegion[] = [];
  let others: readonly LayoutToken[] = ruled.others;
  for (const table of ruled.regions) {
    const headed = withHeadingLines(table, others);
    regions.push(headed.region);
    others = headed.others;
  }
  const limits = {
    minRows: Math.max(2, minRows),
    minColumns: Math.max(2, minColumns),
    minRegionConfidence,
    isPart,
  };
  for (const page of groupBy(others, ({ source, pageNumber }) => `${source}:${pageNumber}`).values()) {
    for (const column of columnsOfPage(page)) {
      for (const block of findTableBlocks(physicalLinesOf(column).map(groupLine), limits.minColumns)) {
        if (isSignatureOrArticleBlock(block, limits.minColumns) || isNumberedList(block)) continue;
        for (const table of placedIn(block, limits.minRows)) {
          const region = regionOfBlock(table, firstTableId + regions.length, limits);
          if (region) regions.push(region);
        }
      }
    }
  }
  return regions;
}

/** The lines of running text in two columns are no rows: a cell would end wherever a line does. */
function columnsOfPage(page: readonly LayoutToken[]): LayoutToken[][] {
  const pieces = page.map((token) => ({ text: token.text, rect: token.bbox, token }));
  return splitIntoPageColumns(pieces).map((column) => column.map(({ token }) => token));
}

interface PlacedBlock {
  lines: readonly PlacedLine[];
  /** Where the columns stand. */
  columnAnchors: number[];
}

/** In a scan, and where texts run over the gutters, the edges that most of them share show the columns. */
function placedIn(block: readonly GroupedLine[], minRows: number): PlacedBlock[] {
  const tables = block[0].line.tokens[0].source === 'pdf-native' ? findGutters(block) : undefined;
  if (tables)
    return tables.map(({ lines, columns }) => ({
      lines: lines.map((own) => ({ line: own.line, groups: placeInColumns(own, columns) })),
      columnAnchors: columns.map(({ left }) => left),
    }));
  const columnAnchors = findColumnAnchors(block, minRows);
  const lines = block.map(({ line, groups }): PlacedLine => {
    const placed = groups.map((group) => ({
      ...group,
      column: nearestColumn(group, columnAnchors),
      span: 1,
    }));
    return { line, groups: placed };
  });
  placeHeadings(lines, columnAnchors.length);
  return [{ lines, columnAnchors }];
}

/** 支出金额 begins where the numbers below 收入金额 end, and is nearer to them than to its own. */
function placeHeadings(lines: readonly PlacedLine[], columnCount: number): void {
  const hasNumbers = groupBy(lines, ({ groups }) => groups.some(({ isNumeric }) => isNumeric));
  const values = (hasNumbers.get(true) ?? []).flatMap(({ groups }) => groups);
  const columns = groupBy(values, ({ column }) => column);
  const ends = new Map(
    [...columns].map(([column, own]) => [column, median(own.map(({ bbox }) => rightOf(bbox)))]),
  );
  for (const { groups } of hasNumbers.get(false) ?? []) {
    let free = columnCount - 1;
    for (const [index, group] of [...groups.entries()].reverse()) {
      const isNext = group.column === groups[index - 1]?.column || group.bbox.x >= ends.get(group.column)!;
      if (isNext && group.column < free) group.column++;
      free = group.column - 1;
    }
  }
}

/** √适用□不适用 is drawn in pieces, and no row of the table above it. */
function withoutLinesAround(lines: readonly PlacedLine[]): readonly PlacedLine[] {
  const isRow = (line: PlacedLine) => columnsOf(line).size > 1;
  return lines.slice(Math.max(0, lines.findIndex(isRow)), lines.findLastIndex(isRow) + 1);
}

function regionOfBlock(
  { lines: all, columnAnchors }: PlacedBlock,
  tableId: number,
  { minRows, minColumns, minRegionConfidence, isPart }: Required<Omit<VisualTableOptions, 'firstTableId'>>,
): VisualTableRegion | undefined {
  const lines = withoutLinesAround(all);
  if (lines.length === 0 || columnAnchors.length < minColumns) return undefined;
  const confidence = regionConfidence(lines, columnAnchors.length);
  if (confidence < minRegionConfidence) return undefined;

  const rows = logicalRows(lines, columnAnchors.length, minColumns);
  const { source, pageNumber } = lines[0].line.tokens[0];
  const region: VisualTableRegion = {
    tableId,
    source,
    pageNumber,
    bbox: boundingBoxOfBoxes(lines.map(({ line }) => line.bbox)),
    cells: rows.flatMap((row, rowIndex) =>
      [
        ...groupBy(
          row.flatMap(({ groups }) => groups),
          ({ column }) => column,
        ),
      ].map(([colIndex, groups]) => {
        // In a photo taken at a slant the end of a line lies higher than its beginning.
        const ordered = orderLayoutTokensByPhysicalLine(groups.flatMap(({ tokens }) => tokens));
        return {
          source,
          tableId,
          pageNumber,
          rowIndex,
          colIndex,
          rowSpan: 1,
          colSpan: Math.max(...groups.map(({ span }) => span)),
          text: joinedText(ordered),
          bbox: boundingBoxOfBoxes(ordered.map(({ bbox }) => bbox)),
          tokenIds: ordered.map(({ id }) => id),
          structureConfidence: confidence,
        };
      }),
    ),
    rowCount: rows.length,
    colCount: columnAnchors.length,
    columnAnchors,
    confidence,
  };
  return lines.length >= minRows || isPart(region) ? region : undefined;
}

/** What speaks for a table: lines in several columns, columns in use, figures and a certain length. */
function regionConfidence(lines: readonly PlacedLine[], columnCount: number): number {
  const groups = lines.flatMap((line) => line.groups);
  const inColumns = lines.filter((line) => line.groups.length >= 2).length / lines.length;
  const usedColumns = new Set(groups.map(({ column }) => column)).size / columnCount;
  const figures = groups.filter(({ isNumeric }) => isNumeric).length / Math.max(2, lines.length);
  return Math.min(
    1,
    0.25 * inColumns + 0.3 * usedColumns + 0.2 * Math.min(1, figures) + 0.25 * Math.min(1, lines.length / 4),
  );
}

interface LogicalRow {
  lines: PlacedLine[];
  /** The columns that the first line fills. */
  columns: ReadonlySet<number>;
  heights: RunningMedian;
}

/** Lines that belong to one row of the table, because the text of a cell wraps. */
function logicalRows(lines: readonly PlacedLine[], columnCount: number, minColumns: number): PlacedLine[][] {
  const rows: LogicalRow[] = [];
  const fullRow = Math.max(minColumns, columnCount - 1);
  for (const line of lines) {
    let row = rows.at(-1);
    row?.heights.add(line.line.height);
    const wrapped = row && row.columns.size >= fullRow && placedUnder(row.lines.at(-1)!, line);
    if (row && wrapped && isWrappedText(row, wrapped)) {
      row.lines.push(wrapped);
      continue;
    }
    row = { lines: [line], columns: columnsOf(line), heights: new RunningMedian() };
    row.heights.add(line.line.height);
    rows.push(row);
  }
  return rows.map((row) => row.lines);
}

const HEADING = /^(?:(?:[一二三四五六七八九十]+|\d+)[、.．]|单位[:：])/; // 二、 3. 单位：元

const columnsOf = ({ groups }: PlacedLine) => new Set(groups.map(({ column }) => column));

/** What goes on below a text belongs to its column, though it may begin nearer to another. */
function placedUnder(above: PlacedLine, { line, groups }: PlacedLine): PlacedLine {
  const placed = groups.map((group) => {
    const holder = above.groups.find(
      ({ bbox }) => bbox.x <= group.bbox.x && rightOf(bbox) >= rightOf(group.bbox),
    );
    return { ...group, column: holder?.column ?? group.column };
  });
  return { line, groups: placed };
}

function isWrappedText(row: LogicalRow, wrapped: PlacedLine): boolean {
  const { line, groups } = wrapped;
  const columns = columnsOf(wrapped);
  const text = groups.map((group) => group.text).join('');
  const gap = line.bbox.y - bottomOf(row.lines.at(-1)!.line.bbox);
  return (
    columns.size <= Math.max(1, row.columns.size - 2) &&
    [...columns].every((column) => row.columns.has(column)) &&
    !(columns.size === 1 && HEADING.test(text)) &&
    !groups.some(({ isNumeric }) => isNumeric) &&
    !beginsWithValueOf(row.lines.at(-1)!.groups, groups) &&
    gap <= Math.max(8, 1.2 * (row.heights.value || 1))
  );
}
