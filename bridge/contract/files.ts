import type { Failure } from './envelope.ts';
import type { SourceFailure, SourceRef } from './sources.ts';

export interface FileInfo {
  path: string;
  name: string;
  size: number;
  /** In lower case, with its dot. */
  ext: string;
}

export type SelectFilesAnswer =
  { canceled: true; filePaths: [] } | { canceled: false; filePaths: string[]; fileInfos: FileInfo[] };

export interface ProcessFilesRequest {
  filePaths: string[];
  options?: { outputDir?: string };
}

export type ReadFileRecord = { fileName: string; fileType: string; filePath: string } & (
  | { success: true; buffer: Uint8Array }
  | { success: false; error: string }
);

export type ProcessFilesAnswer =
  | { success: true; outputDir: string; results: ReadFileRecord[] }
  | { success: false; error: string; results: [] };

export interface UnlockSourceRequest {
  sourceRef: Pick<SourceRef, 'id'>;
  /** The password that opens the document; used once and kept nowhere. */
  password: string;
}

/** `warning`: as on registration. */
export type UnlockSourceAnswer = { success: true; sourceRef: SourceRef; warning?: string } | SourceFailure;

export interface FileRequests {
  /** Without a title the dialog asks for documents to mask. */
  'desensitization:select-files'(request?: { title?: string }): SelectFilesAnswer;
  'desensitization:select-save-path'(request: {
    defaultFileName: string;
  }): { canceled: true; filePath: null } | { canceled: false; filePath: string };
  'desensitization:select-output-dir'():
    | { canceled: true; outputDir: null }
    | { canceled: false; outputDir: string };
  'desensitization:get-default-output-dir'():
    | { success: true; outputDir: string }
    | { success: false; error: string; outputDir: string };
  'desensitization:open-output-dir'(folderPath: string): { success: true } | Failure;
  'desensitization:read-file'(
    filePath: string,
  ): { success: true; data: Uint8Array; fileName: string; fileType: string } | Failure;
  'desensitization:process-files'(request: ProcessFilesRequest): ProcessFilesAnswer;
  'desensitization:unlock-source'(request: UnlockSourceRequest): UnlockSourceAnswer;
}
