// When the answer to a write is lost, nobody knows whether the file exists. It is never written a second time on a
// guess: the back end is asked for its receipt, and without one no export starts until the user has looked.
import { defineStore } from 'pinia';
import { ref } from 'vue';
import type { ApplyAnswer, DesensitizationApplyRequest } from '#bridge/contract/export.ts';
import { pelno } from '#renderer/shell/back-end.ts';
import { useConfirmStore } from '#renderer/shell/confirm-store.ts';
import { showToast } from '#renderer/workbench/documents/notices.ts';
import { codedError, codeOf } from '#shared/errors.ts';
import { sleep } from '#shared/sleep.ts';

export const WRITE_UNCONFIRMED = 'APPLY_RESULT_UNCONFIRMED';

const STORAGE_KEY = 'morvek:unconfirmed-apply-request-id';
const RECEIPT_QUERIES = 4;
const RECEIPT_PAUSE_MS = 500;
// channel was closed; IPC timeout
const isLostReply = (error: unknown) => codeOf(error) === 'BRIDGE_CLOSED';

/** Without its storage the block still holds for as long as the page lives. */
function withStorage<Value>(use: (storage: Storage) => Value): Value | null {
  try {
    return use(localStorage);
  } catch {
    return null;
  }
}

async function receiptOf(requestId: string): Promise<ApplyAnswer | null> {
  const answer = await pelno().desensitization.getApplyResult({ requestId });
  return answer.state === 'completed' ? answer.receipt : null;
}

export const useUnconfirmedWrite = defineStore('export-unconfirmed-write', () => {
  /** The id of the request. */
  const unconfirmedApply = ref(withStorage((storage) => storage.getItem(STORAGE_KEY)) || null);
  const unconfirmedApplyChecking = ref(false);

  function setBlock(requestId: string | null): void {
    unconfirmedApply.value = requestId;
    withStorage((storage) =>
      requestId ? storage.setItem(STORAGE_KEY, requestId) : storage.removeItem(STORAGE_KEY),
    );
  }

  async function confirmLostApplyReply(requestId: string): Promise<ApplyAnswer> {
    for (let query = 1; query <= RECEIPT_QUERIES; query++) {
      const receipt = await receiptOf(requestId).catch(() => null);
      if (receipt) return receipt;
      if (query < RECEIPT_QUERIES) await sleep(RECEIPT_PAUSE_MS);
    }
    setBlock(requestId);
    throw codedError(WRITE_UNCONFIRMED, '文件写入结果尚未确认，请勿重复导出；请先检查输出目录及任务记录');
  }

  async function applyOnce(request: DesensitizationApplyRequest, requestId: string): Promise<ApplyAnswer> {
    try {
      return await pelno().desensitization.apply({ ...request, requestId });
    } catch (error) {
      if (!isLostReply(error)) throw error;
      return confirmLostApplyReply(requestId);
    }
  }

  async function recheckUnconfirmedApply(): Promise<void> {
    if (!unconfirmedApply.value || unconfirmedApplyChecking.value) return;
    unconfirmedApplyChecking.value = true;
    try {
      const receipt = await receiptOf(unconfirmedApply.value);
      if (!receipt) return showToast('写入结果仍未确认，请勿重复导出；可稍后再次核对', 'warning');
      setBlock(null);
      if (receipt.success) showToast('已核对：文件写入完成，请检查输出目录中的实际产物');
      else showToast('已核对：本次文件写入失败，可以重新导出', 'warning');
    } catch {
      showToast('暂时无法连接写入任务，请稍后重新核对', 'warning');
    } finally {
      unconfirmedApplyChecking.value = false;
    }
  }

  async function releaseUnconfirmedApplyBlock(): Promise<void> {
    const answer = await useConfirmStore().open({
      title: '确认已人工核对输出目录',
      description:
        '软件仍无法确认上一笔写入是否完成。请先检查输出目录及目标文件；解除限制后重新导出可能产生重复文件。是否已完成核对？',
      confirmText: '已核对，解除限制',
      cancelText: '继续核对',
      icon: 'warning',
    });
    if (answer === true) setBlock(null);
  }

  return {
    unconfirmedApply,
    unconfirmedApplyChecking,
    applyOnce,
    recheckUnconfirmedApply,
    releaseUnconfirmedApplyBlock,
  };
});
