export type TableFormat = 'xlsx' | 'csv';

/** "名单.XLSX", but not ".csv" alone. */
const TABLE_FILE_NAME = /[^\\/]\.(?:xlsx|csv)$/i;

export function isExcelInput(fileName: string): boolean {
  return TABLE_FILE_NAME.test(fileName);
}

export function excelSourceFormat(fileName: string): TableFormat {
  return fileName.toLowerCase().endsWith('.csv') ? 'csv' : 'xlsx';
}
