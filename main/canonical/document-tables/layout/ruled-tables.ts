// Tables drawn with lines. The text layer has already read their cells, so nothing is left to guess.
import { boundingBoxOfBoxes } from '#shared/geometry/box-math.ts';
import { groupBy } from '#shared/group-by.ts';
import type { VectorTableCell } from '#shared/pdf/source-page.ts';
import type { VisualTableRegion } from '../visual/visual-table-records.ts';
import { joinedText, type LayoutToken, orderLayoutTokensByPhysicalLine } from './layout-tokens.ts';

type RuledToken = LayoutToken & { vectorTableCell: VectorTableCell };

const MIN_CELLS = 4;
const SAME_EDGE = 1.25;

export interface RuledTables {
  regions: VisualTableRegion[];
  /** The tokens that lie in no accepted table. */
  others: LayoutToken[];
}

/**
 * Groups the tokens that carry a ruled cell by table, turns each group into a region, and hands
 * back the rest in their given order. Only the tokens of accepted tables leave the list, so those
 * of a refused one return in others.
 */
export function readRuledTables(tokens: readonly LayoutToken[], firstTableId: number): RuledTables {
  const ruled = tokens.filter((token): token is RuledToken => token.vectorTableCell !== undefined);
  const tables = groupBy(
    ruled,
    ({ source, pageNumber, vectorTableCell }) => `${source}:${pageNumber}:${vectorTableCell.tableId}`,
  );
  const regions: VisualTableRegion[] = [];
  const taken = new Set<LayoutToken>();
  for (const table of tables.values()) {
    // A refused table uses up no id: counting from 5, with the second of three refused, the ids
    // are 5 and 6.
    const region = ruledRegion(table, firstTableId + regions.length);
    if (!region) continue;
    regions.push(region);
    for (const token of table) taken.add(token);
  }
  return { regions, others: tokens.filter((token) => !taken.has(token)) };
}

function ruledRegion(tokens: readonly RuledToken[], tableId: number): VisualTableRegion | undefined {
  // Only cells with a token are seen here, so an empty cell of the drawing has no entry.
  const groups = groupBy(tokens, ({ vectorTableCell: { rowIndex, colIndex } }) => `${rowIndex}:${colIndex}`);
  const { source, pageNumber, vectorTableCell: first } = tokens[0];
  const cells = [...groups.values()].map((members) => {
    const { rowIndex, colIndex, rowSpan = 1, colSpan = 1, bbox } = members[0].vectorTableCell;
    const ordered = orderLayoutTokensByPhysicalLine(members);
    return {
      source,
      tableId,
      pageNumber,
      rowIndex,
      colIndex,
      rowSpan,
      colSpan,
      text: joinedText(ordered),
      bbox: bbox ?? boundingBoxOfBoxes(members.map((token) => token.bbox)),
      tokenIds: ordered.map(({ id }) => id),
      structureConfidence: 1,
    };
  });
  const rows = new Set(cells.map(({ rowIndex }) => rowIndex));
  const columns = new Set(cells.map(({ colIndex }) => colIndex));
  // A grid of two by two with one empty cell has three entries and is refused.
  if (rows.size < 2 || columns.size < 2 || cells.length < MIN_CELLS) return undefined;

  const columnAnchors: number[] = [];
  // Each edge is measured from the last anchor kept, not from its neighbour, and this needs
  // ascending order: 50, 51, 51.5 and 80 give the anchors 50, 51.5 and 80.
  for (const edge of cells.map(({ bbox }) => bbox.x).sort((a, b) => a - b)) {
    if (edge - (columnAnchors.at(-1) ?? Number.NEGATIVE_INFINITY) > SAME_EDGE) columnAnchors.push(edge);
  }
  // Without given counts the highest index plus one stands in, so row indexes 0, 1 and 3 make four
  // rows.
  return {
    tableId,
    source,
    pageNumber,
    bbox: first.tableBBox ?? boundingBoxOfBoxes(cells.map(({ bbox }) => bbox)),
    cells: cells.sort((a, b) => a.rowIndex - b.rowIndex || a.colIndex - b.colIndex),
    rowCount: first.rowCount ?? Math.max(...rows) + 1,
    colCount: first.colCount ?? Math.max(...columns) + 1,
    columnAnchors,
    confidence: 1,
  };
}
