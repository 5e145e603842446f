// The check of one row in all documents: which row shows it, and what the panel says about it.

import { useTimeoutFn } from '@vueuse/core';
import { ref, watch } from 'vue';
import type { ProjectPanelAudit, ProjectPanelRow } from './panel-contract.ts';

const NOTICE_MS = 5000;

/** A document that was not searched may hold a miss, so the result never hides it. */
function checkResultText({ rows, skippedFiles }: ProjectPanelAudit): string {
  const missed = rows.reduce((sum, row) => sum + row.missed, 0);
  const files = rows.filter((row) => row.missed > 0).length;
  const result = missed > 0 ? `检查完成，遗漏 ${missed} 处（${files} 个文件）` : '检查完成，未发现遗漏';
  const unread = new Set(skippedFiles.map(({ fileId }) => fileId)).size;
  return unread > 0 ? `${result}；另有 ${unread} 个文件未能完整检查` : result;
}

export function createRowCheck(audit: () => ProjectPanelAudit | null | undefined) {
  const activeKey = ref<string | null>(null);
  const notice = ref('');
  const hiding = useTimeoutFn(close, NOTICE_MS, { immediate: false });

  function close(): void {
    hiding.stop();
    notice.value = '';
  }

  /** Answers whether a check is to begin. */
  function toggle({ key, displayText }: ProjectPanelRow): boolean {
    close();
    activeKey.value = activeKey.value === key ? null : key;
    if (activeKey.value === null) return false;
    notice.value = `正在检查「${displayText}」…`;
    return true;
  }

  watch(audit, (current, previous) => {
    if (current && (current.key !== activeKey.value || current.loading || current.submitting)) return;
    // The owner has given the check up, and has said why.
    if (!current && previous?.key !== activeKey.value) return;
    close();
    if (!current) {
      activeKey.value = null;
      return;
    }
    notice.value = checkResultText(current);
    hiding.start();
  });

  return {
    activeKey,
    notice,
    close,
    toggle,
    auditOf: (key: string) => (key === activeKey.value && audit()?.key === key ? audit() : null),
  };
}
