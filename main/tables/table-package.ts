// A small table, held in memory. Exports and restores only read it, so one package serves any number of them.
import { buffer } from 'node:stream/consumers';
import { turnTaker } from '#main/base/long-work.ts';
import { sha256 } from '#main/base/sha256.ts';
import { openRangedZip } from '#main/base/zip/ranged-zip.ts';
import type { ZipEntry } from '#main/base/zip/zip-directory.ts';
import { ZipError } from '#main/base/zip/zip-error.ts';
import { throwIfAborted } from '#shared/abort-error.ts';
import { codedError } from '#shared/errors.ts';
import type { TableEntity } from '#shared/tables/table-entities.ts';
import { excelSourceFormat, isExcelInput } from '#shared/tables/table-format.ts';
import type { FormulaPlan, TableBook, TableRestoreCounts, TableSheet } from '#shared/tables/workbook.ts';
import { CSV_CELL_LIMIT_TEXT, csvFormatError, readCsv } from './csv/read-csv.ts';
import { formulaPlan } from './formulas/formula-plan.ts';
import { type CellQueues, type RestoreMappings, restoredTable } from './output/restore.ts';
import { TABLE_CANCELLED_TEXT } from './table-limits.ts';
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
import type { SharedStringRecord } from './xlsx/shared-strings.ts';

const MAX_SOURCE_BYTES = 128 * 1024 ** 2;
const MAX_CELLS = 200_000;
/** Of cells, and of shared strings: a small archive can unpack to enough of either to fill the memory. */
const MAX_IN_WORKBOOK = 1_000_000;
const CHUNK_BYTES = 65_536;
const ZIP_LIMITS = { maxEntries: 30_000, maxTotalBytes: 512 * 1024 ** 2 };
const TOO_LARGE = '工作簿解压后的内容超过首期容量限制';
const ZIP_TEXTS: Record<string, string> = {
  ZIP_TOO_MANY_ENTRIES: TOO_LARGE,
  ZIP_TOO_LARGE: TOO_LARGE,
  ZIP_UNSAFE_NAME: '工作簿文件路径无效',
};

export interface TablePackageOptions {
  csvDelimiter?: string;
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

/** Whether the table was only refused for its size, and can be opened on disk. */
export function isSizeRefusal(error: unknown): boolean {
  return error instanceof Error && /20 万|容量限制|128 MB/.test(error.message);
}

export async function openTablePackage(
  fileName: string,
  bytes: Uint8Array,
  options: TablePackageOptions = {},
): Promise<TablePackage> {
  if (!isExcelInput(fileName)) throw new Error('表格审查支持 XLSX 和 CSV 文件');
  const book: TableBook = { sourceFingerprint: sha256(bytes), sheets: [], warnings: [], cellCount: 0 };
  const blocks: CellBlock[] = [];
  const keep = (sheet: TableSheet, rows: StoredRow[]) => {
    throwIfAborted(options.signal, TABLE_CANCELLED_TEXT);
    const cells = rows.flatMap((row) => row.cells);
    blocks.push({ sheetId: sheet.id, cells });
    book.cellCount += cells.length;
  };
  const source = bytesInMemory(bytes);
  const open = excelSourceFormat(fileName) === 'csv' ? openCsv : openXlsx;
  const opened = await open(source, book, keep, options);
  for (const sheet of book.sheets) {
    sheet.cells = blocks.flatMap(({ sheetId, cells }) => (sheetId === sheet.id ? cells.map(publicCell) : []));
  }

  const table: TablePackage = {
    ...source,
    ...opened,
    book,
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
      return { ...counts, buffer: await buffer(chunks) };
    },
  };
  return table;
}

type Keep = (sheet: TableSheet, rows: StoredRow[]) => void;
type Opened = Pick<TableSource, keyof PackageParts | 'formulaNames' | 'csvEncoding' | 'csvBom'>;

function bytesInMemory(bytes: Uint8Array): SourceBytes {
  return {
    size: bytes.length,
    async *sourceChunks(start = 0, end = bytes.length) {
      const letOthersIn = turnTaker();
      for (let from = start; from < end; from += CHUNK_BYTES) {
        if (from > start) await letOthersIn();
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
  if (source.size > MAX_SOURCE_BYTES) throw csvFormatError('CSV 超过首期 128 MB 导入上限');
  const coding = await readCsv(source, book, {
    delimiter: csvDelimiter,
    onRows(sheet, rows) {
      keep(sheet, rows);
      if (book.cellCount > MAX_CELLS) throw csvFormatError(CSV_CELL_LIMIT_TEXT);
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
  if (source.size > MAX_SOURCE_BYTES) throw new Error('工作簿超过首期 128 MB 导入上限');
  const strings: SharedStringRecord[] = [];
  let cellCount = 0;
  try {
    const zip = await openRangedZip(
      { size: source.size, read: (start, length) => source.sourceChunks(start, start + length) },
      ZIP_LIMITS,
    );
    const parts: PackageParts = {
      entries: zip.entries,
      entryStream: (name) => zip.stream(zip.entries.get(name) as ZipEntry),
    };
    const formulaNames = await readXlsx(parts, book, {
      strings: {
        add(records) {
          if (strings.push(...records) > MAX_IN_WORKBOOK) throw new Error(TOO_LARGE);
        },
        get: (index) => strings[index],
      },
      onRows(sheet, rows) {
        for (const { cells } of rows) cellCount += cells.length;
        // Beyond the limit the cells are only counted, for the message.
        if (cellCount <= MAX_CELLS) keep(sheet, rows);
      },
      onSheetRead(_sheet, read, declared) {
        if (cellCount > MAX_CELLS) throw sheetCellLimit(cellCount);
        if (book.cellCount > MAX_IN_WORKBOOK) throw new Error(TOO_LARGE);
        cellCount = 0;
        onSheetProgress?.(read, declared);
      },
    });
    return { ...parts, formulaNames };
  } catch (cause) {
    if (!(cause instanceof ZipError)) throw cause;
    throw new Error(ZIP_TEXTS[cause.code] ?? '无法读取 XLSX；请确认文件未加密且格式正确', { cause });
  }
}

function sheetCellLimit(cellCount: number): Error {
  const count = (cellCount / 10_000).toFixed(cellCount % 10_000 === 0 ? 0 : 1);
  const text = `本工作表共 ${count} 万个已存储单元格，超过单表 20 万上限；请拆分该工作表后分次导入`;
  return codedError('SHEET_CELL_LIMIT', text, { issue: { cellCount } });
}
