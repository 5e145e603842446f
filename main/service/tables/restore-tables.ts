import { dirname } from 'node:path';
import type {
  RestoredTable,
  TableRestoreAnswer,
  TableRestoreOutcome,
  TableRestoreRequest,
} from '#bridge/contract/excel.ts';
import { writingOriginalsInto } from '#main/base/unfinished-files.ts';
import type { PseudonymMappingTable } from '#main/storage/pseudonym-tables/table.ts';
import type { CsvStarts } from '#main/tables/output/restore.ts';
import { TABLE_CANCELLED_TEXT } from '#main/tables/table-limits.ts';
import type { AppPage } from '#platform/types.ts';
import { throwIfAborted } from '#shared/abort-error.ts';
import { excelSourceFormat, isExcelInput } from '#shared/tables/table-format.ts';
import { fieldsOf, textOf, trimmedTextOf } from '#shared/unknown-values.ts';
import { askOutOfReach } from '../restore/assistant-reach.ts';
import { readDocumentText, readTableBook } from '../restore/document-text.ts';
import { restoredPathOf } from '../restore/output-names.ts';
import { mappingFor, type RestoreServices } from '../restore/restore-requests.ts';
import { leftIn } from '../restore/unrestored-tokens.ts';
import { alignCellQueues } from './cell-forms.ts';
import { tableFailureOf } from './table-failures.ts';
import { askTablePath, tableTarget, writeTableFile } from './table-file.ts';
import type { TableTask } from './table-operations.ts';
import type { TableSessions } from './table-sessions.ts';

interface Restore {
  page: AppPage;
  request: TableRestoreRequest;
  task: TableTask;
  sessions: TableSessions;
  pseudonyms: PseudonymMappingTable;
}

const SAVE_TITLE = '保存假名回填后的表格';

/** "csv:B2:value", in the table of a project "台账.csv:csv:B2:value" */
const IN_CSV = /(?:^|:)csv:[a-z]+\d+:value$/i;

function csvStartsOf({ occurrences = [] }: PseudonymMappingTable): CsvStarts | undefined {
  const inCsv = occurrences.filter(({ sourceFile }) => IN_CSV.test(textOf(sourceFile)));
  if (inCsv.length === 0) return undefined;
  const starts = new Map<string, Set<number>>();
  for (const { token, position } of inCsv)
    starts.set(token, (starts.get(token) ?? new Set()).add(position?.start ?? 0));
  return Object.fromEntries([...starts].map(([token, own]) => [token, [...own]]));
}

/** A file that fails doesn't stop the others, and what is written stays. */
export async function restoreTables(
  page: AppPage,
  request: TableRestoreRequest,
  task: TableTask,
  { sessions, passwords }: { sessions: TableSessions; passwords: RestoreServices },
): Promise<TableRestoreAnswer> {
  if (!passwords.sessions.consumeAuthSessionToken(page.id, request.authToken)) {
    return { success: false, error_type: 'AUTH_REQUIRED', error: '请先验证还原密码' };
  }
  const pseudonyms = await passwords.tables.readByPath(request.mappingPath);
  const inputs = request.inputPaths ?? [request.inputPath ?? ''];
  if (inputs.length === 0 || !inputs.every(trimmedTextOf))
    throw new Error('请选择需要回填的 XLSX 或 CSV 文件');

  const results: RestoredTable[] = [];
  for (const inputPath of inputs) {
    try {
      results.push(await restoreFile(inputPath, { page, request, task, sessions, pseudonyms }));
    } catch (error) {
      const { error: text, errorCode } = tableFailureOf(error, '此表格未完成回填');
      results.push({ success: false, inputPath, error: text, error_type: errorCode });
    }
  }
  return { ...outcomeOf(results), outputDir: request.outputDir };
}

