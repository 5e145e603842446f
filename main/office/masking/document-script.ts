// Runs a program that works on documents: one JSON record as the last line of its standard output, progress as
// JSON lines on standard error. A run never fails with an error; what went wrong is a record too.
import { type ChildProcess, spawn } from 'node:child_process';
import { dirname } from 'node:path';
import { clearTaskTimeout, setTaskTimeout } from '#main/base/task-power-state.ts';
import { type DocxExportPhase, describeDocxExportPhase } from './export-phase.ts';

export interface ScriptFailure {
  success: false;
  error: string;
  error_type?: string;
}

export interface ScriptProgress {
  percent: number;
  message: string;
  exportProgress?: DocxExportPhase;
}

export type ScriptProgressReceiver = (progress: ScriptProgress) => void;

export interface DocumentScriptRun {
  script: string;
  args: readonly string[];
  /** Ends a run that takes longer, however busy it is. */
  hardLimit: ScriptLimit;
  /** Ends a run that says nothing for so long. */
  idleLimit?: ScriptLimit;
  onProgress?: ScriptProgressReceiver;
  cancelSignal?: AbortSignal;
  cancelled?: ScriptFailure;
  /** Written to standard input. */
  input?: string;
  /** Names the script in the text of a crash. */
  title: string;
}

export interface ScriptLimit {
  milliseconds: number;
  failure: ScriptFailure;
}

/** How long a program that was asked to end may take for it. */
const END_GRACE_MS = 5000;
const SHOWN_ERROR_LENGTH = 500;
const KEPT_ERROR_LENGTH = 4 * SHOWN_ERROR_LENGTH;

const OFFLINE = {
  MORVEK_OCR_OFFLINE_STRICT: '1',
  HF_HUB_OFFLINE: '1',
  HF_HUB_DISABLE_TELEMETRY: '1',
  TRANSFORMERS_OFFLINE: '1',
  ORT_DISABLE_TELEMETRY: '1',
};

export function runDocumentScript(run: DocumentScriptRun): Promise<unknown> {
  const { cancelSignal, cancelled, hardLimit, idleLimit } = run;
  if (cancelSignal?.aborted && cancelled) return Promise.resolve(cancelled);
  return new Promise((resolve) => {
    const child = spawn(process.execPath, [run.script, ...run.args], {
      cwd: dirname(run.script),
      env: { ...process.env, ...OFFLINE },
      stdio: ['pipe', 'pipe', 'pipe'],
      windowsHide: true,
    });

    // The first ending decides; what the program still prints on its way out counts no more.
    let ending: ScriptFailure | undefined;
    let graceTimer: ReturnType<typeof setTimeout> | undefined;
    const endWith = (failure: ScriptFailure) => {
      if (ending) return;
      ending = failure;
      child.kill();
      graceTimer = setTimeout(() => {
        child.kill('SIGKILL');
        answer(failure);
      }, END_GRACE_MS);
    };

    const hardTimer = setTaskTimeout(() => endWith(hardLimit.failure), hardLimit.milliseconds);
    const startIdleTimer = () =>
      idleLimit && setTaskTimeout(() => endWith(idleLimit.failure), idleLimit.milliseconds);
    let idleTimer = startIdleTimer();
    const onOutput = () => {
      clearTaskTimeout(idleTimer);
      if (!ending) idleTimer = startIdleTimer();
    };
    const onCancel = () => cancelled && endWith(cancelled);
    cancelSignal?.addEventListener('abort', onCancel);

    const answer = (result: unknown) => {
      clearTaskTimeout(hardTimer);
      clearTaskTimeout(idleTimer);
      clearTimeout(graceTimer);
      cancelSignal?.removeEventListener('abort', onCancel);
      resolve(result);
    };

    const output = collectOutput(child, onOutput, run.onProgress);
    child.on('error', (error) =>
      answer(ending ?? failure('SPAWN_ERROR', `无法启动文档处理程序: ${error.message}`)),
    );
    child.on('close', (code) => {
      const crash = () =>
        failure(
          'SCRIPT_ERROR',
          `${run.title}异常退出(code=${code}): ${output.errors.slice(-SHOWN_ERROR_LENGTH)}`,
        );
      answer(ending ?? parseResult(output.text) ?? crash());
    });
    // A program that ends without reading its input breaks the pipe; its exit tells why.
    child.stdin?.on('error', () => {});
    child.stdin?.end(run.input ?? '');
  });
}

export function failure(type: string, error: string): ScriptFailure {
  return { success: false, error, error_type: type };
}

interface CollectedOutput {
  text: string;
  /** The end of what stood on standard error. */
  errors: string;
}

function collectOutput(
  child: ChildProcess,
  onOutput: () => void,
  onProgress: ScriptProgressReceiver | undefined,
): CollectedOutput {
  const output: CollectedOutput = { text: '', errors: '' };
  const readProgress = scriptProgressReader(onProgress);
  child.stdout?.setEncoding('utf8').on('data', (chunk: string) => {
    onOutput();
    output.text += chunk;
  });
  child.stderr
    ?.setEncoding('utf8')
    .on('data', (chunk: string) => {
      onOutput();
      output.errors = (output.errors + chunk).slice(-KEPT_ERROR_LENGTH);
      readProgress(chunk);
    })
    .on('end', () => readProgress('\n'));
  return output;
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

/** Takes the chunks as they come; log lines between the records are left to the log. */
function scriptProgressReader(onProgress: ScriptProgressReceiver | undefined): (chunk: string) => void {
  let rest = '';
  return (chunk) => {
    const lines = (rest + chunk).split(/\r\n|\r|\n/);
    rest = lines.pop() ?? '';
    for (const line of lines) {
      const progress = parseProgress(line);
      if (progress) onProgress?.(progress);
    }
  };
}

function parseProgress(line: string): ScriptProgress | undefined {
  if (!line.trimStart().startsWith('{')) return undefined;
  let record: { type?: unknown; percent?: unknown; message?: unknown; exportProgress?: DocxExportPhase };
  try {
    record = JSON.parse(line);
  } catch {
    return undefined;
  }
  if (record.type !== 'progress') return undefined;
  const { percent, message, exportProgress } = record;
  return {
    percent: Number.isFinite(percent) ? (percent as number) : 0,
    message: describeDocxExportPhase(exportProgress) || (typeof message === 'string' ? message : ''),
    exportProgress,
  };
}
