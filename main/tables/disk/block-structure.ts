// The regions of a sheet that is seen one block at a time. The header rows of a region that reaches a block's end are
// set above the next block, so that it is analysed as their continuation.
import { isDeepStrictEqual } from 'node:util';
import { lazily } from '#main/base/lazily.ts';
import { groupBy } from '#shared/group-by.ts';
import { excelAddress } from '#shared/tables/cell-address.ts';
import type { CellRange } from '#shared/tables/recognition-progress.ts';
import type { SheetCell, SheetRegion } from '#shared/tables/workbook.ts';
import type { Rows } from '../recognition/columns/columns-of-region.ts';
import { judgeRegions } from '../recognition/columns/judge-regions.ts';
import { plainCell } from '../recognition/plain-cells.ts';
import { analyzeExcelSheetStructure, hasLabel, TALLEST_HEADER } from '../recognition/sheet-structure.ts';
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

/** Fewer rows at the end of a block don't show what its columns hold. */
const ENOUGH_ROWS = 10;

const isSameTable = (one: SheetRegion, { range, headerRows }: SheetRegion): boolean =>
  one.headerRows[0] === headerRows[0] && one.range.c1 <= range.c1 && range.c1 <= one.range.c2;

export class BlockStructure {
  readonly #regions: SheetRegion[] = [];
  readonly #sheetId: string;
  readonly #name: string | undefined;
  readonly #mergesByRow: Map<number, CellRange[]>;
  readonly #labels = new SharedLabels();
  #carried: SheetCell[] = [];
  /** Nothing has shown yet that they head anything. */
  #mayHead = false;
  #lastRow = -2;
  /** The first of the rows that reach the last one without a gap. */
  #began = 0;

  constructor(sheetId: string, merges: readonly CellRange[], name?: string) {
    this.#sheetId = sheetId;
    this.#name = name;
    this.#mergesByRow = groupBy(merges, ({ r1 }) => r1);
  }

  get regions(): SheetRegion[] {
    return this.#regions;
  }

  add(cells: readonly SheetCell[]): void {
    const first = cells[0].row;
    // Files with an empty row below each other one have them in their blocks as well.
    const last = (cells.findLast(({ text }) => text.trim()) ?? cells[cells.length - 1]).row;
    const goesOn = first <= this.#lastRow + 1;
    const carried = this.#carried;
    if (!goesOn) this.#began = first;
    const carryOn = new Set<SheetCell>();
    let lone: SheetCell[] = [];
    // An empty row of a CSV has cells, too.
    const filled = cells.map(plainCell).filter(({ text }) => text.trim());
    const filledByRow = lazily(() => groupBy(filled, ({ row }) => row));
    for (const region of this.#analyse(carried, cells, last, goesOn ? 0 : 1)) {
      const { r2, c1, c2 } = region.range;
      if (r2 < first) continue;
      const ownHeaders = region.headerRows.filter((row) => row >= first);
      const hasOwnHeader = ownHeaders.length > 0;
      // A header may begin at the end of a block and go on in the next one. Where every row looks like one, they would pile up.
      const goesOnAbove =
        region.headerRows.length > ownHeaders.length &&
        (!hasOwnHeader || rowsOf(carried).length + ownHeaders.length <= TALLEST_HEADER);
      const above = goesOnAbove ? carried : [];
      if (r2 === last && region.headerRows.length > 0) {
        const own = cells.filter(({ row }) => ownHeaders.includes(row));
        for (const cell of [...above, ...own]) if (c1 <= cell.col && cell.col <= c2) carryOn.add(cell);
      }
      // All that this block holds of its table: only the rows below will tell whether it is the header.
      if (region.range.r1 === last && last > first && region.headerRows.length === 0)
        lone = cells.filter(({ row, col }) => row === last && c1 <= col && col <= c2);
      region.headerRows = [...rowsOf(above), ...ownHeaders];
      region.range.r1 = Math.max(region.range.r1, first);
      this.#enter(region, hasOwnHeader, filledByRow);
    }
    this.#mayHead = carryOn.size === 0 && lone.length > 1;
    this.#carried = this.#mayHead ? lone : [...carryOn].sort((a, b) => a.row - b.row || a.col - b.col);
    this.#lastRow = Math.max(last, ...this.#mergesOf(cells).map(({ r2 }) => r2));
    const rows = rowsOf(filled);
    const afterGaps = rows.filter((row, index) => index > 0 && rows[index - 1] < row - 1);
    // Where one stands below each other row, nothing begins.
    if (2 * afterGaps.length < rows.length) this.#began = afterGaps.at(-1) ?? this.#began;
    const { regions } = TABLE_STREAM_LIMITS;
    if (this.#regions.length > regions) tableLimit(`工作表区域超过 ${regions} 个，请分拆文件`);
  }

  #mergesOf(cells: readonly SheetCell[]): CellRange[] {
    return this.#mergesByRow.size > 0 ? rowsOf(cells).flatMap((row) => this.#mergesByRow.get(row) ?? []) : [];
  }