async function restoreFile(
  inputPath: string,
  { page, request, task, sessions, pseudonyms }: Restore,
): Promise<RestoredTable> {
  throwIfAborted(task.signal, TABLE_CANCELLED_TEXT);
  if (!isExcelInput(inputPath)) throw new Error('此还原入口支持 XLSX 和 CSV');
  const session = await sessions.openFile(page, { filePath: inputPath }, { task });
  try {
    const extension = excelSourceFormat(inputPath);
    const path =
      (request.outputDir ? restoredPathOf(inputPath, request.outputDir) : request.outputPath) ||
      (await askOutOfReach(page, SAVE_TITLE, [inputPath], (folder) =>
        askTablePath(page, SAVE_TITLE, restoredPathOf(inputPath, folder), extension),
      ));
    if (!path) return { success: false, canceled: true, inputPath };
    const replaces = !request.inputPaths && !request.preserveExistingOutput;
    const mappingData = await mappingFor(pseudonyms, inputPath, request);
    const { cellMappings, numberTokens, linkTokens, wordCounts, _meta } = mappingData;
    const mappings = { ...mappingData.mappings, ...cellMappings };
    // Of a large workbook, its tabs are known again.
    const tabs = session.table.book.sheets.map(({ id, name }) => ({ id, name, cells: [] }));
    const readBook = async () => (await readTableBook(inputPath)) ?? { sheets: tabs };
    const cellQueues = await alignCellQueues(mappingData, readBook);
    const csvStarts = csvStartsOf(mappingData);
    const sourceHashes = Object.values(fieldsOf(mappingData.sourceHashes)).map(textOf);
    const target = await tableTarget({ path, replaces }, extension, inputPath);
    const written = await writingOriginalsInto(dirname(target.path), () =>
      writeTableFile(target, (temporary) =>
        session.table.writeRestore(temporary, mappings, {
          cellQueues,
          numberTokens,
          linkTokens,
          wordCounts,
          csvStarts,
          sourceHashes,
        }),
      ),
    );
    // The user must learn of a file with originals in it, also after cancelling.
    task.committed = true;
    const text =
      (await readDocumentText(written.outputPath).catch(() => undefined)) ?? written.leftInCells?.join('\n');
    const readable = text === undefined ? undefined : [text, ...(written.leftInFormulas ?? [])].join('\n');
    const stats = {
      total_replacements: written.replacements,
      ...leftIn(readable, { ...mappingData, mappings }),
      restore_fallbacks: [..._meta.restoreFallbacks, ...written.restoreFallbacks],
      excel_cell_queued_replacements: written.cellQueuedReplacements,
      excel_cell_fallbacks: written.restoreFallbacks.length,
      ...(written.removed && { content_removed: written.removed }),
    };
    return { success: true, inputPath, outputPath: written.outputPath, stats };
  } finally {
    await sessions.close(session);
  }
}

function outcomeOf(results: RestoredTable[]): TableRestoreOutcome {
  const restored = results.filter((result) => result.success);
  const errors = results.flatMap((result) => (result.success ? [] : (result.error ?? [])));
  const cancelled = results.length - restored.length - errors.length;
  const total = (count: 'total_replacements' | 'excel_cell_queued_replacements' | 'excel_cell_fallbacks') =>
    restored.reduce((sum, { stats }) => sum + stats[count], 0);
  return {
    success: restored.length === results.length,
    partial: restored.length > 0 && restored.length < results.length,
    canceled: cancelled === results.length,
    ...(errors.length > 0 && {
      error: results.length === 1 ? errors[0] : `${errors.length} 份表格未完成回填；已完成文件已保留。`,
    }),
    outputPath: restored.at(0)?.outputPath,
    results,
    stats: {
      total_files: results.length,
      total_replacements: total('total_replacements'),
      successful_files: restored.length,
      failed_files: errors.length,
      canceled_files: cancelled,
      residual_tokens: restored.flatMap(({ stats }) => stats.residual_tokens),
      restore_fallbacks: restored.flatMap(({ stats }) => stats.restore_fallbacks),
      excel_cell_queued_replacements: total('excel_cell_queued_replacements'),
      excel_cell_fallbacks: total('excel_cell_fallbacks'),
    },
  };
}
