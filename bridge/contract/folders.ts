import type { Failure } from './envelope.ts';

export interface FolderFile {
  path: string;
  name: string;
  /** From the scanned folder, with "/" between the names. */
  relativePath: string;
  /** Empty for a file that lies directly in the folder. */
  relativeDirectory: string;
  size: number;
  /** Milliseconds since 1970. */
  modifiedAt: number;
  /** In lower case, with its dot. */
  ext: string;
}

export type SkipReason =
  | 'unreadable'
  | 'empty_directory'
  | 'hidden_or_system'
  | 'link_or_reparse_point'
  | 'temporary_file'
  | 'unsupported_format';

export interface SkippedEntry {
  relativePath: string;
  /** In lower case, with its dot; empty for a name without one. */
  extension: string;
  reasonCode: SkipReason;
  reasonText: string;
}

/** What the page learns of a scanned folder. Where the folder lies stays in the back end. */
export interface FolderScanSummary {
  sourceRootName: string;
  scannedAt: string;
  files: FolderFile[];
  skipped: SkippedEntry[];
  /** Files, folders and everything else that was looked at. */
  totalDiscovered: number;
  supportedBytes: number;
  counts: Record<'docx' | 'pdf' | 'image' | 'markdown' | 'excel', number>;
}

export type FolderScanAnswer =
  ({ canceled: false; sessionId: string } & FolderScanSummary) | { canceled: false; error: string };

export interface CreateFolderOutputRequest {
  scanSessionId?: string;
  sourceRootName?: string;
}

export type CreateFolderOutputAnswer =
  | { success: true; exportSessionId: string; outputRoot: string }
  | { success: false; canceled: true }
  | Failure;

/** One row of the processing list. */
export interface FolderManifestEntry {
  sourceRelativePath: string;
  outputRelativePath?: string;
  /** "empty_directory" for an empty folder, anything else is a document. */
  entryType?: string;
  extension?: string;
  /** The back end makes "unfinished" of a success whose output still holds a confirmed finding. */
  status?: 'success' | 'unfinished' | 'failed' | 'skipped' | 'canceled';
  modeLabel?: string;
  sensitiveCount?: number;
  reasonCode?: string;
  reason?: string;
}

interface WriteFolderManifestRequest {
  exportSessionId: string;
  batchName?: string;
  entries: FolderManifestEntry[];
}

export interface FolderRequests {
  'desensitization:select-folder'(): { canceled: true } | FolderScanAnswer;
  'desensitization:scan-dropped-folder'(request: { folderPath: string }): FolderScanAnswer;
  'desensitization:create-folder-output'(request: CreateFolderOutputRequest): CreateFolderOutputAnswer;
  'desensitization:validate-folder-source'(request: {
    scanSessionId: string;
    relativePath: string;
  }): { success: true } | Failure;
  'desensitization:resolve-folder-output-path'(request: {
    exportSessionId: string;
    relativePath: string;
  }): { success: true; outputPath: string } | Failure;
  'desensitization:write-folder-manifest'(
    request: WriteFolderManifestRequest,
  ): { success: true; manifestPath: string; outputRoot: string } | Failure;
}
