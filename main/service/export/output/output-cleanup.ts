// Takes back what an export has just written, when the user cancels the batch that it belonged to. A page can't have
// anything else deleted: only a successful export of its own, soon after it was made, and only once.
import { rm } from 'node:fs/promises';
import { resolve } from 'node:path';
import { handle } from '#main/base/channels.ts';
import {
  type CompletedApplyReceipt,
  RECEIPT_LIFETIME_MS,
  type ServiceState,
} from '#main/service/service-state.ts';
import type { PseudonymMappingStore } from '#main/storage/pseudonym-tables/pseudonym-mapping-store.ts';
import type { AppPage } from '#platform/types.ts';
import { trimmedTextOf } from '#shared/unknown-values.ts';

type Receipts = Pick<ServiceState, 'applyReceipts'>;

const comparable = (path: string) => resolve(path).toLowerCase();

function isReceiptFor(path: string, page: Pick<AppPage, 'id'>, entry: CompletedApplyReceipt): boolean {
  const { senderId, updatedAt, cleanupUsed, receipt } = entry;
  return (
    senderId === page.id &&
    !cleanupUsed &&
    Date.now() - updatedAt < RECEIPT_LIFETIME_MS &&
    receipt.success &&
    !receipt.result.preserveOnCancel &&
    comparable(receipt.outputPath) === comparable(path)
  );
}

export async function cleanUpOutputs(
  paths: unknown,
  page: Pick<AppPage, 'id'>,
  { applyReceipts }: Receipts,
  tables: Pick<PseudonymMappingStore, 'withdrawSingle'>,
): Promise<number> {
  const given = Array.isArray(paths) ? paths : [];
  const tablePaths: string[] = [];
  let cleaned = 0;
  for (const item of given) {
    const path = trimmedTextOf(item);
    if (!path) continue;
    const entry = [...applyReceipts.values()].find(
      (receipt): receipt is CompletedApplyReceipt =>
        receipt.state === 'completed' && isReceiptFor(path, page, receipt),
    );
    if (!entry?.receipt.success) continue;
    // Before the deletion, so that a second request meanwhile finds nothing to delete.
    entry.cleanupUsed = true;
    try {
      // The receipt's own path: the page's may differ in its letters and name another file.
      await rm(entry.receipt.outputPath, { force: true });
    } catch (error) {
      entry.cleanupUsed = false;
      throw error;
    }
    cleaned += 1;
    const { pseudonymMappingPath } = entry.receipt;
    if (pseudonymMappingPath) tablePaths.push(pseudonymMappingPath);
  }
  // The versions of a document share a table, so that one which stays needs it.
  if (cleaned === given.length)
    for (const path of tablePaths) await tables.withdrawSingle(path).catch(() => undefined);
  return cleaned;
}

export function registerCleanupChannel(
  state: Receipts,
  tables: Pick<PseudonymMappingStore, 'withdrawSingle'>,
): void {
  handle('desensitization:cleanup-paths', async (page, request) => ({
    success: true,
    cleaned: await cleanUpOutputs(request?.paths, page, state, tables),
  }));
}
