// Runs the program that writes a Word file as Markdown, within limits of time, memory and output. Each way to fail has a
// code, which the export's log counts.
import { entryFile } from '#main/base/app-entry.ts';
import { type ProcessResult, startProcess } from '#main/base/child-process.ts';
import { pathExists } from '#main/base/path-exists.ts';
import { type CodedError, codedError, messageOf } from '#shared/errors.ts';
import { isRecord } from '#shared/unknown-values.ts';
import { type MemoryWatch, watchProcessMemory } from './process-memory.ts';

/**
 * The three limits bind the program from two sides. Output and memory limits are handed to it as
 * arguments and are also watched from here, while the time limit is kept only from here.
 */
export interface MarkitdownCall {
  inputPath: string;
  signal?: AbortSignal;
  timeoutMs: number;
  memoryLimitBytes: number;
  outputLimitBytes: number;
}

export interface MarkitdownResult {
  markdown: string;
  durationMs: number;
  peakRssBytes: number;
}

/**
 * Called with true once a process id is known, and with false after that program has ended.
 */
export type MarkitdownProcessListener = (pid: number, active: boolean) => void;

/** Around the Markdown stands a record. */
const SPARE_OUTPUT_BYTES = 1024 * 1024;
/**
 * Counted in characters. A UTF-8 character takes up to four bytes, hence the 64,000 bytes of
 * stderr that are kept.
 */
const KEPT_ERROR_LENGTH = 16_000;
const SHOWN_ERROR_LENGTH = 600;
/** What the program says when it stopped at its memory limit. */
const MEMORY_LIMIT_EXIT = 137;

/**
 * One listener for the whole module: a later call of `announceMarkitdownProcesses` replaces the
 * earlier one.
 */
let announce: MarkitdownProcessListener | undefined;

/**
 * Tells of every program that starts or has ended. A thread that is torn down can't end its programs any more; whoever
 * started the thread has to.
 */
export function announceMarkitdownProcesses(listener: MarkitdownProcessListener): void {
  announce = listener;
}

export async function runMarkitdownBridge(call: MarkitdownCall): Promise<MarkitdownResult> {
  const { inputPath, signal, timeoutMs, memoryLimitBytes, outputLimitBytes } = call;
  const script = entryFile('scripts/markdown/convert_markitdown');
  // Checked up front, so that a missing script has its own code and doesn't look like a failed
  // conversion.
  if (!(await pathExists(script))) throw bridgeError('markitdown_bridge_missing');
  const args = [
    ...[script, '--input', inputPath],
    ...['--max-output-bytes', String(outputLimitBytes)],
    ...['--max-memory-bytes', String(memoryLimitBytes)],
  ];
  const { pid, stdin, finished } = startProcess(process.execPath, args, {
    signal,
    limitMs: timeoutMs,
    stdout: { maxBytes: outputLimitBytes + SPARE_OUTPUT_BYTES },
    stderr: { keepLastBytes: 4 * KEPT_ERROR_LENGTH },
  });
  stdin?.end();
  // Without a process id there is nothing to announce or to watch; the result still has to be read
  // for its failure.
  if (pid === undefined) return readAnswer(await finished);
  announce?.(pid, true);
  const memory = watchProcessMemory(pid, memoryLimitBytes);
  const result = await finished;
  // Ends the polling. The peak and the verdict stay readable afterwards, and `readAnswer` needs
  // both.
  memory.stop();
  announce?.(pid, false);
  return readAnswer(result, memory);
}

/**
 * Failures come first: stdout is parsed only when `failureOf` finds none.
 */
function readAnswer(result: ProcessResult, memory?: MemoryWatch): MarkitdownResult {
  const failure = failureOf(result, memory);
  if (failure) throw failure;
  try {
    const answer: unknown = JSON.parse(result.stdout.toString());
    // This error is caught below too, so JSON that is no record gets the same code as text that is
    // no JSON.
    if (!isRecord(answer)) throw new Error('not a record');
    // Fields of the wrong type don't fail the call: they become an empty text or 0. The peak is
    // the larger of two figures, as polling can miss a short rise.
    return {
      markdown: typeof answer.markdown === 'string' ? answer.markdown : '',
      durationMs: Number(answer.durationMs) || 0,
      peakRssBytes: Math.max(memory?.peakBytes() ?? 0, Number(answer.peakRssBytes) || 0),
    };
  } catch (error) {
    throw bridgeError('markitdown_invalid_response', messageOf(error));
  }
}

/**
 * The order decides which code is given. How the run ended goes before the exit code, and a memory
 * limit seen by the watch counts even if the program left with 0.
 */
function failureOf(
  { ending, exitCode, exitSignal, stderr, startError }: ProcessResult,
  memory: MemoryWatch | undefined,
): CodedError | undefined {
  if (ending === 'not-started') return bridgeError('markitdown_spawn_failed', startError?.message);
  if (ending === 'cancelled') return bridgeError('markitdown_conversion_aborted');
  if (ending === 'time-limit') return bridgeError('markitdown_conversion_timeout');
  if (ending === 'output-limit') return bridgeError('markitdown_stdout_limit_exceeded');
  if (memory?.isExceeded() || exitCode === MEMORY_LIMIT_EXIT)
    return bridgeError('markitdown_memory_limit_exceeded');
  if (exitCode === 0) return undefined;
  // Takes the last 16,000 characters, makes one blank of each run of line breaks, then shows the
  // first 600 of that. If nothing is left, the signal or the exit code stands in.
  const reason = stderr
    .toString()
    .slice(-KEPT_ERROR_LENGTH)
    .replace(/[\r\n]+/g, ' ')
    .trim()
    .slice(0, SHOWN_ERROR_LENGTH);
  return bridgeError('markitdown_conversion_failed', reason || String(exitSignal ?? exitCode));
}

const bridgeError = (code: string, detail?: string): CodedError =>
  codedError(code, detail ? `${code}: ${detail}` : code);
