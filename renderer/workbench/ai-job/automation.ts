// When the documents of a job are recognised, the export follows by itself, unless the user is to review them.

import { defineStore } from 'pinia';
import { computed, nextTick, watch } from 'vue';
import { orgExemptedEntities } from '#renderer/review/model/org-exemption.ts';
import { useConfirmStore } from '#renderer/shell/confirm-store.ts';
import { type BatchItem, isBeingDetected } from '../documents/batch-item.ts';
import { useDocuments } from '../documents/documents.ts';
import { useExport } from '../export/export.ts';
import { reportAiJobStatistics } from '../export/hand-over/job-reports.ts';
import { useAiJob } from '../job/ai-job.ts';
import { useOrgExemptions } from '../job/org-exemptions.ts';
import { resolveItemProfile } from '../job/profile-in-force.ts';
import { getItemEntities } from '../kinds/item-facts.ts';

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

  function isUnmasked(item: BatchItem): boolean {
    const entities = getItemEntities(item);
    const profile = resolveItemProfile(item);
    const readable = orgExemptedEntities(entities, item.documentText, profile, useOrgExemptions().inForce);
    return item.detectStatus === 'ready' && readable.length === entities.length;
  }

  /** Nothing in such a document is masked: it would leave as it is, and a scan that nobody could read looks the same. */
  async function mayLeaveUnmasked(): Promise<boolean> {
    const unmasked = documents.batchItems.filter(isUnmasked);
    if (unmasked.length === 0) return true;
    const caller = aiJob.aiCallerName;
    const answer = await useConfirmStore().open({
      title: '没有识别到敏感信息',
      description: `以下文档将按原文交给 ${caller}。请先检查其中是否有需要脱敏的内容。`,
      details: unmasked.map(({ file }) => ({ label: '文档', value: file.name })),
      confirmText: '按原文交付',
      cancelText: '先检查',
      variant: 'warning',
      icon: 'warning',
    });
    return answer === true;
  }

  async function continueAiAutomation(): Promise<void> {
    const job = aiJob.aiCollabJob;
    if (!job || !aiJob.isJobReviewed || job.status !== 'waiting_for_human_review') return;
    // The assistant can do without the numbers.
    await reportAiJobStatistics(false).catch(() => {});
    if (!aiJob.aiAutomaticSecureReview || aiJob.automatedAiJobIds.has(job.jobId)) return;
    if (await mayLeaveUnmasked()) return exportAtOnce(job.jobId);
    // From here on it is the user's review.
    aiJob.automatedAiJobIds.add(job.jobId);
    aiJob.aiAutomationRunning = false;
  }

  watch(isRecognising, (isBusy) => !isBusy && void continueAiAutomation());

  return { isRecognising, continueAiAutomation };
});
