import { useConfirmStore } from '#renderer/shell/confirm-store.ts';
import { type ToastType, useToastStore } from '#renderer/shell/toast-store.ts';
import type { BatchItem } from './batch-item.ts';

const FLOW_NOTICE_MS = 5000;

export function showToast(
  title: string,
  type: ToastType = 'success',
  code?: string,
  timeoutMs?: number,
): void {
  useToastStore().show({ type, title, code, timeoutMs });
}

/** What became of the review file. */
export function showFlowNotice(title: string, type: ToastType = 'success'): void {
  useToastStore().show({ type, title, timeoutMs: FLOW_NOTICE_MS });
}

export async function confirmRemoval({ file }: BatchItem): Promise<boolean> {
  const answer = await useConfirmStore().open({
    title: '请确认是否移除此文档',
    description: '移除后，这份文档将不再参与本轮批量审查。',
    confirmText: '确认移除',
    cancelText: '返回',
    variant: 'danger',
    icon: 'warning',
    details: [{ label: '文档', value: file.name }],
  });
  return answer === true;
}
