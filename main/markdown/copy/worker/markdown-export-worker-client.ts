// Markdown exports run one after the other, each in a thread and a temporary folder of its own: nothing of a document
// outlives its export, however that ends.

import { entryFile } from '#main/base/app-entry.ts';
import { oneAtATime } from '#main/base/one-at-a-time.ts';
import { getAppRoot } from '#main/base/paths.ts';
import { endProcessTree, endTreeAtExit } from '#main/base/process-tree.ts';
import { taskPowerState } from '#main/base/task-power-state.ts';
import { inWorkFolder, temporaryFilesIn } from '#main/base/work-folders.ts';
import { WorkerClient } from '#main/base/worker-client.ts';
import { environmentWith } from '#platform/environment.ts';
import { createAbortError, isAbortError, throwIfAborted } from '#shared/abort-error.ts';
import { CodedError, codeOf } from '#shared/errors.ts';
import type { MarkdownExportRequest, MarkdownExportResult } from '../records/export-request.ts';
import type { MarkdownExportCalls, MarkdownWorkerMessage } from './markdown-export-worker.ts';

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
    const { signal, maskedFile } = request;
    // It may fail before the export has its turn.
    maskedFile?.catch(() => undefined);
    return new Promise((resolve, reject) => {
      throwIfAborted(signal);
      // One that waits for its turn is cancelled at once.
      const leave = () => reject(createAbortError());
      signal?.addEventListener('abort', leave);
      const run = async () => {
        signal?.removeEventListener('abort', leave);
        throwIfAborted(signal);
        // The answer doesn't wait for a large heap to be torn down, but the next export does.
        return inWorkFolder((folder) => this.#exportInThread(request, folder, resolve));
      };
      this.#inTurn(run).then(resolve, reject);
    });
  }

  async #exportInThread(
    { signal, onStage, maskedFile, ...input }: MarkdownExportRequest,
    folder: string,
    answer: (result: MarkdownExportResult) => void,
  ): Promise<MarkdownExportResult> {
    // A thread that was ended can't end what it started, and neither can one that goes with the application.
    const converters = new Map<number, () => void>();
    const thread = new WorkerClient<MarkdownExportCalls>(
      this.#entryPath ?? entryFile('main/workers/markdown-export'),
      {
        cancelGraceMs: CANCEL_GRACE_MS,
        // Whatever the thread and its programs write for a while goes into the folder of this export.
        thread: {
          env: environmentWith({ MORVEK_APP_ROOT: getAppRoot(), ...temporaryFilesIn(folder) }),
          resourceLimits: THREAD_LIMITS,
        },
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
      const sendFile = async () => thread.request('maskedFile', await maskedFile);
      const [result] = await Promise.all([
        thread.request('export', input, { signal, onProgress }),
        // A document that can't be masked gets no copy.
        sendFile(),
      ]);
      answer(result);
      return result;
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
