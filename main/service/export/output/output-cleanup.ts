// Takes back what an export has just written, when the user cancels the batch that it belonged to. A page can't have
// anything else deleted: only a successful export of its own, soon after it was made, and only once. Its pseudonym table
// stays: somebody may have copied or sent the file while it stood there.
import { rm } from 'node:fs/promises';
import { resolve } from 'node:path';
import type { ApplyAnswer } from '#bridge/contract/export.ts';
import { handle } from '#main/base/channels.ts';
import {
  type CompletedApplyReceipt,
  RECEIPT_LIFETIME_MS,
  type ServiceState,
} from '#main/service/service-state.ts';
import type { AppPage } from '#platform/types.ts';
import { codeOf } from '#shared/errors.ts';
import { trimmedTextOf } from '#shared/unknown-values.ts';

type Receipts = Pick<ServiceState, 'applyReceipts'>;

const comparable = (path: string) => resolve(path).toLowerCase();

const writtenBy = (answer: ApplyAnswer) => (answer.success ? [answer.outputPath] : (answer.leftPaths ?? []));

/** The last that wrote there: what an earlier export says of the name no longer holds. */
function receiptOf(path: string, { applyReceipts }: Receipts): CompletedApplyReceipt | undefined {
  return [...applyReceipts.values()].findLast(
    (entry): entry is CompletedApplyReceipt =>
      entry.state === 'completed' &&
      writtenBy(entry.receipt).some((written) => comparable(written) === comparable(path)),
  );
}

function mayBeTakenBack(
  { senderId, updatedAt, cleanupUsed, receipt }: CompletedApplyReceipt,
  page: Pick<AppPage, 'id'>,
): boolean {
  return (
    senderId === page.id &&
    !cleanupUsed &&
    Date.now() - updatedAt < RECEIPT_LIFETIME_MS &&
    receipt.success &&
    !receipt.result.preserveOnCancel
  );
}

export async function cleanUpOutputs(
  paths: unknown,
  page: Pick<AppPage, 'id'>,
  receipts: Receipts,
): Promise<number> {
  let cleaned = 0;
  for (const item of Array.isArray(paths) ? paths : []) {
    const path = trimmedTextOf(item);
    if (!path) continue;
    const entry = receiptOf(path, receipts);
    if (!entry?.receipt.success || !mayBeTakenBack(entry, page)) continue;
    // Before the deletion, so that a second request meanwhile finds nothing to delete.
    entry.cleanupUsed = true;
    try {
      // The receipt's own path: the page's may differ in its letters and name another file.
      await rm(entry.receipt.outputPath);
    } catch (error) {
      // The user has moved it: it is still somewhere.
      if (codeOf(error) === 'ENOENT') continue;
      entry.cleanupUsed = false;
      throw error;
    }
    cleaned += 1;
  }
  return cleaned;
}

export function registerCleanupChannel(state: Receipts): void {
  handle('desensitization:cleanup-paths', async (page, request) => ({
    success: true,
    cleaned: await cleanUpOutputs(request?.paths, page, state),
  }));
}
