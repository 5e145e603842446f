// What all requests of assistants have in common: each makes a job that waits for the user's consent, and one that
// comes again soon means the same job.
import type { AiCollabJob } from '#main/aicollab/jobs/job.ts';
import { projectJob } from '#main/aicollab/jobs/job-views.ts';
import { newJobId } from '#main/aicollab/jobs/new-ids.ts';
import type { AiCollabCaller } from '#shared/aicollab/adapters.ts';
import type { AiCollabJobState } from '#shared/aicollab/job-states.ts';
import type { AiCollabJobView, AiOutputDirectories } from '#shared/aicollab/job-view.ts';
import type { JobDesk } from '../job-desk.ts';

const SAME_REQUEST_MS = 300_000;

export async function addRequest(
  desk: JobDesk,
  caller: AiCollabCaller,
  request: Pick<AiCollabJob, 'purpose' | 'workflow'> & Partial<AiCollabJob>,
): Promise<AiCollabJobView> {
  const now = new Date().toISOString();
  const job: AiCollabJob = {
    schemaVersion: 1,
    jobId: newJobId(),
    scope: 'single',
    state: 'waiting_for_session_authorization',
    caller,
    origin: caller.adapterId,
    rounds: [],
    createdAt: now,
    updatedAt: now,
    ...request,
  };
  await desk.add([job]);
  desk.announce(projectJob(job, { renderer: true }));
  return projectJob(job);
}

/** The job of the same conversation that asked for the same not long ago. The page is shown it once more. */
export async function repeatedRequest(
  desk: JobDesk,
  { adapterId, sessionId }: AiCollabCaller,
  states: readonly AiCollabJobState[],
  isSame: (job: AiCollabJob) => boolean,
): Promise<AiCollabJobView | undefined> {
  const job = (await desk.store.listPending()).find(
    (one) =>
      one.caller.adapterId === adapterId &&
      one.caller.sessionId === sessionId &&
      states.includes(one.state) &&
      Date.now() - Date.parse(one.createdAt) < SAME_REQUEST_MS &&
      isSame(one),
  );
  if (!job) return undefined;
  desk.announce(await desk.projectWithDocuments(job, { renderer: true }));
  return projectJob(job);
}

/** The folders that were asked for and aren't the usual ones. */
export function directoriesBeside(
  defaults: Required<AiOutputDirectories>,
  { sanitizedOutputDir, restoredOutputDir }: AiOutputDirectories,
): AiOutputDirectories {
  const isOther = (asked: string | undefined, usual: string) => asked && asked !== usual;
  return {
    ...(isOther(sanitizedOutputDir, defaults.sanitizedOutputDir) && { sanitizedOutputDir }),
    ...(isOther(restoredOutputDir, defaults.restoredOutputDir) && { restoredOutputDir }),
  };
}
