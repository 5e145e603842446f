// What the page tells the back end about a job.

import { countLowConfidenceEntities } from '#renderer/review/policy/delivery-checks.ts';
import { pelno } from '#renderer/shell/back-end.ts';
import type { BatchItem } from '#renderer/workbench/documents/batch-item.ts';
import { useDocuments } from '#renderer/workbench/documents/documents.ts';
import { showToast } from '#renderer/workbench/documents/notices.ts';
import { useAiJob } from '#renderer/workbench/job/ai-job.ts';
import { getItemEntities } from '#renderer/workbench/kinds/item-facts.ts';
import type { AiCollabFailureCode } from '#shared/aicollab/failure-messages.ts';
import type { AiCollabJobState } from '#shared/aicollab/job-states.ts';
import type { AiCollabJobView } from '#shared/aicollab/job-view.ts';

const IN_PREPARATION: readonly AiCollabJobState[] = [
  'waiting_for_user_file_selection',
  'waiting_for_human_review',
  'building_sanitized_artifact',
];
/** Nobody has handed anything over yet, so the assistant still waits. */
export const isAwaited = ({ status }: AiCollabJobView): boolean => IN_PREPARATION.includes(status);

const WITH_STATISTICS: readonly AiCollabJobState[] = ['waiting_for_human_review', 'sanitized_artifact_ready'];

/** A failure to report is no further harm. */
export async function sendFailure(jobId: string, failureCode: AiCollabFailureCode): Promise<void> {
  await pelno()
    .aiCollab.fail({ jobId, failureCode })
    .catch(() => {});
}

/** Ends the wait for all documents that are not handed over yet. What the assistant has stays good. */
export async function failAiCollabJob(
  job: AiCollabJobView | null,
  failureCode: AiCollabFailureCode,
): Promise<void> {
  if (!job) return;
  useAiJob().automatedAiJobIds.delete(job.jobId);
  for (const { jobId } of [...(job.documents ?? []), job].filter(isAwaited))
    await sendFailure(jobId, failureCode);
}

/** The assistant learns numbers only: the documents' names may tell who they are about. */
export async function reportAiJobStatistics(humanReviewed: boolean): Promise<void> {
  const aiJob = useAiJob();
  const job = aiJob.aiCollabJob;
  if (!job || !aiJob.hasJobDocuments || !WITH_STATISTICS.includes(job.status)) return;
  const ready = useDocuments().batchItems.filter(
    (item) => item.detectStatus === 'ready' && aiJob.findAiJobDocument(item),
  );
  if (ready.length === 0) return;
  const numberOf = (item: BatchItem) => (job.documents?.indexOf(aiJob.findAiJobDocument(item)!) ?? 0) + 1;
  const perDocument = ready.map((item) => ({
    safeDisplayName: `文档${numberOf(item)}.docx`,
    ...countLowConfidenceEntities(getItemEntities(item)),
  }));
  const sum = (key: 'entityCount' | 'lowConfidenceCount' | 'unknownConfidenceCount') =>
    perDocument.reduce((total, counts) => total + counts[key], 0);
  const statistics = {
    entityCount: sum('entityCount'),
    lowConfidenceCount: sum('lowConfidenceCount'),
    unknownConfidenceCount: sum('unknownConfidenceCount'),
    documentCount: perDocument.length,
    humanReviewed,
    perDocument,
  };
  const answer = await pelno().aiCollab.reportStatistics({ jobId: job.jobId, statistics });
  if (!answer.success || aiJob.aiCollabJob?.jobId !== job.jobId) return;
  aiJob.aiCollabJob = answer.job;
  if (aiJob.statisticsWarnedJobIds.has(job.jobId) || !aiJob.aiRecognitionSummary) return;
  aiJob.statisticsWarnedJobIds.add(job.jobId);
  showToast(aiJob.aiRecognitionSummary, 'warning');
}
