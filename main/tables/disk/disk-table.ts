// A large table: parsed once as a stream, its cells encrypted on disk. Nothing changes after the opening, so any number
// of readers may take turns.
import { join } from 'node:path';
import { openRangedZip } from '#main/base/zip/ranged-zip.ts';
import type { ZipEntry } from '#main/base/zip/zip-directory.ts';
import { ZipError } from '#main/base/zip/zip-error.ts';
import { throwIfAborted } from '#shared/abort-error.ts';
import { tokensInText } from '#shared/entities/tokens-in-text.ts';
import { excelSourceFormat } from '#shared/tables/table-format.ts';
import type { TableBook, TableSheet } from '#shared/tables/workbook.ts';
import { readCsv } from '../csv/read-csv.ts';
import {
  MAX_ARCHIVE_ENTRIES,
  TABLE_CANCELLED_TEXT,
  TABLE_STREAM_LIMITS,
  tableFormatError,
  tableLimit,
} from '../table-limits.ts';
import {
  NO_PARTS,
  type PackageParts,
  type RowSink,
  type SourceBytes,
  type TableSource,
} from '../table-source.ts';
import { progressReporter, type TableOperationTask } from '../table-task.ts';
import { readXlsx } from '../xlsx/read-xlsx.ts';
import { BlockStructure } from './block-structure.ts';
import { CellStore } from './cell-store.ts';
import { DiskStrings } from './disk-strings.ts';
import { type ReadSource, sourcePieces } from './source-spool.ts';

/** xl/./workbook.xml */
const ODD_NAME = /(?:^|[\\/])\.(?:[\\/]|$)/;
const ZIP_LIMITS = {
  maxEntries: MAX_ARCHIVE_ENTRIES,
  maxTotalBytes: TABLE_STREAM_LIMITS.expandedBytes,
  checkName(name: string) {
    if (ODD_NAME.test(name)) throw new ZipError('ZIP_UNSAFE_NAME', name);
  },
};
const ZIP_TEXTS: Partial<Record<ZipError['code'], string>> = {
  ZIP_UNSAFE_NAME: '工作簿文件路径或条目无效',
  ZIP_DUPLICATE_NAME: '工作簿文件路径或条目无效',
  ZIP_ENCRYPTED: '不支持加密或特殊压缩的工作簿',
  ZIP_UNSUPPORTED_METHOD: '不支持加密或特殊压缩的工作簿',
};

export interface DiskTableOpening {
  fileName: string;
  size: number;
  fingerprint: string;
  csvDelimiter?: string;
  /** An empty folder, which its owner removes. */
  root: string;
}

export interface DiskTableSession extends TableSource {
  tokensInText: ReadonlySet<string>;
  store: CellStore;
}

export async function openDiskTable(
  { fileName, size, fingerprint, csvDelimiter, root }: DiskTableOpening,
  readSource: ReadSource,
  { signal, onProgress }: TableOperationTask = {},
): Promise<DiskTableSession> {
  const book: TableBook = {
    sourceFingerprint: fingerprint,
    sourceFormat: 'xlsx',
    sheets: [],
    warnings: [],
    cellCount: 0,
    hasFormulas: false,
    paged: true,
    storage: 'disk',
  };
  let openingSignal = signal;
  const read: ReadSource = (start, length) => {
    throwIfAborted(openingSignal, TABLE_CANCELLED_TEXT);
    return readSource(start, length);
  };
  const bytes: SourceBytes = {
    size,
    sourceChunks: (start = 0, end = size) => sourcePieces(read, start, end),
  };

  const report = progressReporter('正在解析工作表', onProgress);
  const held = new Set<string>();
  let structure: BlockStructure | undefined;
  const store: CellStore = new CellStore(join(root, 'cells'), ({ sheetId, cells }) => {
    throwIfAborted(signal, TABLE_CANCELLED_TEXT);
    report(store.cellCount);
    structure ??= new BlockStructure(sheetId, [], book.sheets.find(({ id }) => id === sheetId)?.name);
    structure.add(cells);
    const texts = cells.flatMap(({ text, literals }) => [text, ...literals.map((literal) => literal.text)]);
    for (const token of tokensInText(texts.join('\n'))) held.add(token);
  });
  const iterate: TableSource['iterate'] = (sheetId, stop, rows) =>
    store.iterate((block) => sheetId === undefined || block.sheetId === sheetId, stop, rows);
  const onRows: RowSink = (sheet, rows) => store.addRows(sheet.id, rows);
  const onSheetRead = async (sheet: TableSheet) => {
    store.endSheet(sheet.id);
    // Merges stand behind the rows in the file. Only a sheet that has some must be read a second time.
    if (sheet.merges.length > 0) {
      structure = new BlockStructure(sheet.id, sheet.merges, sheet.name);
      for await (const { cells } of iterate(sheet.id, signal)) structure.add(cells);
    }
    sheet.structure = structure?.regions ?? [];
    structure = undefined;
    book.cellCount = store.cellCount;
  };

  try {
    if (excelSourceFormat(fileName) === 'csv') {
      const coding = await readCsv(bytes, book, { delimiter: csvDelimiter, onRows });
      await onSheetRead(book.sheets[0]);
      return { ...bytes, ...NO_PARTS, ...coding, formulaNames: [], book, tokensInText: held, store, iterate };
    }
    const parts = await openParts(bytes);
    const strings = new DiskStrings(join(root, 'strings'));
    const formulaNames = await readXlsx(parts, book, { strings, onRows, onSheetRead }).catch((error) => {
      strings.close();
      throw error;
    });
    strings.rest();
    const runsOfShared = (index: number) => strings.runsOf(index);
    return { ...bytes, ...parts, formulaNames, runsOfShared, book, tokensInText: held, store, iterate };
  } catch (error) {
    store.close();
    throw error instanceof ZipError ? refusalOf(error) : error;
  } finally {
    openingSignal = undefined;
  }
}

async function openParts({ size, sourceChunks }: SourceBytes): Promise<PackageParts> {
  const zip = await openRangedZip(
    { size, read: (start, length) => sourceChunks(start, start + length) },
    ZIP_LIMITS,
  );
  return { entries: zip.entries, entryStream: (name) => zip.stream(zip.entries.get(name) as ZipEntry) };
}

function refusalOf(error: ZipError): Error {
  if (error.code === 'ZIP_TOO_LARGE' || error.code === 'ZIP_TOO_MANY_ENTRIES')
    tableLimit(
      `工作簿解压内容超过 ${TABLE_STREAM_LIMITS.expandedBytes / 1024 ** 3} GiB 或 ${MAX_ARCHIVE_ENTRIES} 个条目`,
    );
  return tableFormatError(ZIP_TEXTS[error.code] ?? '无法读取 XLSX；请确认文件未加密且格式正确', error);
}
