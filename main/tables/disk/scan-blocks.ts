// Search, audit and recognition of a table on disk: what is done to a whole book in memory is done to each block.
import { sha256 } from '#main/base/sha256.ts';
import { throwIfAborted } from '#shared/abort-error.ts';
import type { FoundText } from '#shared/entities/sought-texts.ts';
import type { SearchedBook } from '#shared/tables/cell-search.ts';
import { type MaskedPlaces, readableIn } from '#shared/tables/readable-cells.ts';
import type { RecognitionRange } from '#shared/tables/recognition-progress.ts';
import type { TableEntity } from '#shared/tables/table-entities.ts';
import { inTenThousands, TABLE_LIMITS } from '#shared/tables/table-limits.ts';
import type { TableScope } from '#shared/tables/table-queries.ts';
import { tableTextOf } from '#shared/tables/table-text.ts';
import type { SheetCell, TableSheet } from '#shared/tables/workbook.ts';
import type { RecognitionContext, RecognitionHooks, Recognize } from '../recognition/detect-table.ts';
import { buildExcelRecognitionChunks, recognitionRangeOf } from '../recognition/recognition-chunks.ts';
import {
  RECOGNITION_CANCELLED_TEXT,
  recognitionLimit,
  TABLE_STREAM_LIMITS,
  tableLimit,
} from '../table-limits.ts';
import { publicCell } from '../table-source.ts';
import { progressReporter, type TableOperationTask } from '../table-task.ts';
import type { DiskTableSession } from './disk-table.ts';
import { isBlockInScope } from './read-cells.ts';

const { matches: MAX_HITS, ranges: MAX_RANGES } = TABLE_STREAM_LIMITS;

async function* blocksAsSheets({ book, store }: DiskTableSession, scope?: TableScope, signal?: AbortSignal) {
  const sheets = new Map(book.sheets.map((sheet) => [sheet.id, sheet]));
  for await (const { sheetId, cells } of store.iterate((block) => isBlockInScope(block, scope), signal))
    yield { ...(sheets.get(sheetId) as TableSheet), cells };
}

export async function collectHits<Hit>(
  table: DiskTableSession,
  hitsIn: (book: { sheets: TableSheet[] }) => Hit[],
  scope: TableScope | undefined,
  { signal, onProgress }: TableOperationTask,
): Promise<Hit[]> {
  const report = progressReporter('正在检查表格', onProgress);
  const hits: Hit[] = [];
  let seen = 0;
  for await (const sheet of blocksAsSheets(table, scope, signal)) {
    seen += sheet.cells.length;
    report(seen);
    for (const hit of hitsIn({ sheets: [sheet] })) hits.push(hit);
    if (hits.length > MAX_HITS)
      tableLimit(`匹配超过 ${inTenThousands(MAX_HITS)}处，请输入更精确的内容后检查；未修改任何内容`);
  }
  return hits;
}

/**
 * The cells in which the marks leave a sought text readable, the first of them where they are too many for one answer: once
 * those are masked, the others come.
 */
export async function findReadableCells(
  table: DiskTableSession,
  masked: MaskedPlaces,
  seek: (text: string) => readonly FoundText[],
  { signal, onProgress }: TableOperationTask,
): Promise<SearchedBook> {
  const report = progressReporter('正在检查表格', onProgress);
  const readable = readableIn(masked);
  const found = new Map<string, SheetCell[]>(table.book.sheets.map(({ id }) => [id, []]));
  let seen = 0;
  let count = 0;
  for await (const sheet of blocksAsSheets(table, undefined, signal)) {
    seen += sheet.cells.length;
    report(seen);
    const open = sheet.cells.filter((cell) => !readable.isAllMasked(sheet.id, cell));
    const block = tableTextOf({ sheets: [{ ...sheet, cells: open }] });
    const cells = new Set(
      seek(block.text).flatMap((place) => {
        const hit = block.hitAt(place);
        const cell = block.cellAt(place);
        return hit && readable.shows(hit, cell) ? cell : [];
      }),
    );
    for (const cell of cells) found.get(sheet.id)?.push(publicCell(cell));
    count += cells.size;
    if (count > TABLE_LIMITS.readCells) break;
  }
  return { sheets: table.book.sheets.map(({ id, name }) => ({ id, name, cells: found.get(id) ?? [] })) };
}

export async function detectOnDisk(
  table: DiskTableSession,
  enabledTypes: readonly string[],
  recognize: Recognize,
  signal: AbortSignal,
  context: RecognitionContext,
  hooks: RecognitionHooks,
): Promise<TableEntity[]> {
  const startedAt = performance.now();
  // Most of this thread's code, which nobody needs who only opens a table
  const { detectExcelChunkSource, recognitionTiming } = await import('../recognition/detect-table.ts');
  async function* chunks() {
    for await (const sheet of blocksAsSheets(table)) {
      throwIfAborted(signal, RECOGNITION_CANCELLED_TEXT);
      yield* buildExcelRecognitionChunks({ sheets: [sheet] });
    }
  }
  const ranges: RecognitionRange[] = [];
  for await (const chunk of chunks()) {
    if (ranges.push(recognitionRangeOf(chunk)) > MAX_RANGES)
      recognitionLimit(
        'TABLE_RECOGNITION_TEXT_LIMIT',
        `识别范围超过 ${inTenThousands(MAX_RANGES)}块，请拆分文件或人工审查；原件和人工修改未改变`,
      );
  }
  const structures = table.book.sheets.map(({ structure }) => structure);
  const fingerprint = sha256(`disk-chunks-v1${JSON.stringify(ranges)}${JSON.stringify(structures)}`);
  const cells = ranges.reduce((sum, { cellCount }) => sum + cellCount, 0);
  hooks.onTiming?.(recognitionTiming('prepare', startedAt, { index: ranges.length, cells }));
  return detectExcelChunkSource(
    table.book,
    ranges,
    chunks,
    fingerprint,
    enabledTypes,
    recognize,
    signal,
    context,
    hooks,
  );
}
