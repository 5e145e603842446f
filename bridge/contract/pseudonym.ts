export interface PseudonymRequests {
  'pseudonym:restore-excel'(request: unknown): unknown;
  'pseudonym:list-mappings'(): unknown;
  'pseudonym:select-input-files'(): unknown;
  'pseudonym:select-input-docx'(): unknown;
  'pseudonym:select-input-docx-batch'(): unknown;
  'pseudonym:select-input-markdown'(): unknown;
  'pseudonym:select-input-markdown-batch'(): unknown;
  'pseudonym:save-mapping'(request: unknown): unknown;
  'pseudonym:inspect-restore-mapping'(request: unknown): unknown;
  'pseudonym:restore-docx'(request: unknown): unknown;
  'pseudonym:restore-docx-batch'(request: unknown): unknown;
  'pseudonym:restore-markdown'(request: unknown): unknown;
  'pseudonym:restore-markdown-batch'(request: unknown): unknown;
  'pseudonym:open-output-folder'(request: unknown): unknown;
}

export interface PseudonymEvents {
  'pseudonym:restore-progress': unknown;
}
