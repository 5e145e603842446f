// Links of a Word document, which the user opens outside the application.
import { pelno } from '#renderer/shell/back-end.ts';
import { useConfirmStore } from '#renderer/shell/confirm-store.ts';
import { useToastStore } from '#renderer/shell/toast-store.ts';
import type { Masking } from './masking.ts';

/** With the Chinese that an address mostly holds encoded, but without signs that would reorder it on the screen. */
function readable(address: string): string {
  try {
    return decodeURI(address).replace(/[\p{C}\p{Z}]/gu, encodeURIComponent);
  } catch {
    return address;
  }
}

export function useDocumentLinks(masking: Masking) {
  const confirmStore = useConfirmStore();
  const toast = useToastStore();
  return async (address: string): Promise<void> => {
    // It may hold what the preview masks.
    if (masking.isPreviewMode.value) {
      toast.info('预览中不显示链接的原始地址，请返回审查后再打开');
      return;
    }
    const answer = await confirmStore.open({
      title: address.startsWith('mailto:') ? '用邮件程序打开此链接？' : '用浏览器打开此链接？',
      description: '地址将原样交给对方，其中可能含有案件信息。',
      details: [{ label: '完整地址', value: readable(address) }],
      confirmText: '打开',
    });
    if (answer === true) pelno().openExternal(address);
  };
}
