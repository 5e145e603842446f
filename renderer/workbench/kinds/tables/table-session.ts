// The back end holds an opened spreadsheet for as long as its document is listed.
import { runExcelOperation, successOf } from '#renderer/review/tables/run-operation.ts';
import { pelno } from '#renderer/shell/back-end.ts';
import type { ExcelReviewDocument } from '#renderer/views/sheet-review/sheet-review-contract.ts';
import type { BatchItem } from '#renderer/workbench/documents/batch-item.ts';
import { codedError } from '#shared/errors.ts';
import type { CsvDelimiter } from '#shared/tables/workbook.ts';

const NOT_IMPORTED = '表格导入未完成';

/** Without a delimiter the back end finds that of a CSV file, and asks the user where it can't tell. */
export async function loadExcelDocument(
  item: BatchItem,
  csvDelimiter?: CsvDelimiter,
  signal?: AbortSignal,
): Promise<ExcelReviewDocument> {
  const { sourceRef } = item.file;
  if (!sourceRef) throw new Error('缺少待审查文件数据，请重新选择文件');
  const answer = await runExcelOperation(
    pelno().excel,
    'import',
    { sourceRefs: [sourceRef], csvDelimiter },
    signal,
    ({ stage }) => {
      item.streamMessage = stage;
    },
  );
  const imported = successOf(answer, NOT_IMPORTED);
  if (imported.canceled) throw new Error(NOT_IMPORTED);
  const [document] = imported.documents;
  const [failure] = imported.failures;
  if (!document) throw codedError(failure?.code ?? '', failure?.error || NOT_IMPORTED);
  item.excelDocument = document;
  return document;
}

export async function releaseSpreadsheetSession(item: BatchItem): Promise<void> {
  if (!item.excelDocument) return;
  // What is not released now ends with the page.
  await pelno()
    .excel.release({ sessionId: item.excelDocument.sessionId })
    .catch(() => {});
}
