// What the page tells the back end about single documents of a job, and what it learns of them.

import { pelno } from '#renderer/shell/back-end.ts';
import { showToast } from '#renderer/workbench/documents/notices.ts';
import { useAiJob } from '#renderer/workbench/job/ai-job.ts';
import { AI_COLLAB_FAILURE_MESSAGES, type AiCollabFailureCode } from '#shared/aicollab/failure-messages.ts';
import type { AiCollabJobState } from '#shared/aicollab/job-states.ts';
import type { AiCollabJobView } from '#shared/aicollab/job-view.ts';
import { codedError, codeOf, messageOf } from '#shared/errors.ts';
import { useFormerCopies } from './former-copies.ts';
import { isAwaited } from './job-reports.ts';
import { isCorrected } from './review-print.ts';

const isFailureCode = (code: string | undefined): code is AiCollabFailureCode =>
  code !== undefined && code in AI_COLLAB_FAILURE_MESSAGES;

/** The answer's job, or its refusal as an error with its code. */
export function jobOf<Job>(
  answer: { success: true; job: Job } | { success: false; error?: string; errorCode?: string },
  fallback: string,
): Job {
  if (answer.success) return answer.job;
  throw codedError(answer.errorCode ?? 'EXPORT_FAILED', answer.error || fallback);
}

/** Whoever looks at the job next sees which of its documents are settled. */
export function takeDocumentView(view: AiCollabJobView): void {
  useFormerCopies().note(view);
  const aiJob = useAiJob();
  const job = aiJob.aiCollabJob;
  if (!job) return;
  const documents = job.documents?.map((each) => (each.jobId === view.jobId ? view : each));
  aiJob.aiCollabJob = job.jobId === view.jobId ? view : { ...job, documents };
}

/** Nobody but the user and the developers reads it, so a lost one does no harm. */
export function recordFailure(
  jobId: string,
  stage: 'recognition' | 'export',
  code?: string,
  details?: Record<string, unknown>,
): void {
  pelno()
    .aiCollab.recordDiagnostic({ jobId, stage, outcome: 'failed', code, details })
    .catch(() => {});
}

/** Ends the assistant's wait for one document. */
export async function failDocument(
  jobId: string,
  failureCode: AiCollabFailureCode | undefined,
): Promise<void> {
  const answer = await pelno().aiCollab.fail({ jobId, failureCode });
  takeDocumentView(jobOf(answer, '识别失败状态未能同步，请重试批次交付'));
}

/** A document that could not be exported or was refused. The others go on. */
export async function giveUp(jobId: string, fileName: string, error: unknown): Promise<void> {
  const code = codeOf(error);
  recordFailure(jobId, 'export', code ?? 'SANITIZED_EXPORT_INCOMPLETE');
  showToast(`${fileName}：${messageOf(error, '协作文件交付失败')}`, 'error');
  // A job that is over can't fail, but what was to be corrected in its copy must not stay there.
  await failDocument(jobId, isFailureCode(code) ? code : 'SANITIZED_EXPORT_INCOMPLETE').catch(async () => {
    const { findDocumentOf, findAiJobDocument } = useAiJob();
    const item = findDocumentOf(jobId);
    const job = item && findAiJobDocument(item);
    if (job && isCorrected(item, job)) await useFormerCopies().withdrawAll([job]);
  });
}

/** The back end announces a batch, but not what becomes of each of its documents. */
export async function refreshJob(): Promise<void> {
  const aiJob = useAiJob();
  if (!aiJob.aiCollabJob) return;
  const answer = await pelno().aiCollab.openTask({ jobId: aiJob.aiCollabJob.jobId });
  aiJob.aiCollabJob = jobOf(answer, '无法打开协作任务');
}

const HANDED_OVER: readonly AiCollabJobState[] = ['sanitized_artifact_ready', 'completed', 'failed'];

/** A batch is settled as a whole, and may get one file made of all its documents. */
export async function finishJob(projectMappingPath?: string): Promise<AiCollabJobView | null> {
  const job = useAiJob().aiCollabJob;
  if (!job?.documents?.length) return job;
  // It was settled before, and the assistant is at work on some of its documents.
  if (!isAwaited(job) && !job.documents.every(({ status }) => HANDED_OVER.includes(status))) return job;
  const answer = await pelno().aiCollab.finishBatchExport({ jobId: job.jobId, projectMappingPath });
  const finished = jobOf(answer, '批量协作交付失败');
  useFormerCopies().note(finished);
  return finished;
}