  /** `gap`: the empty rows between them. */
  #analyse(
    carried: readonly SheetCell[],
    cells: readonly SheetCell[],
    last: number,
    gap: number,
  ): SheetRegion[] {
    const carriedRows = rowsOf(carried);
    const first = cells[0].row;
    const moved = (row: number) => first - gap - carriedRows.length + carriedRows.indexOf(row);
    const lastOf = ({ r1, r2 }: CellRange) => carriedRows.findLast((row) => row <= r2) ?? r1;
    const sheet = {
      id: this.#sheetId,
      name: this.#name,
      cells: carried
        .map((cell) => ({ ...cell, row: moved(cell.row), ref: excelAddress(moved(cell.row), cell.col) }))
        .concat(cells),
      merges: this.#mergesOf(carried)
        .map((merge) => ({
          ...merge,
          r1: moved(merge.r1),
          r2: merge.r2 < first ? moved(lastOf(merge)) : Math.min(merge.r2, last),
        }))
        // What begins here and ends in the next block would make a table longer than its block.
        .concat(this.#mergesOf(cells).map((merge) => ({ ...merge, r2: Math.min(merge.r2, last) }))),
    };
    return analyzeExcelSheetStructure(sheet, {
      knownHeaders: this.#mayHead ? [] : carriedRows.map(moved),
      began: this.#began,
      isLabel: this.#labels.has,
      byHeadings: true,
    });
  }

  /** The one that goes on with these rows. */
  #regionAbove({ r1, c1, c2 }: CellRange, headers: SheetRegion['headers']): SheetRegion | undefined {
    const above = this.#regions.findLast(({ range }) => range.c1 === c1 && range.c2 === c2);
    return above?.range.r2 === r1 - 1 && isDeepStrictEqual(above.headers, headers) ? above : undefined;
  }

  /** A table is judged by the first block that shows enough of it. */
  #enter(region: SheetRegion, hasOwnHeader: boolean, rows: () => Rows): void {
    const { r1, r2, c1 } = region.range;
    const isContinued = !hasOwnHeader && region.headerRows.length > 0;
    const table = isContinued ? this.#regions.findLast((one) => isSameTable(one, region)) : undefined;
    const above = hasOwnHeader ? undefined : this.#regionAbove(region.range, region.headers);
    const known = above ?? table;
    if (known && known.range.r2 - known.range.r1 >= ENOUGH_ROWS) {
      region.fields = known.fields;
      region.weights = known.weights;
      region.labels = known.labels;
    } else judgeRegions([region], rows(), this.#name);
    if (!above) {
      this.#regions.push({ ...region, id: `${this.#sheetId}:${r1}:${c1}` });
      return;
    }
    above.range.r2 = r2;
    above.fields = region.fields;
    above.weights = region.weights;
    above.labels = region.labels;
  }
}
