import { AiCollabError } from '#main/aicollab/jobs/job-error.ts';
import { projectJob } from '#main/aicollab/jobs/job-views.ts';
import type { AiCollabJobView } from '#shared/aicollab/job-view.ts';
import type { JobDesk } from '../job-desk.ts';
import { withCopies } from './former-copies.ts';

/**
 * For a document that the user has corrected, or called off, after the assistant was done with it. No later round may
 * begin with what it had. What it has returned stays, and can still be restored.
 */
export async function withdrawCopiesOnce(desk: JobDesk, jobId: string): Promise<AiCollabJobView> {
  const job = await desk.store.get(jobId);
  if (!job?.artifact) throw new AiCollabError('ARTIFACT_NOT_AVAILABLE', '当前任务没有可撤回的脱敏文档');
  const batch = job.parentJobId ? await desk.store.get(job.parentJobId) : undefined;
  const changed = batch?.artifact ? [job, batch] : [job];
  for (const one of changed) delete one.artifact;
  await desk.saveQuietly(changed);
  await desk.clearExchange(job);
  return withCopies(desk, projectJob(job, { renderer: true }));
}
