import type { BatchItem } from '#renderer/workbench/documents/batch-item.ts';
import { useDocuments } from '#renderer/workbench/documents/documents.ts';
import { resolveItemProfile } from '#renderer/workbench/job/profile-in-force.ts';
import {
  excelSourceFormat,
  type TableExportFormat,
  tableExportFormatFor,
} from '#shared/tables/table-format.ts';
import type { TableOutputFormat } from '#shared/tables/workbook.ts';

/** The profile's until the user chooses. */
export function excelOutputFormatOf(item: BatchItem): TableExportFormat {
  return tableExportFormatFor(
    item.excelOutputFormat ?? resolveItemProfile(item)?.excel?.outputFormat,
    excelSourceFormat(item.file.name),
  );
}

export function setExcelOutputFormat(item: BatchItem, format: TableExportFormat): void {
  if (item.excelOutputFormat === format) return;
  item.excelOutputFormat = format;
  useDocuments().markChanged(item);
}

/** The files that are written, in their order. */
export function outputFormatsOf(item: BatchItem): TableOutputFormat[] {
  const format = excelOutputFormatOf(item);
  return format === 'both' ? [excelSourceFormat(item.file.name), 'md'] : [format];
}

/** Only such a file has formulas to keep. */
export const leavesAsWorkbook = (item: BatchItem): boolean => outputFormatsOf(item).includes('xlsx');

export function tableFormatOptions(fileName: string): { value: TableExportFormat; label: string }[] {
  const own = excelSourceFormat(fileName);
  return [
    { value: own, label: `${own.toUpperCase()} 原格式` },
    { value: 'md', label: '仅 Markdown' },
    { value: 'both', label: `${own.toUpperCase()} 和 Markdown` },
    ...(own === 'xlsx' ? [{ value: 'values' as const, label: '仅值 XLSX（清除附加对象）' }] : []),
  ];
}
