// What the table worker is asked, and what it asks back.
import type { MessagePort } from 'node:worker_threads';
import type { KnownName } from '#shared/entities/known-names.ts';
import type { ExcelAuditState } from '#shared/tables/cell-audit.ts';
import type { ExcelSearchHit, SearchedBook } from '#shared/tables/cell-search.ts';
import type { MaskedPlaces } from '#shared/tables/readable-cells.ts';
import type { RecognitionUpdate } from '#shared/tables/recognition-progress.ts';
import type { TableEntity } from '#shared/tables/table-entities.ts';
import type {
  TableBookPage,
  TableOperationProgress,
  TableReadQuery,
  TableScope,
} from '#shared/tables/table-queries.ts';
import type {
  FormulaPlan,
  SheetNameMarks,
  TableBook,
  TableOutputFormat,
  TableOutputResult,
  TableRestoreCounts,
} from '#shared/tables/workbook.ts';
import type { DiskTableOpening } from '../disk/disk-table.ts';
import type { RestoreMappings, TableRestoreOptions } from '../output/restore.ts';
import type { RecognitionContext, RecognitionTiming } from '../recognition/detect-table.ts';
import type { TableWorkerStats } from './worker-stats.ts';

/**
 * One request as three types: what is sent, what the promise resolves to, and what may be reported
 * before that. `detect` alone replaces the default progress type.
 */
interface Call<Input, Result, Progress = TableOperationProgress> {
  input: Input;
  result: Result;
  progress: Progress;
}

/**
 * Marks travel with the request, because the worker keeps the table but not the entities. A
 * replacement worker therefore needs nothing but the table opened again.
 */
interface Marks {
  entities: readonly TableEntity[];
}

interface Output extends Marks {
  format: TableOutputFormat;
  consent: boolean;
}

/**
 * `{ start: 4, length: 6 }` asks for the bytes at 4 to 9.
 */
export interface SourceRange {
  start: number;
  length: number;
}

/**
 * The client tells the two shapes apart by the presence of `timing`, so an update must not carry a
 * key of that name.
 */
type RecognitionEvent =
  { update: RecognitionUpdate; entities: TableEntity[] } | { timing: RecognitionTiming };

/**
 * The contract of both sides: the handlers are typed by it, and the client's `call` looks up
 * input, result and progress under the same key. A renamed request must change at both ends.
 */
export interface TableCalls {
  /** The port answers a `SourceRange` with its bytes. */
  'open-stream': Call<DiskTableOpening & { port: MessagePort }, TableBook>;
  /**
   * A page's `nextCursor` goes back as the query's `cursor`; a page without one is the last.
   */
  read: Call<TableReadQuery, TableBookPage>;
  search: Call<Marks & { query: string; preview?: boolean; scope?: TableScope }, ExcelSearchHit[]>;
  audit: Call<Marks & { text: string; type: string; scope?: TableScope }, ExcelAuditState>;
  'find-readable': Call<{ masked: MaskedPlaces; texts: readonly KnownName[] }, SearchedBook>;
  'formula-plan': Call<Marks, FormulaPlan>;
  'validate-output': Call<Output, void>;
  'write-output': Call<
    Output & { filePath: string; csvUtf8?: boolean; sheetNameMarks?: SheetNameMarks },
    TableOutputResult
  >;
  'write-restore': Call<
    { filePath: string; mappings: RestoreMappings; options?: TableRestoreOptions },
    TableRestoreCounts
  >;
  /** The port answers a text with what the engine finds in it. Closing it stops the recognition. */
  detect: Call<
    { enabledTypes: readonly string[]; context: RecognitionContext; port: MessagePort },
    TableEntity[],
    RecognitionEvent
  >;
  'token-counts': Call<readonly string[], Record<string, number>>;
  /** For callers outside the application. */
  stats: Call<void, TableWorkerStats>;
}
