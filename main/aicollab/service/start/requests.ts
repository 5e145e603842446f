// What all requests of assistants have in common: each makes a job that waits for the user's consent, and one that
// comes again soon means the same job.
import type { AiCollabJob } from '#main/aicollab/jobs/job.ts';
import { AiCollabError } from '#main/aicollab/jobs/job-error.ts';
import { projectJob } from '#main/aicollab/jobs/job-views.ts';
import { newJobId } from '#main/aicollab/jobs/new-ids.ts';
import type { AiCollabCaller } from '#shared/aicollab/adapters.ts';
import type { AiCollabJobState } from '#shared/aicollab/job-states.ts';
import type { AiCollabJobView, AiOutputDirectories } from '#shared/aicollab/job-view.ts';
import type { JobDesk } from '../job-desk.ts';
import { realFolder } from '../named-paths.ts';
import { assertInputsExist } from './requested-inputs.ts';

const SAME_REQUEST_MS = 300_000;
/** The user answers one after the other. An assistant that has lost its way would keep him at it for hours. */
const MAX_UNANSWERED = 20;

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
  await desk.withJobLock('requests', async () => {
    // First: a refusal for their number must not tell that the path is a good one.
    await assertFewUnanswered(desk);
    await assertInputsExist(desk, job);
    await desk.add([job]);
  });
  desk.announce(projectJob(job, { renderer: true }));
  return projectJob(job);
}

async function assertFewUnanswered(desk: JobDesk): Promise<void> {
  const unanswered = (await desk.store.listPending()).filter(
    (job) => job.state === 'waiting_for_session_authorization' && isRecent(job),
  );
  if (unanswered.length < MAX_UNANSWERED) return;
  throw new AiCollabError(
    'INVALID_STATE',
    '等待授权的协作请求过多，请先提示用户在Tavrin中处理；多份文档请合并为一个任务',
  );
}

function isRecent({ createdAt }: AiCollabJob): boolean {
  return Date.now() - Date.parse(createdAt) < SAME_REQUEST_MS;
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
      isRecent(one) &&
      isSame(one),
  );
  if (!job) return undefined;
  desk.announce(await desk.projectWithDocuments(job, { renderer: true }));
  return projectJob(job);
}

/** The folders that were asked for and aren't the usual ones. */
export async function directoriesBeside(
  defaults: Required<AiOutputDirectories>,
  asked: AiOutputDirectories,
): Promise<AiOutputDirectories> {
  const others: AiOutputDirectories = {};
  for (const name of ['sanitizedOutputDir', 'restoredOutputDir'] as const) {
    const folder = asked[name] && (await realFolder(asked[name]));
    if (folder && folder !== (await realFolder(defaults[name]))) others[name] = folder;
  }
  return others;
}
