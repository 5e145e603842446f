// Requests that can run for minutes: the computer stays awake for them, the page that waits for them isn't slowed
// down, and they end when the user, a closed window or the end of the application says so.
import type { CancelAnswer } from '#bridge/contract/detection.ts';
import type { RequestArgs, RequestChannel } from '#bridge/contract.ts';
import { handle, sendToPage } from '#main/base/channels.ts';
import { TaskPowerLeases } from '#main/base/task-power-leases.ts';
import { powerSaveBlocker } from '#platform/power.ts';
import type { AppPage, ChannelHandlers, Unsubscribe } from '#platform/types.ts';
import { trimmedTextOf } from '#shared/unknown-values.ts';
import { createTaskCancelledError } from './task-cancellation.ts';

/** Runs long calls under the shared lease and keeps their pages at full speed meanwhile. */
export class LongTaskRunner {
  readonly #leases: TaskPowerLeases;
  readonly #pages = new Map<AppPage, { running: number; wasThrottled: boolean }>();

  constructor(leases: TaskPowerLeases) {
    this.#leases = leases;
  }

  async run<T>(page: AppPage, task: () => Promise<T>): Promise<T> {
    let entry = this.#pages.get(page);
    if (!entry) {
      entry = { running: 0, wasThrottled: page.window.backgroundThrottling };
      this.#pages.set(page, entry);
      page.window.backgroundThrottling = false;
    }
    entry.running += 1;
    try {
      return await this.#leases.run(task);
    } finally {
      entry.running -= 1;
      if (entry.running === 0) {
        this.#pages.delete(page);
        if (!page.isGone) page.window.backgroundThrottling = entry.wasThrottled;
      }
    }
  }
}

const SLEEPS_DURING_WORK = process.platform === 'win32' || process.platform === 'darwin';

/** The one lease object of the process, so that overlapping tasks hold a single blocker. */
const longTaskPowerLeases = new TaskPowerLeases(powerSaveBlocker);

const runner = new LongTaskRunner(longTaskPowerLeases);

export function handleLongTask<Channel extends RequestChannel>(
  channel: Channel,
  handler: ChannelHandlers[Channel],
): Unsubscribe {
  if (!SLEEPS_DURING_WORK) return handle(channel, handler);
  const longHandler = (page: AppPage, ...args: RequestArgs<Channel>) =>
    runner.run(page, async () => handler(page, ...args));
  return handle(channel, longHandler as ChannelHandlers[Channel]);
}

interface RuntimeRuleUpdate {
  entityType: string;
  pattern: string;
  ruleType: 'whitelist';
}

export interface RuntimeRuleEngine {
  applyRuntimeRuleUpdate(
    update: RuntimeRuleUpdate,
  ): RuntimeRuleOutcome | undefined | Promise<RuntimeRuleOutcome | undefined>;
}

interface RuntimeRuleOutcome {
  success: boolean;
  added?: boolean;
  whitelistApplied?: number;
}

/** A long request that can be cancelled. */
export interface RunningRequest {
  kind: 'detect-only' | 'docx-image-ocr' | 'apply';
  controller: AbortController;
  sender: AppPage;
  fileName?: string;
  /** Files to delete when the request ends aborted. */
  cleanupPaths: Set<string>;
  sessionId?: string;
  /** There once the request has prepared it. */
  engine?: RuntimeRuleEngine;
  /** There while a PDF is searched. For good: a later request checks the pages that are left. */
  pauseSealDetection?(): void;
}

/** By request id. */
export type RequestRegistry = Map<string, RunningRequest>;

/** Aborts the running requests of a page, or of every page, and answers how many it reached. */
export function cancelRequests(
  requests: RequestRegistry,
  page: AppPage | undefined,
  reason = '渲染进程已退出',
): number {
  let canceled = 0;
  for (const { sender, controller } of requests.values()) {
    if ((page && sender !== page) || controller.signal.aborted) continue;
    controller.abort(createTaskCancelledError(reason));
    canceled += 1;
  }
  return canceled;
}

export function cancelRequest(requests: RequestRegistry, id: unknown): CancelAnswer {
  const requestId = trimmedTextOf(id);
  if (!requestId) return { success: false, error: '缺少 requestId' };
  const request = requests.get(requestId);
  if (!request) return { success: true, canceled: false, requestId };
  const error = createTaskCancelledError();
  request.controller.abort(error);
  try {
    sendToPage(request.sender, 'desensitization:progress', {
      requestId,
      fileName: request.fileName ?? '',
      type: 'canceled',
      stage: 'canceled',
      percent: 0,
      message: error.message,
    });
  } catch {
    // The page may have gone while its request was being cancelled.
  }
  return { success: true, canceled: true, requestId };
}

export function registerCancelChannel(requests: RequestRegistry): void {
  handle('desensitization:cancel', (_page, request) => cancelRequest(requests, request?.requestId));
}
