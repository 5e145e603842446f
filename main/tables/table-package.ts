// A small table, held in memory. Exports and restores only read it, so one package serves any number of them.
import { buffer } from 'node:stream/consumers';
import { turnTaker } from '#main/base/long-work.ts';
import { sha256 } from '#main/base/sha256.ts';
import { openRangedZip } from '#main/base/zip/ranged-zip.ts';
import type { ZipEntry } from '#main/base/zip/zip-directory.ts';
import { ZipError } from '#main/base/zip/zip-error.ts';
import { throwIfAborted } from '#shared/abort-error.ts';
import type { TableEntity } from '#shared/tables/table-entities.ts';
import { excelSourceFormat, isExcelInput } from '#shared/tables/table-format.ts';
import type { FormulaPlan, TableBook, TableRestoreCounts, TableSheet } from '#shared/tables/workbook.ts';
import { csvFormatError, readCsv } from './csv/read-csv.ts';
import { formulaPlan } from './formulas/formula-plan.ts';
import { type CellQueues, type RestoreMappings, restoredTable } from './output/restore.ts';
import {
  MAX_ARCHIVE_ENTRIES,
  memoryLimit,
  TABLE_CANCELLED_TEXT,
  TABLE_MEMORY_LIMITS,
} from './table-limits.ts';
import {
  type CellBlock,
  NO_PARTS,
  type PackageParts,
  publicCell,
  type SourceBytes,
  type StoredRow,
  type TableSource,
} from './table-source.ts';
import { readXlsx } from './xlsx/read-xlsx.ts';
import type { SharedString } from './xlsx/shared-strings.ts';

/**
 * Four separate ceilings: the size of the file, the size of the unpacked archive, the cells of a
 * single sheet, and the cells or shared strings of the book.
 */
const { sourceBytes, expandedBytes, sheetCells, bookRecords } = TABLE_MEMORY_LIMITS;
const CHUNK_BYTES = 65_536;
/**
 * A breach of either limit comes back as a ZipError, which `openXlsx` turns into the memory-limit
 * error.
 */
const ZIP_LIMITS = { maxEntries: MAX_ARCHIVE_ENTRIES, maxTotalBytes: expandedBytes };

export interface TablePackageOptions {
  csvDelimiter?: string;
  /** Hears of the rows as they are read, also of a table that turns out to be too large. */
  onRows?(rows: readonly StoredRow[]): void;
  /** After each sheet of a workbook: how many have been read, and how many it declares. For callers outside the application. */
  onSheetProgress?(read: number, declared: number): void;
  signal?: AbortSignal;
}

interface TableRestoreResult extends TableRestoreCounts {
  buffer: Buffer;
}

/** Its book holds all cells. */
export interface TablePackage extends TableSource {
  formulaPlan(entities: readonly TableEntity[]): Promise<FormulaPlan>;
  restore(mappings: RestoreMappings, options?: { cellQueues?: CellQueues }): Promise<TableRestoreResult>;
}

/**
 * Opens either format by the same path. The chosen opener fills `book` and hands every batch of
 * rows to `keep`, and the result joins the byte source, the opener's parts and the methods that
 * read the kept blocks. It rejects for an unsupported file name, an abort or a table beyond the
 * limits.
 */
export async function openTablePackage(
  fileName: string,
  bytes: Uint8Array,
  options: TablePackageOptions = {},
): Promise<TablePackage> {
  if (!isExcelInput(fileName)) throw new Error('表格审查支持 XLSX 和 CSV 文件');
  const book: TableBook = { sourceFingerprint: sha256(bytes), sheets: [], warnings: [], cellCount: 0 };
  const blocks: CellBlock[] = [];
  // Runs once for each batch, so an abort during reading is noticed when the next rows arrive.
  const keep = (sheet: TableSheet, rows: StoredRow[]) => {
    throwIfAborted(options.signal, TABLE_CANCELLED_TEXT);
    options.onRows?.(rows);
    const cells = rows.flatMap((row) => row.cells);
    blocks.push({ sheetId: sheet.id, cells });
    // Has to grow with each batch, because both openers compare it with their limits while reading
    // goes on.
    book.cellCount += cells.length;
  };
  const source = bytesInMemory(bytes);
  const open = excelSourceFormat(fileName) === 'csv' ? openCsv : openXlsx;
  const opened = await open(source, book, keep, options);
  // The blocks of a sheet are joined in the order they arrived, and a sheet without rows gets an
  // empty list. `publicCell` strips the writers' fields here, while the blocks keep them for
  // exports and restores.
  for (const sheet of book.sheets) {
    sheet.cells = blocks.flatMap(({ sheetId, cells }) => (sheetId === sheet.id ? cells.map(publicCell) : []));
  }

  const table: TablePackage = {
    ...source,
    ...opened,
    book,
    // Ignores the choice of rows that `TableSource` offers and yields complete blocks. They are
    // the stored arrays themselves, shared by all passes, so a consumer must not change them. The
    // signal is tested after the pause, so an abort during it stops the next block.
    async *iterate(sheetId, signal) {
      const letOthersIn = turnTaker();
      for (const block of blocks) {
        if (sheetId !== undefined && block.sheetId !== sheetId) continue;
        await letOthersIn();
        throwIfAborted(signal, TABLE_CANCELLED_TEXT);
        yield block;
      }
    },
    formulaPlan: (entities) => formulaPlan(table, entities),
    async restore(mappings, restoreOptions) {
      const { counts, chunks } = await restoredTable(table, mappings, restoreOptions);
      // Gathers the output in one Buffer, so the whole result lies in memory beside the table.
      return { ...counts, buffer: await buffer(chunks) };
    },
  };
  return table;
}

