/*
 * Three maps tie channel names to shapes: requests are signatures with an answer, events carry one
 * payload, and messages list their arguments as a tuple with no answer type. 'log:renderer-error'
 * stands in two of them: as a request it takes a string, as a message a BridgeErrorReport. Where
 * an answer has a success or ok flag, that flag decides which other fields can be read.
 */
import type { Failure } from './envelope.ts';

export interface AppEnvironmentInfo {
  mode: 'production' | 'development';
  devTaskLabel: string;
  appVersion: string;
  /**
   * A key can be present with the value undefined, so test the value before showing it.
   */
  versions: Record<string, string | undefined>;
}

export type LegalDocumentName = 'agreement.md' | 'product-intro.md' | 'privacy-policy.md';

export interface DocxSafeModeState {
  safeMode: boolean;
  /** Text of the marker file, present while safe mode is on. */
  detail?: string;
}

type SafeModeChange = { ok: true } | { ok: false; error: string };

/**
 * A false ok does not by itself mean an error: a canceled export carries no error text, so tell
 * the cases apart by errorCode before reading it.
 */
export type CrashLogExport =
  | { ok: true; filePath: string; errorCode: 'DOCX_CRASH_LOG_EXPORTED' }
  | { ok: false; canceled: true; errorCode: 'DOCX_CRASH_LOG_EXPORT_CANCELED' }
  | { ok: false; errorCode: 'DOCX_CRASH_LOG_NOT_FOUND' | 'DOCX_CRASH_LOG_EXPORT_FAILED'; error: string };

/** What the bridge reports about itself; the back end records only that it happened. */
export interface BridgeErrorReport {
  type: string;
  message: string;
  stack?: string;
}

export interface AppRequests {
  'app:get-env'(): AppEnvironmentInfo;
  'app:get-version'(): { success: true; version: string } | Failure;
  'app:read-legal-doc'(name: LegalDocumentName): { success: true; content: string } | Failure;
  'app:write-clipboard-text'(text: string): { success: true } | Failure;
  'app:export-crash-log'(): CrashLogExport;
  'app:get-docx-safe-mode'(): DocxSafeModeState;
  'app:set-docx-safe-mode'(reason: string): SafeModeChange;
  'app:reset-docx-safe-mode'(): SafeModeChange;
  /** The workspace file that the user has opened from the system, handed out once. */
  'app:consume-open-path'(): string | null;
  'log:renderer-error'(description: string): { ok: true };
  'host:save-pdf-to-desensitized'(
    pdf: Uint8Array | ArrayBuffer,
    fileName: string,
    outputDir: string | undefined,
    sourcePath: string | undefined,
  ): { success: true; path: string; outputDir: string } | Failure;
  'get-pdfjs-worker-path'(): { type: 'fileUrl'; fileUrl: string };
}

export interface AppEvents {
  'app:open-path': string;
}

export interface AppMessages {
  'app:open-external': [address: string];
  'log:renderer-error': [report: BridgeErrorReport];
}
