import type { AiCollabJob } from '#main/aicollab/jobs/job.ts';
import { AiCollabError } from '#main/aicollab/jobs/job-error.ts';
import { projectJob } from '#main/aicollab/jobs/job-views.ts';
import type { AiCollabJobView } from '#shared/aicollab/job-view.ts';
import type { JobDesk } from '../job-desk.ts';
import { withCopies } from './former-copies.ts';

/**
 * No later round may begin with what the assistant had of them. What it has returned stays, and can still be restored. All
 * at once, since each change writes the whole index.
 */
export async function withdrawArtifacts(desk: JobDesk, jobs: readonly AiCollabJob[]): Promise<void> {
  for (const job of jobs) delete job.artifact;
  await desk.saveQuietly(jobs);
  for (const job of jobs) await desk.clearExchange(job);
}

/** For a document that the user has corrected after the assistant was done with it. */
export async function withdrawCopiesOnce(desk: JobDesk, jobId: string): Promise<AiCollabJobView> {
  const job = await desk.store.get(jobId);
  if (!job?.artifact) throw new AiCollabError('ARTIFACT_NOT_AVAILABLE', '当前任务没有可撤回的脱敏文档');
  const batch = job.parentJobId ? await desk.store.get(job.parentJobId) : undefined;
  await withdrawArtifacts(desk, batch?.artifact ? [job, batch] : [job]);
  return withCopies(desk, projectJob(job, { renderer: true }));
}
