// Gives every operation on a table its progress events, its cancellation, and a receipt for a page that missed the
// answer.
import type {
  TableAnswer,
  TableFailure,
  TableOperation,
  TableOperationStatus,
} from '#bridge/contract/excel.ts';
import { sendToPage } from '#main/base/channels.ts';
import { TABLE_CANCELLED_TEXT } from '#main/tables/table-limits.ts';
import type { TableOperationTask } from '#main/tables/table-task.ts';
import type { AppPage } from '#platform/types.ts';
import { throwIfAborted } from '#shared/abort-error.ts';
import type { TableOperationProgress } from '#shared/tables/table-queries.ts';
import { textOf } from '#shared/unknown-values.ts';
import { tableFailureOf } from './table-failures.ts';

const KEPT_RECEIPTS = 128;
const MAX_REQUEST_ID = 128;

export interface TableTask extends Required<TableOperationTask> {
  /** Set by the handler once its effect can't be taken back: a cancellation then comes too late. */
  committed: boolean;
}

interface Receipt {
  controller: AbortController;
  promise: Promise<TableAnswer>;
  answer?: TableAnswer;
}

export function requestIdOf(request: TableOperation | undefined): string {
  return textOf(request?.requestId).slice(0, MAX_REQUEST_ID);
}

const keyOf = (page: AppPage, request: TableOperation) => `${page.id}:${requestIdOf(request)}`;

export class TableOperations {
  /** The oldest first. */
  readonly #receipts = new Map<string, Receipt>();

  /** Never rejects. A result with a `success` of its own keeps it. */
  run<Result extends object>(
    page: AppPage,
    request: TableOperation,
    work: (task: TableTask) => Result | Promise<Result>,
  ): Promise<TableAnswer<Result>> {
    const requestId = requestIdOf(request);
    const key = keyOf(page, request);
    const earlier = this.#receipts.get(key);
    if (earlier) return earlier.promise as Promise<TableAnswer<Result>>;

    const controller = new AbortController();
    const stopWatching = page.onGone(() => controller.abort());
    const onProgress = (progress: TableOperationProgress) => {
      if (requestId) sendToPage(page, 'excel:operation-progress', { ...progress, requestId });
    };
    const promise = answerOf(work, { signal: controller.signal, onProgress, committed: false }).finally(
      stopWatching,
    );
    if (requestId) this.#keep(key, { controller, promise });
    return promise;
  }

  cancel(page: AppPage, request: TableOperation): void {
    this.#receipts.get(keyOf(page, request))?.controller.abort();
  }

  statusOf(page: AppPage, request: TableOperation): TableOperationStatus {
    const receipt = this.#receipts.get(keyOf(page, request));
    if (!receipt) return { success: false, errorCode: 'TABLE_RECEIPT_UNKNOWN' };
    const { answer } = receipt;
    return answer
      ? { success: true, state: 'completed', receipt: answer }
      : { success: true, state: 'running' };
  }

  #keep(key: string, receipt: Receipt): void {
    this.#receipts.set(key, receipt);
    void receipt.promise.then((answer) => {
      if (this.#receipts.size > KEPT_RECEIPTS) {
        const oldest = [...this.#receipts].find(([, other]) => other.answer);
        if (oldest) this.#receipts.delete(oldest[0]);
      }
      receipt.answer = answer;
    });
  }
}

async function answerOf<Result extends object>(
  work: (task: TableTask) => Result | Promise<Result>,
  task: TableTask,
): Promise<({ success: true } & Result) | TableFailure> {
  try {
    const result = await work(task);
    if (!task.committed) throwIfAborted(task.signal, TABLE_CANCELLED_TEXT);
    return { success: true, ...result };
  } catch (error) {
    return tableFailureOf(error);
  }
}