type Keep = (sheet: TableSheet, rows: StoredRow[]) => void;
type Opened = Pick<
  TableSource,
  keyof PackageParts | 'formulaNames' | 'runsOfShared' | 'csvEncoding' | 'csvBom'
>;

function bytesInMemory(bytes: Uint8Array): SourceBytes {
  return {
    size: bytes.length,
    async *sourceChunks(start = 0, end = bytes.length) {
      const letOthersIn = turnTaker();
      // For 150,000 bytes the chunks are 0–65,536, 65,536–131,072 and 131,072–150,000. The first
      // goes out without a pause, so a short read isn't delayed.
      for (let from = start; from < end; from += CHUNK_BYTES) {
        if (from > start) await letOthersIn();
        // A view of the same memory, not a copy. `Math.min` keeps the last chunk from running past
        // `end`.
        yield bytes.subarray(from, Math.min(from + CHUNK_BYTES, end));
      }
    },
  };
}

async function openCsv(
  source: SourceBytes,
  book: TableBook,
  keep: Keep,
  { csvDelimiter }: TablePackageOptions,
): Promise<Opened> {
  if (source.size === 0) throw csvFormatError('CSV 文件为空，请选择包含表格内容的文件');
  if (source.size > sourceBytes) memoryLimit();
  const coding = await readCsv(source, book, {
    delimiter: csvDelimiter,
    onRows(sheet, rows) {
      // Kept before the count is tested, so `onRows` also hears of the batch that breaks the
      // limit.
      keep(sheet, rows);
      if (book.cellCount > sheetCells) memoryLimit();
    },
  });
  return { ...coding, ...NO_PARTS, formulaNames: [] };
}

async function openXlsx(
  source: SourceBytes,
  book: TableBook,
  keep: Keep,
  { onSheetProgress }: TablePackageOptions,
): Promise<Opened> {
  if (source.size > sourceBytes) memoryLimit();
  // A shared string is addressed by its place in this list, so strings must be added in file
  // order.
  const strings: SharedString[] = [];
  const runs = new Map<number, string>();
  let cellCount = 0;
  try {
    const zip = await openRangedZip(
      { size: source.size, read: (start, length) => source.sourceChunks(start, start + length) },
      ZIP_LIMITS,
    );
    const parts: PackageParts = {
      entries: zip.entries,
      // The name has to be a key of `entries`; the cast relies on it.
      entryStream: (name) => zip.stream(zip.entries.get(name) as ZipEntry),
    };
    const formulaNames = await readXlsx(parts, book, {
      strings: {
        add({ value, weight, xml }) {
          // Stored before the push, while the length is still the new string's index: the third
          // string gets key 2 in both places.
          if (xml) runs.set(strings.length, xml);
          if (strings.push({ value, weight }) > bookRecords) memoryLimit();
        },
        get: (index) => strings[index],
      },
      onRows(sheet, rows) {
        // Counts the current sheet only and before `keep`, so a batch that goes over the sheet's
        // limit isn't stored.
        for (const { cells } of rows) cellCount += cells.length;
        if (cellCount > sheetCells) memoryLimit();
        keep(sheet, rows);
      },
      onSheetRead() {
        // The book is measured after each sheet, so it can overshoot by no more than the cells of
        // one sheet.
        if (book.cellCount > bookRecords) memoryLimit();
        cellCount = 0;
      },
      onSheetProgress,
    });
    return { ...parts, formulaNames, runsOfShared: (index) => runs.get(index) };
  } catch (cause) {
    // Other errors, a cancellation among them, must reach the caller unchanged.
    if (!(cause instanceof ZipError)) throw cause;
    if (cause.code === 'ZIP_TOO_LARGE' || cause.code === 'ZIP_TOO_MANY_ENTRIES') memoryLimit();
    const isOddName = cause.code === 'ZIP_UNSAFE_NAME';
    throw new Error(isOddName ? '工作簿文件路径无效' : '无法读取 XLSX；请确认文件未加密且格式正确', {
      cause,
    });
  }
}
