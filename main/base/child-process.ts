// Runs another program, without a shell or a window, and leaves nothing of it behind. A run never fails with an
// error: how it ended is a record, which each caller turns into texts of its own.
import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process';
import type { Socket } from 'node:net';
import type { Writable } from 'node:stream';
import { environment } from '#platform/environment.ts';
import { type OutputOptions, readOutput } from './process-output.ts';
import { endProcessTree, endTreeAtExit, OWN_GROUP } from './process-tree.ts';
import { clearTaskTimeout, setTaskTimeout, type TaskTimer } from './task-power-state.ts';

/** How long the pipes may stay open behind a program that has ended or was killed. */
const CLOSING_MS = 2000;

export interface ProcessOptions {
  cwd?: string;
  /** Laid over our own environment. */
  env?: NodeJS.ProcessEnv;
  stdout?: OutputOptions;
  stderr?: OutputOptions;
  /** Ends a run that takes longer, however busy it is. Sleep counts for neither limit. */
  limitMs?: number;
  /** Ends a run that prints nothing for so long. */
  idleLimitMs?: number;
  /** How long a program that is asked to end may take for it; without this it is killed at once. */
  graceMs?: number;
  signal?: AbortSignal;
}

/** "exited": by itself, or by a signal that wasn't ours. */
type ProcessEnding = 'exited' | 'not-started' | 'cancelled' | 'time-limit' | 'idle-limit' | 'output-limit';

export interface ProcessResult {
  ending: ProcessEnding;
  /** null unless the program exited by itself. */
  exitCode: number | null;
  exitSignal: NodeJS.Signals | null;
  stdout: Buffer;
  stderr: Buffer;
  /** Why it did not start; the code is "ENOENT" when there is no such program. */
  startError?: NodeJS.ErrnoException;
}

export interface RunningProcess {
  /** Neither is there when the program did not start. */
  pid?: number;
  stdin?: Writable;
  finished: Promise<ProcessResult>;
}

/** Runs a program to its end, with `input` as all of its standard input. */
export function runProcess(
  command: string,
  args: readonly string[],
  options: ProcessOptions & { input?: string | Uint8Array } = {},
): Promise<ProcessResult> {
  const { stdin, finished } = startProcess(command, args, options);
  stdin?.end(options.input);
  return finished;
}

/** For a program that is talked to while it runs. The signal ends it. */
export function startProcess(
  command: string,
  args: readonly string[],
  options: ProcessOptions = {},
): RunningProcess {
  if (options.signal?.aborted) return { finished: Promise.resolve(withoutRun('cancelled')) };
  let child: ChildProcessWithoutNullStreams;
  try {
    child = launch(command, args, options);
  } catch (error) {
    return { finished: Promise.resolve(withoutRun('not-started', error as Error)) };
  }
  const { pid, stdin } = child;
  if (pid === undefined) {
    return {
      finished: new Promise((resolve) =>
        child.on('error', (error) => resolve(withoutRun('not-started', error))),
      ),
    };
  }
  // A program that ends without reading its input breaks the pipe; its exit tells why.
  stdin.on('error', () => {});
  return { pid, stdin, finished: supervise(child, pid, options) };
}

function launch(
  command: string,
  args: readonly string[],
  { cwd, env }: ProcessOptions,
): ChildProcessWithoutNullStreams {
  return spawn(command, args, {
    cwd,
    env: { ...environment, ...env },
    detached: OWN_GROUP,
    windowsHide: true,
  });
}

/** A program that loads before there is work for it, and then waits for its input. It keeps nobody from ending. */
export class WaitingProcess {
  readonly #child: ChildProcessWithoutNullStreams;
  readonly #forgetTree: () => void;

