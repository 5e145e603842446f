import { AiCollabError } from '#main/aicollab/jobs/job-error.ts';
import { requestedPathsOf } from '#main/aicollab/jobs/job-views.ts';
import { sourceIdentityOf } from '#main/service/export/output/output-receipts.ts';
import type { AiCollabJobView } from '#shared/aicollab/job-view.ts';
import type { JobDesk } from '../job-desk.ts';
import { startSecureReview } from '../start/start-review.ts';

/** Starts a new job for the documents that failed. The assistant reaches it under the id that it knows. */
export async function restartPreparationOnce(desk: JobDesk, jobId: string): Promise<AiCollabJobView> {
  const job = await desk.store.get(jobId);
  if (job?.state !== 'failed') throw new AiCollabError('INVALID_STATE', '仅可重新接入失败任务');
  const documents = job.childJobIds?.length ? await desk.childrenOf(job) : [job];
  const sourcePaths = [
    ...new Set(documents.filter(({ state }) => state === 'failed').flatMap(requestedPathsOf)),
  ];
  if (sourcePaths.length === 0) {
    throw new AiCollabError('SOURCE_NOT_FOUND', '失败任务缺少来源，请在 AI 中发起新任务并指定文件');
  }
  const { useProfileModeDefault, maskingMode, sanitizedOutputDir, restoredOutputDir, ...options } =
    job.redactionOptions ?? {};
  const identities = new Set(sourcePaths.map(sourceIdentityOf));
  const fileSettings = job.fileSettings?.filter(({ sourcePath }) =>
    identities.has(sourceIdentityOf(sourcePath)),
  );
  const started = await startSecureReview(desk, job.caller, {
    ...options,
    // Left out as it was at first: the user's profile chooses.
    ...(!useProfileModeDefault && { maskingMode }),
    purpose: job.purpose,
    sourcePaths,
    ...(fileSettings?.length && { fileSettings }),
  });
  job.resumedJobId = started.jobId;
  await desk.save(job, { announce: false });
  const successor = await desk.store.get(started.jobId);
  return successor ? desk.projectWithDocuments(successor, { renderer: true }) : started;
}
