// What the frame of an export gives to the writer of a kind of document, and what it gets back.

import { dirname, resolve } from 'node:path';
import type { DesensitizationProgressEvent } from '#bridge/contract/detection.ts';
import type {
  ApplyResult,
  DesensitizationApplyRequest,
  MarkdownExportReport,
  MarkdownReviewTarget,
} from '#bridge/contract/export.ts';
import { assertTakesFile } from '#main/base/target-folder.ts';
import type { CapabilityRegistry } from '#main/engine/user-rules/capability-registry.ts';
import type { StoredOcrPage } from '#main/ocr/pages/ocr-data-cache.ts';
import type { LegacyOfficeSource } from '#main/service/sources/source-channels.ts';
import type { DocxPictures, ResolvedSource } from '#main/service/sources/source-registry.ts';
import type { PseudonymMappingStore } from '#main/storage/pseudonym-tables/pseudonym-mapping-store.ts';
import type { AppPage } from '#platform/types.ts';
import { throwIfAborted } from '#shared/abort-error.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { codedError } from '#shared/errors.ts';
import type { CanonicalDocumentSidecar } from '#shared/pdf/canonical-sidecar.ts';
import type { SavedPseudonymTable } from '#shared/pseudonym-table.ts';
import type { ExportEnd, ExportNotes } from '../export-logs.ts';
import { writeFileWithFallbackName } from '../output/output-file.ts';

export interface ApplyTask {
  readonly request: DesensitizationApplyRequest;
  readonly page: AppPage;
  readonly signal: AbortSignal;
  readonly fileName: string;
  readonly source: ResolvedSource;
  /** The file that the user opened; none for documents that never were one. */
  readonly sourcePath?: string;
  /** Of a source that came as ".doc" or ".wps" and is a DOCX since. */
  readonly legacyOffice?: LegacyOfficeSource;
  /** What detection found out about the source's text, as it was reviewed. */
  readonly canonicalDocument?: CanonicalDocumentSidecar;
  /** What was recognised on its pages, with the places of the characters. */
  readonly ocrPages?: readonly StoredOcrPage[];
  readonly docxPictures?: DocxPictures;
  readonly capabilities: CapabilityRegistry;
  readonly pseudonymTables: PseudonymMappingStore;
  /** Resolved paths of files that took the place of others: a cancelled export leaves them. */
  readonly replacedFiles: Set<string>;
  /** They go with the files of an export that doesn't succeed. */
  readonly savedTables: SavedPseudonymTable[];
  /** What the logs will say, filled in as it becomes known. */
  readonly log: ExportNotes;

  report(progress: DesensitizationProgressEvent): void;
  /** A file that goes unless the export succeeds. */
  addCleanupPath(path: string): void;
}

export type ExportKind =
  | 'docx'
  | 'markdown'
  | 'pdf'
  | 'image'
  | 'legacy-office'
  | 'pdf-as-docx'
  | 'docx-as-markdown'
  | 'pdf-as-markdown'
  | 'image-as-markdown';

/** What differs between exports. */
export interface ExportWriter {
  /** Of a file that gets its name here; null: that of its source. */
  extension: '.docx' | '.md' | null;
  /** Before any work. Sees the request as the page sent it. */
  check(task: ApplyTask, outputPath: string): Promise<void>;
  prepare(task: ApplyTask): Promise<PreparedOutput>;
  /** What the user reads of a failure in place of its own text. */
  failureReport(failure: ExportFailure): MarkdownExportReport | undefined;
  log(end: ExportEnd): void;
}

/** What an export may throw. */
export interface ExportFailure {
  code?: unknown;
  message?: string;
  targetFolder?: string;
  markdownReport?: MarkdownExportReport;
  markdownReviewTargets?: MarkdownReviewTarget[];
  markdownDraft?: string;
  markdownDraftIssueCodes?: string[];
}

/** A masked document that only has to be written, or why there is none. */
export type PreparedOutput =
  | { failure: string }
  | {
      matches?: PIIMatch[];
      pseudonymTable?: SavedPseudonymTable;
      write(outputPath: string): Promise<WrittenOutput>;
    };

export interface WrittenOutput {
  /** Where the file is now. */
  outputPath: string;
  matches?: PIIMatch[];
  result?: Partial<ApplyResult>;
}

/** A document of many pages takes minutes, which a wrong place must not cost. */
export const checkTarget =
  (extension?: '.docx' | '.pdf'): ExportWriter['check'] =>
  async (_task, outputPath) => {
    if (extension && !outputPath.toLowerCase().endsWith(extension)) throw wrongExtension(extension);
    await assertTakesFile(dirname(outputPath));
  };

/** An export that doesn't succeed takes its files back, unless they replaced others. */
export function keepTrackOf(task: ApplyTask, outputPath: string): void {
  if (!task.replacedFiles.has(resolve(outputPath))) task.addCleanupPath(outputPath);
}

/** Writes the finished bytes and answers where they went. */
export async function writeOutput(
  task: ApplyTask,
  outputPath: string,
  bytes: Uint8Array,
  message: string,
): Promise<string> {
  task.report({ fileName: task.fileName, type: 'stage', stage: 'write', message });
  throwIfAborted(task.signal);
  const { finalPath, replacedExisting } = await writeFileWithFallbackName(outputPath, bytes, {
    // A picture may have had to change the name that the user agreed to.
    replaces: task.request.replaceExisting === true && outputPath === task.request.outputPath,
    keep: task.sourcePath,
  });
  if (replacedExisting) task.replacedFiles.add(resolve(finalPath));
  keepTrackOf(task, finalPath);
  throwIfAborted(task.signal);
  return finalPath;
}

/** Where whoever read the document gave no reason. */
export const UNREADABLE_SOURCE = '文档内容未能读取，请确认原文档能正常打开，或另存为新文件后重新导入';

export function wrongExtension(wanted: '.docx' | '.md' | '.pdf'): Error {
  return codedError('OUTPUT_EXTENSION_MISMATCH', `导出的文件需要以 ${wanted} 为扩展名，请重新选择文件名`);
}
