import type { AiCollabJobView } from '#shared/aicollab/job-view.ts';
import { isOneOf } from '#shared/unknown-values.ts';
import type { AiCollabJob } from '../jobs/job.ts';
import type { JobDesk } from './job-desk.ts';
import { acceptedRound } from './restore/restore-input.ts';
import { RECOVERABLE_STATES } from './restore/restore-recovery.ts';

/** The user's list of tasks, the newest first. */
export async function listPendingForRenderer(desk: JobDesk): Promise<AiCollabJobView[]> {
  const jobs = (await desk.store.listForRenderer()).filter(isListed);
  return Promise.all(jobs.map((job) => desk.projectWithDocuments(job, { renderer: true })));
}

/** Those that a closed window or a crash has left. The newest first. */
export async function listUnfinishedRestores(desk: JobDesk): Promise<AiCollabJobView[]> {
  const jobs = (await desk.store.listPending()).filter(({ state }) => isOneOf(state, RECOVERABLE_STATES));
  return Promise.all(jobs.map((job) => desk.projectWithDocuments(job, { renderer: true })));
}

/** A document of a batch stands for itself only when the user can do something about it. */
function isListed(job: AiCollabJob): boolean {
  if (!job.parentJobId) return true;
  if (job.state === 'completed') return Boolean(job.mappingPath && acceptedRound(job));
  return isOneOf(job.state, [
    'failed',
    'restore_failed',
    'restoring',
    'waiting_for_restore_approval',
  ] as const);
}
