// An opened table as the channels see it. A large one is a client of the table worker; a small one stays in this
// thread and answers the same calls.
import { Readable } from 'node:stream';
import { formulaPlan } from '#main/tables/formulas/formula-plan.ts';
import type { RestoreMappings, TableRestoreOptions } from '#main/tables/output/restore.ts';
import { validateTableOutput } from '#main/tables/output/validate-output.ts';
import { writeRestoredTable, writeTableOutput } from '#main/tables/output/write-output.ts';
import {
  detectExcelEntities,
  type RecognitionContext,
  type RecognitionHooks,
  type Recognize,
} from '#main/tables/recognition/detect-table.ts';
import type { TablePackage } from '#main/tables/table-package.ts';
import type { KnownName } from '#shared/entities/known-names.ts';
import { buildExcelAuditState, type ExcelAuditState } from '#shared/tables/cell-audit.ts';
import {
  collectExcelSearchMatches,
  type ExcelSearchHit,
  type SearchedBook,
} from '#shared/tables/cell-search.ts';
import type { MaskedPlaces } from '#shared/tables/readable-cells.ts';
import type { TableEntity } from '#shared/tables/table-entities.ts';
import type { TableBookPage, TableReadQuery, TableScope } from '#shared/tables/table-queries.ts';
import type {
  FormulaPlan,
  SheetNameMarks,
  TableOutputFormat,
  TableOutputResult,
  TableRestoreCounts,
} from '#shared/tables/workbook.ts';
import type { TableTask } from './table-operations.ts';

export interface TableHandle {
  readonly book: TableBookPage;
  read(query: TableReadQuery): Promise<TableBookPage>;
  search(
    entities: TableEntity[],
    query: string,
    preview: boolean,
    task: TableTask,
    scope?: TableScope,
  ): Promise<ExcelSearchHit[]>;
  audit(
    entities: TableEntity[],
    text: string,
    type: string,
    scope: TableScope | undefined,
    task: TableTask,
  ): Promise<ExcelAuditState>;
  /** At least the cells in which the marks leave one of the texts readable, or a short form of it. */
  findReadable(masked: MaskedPlaces, texts: readonly KnownName[], task: TableTask): Promise<SearchedBook>;
  formulaPlan(entities: TableEntity[], task: TableTask): Promise<FormulaPlan>;
  detect(
    enabledTypes: string[],
    recognize: Recognize,
    signal: AbortSignal,
    context: RecognitionContext,
    onProgress: NonNullable<RecognitionHooks['onProgress']>,
    onTiming: NonNullable<RecognitionHooks['onTiming']>,
  ): Promise<TableEntity[]>;
  validateOutput(
    entities: TableEntity[],
    format: TableOutputFormat,
    consent: boolean,
    task: TableTask,
  ): Promise<unknown>;
  writeOutput(
    path: string,
    entities: TableEntity[],
    format: TableOutputFormat,
    consent: boolean,
    csvUtf8: boolean,
    task?: TableTask,
    sheetNameMarks?: SheetNameMarks,
  ): Promise<TableOutputResult>;
  writeRestore(
    path: string,
    mappings: RestoreMappings,
    options: TableRestoreOptions,
  ): Promise<TableRestoreCounts>;
  sourceStream(): Readable;
  restart(): Promise<unknown>;
  dispose(): Promise<void>;
}

export function handleInMemory(table: TablePackage): TableHandle {
  const { book } = table;
  return {
    book,
    read: async () => book,
    search: async (entities, query, preview, _task, scope) =>
      collectExcelSearchMatches(book, entities, query, preview, scope),
    audit: async (entities, text, type, scope) => buildExcelAuditState(book, { entities }, text, type, scope),
    // The page has it all, and seeks in it itself.
    findReadable: async () => book,
    formulaPlan: (entities, task) => formulaPlan(table, entities, task.signal),
    detect: (enabledTypes, recognize, signal, context, onProgress, onTiming) =>
      detectExcelEntities(book, enabledTypes, recognize, signal, context, { onProgress, onTiming }),
    validateOutput: (entities, format, consent, task) =>
      validateTableOutput(table, entities, format, consent, task.signal),
    writeOutput: (path, entities, format, consent, csvUtf8, task, sheetNameMarks) =>
      writeTableOutput(table, path, entities, format, consent, csvUtf8, task?.signal, sheetNameMarks),
    writeRestore: (path, mappings, options) => writeRestoredTable(table, path, mappings, options),
    sourceStream: () => Readable.from(table.sourceChunks()),
    // It has neither a worker nor files.
    restart: async () => undefined,
    dispose: async () => undefined,
  };
}
