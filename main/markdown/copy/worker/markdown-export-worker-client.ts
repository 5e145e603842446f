// Markdown exports run one after the other, each in a thread and a temporary folder of its own: nothing of a document
// outlives its export, however that ends.

import { mkdtemp } from 'node:fs/promises';
import { join } from 'node:path';
import { entryFile } from '#main/base/app-entry.ts';
import { removeFolder, removeFolderAtQuit } from '#main/base/leftovers.ts';
import { oneAtATime } from '#main/base/one-at-a-time.ts';
import { getAppRoot, getSafeTempDir } from '#main/base/paths.ts';
import { endProcessTree, endTreeAtExit } from '#main/base/process-tree.ts';
import { taskPowerState } from '#main/base/task-power-state.ts';
import { WorkerClient } from '#main/base/worker-client.ts';
import { type Environment, environmentWith } from '#platform/environment.ts';
import { createAbortError, isAbortError, throwIfAborted } from '#shared/abort-error.ts';
import { CodedError, codeOf } from '#shared/errors.ts';
import type { MarkdownExportRequest, MarkdownExportResult } from '../records/export-request.ts';
import type { MarkdownExportCalls, MarkdownWorkerMessage } from './markdown-export-worker.ts';

/** Followed by the id of the process that owns the folder. */
export const MARKDOWN_FOLDER_PREFIX = 'morvek-markdown-worker-';

const POWER_MS = 500;
/** A thread that is deep in its work may not hear of the cancellation in time. */
const CANCEL_GRACE_MS = 3000;
/** A long document is held until its copy is written. With less room its parts would be moved again and again. */
export const THREAD_LIMITS = { maxYoungGenerationSizeMb: 192 };

export class MarkdownExportWorkerClient {
  readonly #entryPath: string | undefined;
  readonly #inTurn = oneAtATime();

  constructor(entryPath?: string) {
    this.#entryPath = entryPath;
  }

  export(request: MarkdownExportRequest): Promise<MarkdownExportResult> {
    const { signal } = request;
    return new Promise((resolve, reject) => {
      throwIfAborted(signal);
      // One that waits for its turn is cancelled at once.
      const leave = () => reject(createAbortError());
      signal?.addEventListener('abort', leave);
      const run = async () => {
        signal?.removeEventListener('abort', leave);
        throwIfAborted(signal);
        return this.#exportInFolder(request);
      };
      this.#inTurn(run).then(resolve, reject);
    });
  }

  async #exportInFolder(request: MarkdownExportRequest): Promise<MarkdownExportResult> {
    const folder = await mkdtemp(join(getSafeTempDir(), `${MARKDOWN_FOLDER_PREFIX}${process.pid}-`));
    removeFolderAtQuit(folder);
    try {
      return await this.#exportInThread(request, folder);
    } finally {
      await removeFolder(folder);
    }
  }

  async #exportInThread(
    { signal, onStage, ...input }: MarkdownExportRequest,
    folder: string,
  ): Promise<MarkdownExportResult> {
    // A thread that was ended can't end what it started, and neither can one that goes with the application.
    const converters = new Map<number, () => void>();
    const thread = new WorkerClient<MarkdownExportCalls>(
      this.#entryPath ?? entryFile('main/workers/markdown-export'),
      {
        cancelGraceMs: CANCEL_GRACE_MS,
        thread: { env: environmentIn(folder), resourceLimits: THREAD_LIMITS },
      },
    );
    const onProgress = (message: MarkdownWorkerMessage) => {
      if (message.type === 'stage') onStage?.(message.stage);
      else if (message.active) converters.set(message.pid, endTreeAtExit(message.pid));
      else {
        converters.get(message.pid)?.();
        converters.delete(message.pid);
      }
    };
    const power = setInterval(() => {
      // A thread that is gone fails the export itself.
      thread.request('power', { suspended: taskPowerState.snapshot().suspended }).catch(() => undefined);
    }, POWER_MS);
    try {
      return await thread.request('export', input, { signal, onProgress });
    } catch (error) {
      throw failureOf(error);
    } finally {
      clearInterval(power);
      for (const [pid, forget] of converters) {
        endProcessTree(pid);
        forget();
      }
      await thread.dispose();
    }
  }
}

/** Whatever the thread and its programs write for a while goes into the folder of this export. */
function environmentIn(folder: string): Environment {
  return environmentWith({ MORVEK_APP_ROOT: getAppRoot(), TMPDIR: folder, TEMP: folder, TMP: folder });
}

/** What went wrong inside may quote the document, so it doesn't leave the thread. */
function failureOf(error: unknown): Error {
  if (isAbortError(error)) return createAbortError();
  if (codeOf(error) !== 'WORKER_LOST') {
    return failure('Markdown 后台处理未能完成，请保留审查进度后重试。');
  }
  const hasCrashed = (error as Error).cause instanceof Error;
  return hasCrashed ? failure('Markdown 后台任务无法启动，请重试。') : new Error('Markdown 后台任务提前结束');
}

const failure = (message: string) => new CodedError('MARKDOWN_WORKER_FAILED', message);
