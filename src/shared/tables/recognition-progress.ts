// How far the recognition of a spreadsheet has come. Review files store the record, and a later run resumes from it.

import { demand, isAbsentOr, isIntegerIn, isList, isText } from '../demand.ts';
import { isFiniteNumber, isOneOf, isRecord } from '../unknown-values.ts';
import { MAX_SHEET_COLUMNS, MAX_SHEET_ROWS, TABLE_LIMITS } from './table-limits.ts';

export const RECOGNITION_STATUSES = ['running', 'complete', 'canceled', 'failed'] as const;
export const RANGE_STATUSES = ['pending', 'running', 'complete', 'failed'] as const;
const MAX_SOURCE_LENGTH = 256;
const SHA256_HEX = /^[0-9a-f]{64}$/;

/** Counted from 0, ends included. */
export interface CellRange {
  r1: number;
  r2: number;
  c1: number;
  c2: number;
}

export interface RecognitionRange {
  sheetId: string;
  range: CellRange;
  cellCount: number;
  status: (typeof RANGE_STATUSES)[number];
}

/** Offsets are those in the chunk's text. */
export interface CheckpointMatch {
  type: string;
  text: string;
  start: number;
  end: number;
  confidence?: number;
  source?: string;
  /** The name model's score, where it was sure: only then is a name of odd shape looked for in other cells. */
  sureScore?: number;
}

export const NUMBERS_PER_MATCH = 6;

/** As records, the findings of a large table would take ten times the room. */
export interface PackedMatches {
  /** Of the chunk's text: the offsets hold for no other. */
  textHash: string;
  /** The types and sources that occur. */
  names: string[];
  /** For each finding its type, start, end, confidence, source (or -1) and sure score (or 0). */
  numbers: number[];
}

export interface RecognitionCheckpointChunk {
  /** The position of its range. */
  index: number;
  /** Earlier versions stored records. */
  matches: PackedMatches | CheckpointMatch[];
}

interface RecognitionCheckpoint {
  fingerprint: string;
  chunks: RecognitionCheckpointChunk[];
}

interface RecognitionDelta {
  /** -1 in the first update. */
  baseRevision: number;
  revision: number;
  rangeStart: number;
  /** How many checkpoint chunks the receiver holds already. */
  checkpointStart: number;
}

export interface ExcelRecognitionProgress {
  schemaVersion: 1;
  status: (typeof RECOGNITION_STATUSES)[number];
  processedCells: number;
  totalCells: number;
  ranges: RecognitionRange[];
  checkpoint?: RecognitionCheckpoint;
  failureCode?: string;
}

/** With a delta, the ranges and the checkpoint's chunks are only those that have changed. */
export interface RecognitionUpdate extends ExcelRecognitionProgress {
  delta?: RecognitionDelta;
}

export function assertExcelRecognitionProgress(value: unknown): asserts value is ExcelRecognitionProgress {
  demand(
    isRecord(value) &&
      value.delta === undefined &&
      value.schemaVersion === 1 &&
      isOneOf(value.status, RECOGNITION_STATUSES) &&
      isIntegerIn(value.processedCells, 0) &&
      isIntegerIn(value.totalCells, 0, TABLE_LIMITS.cells) &&
      isList(value.ranges) &&
      value.ranges.length <= TABLE_LIMITS.ranges,
    'Excel recognition progress is invalid',
  );
  const lastRows = new Map<string, number>();
  const ranges = value.ranges.map((item) => {
    demand(
      isRange(item) && item.range.r1 > (lastRows.get(item.sheetId) ?? -1),
      'Excel recognition range is invalid',
    );
    lastRows.set(item.sheetId, item.range.r2);
    return item;
  });
  const complete = ranges.filter(({ status }) => status === 'complete');
  demand(
    cellsOf(ranges) === value.totalCells &&
      cellsOf(complete) === value.processedCells &&
      (value.status !== 'complete' || complete.length === ranges.length),
    'Excel recognition coverage is inconsistent',
  );
  if (value.checkpoint !== undefined) checkCheckpoint(value.checkpoint, ranges);
}

function cellsOf(ranges: readonly RecognitionRange[]): number {
  return ranges.reduce((sum, { cellCount }) => sum + cellCount, 0);
}

function isRange(item: unknown): item is RecognitionRange {
  if (!isRecord(item) || !isRecord(item.range)) return false;
  const { r1, r2, c1, c2 } = item.range;
  return (
    isText(item.sheetId) &&
    item.sheetId !== '' &&
    isOneOf(item.status, RANGE_STATUSES) &&
    isIntegerIn(r1, 0) &&
    isIntegerIn(c1, 0) &&
    isIntegerIn(r2, r1, MAX_SHEET_ROWS - 1) &&
    isIntegerIn(c2, c1, MAX_SHEET_COLUMNS - 1) &&
    isIntegerIn(item.cellCount, 1, (r2 - r1 + 1) * (c2 - c1 + 1))
  );
}

function checkCheckpoint(checkpoint: unknown, ranges: readonly RecognitionRange[]): void {
  demand(
    isRecord(checkpoint) &&
      isText(checkpoint.fingerprint) &&
      SHA256_HEX.test(checkpoint.fingerprint) &&
      isList(checkpoint.chunks) &&
      checkpoint.chunks.length <= ranges.length,
    'Excel checkpoint is invalid',
  );
  const seen = new Set<number>();
  let matchCount = 0;
  for (const chunk of checkpoint.chunks) {
    demand(
      isRecord(chunk) &&
        isIntegerIn(chunk.index, 0) &&
        !seen.has(chunk.index) &&
        ranges[chunk.index]?.status === 'complete',
      'Excel checkpoint range is invalid',
    );
    seen.add(chunk.index);
    matchCount += matchCountOf(chunk.matches);
    demand(matchCount <= TABLE_LIMITS.marks, 'Excel checkpoint match is invalid');
  }
}

/** No number for what is no list of findings. */
export function matchCountOf(matches: unknown): number {
  if (isList(matches)) return matches.every(isCheckpointMatch) ? matches.length : Number.NaN;
  const isPacked =
    isRecord(matches) &&
    isText(matches.textHash) &&
    isList(matches.names) &&
    matches.names.every((name) => isText(name) && name.length <= MAX_SOURCE_LENGTH) &&
    isList(matches.numbers) &&
    matches.numbers.every(isFiniteNumber);
  const count = isPacked ? (matches.numbers as number[]).length / NUMBERS_PER_MATCH : Number.NaN;
  return Number.isInteger(count) ? count : Number.NaN;
}

function isCheckpointMatch(match: unknown): boolean {
  return (
    isRecord(match) &&
    isText(match.type) &&
    isText(match.text) &&
    isIntegerIn(match.start, 0) &&
    isIntegerIn(match.end, match.start + 1, TABLE_LIMITS.rangeText) &&
    match.end - match.start === match.text.length &&
    isAbsentOr(match.confidence, (value) => isFiniteNumber(value) && value >= 0 && value <= 1) &&
    isAbsentOr(match.source, (value) => isText(value) && value.length <= MAX_SOURCE_LENGTH)
  );
}
