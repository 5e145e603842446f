// The cells of a large table, in blocks of whole rows. Memory holds only where each block lies.
import { turnTaker } from '#main/base/long-work.ts';
import { throwIfAborted } from '#shared/abort-error.ts';
import { inTenThousands } from '#shared/tables/table-limits.ts';
import { rowLimit, TABLE_CANCELLED_TEXT, TABLE_STREAM_LIMITS, tableLimit } from '../table-limits.ts';
import type { CellBlock, RowChoice, StoredCell, StoredRow } from '../table-source.ts';
import { DiskRecords } from './disk-records.ts';
import { type PackedCells, packCells, unpackCells } from './packed-cells.ts';

const CACHE_BYTES = 128 * 1024;
export const CELL_LIMIT_TEXT = `表格超过 ${inTenThousands(TABLE_STREAM_LIMITS.cells)}个已存储单元格，请分成多个文件审查`;

export interface CellBlockEntry {
  /** Its place in `blocks`. */
  id: number;
  sheetId: string;
  r1: number;
  r2: number;
}

export class CellStore {
  /** Sheets in book order, rows ascending. */
  readonly blocks: CellBlockEntry[] = [];
  cellCount = 0;
  readonly #records: DiskRecords<PackedCells>;
  readonly #onBlock: (block: CellBlock) => void;
  #pending: StoredCell[] = [];
  #pendingWeight = 0;

  constructor(path: string, onBlock: (block: CellBlock) => void) {
    this.#records = new DiskRecords(path, CACHE_BYTES);
    this.#onBlock = onBlock;
  }

  addRows(sheetId: string, rows: readonly StoredRow[]): void {
    const { blockCells, blockBytes, rowBytes } = TABLE_STREAM_LIMITS;
    for (const { cells, weight } of rows) {
      // A short row of XML can name a long shared string thousands of times.
      if (weight > 2 * rowBytes) rowLimit();
      if (this.#pending.length + cells.length > blockCells || this.#pendingWeight + weight > blockBytes)
        this.#flush(sheetId);
      for (const cell of cells) this.#pending.push(cell);
      this.#pendingWeight += weight;
    }
  }

  /** Due at the end of each sheet. */
  endSheet(sheetId: string): void {
    this.#flush(sheetId);
    this.#records.write();
  }

  #flush(sheetId: string): void {
    const cells = this.#pending;
    if (cells.length === 0) return;
    this.#pending = [];
    this.#pendingWeight = 0;
    this.cellCount += cells.length;
    if (this.cellCount > TABLE_STREAM_LIMITS.cells) tableLimit(CELL_LIMIT_TEXT);
    const id = this.#records.append(packCells(cells));
    this.blocks.push({ id, sheetId, r1: cells[0].row, r2: cells[cells.length - 1].row });
    this.#onBlock({ sheetId, cells });
  }

  /** Those blocks that pass the test, in order. */
  async *iterate(
    isWanted: (entry: CellBlockEntry) => boolean,
    signal?: AbortSignal,
    rows?: RowChoice,
  ): AsyncGenerator<CellBlock & CellBlockEntry> {
    const letOthersIn = turnTaker();
    for (const entry of this.blocks) {
      if (!isWanted(entry)) continue;
      await letOthersIn();
      throwIfAborted(signal, TABLE_CANCELLED_TEXT);
      // Who chooses rows goes through the whole sheet.
      const packed = rows ? this.#records.getOnce(entry.id) : this.#records.get(entry.id);
      yield { ...entry, cells: unpackCells(packed, rows) };
    }
  }

  close(): void {
    this.#records.close();
  }
}
