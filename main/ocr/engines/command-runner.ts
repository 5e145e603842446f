// Runs the outside programs of the optional engines, and turns every way in which they fail into one kind of error.
import { isAbsolute } from 'node:path';
import { runProcess } from '#main/base/child-process.ts';
import { throwIfOcrAborted } from '../runner/ocr-abort.ts';

/** Any other bare name could be answered by whatever stands first in the search path. */
const BARE_COMMANDS = ['nvidia-smi', 'mineru'];
const DEFAULT_TIMEOUT_MS = 30_000;

export const OCR_CHILD_PYTHON_UTF8_ENV = { PYTHONIOENCODING: 'utf-8', PYTHONUTF8: '1' };

export type OcrFailureCode = 'COMMAND_NOT_ABSOLUTE' | 'ENOENT' | 'TIMEOUT' | 'EXIT_NONZERO' | 'OTHER';

export interface OcrCommandOutput {
  stdout: string;
  stderr: string;
}

export interface OcrCommandOptions {
  timeoutMs?: number;
  env?: NodeJS.ProcessEnv;
  signal?: AbortSignal;
}

export interface OcrCommandRunner {
  run(command: string, args: readonly string[], options?: OcrCommandOptions): Promise<OcrCommandOutput>;
}

export class OcrCommandError extends Error {
  override readonly name = 'OcrCommandError';
  readonly failureCode: OcrFailureCode;
  /** These three only of a program that exited with a status. */
  readonly exitCode: number | null;
  readonly stdout?: string;
  readonly stderr?: string;

  constructor(failureCode: OcrFailureCode, message: string, exit?: OcrCommandOutput & { exitCode: number }) {
    super(message);
    this.failureCode = failureCode;
    this.exitCode = exit?.exitCode ?? null;
    this.stdout = exit?.stdout;
    this.stderr = exit?.stderr;
  }
}

/** An engine, MinerU or another, that can't serve for a reason that the user should read. */
export class MineruChannelRejection extends Error {
  override readonly name = 'MineruChannelRejection';

  get diagnostic(): string {
    return this.message;
  }
}

export function protocolError(message: string): OcrCommandError {
  return new OcrCommandError('OTHER', message);
}

export function failureCodeOf(error: unknown): OcrFailureCode {
  return error instanceof OcrCommandError ? error.failureCode : 'OTHER';
}

export function parseAnswer(text: string, messageUnlessJson: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    throw protocolError(messageUnlessJson);
  }
}

export function createDefaultOcrCommandRunner(): OcrCommandRunner {
  return { run };
}

async function run(
  command: string,
  args: readonly string[],
  { timeoutMs = DEFAULT_TIMEOUT_MS, env, signal }: OcrCommandOptions = {},
): Promise<OcrCommandOutput> {
  if (!isAbsolute(command) && !BARE_COMMANDS.includes(command)) {
    const message = `命令必须为绝对路径或内置白名单命令（${BARE_COMMANDS.join('/')}），收到相对形态: ${command}`;
    throw new OcrCommandError('COMMAND_NOT_ABSOLUTE', message);
  }
  const { ending, exitCode, exitSignal, startError, stdout, stderr } = await runProcess(command, args, {
    env: { ...env, ...OCR_CHILD_PYTHON_UTF8_ENV },
    limitMs: timeoutMs,
    signal,
  });
  throwIfOcrAborted(signal);
  const output = { stdout: stdout.toString(), stderr: stderr.toString() };
  if (exitCode === 0) return output;
  if (startError?.code === 'ENOENT') throw new OcrCommandError('ENOENT', `命令不存在: ${command}`);
  if (ending === 'time-limit' || exitSignal === 'SIGTERM') {
    throw new OcrCommandError('TIMEOUT', `命令超时: ${command}`);
  }
  if (exitCode === null) throw new OcrCommandError('OTHER', `命令执行失败: ${command}`);
  throw new OcrCommandError('EXIT_NONZERO', `命令非零退出(${exitCode}): ${command}`, { ...output, exitCode });
}