  constructor(command: string, args: readonly string[], options: Pick<ProcessOptions, 'cwd' | 'env'>) {
    this.#child = launch(command, args, options);
    // Whoever wants to run it sees that it isn't there.
    this.#child.on('error', () => {});
    this.#child.stdin.on('error', () => {});
    this.#forgetTree = this.#child.pid === undefined ? () => {} : endTreeAtExit(this.#child.pid);
    this.#child.once('exit', this.#forgetTree);
    for (const handle of this.#handles()) handle.unref();
  }

  isThere(): boolean {
    const { pid, exitCode, signalCode } = this.#child;
    return pid !== undefined && exitCode === null && signalCode === null;
  }

  /** The limits count from now on. */
  run(
    input: readonly (string | Uint8Array)[],
    options: Omit<ProcessOptions, 'cwd' | 'env'>,
  ): Promise<ProcessResult> {
    for (const handle of this.#handles()) handle.ref();
    for (const piece of input) this.#child.stdin.write(piece);
    this.#child.stdin.end();
    return supervise(this.#child, this.#child.pid!, options);
  }

  end(): void {
    if (this.isThere()) endProcessTree(this.#child.pid!);
  }

  #handles() {
    const { stdin, stdout, stderr } = this.#child;
    return [this.#child, ...([stdin, stdout, stderr] as unknown as Socket[])];
  }
}

function withoutRun(ending: ProcessEnding, startError?: Error): ProcessResult {
  const nothing = Buffer.alloc(0);
  return { ending, exitCode: null, exitSignal: null, stdout: nothing, stderr: nothing, startError };
}

async function supervise(
  child: ChildProcessWithoutNullStreams,
  pid: number,
  { limitMs, idleLimitMs, graceMs, signal, ...options }: ProcessOptions,
): Promise<ProcessResult> {
  const forgetTree = endTreeAtExit(pid);
  let stopWaiting: () => void;
  let ending: ProcessEnding = 'exited';
  let hasExited = false;
  let endTimer: NodeJS.Timeout | undefined;

  const awaitClosing = () => {
    clearTimeout(endTimer);
    // Not from the timer itself: after a long hold-up of our own, what lies in the pipes is read first.
    endTimer = setTimeout(() => setImmediate(stopWaiting), CLOSING_MS);
  };
  const kill = () => {
    endProcessTree(pid);
    awaitClosing();
  };
  // The first reason decides.
  const end = (reason: ProcessEnding) => {
    if (ending !== 'exited') return;
    ending = reason;
    if (hasExited) return;
    if (!graceMs) return kill();
    endProcessTree(pid, 'SIGTERM');
    endTimer = setTimeout(kill, graceMs);
  };
  const limit = (ms: number | undefined, reason: ProcessEnding): TaskTimer | undefined =>
    ms === undefined || hasExited ? undefined : setTaskTimeout(() => end(reason), ms);

  const totalTimer = limit(limitMs, 'time-limit');
  let idleTimer = limit(idleLimitMs, 'idle-limit');
  const stopLimits = () => {
    clearTaskTimeout(totalTimer);
    clearTaskTimeout(idleTimer);
  };
  const watcher = {
    isWanted: () => ending === 'exited',
    onData: () => {
      clearTaskTimeout(idleTimer);
      idleTimer = limit(idleLimitMs, 'idle-limit');
    },
    onTooMuch: () => end('output-limit'),
  };
  const stdout = readOutput(child.stdout, options.stdout ?? {}, watcher);
  const stderr = readOutput(child.stderr, options.stderr ?? {}, watcher);
  const cancel = () => end('cancelled');
  signal?.addEventListener('abort', cancel);

  child.once('exit', () => {
    hasExited = true;
    stopLimits();
    forgetTree();
    // What it left running would hold its pipes open. On Windows the number may be somebody else's by now.
    if (OWN_GROUP) endProcessTree(pid);
    awaitClosing();
  });
  await new Promise<void>((resolve) => {
    stopWaiting = resolve;
    child.once('close', stopWaiting);
  });

  stopLimits();
  clearTimeout(endTimer);
  signal?.removeEventListener('abort', cancel);
  for (const stream of [child.stdin, child.stdout, child.stderr]) stream.destroy();
  const exitCode = ending === 'exited' ? child.exitCode : null;
  return { ending, exitCode, exitSignal: child.signalCode, stdout: stdout(), stderr: stderr() };
}
