// Follows the back end's record of the visual checks of one PDF, and has the open pages checked again.

import { refAutoReset, useIntervalFn } from '@vueuse/core';
import { computed, onScopeDispose, shallowRef, watch } from 'vue';
import type { VisualCheckMatrix, VisualType } from '#bridge/contract/visual-check.ts';
import { pelno } from '#renderer/shell/back-end.ts';
import { sha256 } from '#renderer/shell/sha256.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { messageOf } from '#shared/errors.ts';
import {
  IDLE_BAR,
  type SupplementRun,
  type VisualBarView,
  visualCheckBarView,
  visualCheckPagesToRetry,
} from './bar-view.ts';

const POLL_MS = 800;
const DONE_NOTICE_MS = 5000;
const NO_ANSWER = '识别组件未响应，已有审查结果保留';

type Bytes = Uint8Array | ArrayBuffer;

export const visualIdOfDigest = (sha256: string): string => `vc_${sha256.slice(0, 16)}`;

/** The back end derives the same from the same bytes. */
async function visualDocumentId(bytes: Bytes): Promise<string> {
  return visualIdOfDigest(await sha256(bytes));
}

interface Needs {
  pdfBuffer(): Bytes | null | undefined;
  /** Answers how many of them were new. */
  absorbMergedCandidates(matches: readonly PIIMatch[]): number;
}

export function useVisualCheckStatus({ pdfBuffer, absorbMergedCandidates }: Needs) {
  const docId = shallowRef<string | null>(null);
  const matrix = shallowRef<VisualCheckMatrix | null>(null);
  const run = shallowRef<SupplementRun | null>(null);
  const done = refAutoReset('', DONE_NOTICE_MS);
  const error = shallowRef('');
  /** The warning that the user has closed. Another one shows again. */
  const dismissed = shallowRef('');
  const panelOpen = shallowRef(false);
  let isPolling = false;

  const barView = computed((): VisualBarView => {
    if (error.value) return { kind: 'error', message: error.value };
    if (done.value) return { kind: 'done', message: done.value };
    const view = visualCheckBarView(matrix.value, run.value);
    return view.message === dismissed.value ? IDLE_BAR : view;
  });

  async function poll(): Promise<void> {
    const [id, runBefore] = [docId.value, run.value];
    if (!id || isPolling) return;
    isPolling = true;
    const answer = await pelno()
      .desensitization.visualCheckMatrixGet({ docId: id })
      .catch(() => undefined);
    isPolling = false;
    // A question that failed takes no warning away.
    if (!answer?.success || id !== docId.value || runBefore !== run.value) return;
    if (JSON.stringify(answer.matrix) !== JSON.stringify(matrix.value)) matrix.value = answer.matrix;
  }

  watch(
    pdfBuffer,
    async (bytes) => {
      docId.value = matrix.value = run.value = null;
      done.value = error.value = dismissed.value = '';
      panelOpen.value = false;
      const id = bytes ? await visualDocumentId(bytes).catch(() => null) : null;
      if (bytes !== pdfBuffer()) return;
      docId.value = id;
      await poll();
    },
    { immediate: true },
  );
  useIntervalFn(poll, POLL_MS);
  onScopeDispose(() => (run.value = null));

  function dismissNotice(): void {
    done.value = error.value = '';
    dismissed.value = visualCheckBarView(matrix.value).message;
  }

  function cancelType(type: VisualType): void {
    if (docId.value && run.value)
      pelno()
        .desensitization.visualCheckCancelType({ docId: docId.value, types: [type] })
        .catch(() => {});
  }

  function openPanel(): void {
    done.value = error.value = '';
    panelOpen.value = true;
  }

  /** Answers the findings that came too late for this view. The back end counts their pages as checked. */
  async function runSupplement(chosen: readonly VisualType[]): Promise<PIIMatch[]> {
    const [id, bytes] = [docId.value, pdfBuffer()];
    const openPagesOf = (type: VisualType) => visualCheckPagesToRetry(matrix.value, type);
    const types = chosen.filter((type) => openPagesOf(type).length > 0);
    panelOpen.value = false;
    if (!id || !bytes || run.value || types.length === 0) return [];
    const pages = [...new Set(types.flatMap(openPagesOf))].sort((a, b) => a - b);
    const current = { types, matrix: matrix.value };
    done.value = error.value = dismissed.value = '';
    run.value = current;
    const answer = await pelno()
      .desensitization.visualCheckRetry({ docId: id, types, pages, pdfBuffer: bytes })
      .catch((cause) => ({ success: false as const, error: messageOf(cause, NO_ANSWER), matrix: undefined }));
    if (run.value !== current) return answer.success ? answer.mergedMatches : [];
    run.value = null;
    matrix.value = answer.matrix ?? matrix.value;
    if (!answer.success) {
      error.value = answer.error || NO_ANSWER;
      return [];
    }
    const count = absorbMergedCandidates(answer.mergedMatches);
    // With pages that failed again or were cancelled, the warning stays.
    if (types.every((type) => openPagesOf(type).length === 0))
      done.value = count > 0 ? `全文检查完成，新增 ${count} 处候选。` : '检查完成，未发现新的敏感图像';
    return [];
  }

  return { matrix, barView, panelOpen, cancelType, openPanel, runSupplement, dismissNotice };
}
