// "crash.log" goes to support as it stands, so the entries of the shell carry error codes and never a message,
// a stack or anything that a document might have put into one.
import { appendFileSync, mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { codeOf } from '#shared/errors.ts';
import { getUserDataPath } from './paths.ts';

const RULER = '='.repeat(60);
const PUBLIC_CODE = /^[A-Z0-9_-]{1,64}$/;
const BROKEN_PIPE_TEXT = /\bEPIPE\b|broken pipe/i;

export function crashLogPath(): string {
  return join(getUserDataPath(), 'crash.log');
}

/** The code of an error when it is one that may be logged, else "UNKNOWN". */
export function crashLogCode(error: unknown): string {
  const code = codeOf(error);
  return code && PUBLIC_CODE.test(code) ? code : 'UNKNOWN';
}

/** A reader of our output that went away is no fault of the application. */
export function isBrokenPipeError(error: unknown): boolean {
  const { code, message } = (error ?? {}) as { code?: unknown; message?: unknown };
  return code === 'EPIPE' || (typeof message === 'string' && BROKEN_PIPE_TEXT.test(message));
}

export function appendCrashLog(event: string, options: { ruler?: boolean } = {}): void {
  const ruler = options.ruler ? `${RULER}\n` : '';
  try {
    mkdirSync(getUserDataPath(), { recursive: true });
    appendFileSync(crashLogPath(), `\n${ruler}[${new Date().toISOString()}] ${event}\n`);
  } catch {
    // There is nowhere left to report it.
  }
}
