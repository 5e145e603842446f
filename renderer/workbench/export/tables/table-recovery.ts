// What the buttons of a spreadsheet that failed to leave do. None of them writes: a new export is confirmed anew.
import { defineStore } from 'pinia';
import { nextTick } from 'vue';
import type { OrCanceled, TableAnswer, TableExportResult } from '#bridge/contract/excel.ts';
import type { FileResult } from '#bridge/contract/reports.ts';
import {
  type TableAction,
  type TableOperationFailure,
  tableOperationFailureText,
} from '#renderer/review/model/units/table-operation.ts';
import { pelno } from '#renderer/shell/back-end.ts';
import { PRODUCT_VERSION } from '#renderer/shell/product.ts';
import type { BatchItem } from '#renderer/workbench/documents/batch-item.ts';
import { useDocuments } from '#renderer/workbench/documents/documents.ts';
import { userTextOf } from '#renderer/workbench/documents/failure-texts.ts';
import { showToast } from '#renderer/workbench/documents/notices.ts';
import { useActiveReview } from '#renderer/workbench/hosting/active-review.ts';
import { useSaving } from '#renderer/workbench/review-file/saving.ts';
import { useExport } from '../export.ts';
import type { BatchExportFailure } from '../result/export-result.ts';
import { useExportResult } from '../result/result-step.ts';
import { useBatchSettings } from '../settings/batch-settings.ts';
import { folderOf } from '../write/output-names.ts';
import { tableExportFailure } from './table-rows.ts';

const NO_RESULT_HELP = '暂时无法取得操作结果，请先检查输出位置，勿重复提交。';
const NO_CACHE_HELP =
  '在 Excel/WPS 中完成公式计算并保存原件，再作为新文件导入；仅值 XLSX 和 Markdown 同样需要有效的计算结果。';
const GENERAL_HELP =
  '可调整脱敏方式或导出格式，或在 Excel/WPS 中整理副本后作为新文件审查。先保存当前 QAV；不同内容的新文件不会直接套用旧标记。';

async function copyFailure(failure: TableOperationFailure): Promise<void> {
  const answer = await pelno()
    .clipboard.writeText(tableOperationFailureText(PRODUCT_VERSION, '导出', failure))
    .catch(() => null);
  if (answer?.success) showToast('问题信息已复制，不包含表格内容。');
  else showToast(`无法复制，请记录错误编号：${failure.code}`, 'warning');
}

/** Both formats of a document share one line of the report. */
function graverOf(one: FileResult, other: FileResult): FileResult {
  const most = (key: 'unmaskedCount' | 'uncheckedImages') => Math.max(one[key] ?? 0, other[key] ?? 0);
  return {
    ...one,
    success: one.success && other.success,
    unmaskedCount: most('unmaskedCount'),
    uncheckedImages: most('uncheckedImages'),
  };
}

export const useTableRecovery = defineStore('workbench-table-recovery', () => {
  const documents = useDocuments();
  const review = useActiveReview();
  const resultStep = useExportResult();
  const batch = useBatchSettings();
  const exporting = useExport();
  const saving = useSaving();

  function changeRow(row: BatchExportFailure, change: Partial<BatchExportFailure>): void {
    const { result } = resultStep;
    if (!result) return;
    const failedItems = result.failedItems.map((other) => (other === row ? { ...row, ...change } : other));
    resultStep.result = { ...result, failedItems };
  }

  function takeReceipt(row: BatchExportFailure, receipt: TableExportResult): void {
    const { result } = resultStep;
    if (!result?.failedItems.includes(row) || !row.rowOfReceipt) return;
    const written = row.rowOfReceipt(receipt);
    const listed = result.items.find(({ id }) => id === row.id);
    // What stays readable in this file has to be said also when the document's other format is listed already.
    const unsaid = written.notices.filter(
      ({ title }) => !listed?.notices.some((said) => said.title === title),
    );
    const notices = [...unsaid, ...(listed?.notices ?? [])];
    const items = listed
      ? result.items.map((other) =>
          other === listed ? { ...listed, notices, report: graverOf(listed.report, written.report) } : other,
        )
      : [...result.items, written];
    const outputDir = result.outputDir || folderOf(receipt.outputPath);
    resultStep.result = {
      ...result,
      outputDir,
      items,
      failedItems: result.failedItems.filter((other) => other !== row),
    };
    showToast('已核对，文件已保存。');
  }

  async function checkResult(row: BatchExportFailure): Promise<void> {
    const requestId = row.tableRequestId;
    const status = requestId
      ? await pelno()
          .excel.operationStatus({ requestId })
          .catch(() => null)
      : null;
    if (!status?.success) return changeRow(row, { tableHelp: NO_RESULT_HELP });
    if (status.state === 'running')
      return changeRow(row, { tableHelp: '后台仍在处理，请保留当前窗口，稍后再次核对。' });
    const receipt = status.receipt as TableAnswer<OrCanceled<TableExportResult>>;
    if (receipt.success && !receipt.canceled) return takeReceipt(row, receipt);
    const {
      error,
      errorCode: code,
      issue,
    } = receipt.success ? { error: '', errorCode: 'TASK_CANCELLED', issue: undefined } : receipt;
    const reason = userTextOf(error, '表格导出未完成');
    changeRow(row, { ...tableExportFailure({ message: reason, code, issue }, 1), reason, tableHelp: '' });
  }

  async function exportAgain(item: BatchItem, row: BatchExportFailure, action: TableAction): Promise<void> {
    if (action === 'utf8') item.excelCsvUtf8 = true;
    item.excelOutputFormat = action === 'values' ? action : (row.tableFormat ?? item.excelOutputFormat);
    documents.markChanged(item);
    await exporting.onReviewComplete();
    if (batch.open) batch.selection = batch.selection.filter((other) => other === item);
  }

  async function handleTableRecoveryAction(row: BatchExportFailure, action: TableAction): Promise<void> {
    const item = documents.findItemById(row.id);
    if (!item || !row.tableFailure) return;
    if (action === 'save') return void (await saving.saveReviewFile());
    if (action === 'check-result') return checkResult(row);
    if (action === 'copy') return copyFailure(row.tableFailure);
    if (action === 'help')
      return changeRow(row, {
        tableHelp: row.code === 'EXCEL_VALUE_CACHE_MISSING' ? NO_CACHE_HELP : GENERAL_HELP,
      });

    resultStep.result = null;
    await review.showDocument(item);
    await nextTick();
    const { sheetId, cellRef } = row.tableIssue ?? {};
    if (action === 'recover' || action === 'choose-source')
      await review.view?.recoverTable?.(action === 'choose-source');
    else if (action !== 'locate') await exportAgain(item, row, action);
    else if (sheetId && cellRef) review.view?.locateAuditMatch?.({ sheetId, cellRef });
  }

  return { handleTableRecoveryAction };
});
