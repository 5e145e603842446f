// Opens a registered source, in this thread or behind a worker, and asks the user where a CSV file is ambiguous.
import { basename } from 'node:path';
import { isMemoryLimit } from '#main/tables/table-limits.ts';
import { openTablePackage } from '#main/tables/table-package.ts';
import { TableWorkerClient } from '#main/tables/worker/table-worker-client.ts';
import { showMessageBox } from '#platform/dialogs.ts';
import type { AppPage } from '#platform/types.ts';
import { codedError, codeOf } from '#shared/errors.ts';
import type { CsvDelimiter } from '#shared/tables/workbook.ts';
import type { SourceRecord, SourceRegistry } from '../sources/source-registry.ts';
import { handleInMemory, type TableHandle } from './table-handle.ts';
import type { TableTask } from './table-operations.ts';

const WORKER_FROM_BYTES = 131_072;
const DELIMITERS: readonly { delimiter: CsvDelimiter; label: string }[] = [
  { delimiter: ',', label: '逗号（,）' },
  { delimiter: ';', label: '分号（;）' },
  { delimiter: '\t', label: '制表符（Tab）' },
];

export interface OpenOptions {
  csvDelimiter?: CsvDelimiter;
  task?: TableTask;
}

/** Settles when the last question has closed; they never stand over one another. */
let lastQuestion: Promise<unknown> = Promise.resolve();

async function askCsvDelimiter(page: AppPage, fileName: string): Promise<CsvDelimiter> {
  const question = lastQuestion.then(() =>
    showMessageBox({
      type: 'question',
      title: '确认 CSV 分隔符',
      message: `请选择“${basename(fileName)}”的列分隔符`,
      detail: '文件同时包含多种可能的分隔符，自动判断可能拆错列。请选择原文件使用的格式；取消后可重新导入。',
      buttons: [...DELIMITERS.map(({ label }) => label), '取消'],
      defaultId: DELIMITERS.length,
      cancelId: DELIMITERS.length,
      namesDocument: true,
      parent: page.window,
    }),
  );
  lastQuestion = question.catch(() => undefined);
  const chosen = DELIMITERS[await question];
  if (!chosen) throw codedError('CSV_IMPORT_CANCELED', '已取消 CSV 分隔符选择，请重新导入后选择');
  return chosen.delimiter;
}

export async function openTable(
  page: AppPage,
  registry: SourceRegistry,
  { id, fileName, size }: SourceRecord,
  { csvDelimiter, task }: OpenOptions,
): Promise<TableHandle> {
  const open = async (delimiter?: CsvDelimiter): Promise<TableHandle> => {
    if (size < WORKER_FROM_BYTES) {
      const { buffer } = await registry.resolve({ sourceRef: { id } });
      try {
        return handleInMemory(
          await openTablePackage(fileName, buffer, { csvDelimiter: delimiter, signal: task?.signal }),
        );
      } catch (error) {
        // A small archive can unpack to a large workbook.
        if (!isMemoryLimit(error)) throw error;
      }
    }
    return TableWorkerClient.openStream(
      fileName,
      await registry.openReadStream(id),
      size,
      delimiter,
      undefined,
      task,
    );
  };
  try {
    return await open(csvDelimiter);
  } catch (error) {
    if (codeOf(error) !== 'CSV_DELIMITER_REQUIRED') throw error;
    return open(await askCsvDelimiter(page, fileName));
  }
}
