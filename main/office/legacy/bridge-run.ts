// What one run of a word processor is asked and answers, whichever it is.
import { dirname, join } from 'node:path';
import type { ProcessResult } from '#main/base/child-process.ts';

export type OfficeEngine = 'word' | 'wps' | 'libreoffice';

export interface BridgeRun {
  mode: 'import' | 'export' | 'source-pages';
  engine: OfficeEngine;
  inputPath: string;
  /** Its folder is the job folder, which takes every other file of the run too. */
  outputPath: string;
  timeoutMs: number;
  signal?: AbortSignal;
}

export interface OfficeBridgeResult {
  success: boolean;
  engine: string;
  version: string;
  durationMs: number;
  /** Empty on success. */
  errorCode: string;
  message: string;
}

export const KEPT_OUTPUT = { keepLastBytes: 32_000 };

/** The file that says which process a run started, for whoever has to end it. */
export function processStatePath(folder: string, engine: OfficeEngine): string {
  return join(folder, `office-process-${engine}.json`);
}

export function jobFolderOf({ outputPath }: BridgeRun): string {
  return dirname(outputPath);
}

export function failedRun({ engine }: BridgeRun, errorCode: string, message: string): OfficeBridgeResult {
  return { success: false, engine, version: '', durationMs: 0, errorCode, message };
}

export function cancelledRun(run: BridgeRun): OfficeBridgeResult {
  return failedRun(run, 'CANCELED', '操作已取消');
}

/** The result of a run that we ended; none for any other. */
export function interruptedRun(run: BridgeRun, { ending }: ProcessResult): OfficeBridgeResult | undefined {
  if (ending === 'cancelled') return cancelledRun(run);
  return ending === 'time-limit' ? failedRun(run, 'TIMEOUT', '本机办公软件转换超时') : undefined;
}

export function linesOf(output: Buffer): string[] {
  return output
    .toString()
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean);
}
