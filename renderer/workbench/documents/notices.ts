import { type ToastType, useToastStore } from '#renderer/shell/toast-store.ts';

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
