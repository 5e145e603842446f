// One JSON record per line about the model runtime, so that a failure on a user's machine can be explained later.
import { appendFileSync, closeSync, fstatSync, mkdirSync, openSync, readSync } from 'node:fs';
import { join } from 'node:path';
import { getUserDataPath } from '#main/base/paths.ts';

const FILE_NAME = 'ner-runtime.log';
const TAIL_BYTES = 131_072;
const ERROR_LINE_LENGTH = 220;
const FAST_FAIL_STAGE = 'init-fast-fail';

interface LoadedModule {
  n: string;
  v: string;
  p: string;
}

export interface NerFastFailDiagnosis {
  found: boolean;
  reason?: string;
  errorFirstLine?: string;
  crtModules: LoadedModule[];
  externalModules: LoadedModule[];
}

export function appendNerRuntimeLog(
  component: string,
  stage: string,
  error?: unknown,
  details?: unknown,
): void {
  try {
    const record = {
      time: new Date().toISOString(),
      component,
      stage,
      error: error === undefined || error === null ? undefined : describeError(error),
      details: details ?? undefined,
    };
    mkdirSync(getUserDataPath(), { recursive: true });
    appendFileSync(join(getUserDataPath(), FILE_NAME), `${JSON.stringify(record)}\n`);
  } catch {
    // A full disk must not fail the recognition that is being described.
  }
}

function describeError(error: unknown): { name?: string; message: string; stack?: string } {
  if (error instanceof Error) return { name: error.name, message: error.message, stack: error.stack };
  return { message: String(error) };
}

/** The newest record of a runtime that could not start at all, looked for in the end of the log. */
export function readLastNerFastFail(): NerFastFailDiagnosis {
  const nothing: NerFastFailDiagnosis = { found: false, crtModules: [], externalModules: [] };
  try {
    const lines = readTail(join(getUserDataPath(), FILE_NAME)).split('\n');
    for (const line of lines.reverse()) {
      const record = parseRecord(line);
      if (record?.stage === FAST_FAIL_STAGE) return diagnosisOf(record.details);
    }
  } catch {
    // No log, no diagnosis.
  }
  return nothing;
}

function readTail(path: string): string {
  const file = openSync(path, 'r');
  try {
    const { size } = fstatSync(file);
    const bytes = Buffer.alloc(Math.min(size, TAIL_BYTES));
    const read = readSync(file, bytes, 0, bytes.length, size - bytes.length);
    return bytes.toString('utf8', 0, read);
  } finally {
    closeSync(file);
  }
}

function parseRecord(line: string): { stage?: unknown; details?: unknown } | undefined {
  if (line.trim() === '') return undefined;
  try {
    return JSON.parse(line) ?? undefined;
  } catch {
    // The first line of the tail is usually cut.
    return undefined;
  }
}

function diagnosisOf(value: unknown): NerFastFailDiagnosis {
  const details = (value ?? {}) as {
    reason?: unknown;
    nodeLoadError?: unknown;
    webLoadError?: unknown;
    moduleSnapshot?: { crtModules?: unknown; externalModules?: unknown } | null;
  };
  const errorText = String(details.nodeLoadError || details.webLoadError || '');
  const firstLine = errorText.split(/\r?\n/, 1)[0].slice(0, ERROR_LINE_LENGTH);
  const list = (modules: unknown, most: number): LoadedModule[] =>
    Array.isArray(modules) ? modules.slice(0, most) : [];
  return {
    found: true,
    ...(details.reason ? { reason: String(details.reason) } : {}),
    ...(firstLine ? { errorFirstLine: firstLine } : {}),
    crtModules: list(details.moduleSnapshot?.crtModules, 8),
    externalModules: list(details.moduleSnapshot?.externalModules, 10),
  };
}
