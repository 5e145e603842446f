// The resident process that keeps the models loaded. All that belongs to one child stands in its own record, so a
// retired child can change nothing that concerns its successor.

import { existsSync } from 'node:fs';
import { dirname } from 'node:path';
import type { Writable } from 'node:stream';
import type { OcrDaemonStatus } from '#bridge/contract/ocr.ts';
import { type ProcessResult, startProcess } from '#main/base/child-process.ts';
import { appendCrashLog, crashLogCode } from '#main/base/crash-log.ts';
import { clearTaskTimeout, setTaskTimeout } from '#main/base/task-power-state.ts';
import { type Fields, textOf } from '#shared/unknown-values.ts';
import type { OcrImageResult } from '../ocr-result.ts';
import { buildOcrChildEnv } from './child-env.ts';
import { createOcrAbortError, throwIfOcrAborted, unlessCancelled } from './ocr-abort.ts';
import { validateBatchResults } from './result-checks.ts';
import type { OcrProgram } from './runner-setup.ts';
import { parseJsonRecord } from './script-protocol.ts';
import { MAX_ANSWER_BYTES } from './script-run.ts';

const START_LIMIT_MS = 40_000;
const EXIT_WAIT_MS = 2000;
const GRACE_MS = 3000;

interface Daemon {
  startedAt: number;
  ready: boolean;
  stopper: AbortController;
  stdin?: Writable;
  closed?: Promise<void>;
  /** The one request that waits. */
  onAnswer?: (answer: Fields) => void;
}

export class OcrDaemonClient {
  readonly #program: OcrProgram;
  #current: Daemon | undefined;
  #started: Promise<void> = Promise.resolve();
  #queue: Promise<unknown> = Promise.resolve();

  constructor(program: OcrProgram) {
    this.#program = program;
  }

  get isReady(): boolean {
    return this.#current?.ready === true;
  }

  status(): OcrDaemonStatus {
    if (!this.#current) return { state: 'unavailable' };
    if (this.#current.ready) return { state: 'ready' };
    return { state: 'initializing', startupElapsedMs: Date.now() - this.#current.startedAt };
  }

  /** Never fails; `status` tells how it went. */
  start(): Promise<void> {
    if (!this.#current && existsSync(this.#program.script)) {
      this.#started = new Promise((resolve) => this.#launch(resolve));
    }
    return this.#started;
  }

  waitForStart(signal?: AbortSignal): Promise<void> {
    return unlessCancelled(this.#started, signal);
  }

  /** Completes when the process is gone. */
  async stop(): Promise<void> {
    const daemon = this.#current;
    if (!daemon) return;
    this.#release(daemon);
    daemon.stdin?.end('{"cmd":"exit"}\n');
    const timer = setTimeout(() => daemon.stopper.abort(), EXIT_WAIT_MS).unref();
    await daemon.closed;
    clearTimeout(timer);
  }

  /** After a failed request. One that is still starting is a successor, and not to blame. */
  retireIfReady(): void {
    if (this.#current?.ready) this.#retire(this.#current);
  }

  recognize(
    imagePaths: readonly string[],
    timeoutMs: number,
    charBoxes: boolean,
    signal?: AbortSignal,
  ): Promise<OcrImageResult[]> {
    const request = this.#queue.then(async () => {
      throwIfOcrAborted(signal);
      const answer = await this.#ask(imagePaths, timeoutMs, charBoxes, signal);
      if (answer.status !== 'ok') throw new Error(textOf(answer.error) || 'Daemon returned error');
      return validateBatchResults(answer.results, imagePaths);
    });
    this.#queue = request.catch(() => {});
    return unlessCancelled(request, signal);
  }

  #ask(
    images: readonly string[],
    timeoutMs: number,
    charBoxes: boolean,
    signal?: AbortSignal,
  ): Promise<Fields> {
    const daemon = this.#current;
    if (!daemon?.ready) throw new Error('OCR daemon is not available');
    return new Promise((resolve, reject) => {
      const settle = () => {
        clearTaskTimeout(timer);
        signal?.removeEventListener('abort', cancel);
        daemon.onAnswer = undefined;
      };
      const giveUp = (error: Error) => {
        settle();
        this.#retire(daemon);
        reject(error);
      };
      // A recognition can't be interrupted, and the next document should find the models loaded.
      const cancel = () => {
        giveUp(createOcrAbortError());
        void this.start();
      };
      const timer = setTaskTimeout(
        () => giveUp(new Error(`[PaddleDaemon] OCR 超时 (${timeoutMs / 1000}s, ${images.length} 张)`)),
        timeoutMs,
      );
      signal?.addEventListener('abort', cancel);
      daemon.onAnswer = (answer) => {
        settle();
        resolve(answer);
      };
      daemon.stdin?.write(`${JSON.stringify({ cmd: 'ocr', images, char_boxes: charBoxes })}\n`, (error) => {
        if (error) giveUp(error);
      });
    });
  }

  #launch(onStartEnded: () => void): void {
    const { interpreter, script, modelDir } = this.#program;
    const daemon: Daemon = { startedAt: Date.now(), ready: false, stopper: new AbortController() };
    this.#current = daemon;
    const endStart = () => {
      clearTaskTimeout(timer);
      onStartEnded();
    };
    const timer = setTaskTimeout(() => {
      this.#retire(daemon);
      endStart();
    }, START_LIMIT_MS);
    const onLine = (line: string) => {
      const answer = this.#current === daemon && parseJsonRecord(line);
      if (!answer) return;
      if (daemon.ready) daemon.onAnswer?.(answer);
      else if (answer.status === 'ready') {
        daemon.ready = true;
        endStart();
      }
    };
    const { stdin, finished } = startProcess(
      interpreter,
      [script, ...(modelDir ? ['--model-dir', modelDir] : [])],
      {
        cwd: dirname(script),
        env: buildOcrChildEnv(),
        graceMs: GRACE_MS,
        signal: daemon.stopper.signal,
        stdout: { keepLastBytes: 0, maxBytes: MAX_ANSWER_BYTES, onLine },
        stderr: { keepLastBytes: 0 },
      },
    );
    daemon.stdin = stdin;
    daemon.closed = finished.then((result) => {
      if (this.#current === daemon) logUnaskedEnd(result);
      this.#release(daemon);
      endStart();
    });
  }

  #retire(daemon: Daemon): void {
    this.#release(daemon);
    daemon.stopper.abort();
  }

  #release(daemon: Daemon): void {
    if (this.#current === daemon) this.#current = undefined;
    daemon.onAnswer?.({ status: 'error', error: 'Daemon exited unexpectedly' });
  }
}

function logUnaskedEnd({ startError, exitCode, exitSignal }: ProcessResult): void {
  if (startError) appendCrashLog(`OCR DAEMON SPAWN ERROR: ${crashLogCode(startError)}`);
  else if (exitCode !== 0) appendCrashLog(`OCR DAEMON EXITED: code=${exitCode ?? exitSignal}`);
}
