// A job that runs by itself stands still while the user is asked something, and he may be looking at the assistant's
// window. The assistant is told, so that it can tell him.

import { useTimeoutFn } from '@vueuse/core';
import { computed, watch } from 'vue';
import { pelno } from '#renderer/shell/back-end.ts';
import { useConfirmStore } from '#renderer/shell/confirm-store.ts';
import { usePasswordGate } from '../documents/password-gate.ts';
import { useReadableTexts } from '../export/settings/readable-texts.ts';
import { useRouting } from '../intake/routes/routing.ts';
import { useAiJob } from '../job/ai-job.ts';
import { useReviewFileDialogs } from '../review-file/dialogs.ts';

/** Some questions are answered at once. */
const DELAY_MS = 1000;

export function reportQuestions(): void {
  const { holdRecognition, clearRecognitionHold } = pelno().aiCollab;
  const aiJob = useAiJob();
  const confirm = useConfirmStore();
  const passwordGate = usePasswordGate();
  const readableTexts = useReadableTexts();
  const routing = useRouting();
  const reviewFiles = useReviewFileDialogs();

  const isAsked = () =>
    confirm.active !== null ||
    passwordGate.open ||
    readableTexts.question !== null ||
    routing.passwords.rows.length > 0 ||
    reviewFiles.shown === 'recovery';
  const askedFor = computed(() => {
    const job = aiJob.aiCollabJob;
    const isRunning = aiJob.aiAutomaticSecureReview && job?.status === 'waiting_for_human_review';
    return isRunning && isAsked() ? job.jobId : null;
  });
  let toldOf: string | null = null;
  const { start, stop } = useTimeoutFn(
    () => {
      toldOf = askedFor.value;
      if (toldOf) holdRecognition({ jobId: toldOf, hold: { reason: 'user_is_asked' } }).catch(() => {});
    },
    DELAY_MS,
    { immediate: false },
  );
  watch(askedFor, (jobId) => {
    stop();
    if (toldOf) clearRecognitionHold({ jobId: toldOf }).catch(() => {});
    toldOf = null;
    if (jobId) start();
  });
}
