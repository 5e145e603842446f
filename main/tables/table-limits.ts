// How large a spreadsheet may be, and what is said beyond that.
import { codedError, codeOf } from '#shared/errors.ts';
import { TABLE_LIMITS } from '#shared/tables/table-limits.ts';
import { isOneOf } from '#shared/unknown-values.ts';

const MIB = 1024 ** 2;

/** Beyond these a table is worked on from the disk. */
export const TABLE_MEMORY_LIMITS = {
  sourceBytes: 128 * MIB,
  expandedBytes: 512 * MIB,
  sheetCells: 200_000,
  /** Of cells, and of shared strings: a small archive can unpack to enough of either to fill the memory. */
  bookRecords: 1_000_000,
  markdownArea: 1_000_000,
} as const;

export const TABLE_STREAM_LIMITS = {
  ...TABLE_LIMITS,
  sourceBytes: 4096 * MIB,
  expandedBytes: 16_384 * MIB,
  blockCells: 400,
  blockBytes: MIB / 2,
  rowBytes: 8 * MIB,
  resultCells: 50_000,
  matches: 200_000,
  metadataBytes: 16 * MIB,
  regions: 10_000,
  merges: 100_000,
  formulaGroups: 100_000,
  formulaPasses: 64,
  pictures: 1000,
  charts: 100,
  markdownArea: 20_000_000,
  /** What a stopped recognition goes on from. */
  checkpointBytes: 24 * MIB,
} as const;

/** 8 MiB */
export function inMebibytes(bytes: number): string {
  return `${bytes / MIB} MiB`;
}

/** Of a workbook, in either way. */
export const MAX_ARCHIVE_ENTRIES = 30_000;

export const TABLE_CANCELLED_TEXT = '已取消本次操作';
export const RECOGNITION_CANCELLED_TEXT = '表格识别已取消';

const MEMORY_LIMIT = 'TABLE_MEMORY_LIMIT';
const RECOGNITION_LIMITS = ['TABLE_RECOGNITION_TEXT_LIMIT', 'TABLE_MARK_LIMIT'] as const;

export function memoryLimit(): never {
  throw codedError(MEMORY_LIMIT, '表格过大，无法一次载入');
}

/** Whether the table can still be opened on disk. */
export function isMemoryLimit(error: unknown): boolean {
  return codeOf(error) === MEMORY_LIMIT;
}

export function tableLimit(text: string): never {
  throw codedError('TABLE_STREAM_LIMIT', text);
}

export function rowLimit(): never {
  tableLimit(`单行或共享文本超过 ${inMebibytes(TABLE_STREAM_LIMITS.rowBytes)}，请拆分该行后导入`);
}

export function recognitionLimit(code: (typeof RECOGNITION_LIMITS)[number], text: string): never {
  throw codedError(code, text);
}

/** What was recognised until then stands. */
export function isRecognitionLimit(error: unknown): boolean {
  return isOneOf(codeOf(error), RECOGNITION_LIMITS);
}

export function tableFormatError(text: string, cause?: unknown): Error {
  return codedError('TABLE_STREAM_FORMAT', text, { cause });
}
