// Nothing of a job happens before the user has said yes to it.

import { defineStore } from 'pinia';
import { ref } from 'vue';
import { pelno } from '#renderer/shell/back-end.ts';
import type { AiCollabJobView } from '#shared/aicollab/job-view.ts';
import { messageOf } from '#shared/errors.ts';
import { useDocuments } from '../documents/documents.ts';
import { showToast } from '../documents/notices.ts';
import { useFormerCopies } from '../export/hand-over/former-copies.ts';
import { useActiveReview } from '../hosting/active-review.ts';
import { isDelivered, useAiJob } from '../job/ai-job.ts';
import { aiText, callerOf } from '../job/texts.ts';
import { isInRestore, useRestoreRounds } from './restore-rounds.ts';

export const useAiAuthorisation = defineStore('workbench-ai-authorisation', () => {
  const aiJob = useAiJob();
  const documents = useDocuments();
  const activeReview = useActiveReview();
  const formerCopies = useFormerCopies();

  const aiCollabBusy = ref(false);
  const aiCollabError = ref('');
  const allowSanitizedOutputOverride = ref(false);
  const allowRestoredOutputOverride = ref(false);

  /** For the question about another job: a yes to one is none to the next. */
  function reset(): void {
    aiCollabError.value = '';
    allowSanitizedOutputOverride.value = false;
    allowRestoredOutputOverride.value = false;
  }

  async function whileBusy(failure: string, answer: (job: AiCollabJobView) => Promise<void>): Promise<void> {
    const job = aiJob.aiCollabJob;
    if (!job || aiCollabBusy.value) return;
    aiCollabBusy.value = true;
    aiCollabError.value = '';
    try {
      await answer(job);
    } catch (error) {
      aiCollabError.value = messageOf(error, failure);
    } finally {
      aiCollabBusy.value = false;
    }
  }

  async function authorizeAiCollabJob(): Promise<void> {
    const failure = aiText('dashboard.aiCollabAuthorizationFailed');
    let authorised: AiCollabJobView | undefined;
    await whileBusy(failure, async ({ jobId, workflow }) => {
      const authorization = {
        allowRedactionPath: true,
        allowRestorePath: true,
        allowSanitizedDelivery: true,
        autoEnterReview: true,
        createExchangeFolder: true,
        autoRestoreAfterValidation: workflow === 'secure_review',
        allowSanitizedOutputOverride: allowSanitizedOutputOverride.value,
        allowRestoredOutputOverride: allowRestoredOutputOverride.value,
      };
      const answer = await pelno().aiCollab.authorize({ jobId, authorization });
      if (!answer.success || !answer.job) throw new Error((!answer.success && answer.error) || failure);
      authorised = answer.job;
      // Whoever agrees to go on with an earlier job gets that one, and the question is settled.
      if (answer.job.jobId !== jobId) aiJob.letGo(jobId);
    });
    if (authorised) await aiJob.handleAiCollabJob(authorised);
  }

  const rejectAiCollabJob = () => {
    const failure = aiText('dashboard.aiCollabCancelFailed');
    return whileBusy(failure, async (job) => {
      await activeReview.settled();
      activeReview.syncActiveReviewIntoItem();
      const corrected = formerCopies.correctedIn(job, documents.batchItems);
      const answer = await pelno().aiCollab.cancel({ jobId: job.jobId });
      if (!answer.success) throw new Error(answer.error || failure);
      void formerCopies.tellOfCalledOff(answer.job, corrected);
      // The back end has announced the cancelled job meanwhile, and the next one may be in hand already. Of a single
      // document of a batch it says nothing, and its restore would come up again.
      useRestoreRounds().forget(job.jobId);
      aiJob.letGo(job.jobId);
      const toast = isDelivered(job) || isInRestore(job) ? 'Cancelled' : 'Rejected';
      showToast(aiText(`dashboard.aiCollab${toast}Toast`, { caller: callerOf(job) }), 'warning');
    });
  };

  return {
    aiCollabBusy,
    aiCollabError,
    allowSanitizedOutputOverride,
    allowRestoredOutputOverride,
    reset,
    authorizeAiCollabJob,
    rejectAiCollabJob,
  };
});
