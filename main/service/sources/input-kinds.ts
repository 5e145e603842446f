const DOCUMENT_EXTENSIONS = ['docx', 'doc', 'wps', 'pdf', 'jpg', 'jpeg', 'png', 'md', 'markdown'];
const TABLE_EXTENSIONS = ['xlsx', 'csv'];

/** Without their dots, as file dialogs want them. */
export function supportedInputExtensions({ includeExcel = false } = {}): string[] {
  return [...DOCUMENT_EXTENSIONS, ...(includeExcel ? TABLE_EXTENSIONS : [])];
}
