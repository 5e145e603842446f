// The short message above a document.
import { refAutoReset } from '@vueuse/core';
import { computed, type Ref, shallowRef, watch } from 'vue';
import type { ToolbarStatusResult } from '../components/toolbar/toolbar-types.ts';
import { deletedText } from './undo-texts.ts';

export const NOTICE_MS = 5000;

interface Needs {
  /** Counts what the user does. */
  changes: Readonly<Ref<number>>;
  undo(): unknown;
}

export function useNotice({ changes, undo }: Needs) {
  const notice = refAutoReset('', NOTICE_MS);
  const isDeletionLast = shallowRef(false);
  watch([notice, changes], () => (isDeletionLast.value = false), { flush: 'sync' });

  /** To be called after the deletion. The button goes once it would take back something else. */
  function tellDeleted(count: number): void {
    notice.value = deletedText(count);
    isDeletionLast.value = true;
  }

  const noticeStatus = computed((): ToolbarStatusResult | null => {
    if (!notice.value) return null;
    const wayBack = isDeletionLast.value && { undo, undoLabel: '撤销删除' };
    return { kind: 'success', text: notice.value, ...wayBack };
  });

  return { notice, noticeStatus, tellDeleted };
}
