export type TableFormat = 'xlsx' | 'csv';

/** "名单.XLSX", but not ".csv" alone. */
const TABLE_FILE_NAME = /[^\\/]\.(?:xlsx|csv)$/i;

export function isExcelInput(fileName: string): boolean {
  return TABLE_FILE_NAME.test(fileName);
}

export function excelSourceFormat(fileName: string): TableFormat {
  return fileName.toLowerCase().endsWith('.csv') ? 'csv' : 'xlsx';
}

export type TableExportFormat = TableFormat | 'md' | 'both' | 'values';

/** A table keeps its own format, unless the user chose one that it can be turned into. */
export function tableExportFormatFor(
  chosen: TableExportFormat | undefined,
  format: TableFormat,
): TableExportFormat {
  return chosen === 'md' || chosen === 'both' || (chosen === 'values' && format === 'xlsx') ? chosen : format;
}
