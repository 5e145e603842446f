// Writes one spreadsheet in each of its formats. A format that fails doesn't stop the next.
import type { TableExportResult } from '#bridge/contract/excel.ts';
import { runExcelOperation, successOf } from '#renderer/review/tables/run-operation.ts';
import { pelno } from '#renderer/shell/back-end.ts';
import type { BatchItem } from '#renderer/workbench/documents/batch-item.ts';
import { userTextOf } from '#renderer/workbench/documents/failure-texts.ts';
import type { TablePlan } from '#renderer/workbench/kinds/tables/table-plan.ts';
import { codedError } from '#shared/errors.ts';
import type { TableOutputFormat } from '#shared/tables/workbook.ts';
import type { BatchExportFailure } from '../result/export-result.ts';
import { useExportProgress } from '../write/export-progress.ts';
import type { Outcomes, OutputTarget } from '../write/output-target.ts';
import { exportedTableRowOf, tableExportFailure } from './table-rows.ts';

const FORMAT_NAMES = { xlsx: 'XLSX', csv: 'CSV', values: '仅值 XLSX', md: 'Markdown' };

/** Exports that have failed in a row: from the second on, other ways out are offered. */
const failedAttempts = new WeakMap<BatchItem, number>();

export async function writeTable(
  item: BatchItem,
  plan: TablePlan,
  target: OutputTarget,
): Promise<Outcomes & { canceled: boolean }> {
  const progress = useExportProgress();
  const startedAt = Date.now();
  const attempts = (failedAttempts.get(item) ?? 0) + 1;
  const written: TableExportResult[] = [];
  const failures: BatchExportFailure[] = [];

  async function write(format: TableOutputFormat): Promise<void> {
    const place = await target.placeOf(item, undefined, format === 'values' ? 'xlsx' : format);
    const skipMapping = written.some(({ mappingPath }) => mappingPath);
    const answer = await progress.followRequest((requestId, signal) =>
      runExcelOperation(
        pelno().excel,
        'export',
        { ...plan.tableRequest, ...place, requestId, format, skipMapping },
        signal,
        ({ stage }) => progress.reportStage(stage),
      ),
    );
    const result = successOf(answer, '表格导出未完成');
    if (result.canceled) throw codedError('TASK_CANCELLED', '已取消当前任务');
    written.push(result);
  }

  let canceled = false;
  for (const format of plan.formats) {
    try {
      await write(format);
    } catch (error) {
      const failure = tableExportFailure(error, attempts);
      canceled = failure.code === 'TABLE_OPERATION_CANCELLED';
      if (canceled) break;
      failures.push({
        ...failure,
        id: item.id,
        fileName: item.file.relativePath ?? item.file.name,
        reason: `${FORMAT_NAMES[format]} 未完成：${userTextOf(error, '导出失败').replace(/。$/, '')}`,
        tableFormat: format,
        rowOfReceipt: (receipt) => exportedTableRowOf(item, plan, [receipt]),
      });
    }
  }
  if (!canceled) failedAttempts.set(item, failures.length > 0 ? attempts : 0);
  const ending = written.length > 0 ? '；其他所选格式已导出。' : '。';
  return {
    items: written.length > 0 ? [exportedTableRowOf(item, plan, written, Date.now() - startedAt)] : [],
    failedItems: failures.map((failure) => ({ ...failure, reason: failure.reason + ending })),
    canceled,
  };
}
