// Runs a program that works on documents: one JSON record as the last line of its standard output, progress as
// JSON lines on standard error. A run never fails with an error; what went wrong is a record too.
import { dirname } from 'node:path';
import { runProcess, WaitingProcess } from '#main/base/child-process.ts';
import { temporaryFilesIn } from '#main/base/work-folders.ts';
import { textOf } from '#shared/unknown-values.ts';
import { describeDocxExportPhase } from './export-phase.ts';
import { packLateCommandLine } from './late-command-line.ts';

export interface ScriptFailure {
  success: false;
  error: string;
  error_type?: string;
}

export interface ScriptProgress {
  percent: number;
  message: string;
}

export type ScriptProgressReceiver = (progress: ScriptProgress) => void;

export interface DocumentScriptRun {
  script: string;
  args: readonly string[];
  /** For its own temporary files. */
  folder?: string;
  /** Ends a run that takes longer, however busy it is. */
  hardLimit: ScriptLimit;
  /** Ends a run that says nothing for so long. */
  idleLimit?: ScriptLimit;
  onProgress?: ScriptProgressReceiver;
  cancelSignal?: AbortSignal;
  cancelled?: ScriptFailure;
  /** Written to standard input. */
  input?: string | Uint8Array;
  /** Names the script in the text of a crash. */
  title: string;
}

interface ScriptLimit {
  milliseconds: number;
  failure: ScriptFailure;
}

/** How long a program that was asked to end may take for it. */
const END_GRACE_MS = 5000;
const SHOWN_ERROR_LENGTH = 500;
const KEPT_ERROR_BYTES = 4 * SHOWN_ERROR_LENGTH;
const MAX_OUTPUT_BYTES = 256 * 1024 * 1024;

const OFFLINE = {
  MORVEK_OCR_OFFLINE_STRICT: '1',
  HF_HUB_OFFLINE: '1',
  HF_HUB_DISABLE_TELEMETRY: '1',
  TRANSFORMERS_OFFLINE: '1',
  ORT_DISABLE_TELEMETRY: '1',
};

/** A review lies between the detection, which lets it start, and the export. */
const WAITING_MS = 10 * 60_000;

const waiting = new Map<string, { program: WaitingProcess; timer: NodeJS.Timeout }>();

/**
 * Loads a program for its next run, and during each run for the one after, since the documents of a batch follow at
 * once. It has to be one that reads its command line with `readLateCommandLine`.
 */
export function prepareScript(script: string): void {
  try {
    const program =
      takePrepared(script) ??
      new WaitingProcess(process.execPath, [script], { cwd: dirname(script), env: OFFLINE });
    const timer = setTimeout(() => takePrepared(script)?.end(), WAITING_MS);
    waiting.set(script, { program, timer: timer.unref() });
  } catch {
    // Then the run starts one itself, and tells why it can't.
  }
}

function takePrepared(script: string): WaitingProcess | undefined {
  const { program, timer } = waiting.get(script) ?? {};
  waiting.delete(script);
  clearTimeout(timer);
  return program?.isThere() ? program : undefined;
}

export async function runDocumentScript(run: DocumentScriptRun): Promise<unknown> {
  const { cancelled, hardLimit, idleLimit, input = '' } = run;
  const onLine = (line: string) => {
    const progress = parseProgress(line);
    if (progress) run.onProgress?.(progress);
  };
  const env = run.folder ? temporaryFilesIn(run.folder) : {};
  const options = {
    stdout: { maxBytes: MAX_OUTPUT_BYTES },
    stderr: { keepLastBytes: KEPT_ERROR_BYTES, onLine },
    limitMs: hardLimit.milliseconds,
    idleLimitMs: idleLimit?.milliseconds,
    graceMs: END_GRACE_MS,
    signal: cancelled && run.cancelSignal,
  };
  const prepared = options.signal?.aborted ? undefined : takePrepared(run.script);
  const running = prepared
    ? prepared.run([packLateCommandLine({ args: run.args, env }), input], options)
    : runProcess(process.execPath, [run.script, ...run.args], {
        ...options,
        cwd: dirname(run.script),
        env: { ...OFFLINE, ...env },
        input,
      });
  if (prepared) prepareScript(run.script);
  const { ending, exitCode, stdout, stderr, startError } = await running;
  if (startError) return failure('SPAWN_ERROR', `无法启动文档处理程序: ${startError.message}`);
  if (ending === 'cancelled') return cancelled;
  if (ending === 'time-limit') return hardLimit.failure;
  if (ending === 'idle-limit') return idleLimit?.failure;
  const result = ending === 'exited' ? parseResult(stdout.toString()) : undefined;
  const errors = stderr.toString().slice(-SHOWN_ERROR_LENGTH);
  return result ?? failure('SCRIPT_ERROR', `${run.title}异常退出(code=${exitCode}): ${errors}`);
}

export function failure(type: string, error: string): ScriptFailure {
  return { success: false, error, error_type: type };
}

/** Log texts may stand before the result. */
function parseResult(output: string): unknown {
  const text = output.trim();
  try {
    return JSON.parse(text.slice(text.lastIndexOf('\n') + 1));
  } catch {
    return undefined;
  }
}

/** Log lines stand between the records. */
function parseProgress(line: string): ScriptProgress | undefined {
  if (!line.trimStart().startsWith('{')) return undefined;
  let record: { type?: unknown; percent?: unknown; message?: unknown; exportProgress?: unknown };
  try {
    record = JSON.parse(line);
  } catch {
    return undefined;
  }
  if (record.type !== 'progress') return undefined;
  const { percent, message, exportProgress } = record;
  return {
    percent: Number.isFinite(percent) ? (percent as number) : 0,
    message: describeDocxExportPhase(exportProgress) || textOf(message),
  };
}
