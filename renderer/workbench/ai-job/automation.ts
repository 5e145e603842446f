// When the documents of a job are recognised, the export follows by itself, unless the user is to review them.

import { defineStore } from 'pinia';
import { computed, nextTick, watch } from 'vue';
import { isBeingDetected } from '../documents/batch-item.ts';
import { useDocuments } from '../documents/documents.ts';
import { useExport } from '../export/export.ts';
import { useAiJob } from './ai-job.ts';
import { reportAiJobStatistics } from './job-reports.ts';

export const useAiAutomation = defineStore('workbench-ai-automation', () => {
  const aiJob = useAiJob();
  const documents = useDocuments();
  const exporting = useExport();

  const isRecognising = computed(() =>
    documents.batchItems.some((item) => isBeingDetected(item) || item.detectStatus === 'queued'),
  );

  async function exportAtOnce(jobId: string): Promise<void> {
    if (aiJob.automatedAiJobIds.has(jobId)) return;
    aiJob.automatedAiJobIds.add(jobId);
    aiJob.aiAutomationRunning = true;
    try {
      await nextTick();
      await exporting.requestExport();
    } finally {
      // Whatever kept it from being handed over is now for the user to see.
      aiJob.aiAutomationRunning = false;
    }
  }

  async function continueAiAutomation(): Promise<void> {
    const job = aiJob.aiCollabJob;
    if (!job || !aiJob.isJobReviewed || job.status !== 'waiting_for_human_review') return;
    // The assistant can do without the numbers.
    await reportAiJobStatistics(false).catch(() => {});
    if (aiJob.aiAutomaticSecureReview) await exportAtOnce(job.jobId);
  }

  watch(isRecognising, (isBusy) => !isBusy && void continueAiAutomation());

  return { isRecognising, continueAiAutomation };
});
