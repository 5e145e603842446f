// Notices that the text recognition cannot run: when the workbench starts, or when a detection fails on it.
import { defineStore } from 'pinia';
import { shallowRef } from 'vue';
import { pelno } from '#renderer/shell/back-end.ts';
import { messageOf } from '#shared/errors.ts';
import { sleep } from '#shared/sleep.ts';
import type { OcrTrouble } from './diagnostic-copy.ts';

/** A later answer would interrupt somebody who is already at work. */
const HEALTH_CHECK_MS = 5000;
/** OCR-INIT-1, at the end of the text, where the user finds it too. */
const START_CODE = /OCR-INIT-[A-Z0-9_-]+/;

export const useOcrTrouble = defineStore('workbench-ocr-trouble', () => {
  const shown = shallowRef<OcrTrouble | null>(null);

  async function checkHealth(): Promise<void> {
    const answer = await Promise.race([pelno().ocr.healthCheck(), sleep(HEALTH_CHECK_MS)]).catch(
      () => undefined,
    );
    if (!answer || answer.available) return;
    shown.value = {
      mode: 'health-check',
      errorCode: 'OCR-INIT-PRECHECK',
      diagnosticSummary: answer.diagnosticSummary ?? '',
    };
  }

  /** false: the failure is of another kind. */
  function explain(error: unknown): boolean {
    const errorCode = START_CODE.exec(messageOf(error))?.[0];
    if (!errorCode) return false;
    shown.value = { mode: 'runtime-error', errorCode, diagnosticSummary: '' };
    return true;
  }

  return { shown, checkHealth, explain };
});
