// An export writes files, so it runs once for each request id. A page that missed the answer, because it was
// reloaded or its channel broke, fetches it here instead of exporting again.
import type { ApplyAnswer, ApplyResultAnswer } from '#bridge/contract/export.ts';
import type { AppPage } from '#platform/types.ts';
import { failureText } from '../failures/failure-answer.ts';
import { recordApplyReceipt, type ServiceState } from '../service-state.ts';

type Receipts = Pick<ServiceState, 'applyReceipts'>;

export async function runOnce(
  requestId: string,
  page: Pick<AppPage, 'id'>,
  state: Receipts,
  run: () => Promise<ApplyAnswer>,
): Promise<ApplyAnswer> {
  const known = state.applyReceipts.get(requestId);
  if (known && known.senderId !== page.id) {
    return { success: false, error: '导出任务编号冲突', errorCode: 'APPLY_REQUEST_ID_CONFLICT' };
  }
  if (known?.state === 'completed') return known.receipt;
  if (known) {
    return {
      success: false,
      error: '该导出任务仍在运行，请查询结果',
      errorCode: 'APPLY_ALREADY_RUNNING',
    };
  }
  const senderId = page.id;
  recordApplyReceipt(state, requestId, { state: 'running', senderId, updatedAt: Date.now() });
  // Whatever happens, the page must not wait for an export that has ended.
  const receipt = await run().catch(
    (error): ApplyAnswer => ({ success: false, error: failureText(error), errorCode: 'EXPORT_FAILED' }),
  );
  recordApplyReceipt(state, requestId, { state: 'completed', senderId, updatedAt: Date.now(), receipt });
  return receipt;
}

export function applyResultOf(
  requestId: unknown,
  page: Pick<AppPage, 'id'>,
  { applyReceipts }: Receipts,
): ApplyResultAnswer {
  const known = typeof requestId === 'string' ? applyReceipts.get(requestId.trim()) : undefined;
  if (!known || known.senderId !== page.id) return { state: 'unknown' };
  return known.state === 'completed' ? { state: 'completed', receipt: known.receipt } : { state: 'running' };
}
