import { defineStore } from 'pinia';
import { computed, ref, shallowRef } from 'vue';
import type { DesensitizationProgressEvent } from '#bridge/contract/detection.ts';
import { pelno } from '#renderer/shell/back-end.ts';
import { pageId } from '#renderer/shell/page-id.ts';
import { exportProgressText, exportWaitHint, WORKING_TEXT } from './progress-texts.ts';

export const EXPORT_STEPS = ['生成文件', '写入保存', '完成'];

/** Which document of a batch is in hand. */
export interface BatchPosition {
  fileName: string;
  number: number;
  total: number;
}

/** What the overlay shows while files are written, and its cancel. */
export const useExportProgress = defineStore('export-progress', () => {
  const exportBusy = ref(false);
  const cancelRequested = ref(false);
  const position = shallowRef<BatchPosition | null>(null);
  const exportStepIndex = ref(0);
  const stageText = ref('');
  const silentSeconds = ref(0);

  let requestId: string | null = null;
  let stopRequest: AbortController | null = null;
  let sequence = 0;
  let lastReportAt = 0;

  const exportOverlayText = computed(() => {
    const name = position.value?.fileName;
    if (cancelRequested.value) {
      return name ? `正在取消“${name}”导出，并返回批量审查…` : '正在取消导出并返回审查…';
    }
    return stageText.value || (name ? `正在导出 ${name}…` : WORKING_TEXT);
  });
  const waitHint = computed(() => exportWaitHint(silentSeconds.value));

  function heardFromBackEnd(): void {
    lastReportAt = Date.now();
    silentSeconds.value = 0;
  }

  function onProgress(event: DesensitizationProgressEvent): void {
    if (event.requestId !== requestId || (event.sequence ?? 0) <= sequence) return;
    sequence = event.sequence ?? 0;
    heardFromBackEnd();
    if (event.type === 'heartbeat') return;
    if (event.stage === 'write') exportStepIndex.value = 1;
    stageText.value = exportProgressText(event);
  }

  /** For a write that reports on a channel of its own. */
  function reportStage(text: string): void {
    heardFromBackEnd();
    stageText.value = text;
  }

  function beginDocument(next: BatchPosition | null): void {
    position.value = next;
    exportStepIndex.value = 0;
    stageText.value = '';
    heardFromBackEnd();
  }

  /** Shows the overlay for as long as the work takes. */
  async function whileExporting<Result>(work: () => Promise<Result>): Promise<Result> {
    const stopListening = pelno().desensitization.onProgress((_record, event) => onProgress(event));
    const clock = setInterval(() => {
      silentSeconds.value = requestId ? Math.floor((Date.now() - lastReportAt) / 1000) : 0;
    }, 1000);
    beginDocument(null);
    cancelRequested.value = false;
    exportBusy.value = true;
    try {
      return await work();
    } finally {
      exportBusy.value = false;
      clearInterval(clock);
      stopListening();
    }
  }

  /** Gives one write its id, by which it is followed and can be cancelled. */
  async function followRequest<Result>(
    write: (requestId: string, signal: AbortSignal) => Promise<Result>,
  ): Promise<Result> {
    requestId = pageId('apply', 12);
    stopRequest = new AbortController();
    if (cancelRequested.value) stopRequest.abort();
    sequence = 0;
    heardFromBackEnd();
    try {
      return await write(requestId, stopRequest.signal);
    } finally {
      requestId = null;
    }
  }

  function cancelExport(): void {
    if (!exportBusy.value || cancelRequested.value) return;
    cancelRequested.value = true;
    stopRequest?.abort();
    // Should this not arrive, the document in hand is finished and the export stops after it.
    if (requestId) {
      pelno()
        .desensitization.cancel({ requestId })
        .catch(() => {});
    }
  }

  return {
    exportBusy,
    cancelRequested,
    position,
    exportStepIndex,
    exportOverlayText,
    waitHint,
    whileExporting,
    beginDocument,
    followRequest,
    reportStage,
    cancelExport,
  };
});
