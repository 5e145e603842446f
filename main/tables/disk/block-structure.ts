// The regions of a sheet that is seen one block at a time. The header rows of a region that reaches a block's end are
// set above the next block, so that it is analysed as their continuation.
import { isDeepStrictEqual } from 'node:util';
import { groupBy } from '#shared/group-by.ts';
import { excelAddress } from '#shared/tables/cell-address.ts';
import type { CellRange } from '#shared/tables/recognition-progress.ts';
import type { SheetCell, SheetRegion } from '#shared/tables/workbook.ts';
import { analyzeExcelSheetStructure, hasLabel } from '../recognition/sheet-structure.ts';
import { TABLE_STREAM_LIMITS, tableLimit } from '../table-limits.ts';
import type { StoredCell } from '../table-source.ts';

/** Of cells in order. */
function rowsOf(cells: readonly SheetCell[]): number[] {
  const rows: number[] = [];
  for (const { row } of cells) if (row !== rows.at(-1)) rows.push(row);
  return rows;
}

const [UNKNOWN, LABEL, VALUE] = [0, 1, 2];

/** A list names the same clients and places all over, and to read each as a label takes longer than to find its text. */
class SharedLabels {
  /** By shared string, of which there may be millions. */
  #answers = new Uint8Array(1024);

  readonly has = (cell: StoredCell): boolean => {
    const { sharedIndex } = cell;
    if (sharedIndex === undefined) return hasLabel(cell);
    if (sharedIndex >= this.#answers.length) {
      const answers = new Uint8Array(2 * sharedIndex);
      answers.set(this.#answers);
      this.#answers = answers;
    }
    if (this.#answers[sharedIndex] === UNKNOWN) this.#answers[sharedIndex] = hasLabel(cell) ? LABEL : VALUE;
    return this.#answers[sharedIndex] === LABEL;
  };
}

export class BlockStructure {
  readonly regions: SheetRegion[] = [];
  readonly #sheetId: string;
  readonly #mergesByRow: Map<number, CellRange[]>;
  readonly #labels = new SharedLabels();
  #carried: SheetCell[] = [];
  #lastRow = -2;
  /** The first of the rows that reach the last one without a gap. */
  #began = 0;

  constructor(sheetId: string, merges: readonly CellRange[]) {
    this.#sheetId = sheetId;
    this.#mergesByRow = groupBy(merges, ({ r1 }) => r1);
  }

  add(cells: readonly SheetCell[]): void {
    const first = cells[0].row;
    // Files with an empty row below each other one have them in their blocks as well.
    const last = (cells.findLast(({ text }) => text.trim()) ?? cells[cells.length - 1]).row;
    const goesOn = first <= this.#lastRow + 1;
    const carried = this.#carried;
    if (!goesOn) this.#began = first;
    const carryOn = new Set<SheetCell>();
    for (const region of this.#analyse(carried, cells, goesOn ? 0 : 1)) {
      const { r2, c1, c2 } = region.range;
      if (r2 < first) continue;
      const ownHeaders = region.headerRows.filter((row) => row >= first);
      const hasOwnHeader = ownHeaders.length > 0;
      if (r2 === last && region.headerRows.length > 0) {
        const headers = hasOwnHeader ? cells.filter(({ row }) => ownHeaders.includes(row)) : carried;
        for (const cell of headers) if (c1 <= cell.col && cell.col <= c2) carryOn.add(cell);
      }
      if (!hasOwnHeader && region.headerRows.length > 0) region.headerRows = rowsOf(carried);
      region.range.r1 = Math.max(region.range.r1, first);
      this.#enter(region, hasOwnHeader);
    }
    this.#carried = [...carryOn].sort((a, b) => a.row - b.row || a.col - b.col);
    this.#lastRow = last;
    const rows = rowsOf(cells);
    const afterGap = rows.findLast((row, index) => index > 0 && rows[index - 1] < row - 1);
    this.#began = afterGap ?? this.#began;
    const { regions } = TABLE_STREAM_LIMITS;
    if (this.regions.length > regions) tableLimit(`工作表区域超过 ${regions} 个，请分拆文件`);
  }

  /** `gap`: the empty rows between them. */
  #analyse(carried: readonly SheetCell[], cells: readonly SheetCell[], gap: number): SheetRegion[] {
    const carriedRows = rowsOf(carried);
    const moved = (row: number) => cells[0].row - gap - carriedRows.length + carriedRows.indexOf(row);
    const mergesOn = (row: number) => this.#mergesByRow.get(row) ?? [];
    const sheet = {
      id: this.#sheetId,
      cells: carried
        .map((cell) => ({ ...cell, row: moved(cell.row), ref: excelAddress(moved(cell.row), cell.col) }))
        .concat(cells),
      merges: carriedRows
        .flatMap(mergesOn)
        .map((merge) => ({ ...merge, r1: moved(merge.r1), r2: moved(merge.r1) + merge.r2 - merge.r1 }))
        .concat(this.#mergesByRow.size > 0 ? rowsOf(cells).flatMap(mergesOn) : []),
    };
    return analyzeExcelSheetStructure(sheet, {
      knownHeaders: carriedRows.map(moved),
      began: this.#began,
      isLabel: this.#labels.has,
    });
  }

  #enter(region: SheetRegion, hasOwnHeader: boolean): void {
    const { r1, r2, c1, c2 } = region.range;
    const above = this.regions.findLast(({ range }) => range.c1 === c1 && range.c2 === c2);
    if (above?.range.r2 === r1 - 1 && !hasOwnHeader && isDeepStrictEqual(above.headers, region.headers)) {
      above.range.r2 = r2;
      // What the last block was too short to show.
      above.fields = { ...region.fields, ...above.fields };
    } else this.regions.push({ ...region, id: `${this.#sheetId}:${r1}:${c1}` });
  }
}
