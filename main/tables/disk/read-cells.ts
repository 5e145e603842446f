import { groupBy } from '#shared/group-by.ts';
import { excelPosition, tableCellKey } from '#shared/tables/cell-address.ts';
import { cellTest } from '#shared/tables/cell-audit.ts';
import { anyRangeContainsCell } from '#shared/tables/cell-ranges.ts';
import { inTenThousands } from '#shared/tables/table-limits.ts';
import type { TableBookPage, TableReadQuery, TableScope } from '#shared/tables/table-queries.ts';
import type { CellAddress, SheetCell, TableBook, TableSheet } from '#shared/tables/workbook.ts';
import { TABLE_STREAM_LIMITS, tableLimit } from '../table-limits.ts';
import { publicCell } from '../table-source.ts';
import type { CellBlockEntry } from './cell-store.ts';
import type { DiskTableSession } from './disk-table.ts';
import { firstWhere } from './first-where.ts';

const MAX_PAGE_CELLS = 4000;
const FIRST_PAGE = { r1: 0, r2: 31, c1: 0, c2: 127 };
/** 3:120, a block and a cell in it. */
const CURSOR = /^(\d+):(\d+)$/;

export function isBlockInScope(block: CellBlockEntry, { sheetId, ranges }: TableScope = {}): boolean {
  if (sheetId && sheetId !== block.sheetId) return false;
  return !ranges || ranges.some(({ r1, r2 }) => r1 <= block.r2 && block.r1 <= r2);
}

/** The whole description of the book, with the cells of each sheet's corner. */
export async function firstPage(table: DiskTableSession): Promise<TableBook> {
  const sheets: TableSheet[] = [];
  // Sheet by sheet: the corners of many sheets together may be more than one read allows.
  for (const sheet of table.book.sheets) {
    const { found } = await findCells(table, { sheetId: sheet.id, ranges: [FIRST_PAGE] });
    sheets.push({ ...sheet, cells: found.get(sheet.id) ?? [] });
  }
  return { ...table.book, sheets, tokensInText: [...table.tokensInText] };
}

/** Of the heights it brings only those of its own rows: some programs write one for each of a million rows. */
export async function readCells(table: DiskTableSession, query: TableReadQuery): Promise<TableBookPage> {
  const { found, ...rest } = await findCells(table, query);
  const sheets = table.book.sheets.map((sheet) => {
    const cells = found.get(sheet.id) ?? [];
    const rowHeights: TableSheet['rowHeights'] = {};
    for (const { row } of cells) if (row in sheet.rowHeights) rowHeights[row] = sheet.rowHeights[row];
    return { ...sheet, cells, rowHeights };
  });
  return { ...table.book, paged: false, sheets, ...rest };
}

async function findCells(
  { store }: DiskTableSession,
  query: TableReadQuery,
): Promise<{ found: Map<string, SheetCell[]>; nextCursor?: string }> {
  const { refs, pageSize, cursor } = query;
  const { matches, resultCells } = TABLE_STREAM_LIMITS;
  if (refs && refs.length > (pageSize ? matches : resultCells))
    tableLimit('一次检查的单元格过多，请分批操作');
  const pageCells = pageSize ? Math.min(MAX_PAGE_CELLS, Math.max(1, Math.trunc(pageSize))) : undefined;
  if (Number.isNaN(pageCells)) tableLimit('读取分页大小无效');
  const [, fromBlock, fromCell] = (
    CURSOR.exec(String(cursor || '0:0')) ?? tableLimit('读取分页位置无效')
  ).map(Number);
  const candidates = refs && blocksHolding(store.blocks, refs);
  const passes = cellFilter(query);

  const found = new Map<string, SheetCell[]>();
  let count = 0;
  for await (const { id, sheetId, cells } of store.iterate(
    (block) => block.id >= fromBlock && isBlockInScope(block, query) && (candidates?.has(block) ?? true),
  )) {
    const own = found.get(sheetId) ?? [];
    found.set(sheetId, own);
    for (let index = id === fromBlock ? fromCell : 0; index < cells.length; index++) {
      if (!passes(sheetId, cells[index])) continue;
      if (++count > resultCells)
        tableLimit(`此操作超过 ${inTenThousands(resultCells)}格，请缩小选区或分批检查；未修改任何内容`);
      own.push(publicCell(cells[index]));
      if (count === pageCells) return { found, nextCursor: `${id}:${index + 1}` };
    }
  }
  return { found };
}

function blocksHolding(blocks: readonly CellBlockEntry[], refs: readonly CellAddress[]): Set<CellBlockEntry> {
  const bySheet = groupBy(blocks, ({ sheetId }) => sheetId);
  const holding = new Set<CellBlockEntry>();
  for (const { sheetId, cellRef } of refs) {
    const { row } = excelPosition(cellRef);
    const own = bySheet.get(sheetId) ?? [];
    const block = own.at(firstWhere(own, ({ r2 }) => r2 >= row));
    if (block && block.r1 <= row) holding.add(block);
  }
  return holding;
}

function cellFilter({
  col,
  ranges,
  refs,
  texts,
}: TableReadQuery): (sheetId: string, cell: SheetCell) => boolean {
  const keys = refs && new Set(refs.map(({ sheetId, cellRef }) => tableCellKey(sheetId, cellRef)));
  const holdsText = texts ? cellTest(texts) : () => true;
  return (sheetId, cell) =>
    (col === undefined || cell.col === col) &&
    (!ranges || anyRangeContainsCell(ranges, cell.row, cell.col)) &&
    (!keys || keys.has(tableCellKey(sheetId, cell.ref))) &&
    holdsText(cell);
}
