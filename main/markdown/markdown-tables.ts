// Tables while the document is being read: their texts know their source, and get their place in the scanned text
// once it stands.
import type { Table } from 'mdast';
import type {
  MarkdownRegion,
  MarkdownTable,
  MarkdownTableCell,
  MarkdownTableText,
} from '#shared/markdown/source-sidecar.ts';
import { isDrawnTable } from './drawn-tables/table-nodes.ts';
import { sourceRangeOf } from './syntax-tree.ts';
import type { LocatedText, SourceRange } from './value-location.ts';

/**
 * The segments are looked up as objects in completeTables, so they must stay the very ones that
 * regionOf has as keys; a copy would find no region.
 */
export interface UnplacedText {
  sourceStart: number;
  sourceEnd: number;
  segments: LocatedText[];
}

export type UnplacedCell = UnplacedText & Omit<MarkdownTableCell, keyof MarkdownTableText>;

export type UnplacedTable = Omit<MarkdownTable, 'rowCount' | 'colCount' | 'cells' | 'caption'> & {
  cells: UnplacedCell[];
  caption?: UnplacedText;
};

export function tableId(number: number): string {
  return `markdown-table-${number}`;
}

/**
 * Both indexes count from 0: cellId(2, 0, 1) gives "markdown-table-2-cell-0-1".
 */
export function cellId(number: number, rowIndex: number, colIndex: number): string {
  return `${tableId(number)}-cell-${rowIndex}-${colIndex}`;
}

/** The cells of a pipe table or a drawn one, still without text. */
export function gfmTable(node: Table, { start, end }: SourceRange, number: number): UnplacedTable {
  const cells = node.children.flatMap((row, rowIndex) =>
    row.children.flatMap((cell, colIndex): UnplacedCell[] => {
      // A cell without a place in the source is left out, but the cells after it keep their column
      // index, as that counts the nodes of the row.
      const range = sourceRangeOf(cell);
      if (!range) return [];
      return [
        {
          sourceStart: range.start,
          sourceEnd: range.end,
          segments: [],
          id: cellId(number, rowIndex, colIndex),
          tableId: number,
          rowIndex,
          colIndex,
          rowSpan: 1,
          colSpan: 1,
          header: rowIndex === 0,
          section: rowIndex === 0 ? 'head' : 'body',
        },
      ];
    }),
  );
  const format = isDrawnTable(node) ? 'drawn' : 'gfm';
  return { id: tableId(number), tableId: number, format, sourceStart: start, sourceEnd: end, cells };
}

/**
 * The counts come from the far edge of the cells: one at row 1 with a span of 2 makes rowCount at
 * least 3, and a table without cells gets 0. Only the cells of drawn tables can get line breaks in
 * their text.
 */
export function completeTables(
  tables: readonly UnplacedTable[],
  regionOf: ReadonlyMap<LocatedText, MarkdownRegion>,
): MarkdownTable[] {
  return tables.map(({ cells, caption, ...table }) => ({
    ...table,
    rowCount: cells.reduce((count, { rowIndex, rowSpan }) => Math.max(count, rowIndex + rowSpan), 0),
    colCount: cells.reduce((count, { colIndex, colSpan }) => Math.max(count, colIndex + colSpan), 0),
    cells: cells.map(({ sourceStart, sourceEnd, segments, ...cell }) => ({
      ...placeText({ sourceStart, sourceEnd, segments }, regionOf, table.format === 'drawn'),
      ...cell,
    })),
    ...(caption && { caption: placeText(caption, regionOf) }),
  }));
}

function placeText(
  { sourceStart, sourceEnd, segments }: UnplacedText,
  regionOf: ReadonlyMap<LocatedText, MarkdownRegion>,
  hasLines = false,
): MarkdownTableText {
  const placed = segments.flatMap((segment) => {
    const region = regionOf.get(segment);
    // A segment without a region drops out of the text and the segments alike.
    if (!region) return [];
    const { value, exact } = segment;
    const { scanStart, scanEnd } = region;
    return [
      { value, sourceStart: segment.sourceStart, sourceEnd: segment.sourceEnd, scanStart, scanEnd, exact },
    ];
  });
  // With no segment placed, the text is empty and both scan positions are -1.
  return {
    text: placed.reduce((text, { value, scanStart }) => {
      // A gap in the scanned text becomes a line break: after one character at 10, a segment at 11
      // joins on, and one at 12 starts a new line. The break counts in text.length and so makes up
      // for a gap of one.
      const isNewLine = hasLines && scanStart > placed[0].scanStart + text.length;
      return text + (isNewLine ? '\n' : '') + value;
    }, ''),
    sourceStart,
    sourceEnd,
    scanStart: placed[0]?.scanStart ?? -1,
    scanEnd: placed.at(-1)?.scanEnd ?? -1,
    segments: placed,
  };
}
