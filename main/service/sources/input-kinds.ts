import { type InputDocumentKind, resolveInputDocumentKind } from '#main/engine/routing/material-route.ts';
import { isExcelInput } from '#shared/tables/table-format.ts';

const DOCUMENT_EXTENSIONS = ['docx', 'doc', 'wps', 'pdf', 'jpg', 'jpeg', 'png', 'md', 'markdown'];
const TABLE_EXTENSIONS = ['xlsx', 'csv'];

/** Without their dots, as file dialogs want them. */
export function supportedInputExtensions({ includeExcel = false } = {}): string[] {
  return [...DOCUMENT_EXTENSIONS, ...(includeExcel ? TABLE_EXTENSIONS : [])];
}

/** The kind of a document or spreadsheet by its name. */
export function resolveUnifiedInputDocumentKind(fileName: string): InputDocumentKind | 'excel' {
  return isExcelInput(fileName) ? 'excel' : resolveInputDocumentKind(fileName);
}
