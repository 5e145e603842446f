import { DOCUMENT_EXTENSIONS } from '#shared/file-kinds.ts';

const TABLE_EXTENSIONS = ['xlsx', 'csv'];

/** Without their dots, as file dialogs want them. */
export function supportedInputExtensions({ includeExcel = false } = {}): string[] {
  const documents = DOCUMENT_EXTENSIONS.map((extension) => extension.slice(1));
  return [...documents, ...(includeExcel ? TABLE_EXTENSIONS : [])];
}
