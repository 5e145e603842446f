// What the user can do in the task list about a restore that failed, was interrupted or was never asked for.
import { constants } from 'node:fs';
import { access, mkdir } from 'node:fs/promises';
import type { AiCollabJob } from '#main/aicollab/jobs/job.ts';
import { AiCollabError } from '#main/aicollab/jobs/job-error.ts';
import { jobWorkflow, projectJob } from '#main/aicollab/jobs/job-views.ts';
import type { AiCollabJobView } from '#shared/aicollab/job-view.ts';
import { isOneOf } from '#shared/unknown-values.ts';
import { assertOutOfReach } from '../access/restore-folder.ts';
import type { JobDesk } from '../job-desk.ts';
import { normalizeOutputDirectory } from '../named-paths.ts';
import { acceptedRound, readRestoreInput } from './restore-input.ts';
import {
  isAboutRestore,
  markRestoreCompletedOnce,
  markStandaloneRestoreCompletedOnce,
} from './restore-outcome.ts';
import { requestRestoreOnce } from './restore-request.ts';

export const RECOVERABLE_STATES = ['restore_failed', 'waiting_for_restore_approval'] as const;

function isPending(job: AiCollabJob): boolean {
  return job.rounds.at(-1)?.restoreCompletionPending === true;
}

export async function retryRestoreOnce(
  desk: JobDesk,
  jobId: string,
  roundId?: string,
): Promise<AiCollabJobView> {
  const job = await desk.store.get(jobId);
  if (job?.state !== 'restore_failed' || !isAboutRestore(job, roundId)) {
    throw new AiCollabError('RESTORE_NOT_APPROVED', '任务没有可重试的已校验还原稿');
  }
  if (isPending(job)) {
    throw new AiCollabError('RESTORE_CONFIRMATION_PENDING', '文件已生成，请点击重试完成确认，不要再次回填');
  }
  const round = roundId === undefined ? undefined : acceptedRound(job);
  if (round) {
    await readRestoreInput(job, round, '已校验还原输入发生变化');
    job.state = 'restoring';
  } else {
    job.rounds = [];
    job.state = 'waiting_for_restore_approval';
  }
  return projectJob(await desk.save(job), { renderer: true });
}

/** The restored file isn't made again. */
export async function retryRestoreConfirmation(
  desk: JobDesk,
  jobId: string,
  roundId?: string,
): Promise<AiCollabJobView> {
  const job = await desk.store.get(jobId);
  const round = job?.rounds.at(-1);
  const isMeant = roundId === undefined || roundId === round?.roundId;
  if (job?.state === 'round_completed' && isMeant) return projectJob(job, { renderer: true });
  if (!job || !round || !isMeant || !isPending(job)) {
    throw new AiCollabError('INVALID_STATE', '没有待重试的完成确认');
  }
  const { replacementCount, residualTokenCount } = round;
  const counts = { replacementCount, residualTokenCount };
  return jobWorkflow(job) === 'standalone_restore'
    ? markStandaloneRestoreCompletedOnce(desk, jobId, counts)
    : markRestoreCompletedOnce(desk, jobId, round.roundId, counts);
}

export async function resumeLocalRestoreOnce(desk: JobDesk, jobId: string): Promise<AiCollabJobView> {
  const job = await desk.store.get(jobId);
  if (!job || !isOneOf(job.state, RECOVERABLE_STATES)) {
    throw new AiCollabError('INVALID_STATE', '仅可继续本机未完成的还原任务');
  }
  if (job.state !== 'restore_failed') {
    job.state = 'restore_failed';
    await desk.saveQuietly([job]);
  }
  const isStandalone = jobWorkflow(job) === 'standalone_restore';
  const view = await retryRestoreOnce(desk, jobId, isStandalone ? undefined : job.rounds.at(-1)?.roundId);
  desk.announce(view);
  return view;
}

export async function changeRestoreDirectoryOnce(
  desk: JobDesk,
  jobId: string,
  path: string,
): Promise<AiCollabJobView> {
  const job = await desk.store.get(jobId);
  if (!job || !isOneOf(job.state, RECOVERABLE_STATES) || isPending(job)) {
    throw new AiCollabError('INVALID_STATE', '仅可为未生成结果的失败还原重新选择目录');
  }
  const restoredOutputDir = normalizeOutputDirectory(path || '.', '还原目录')!;
  const { sanitizedOutputDir } = await desk.outputDirectoriesOf(job);
  await assertOutOfReach(desk, restoredOutputDir, sanitizedOutputDir);
  await mkdir(restoredOutputDir, { recursive: true });
  await access(restoredOutputDir, constants.W_OK);
  job.authorizedOutputDirectories = { ...job.authorizedOutputDirectories, restoredOutputDir };
  job.restoredOutputDir = restoredOutputDir;
  if (job.redactionOptions) job.redactionOptions.restoredOutputDir = restoredOutputDir;
  return projectJob(await desk.save(job), { renderer: true });
}

/** The user asks for the names himself, and with that allows it. */
export async function restoreSavedTaskOnce(desk: JobDesk, jobId: string): Promise<AiCollabJobView> {
  const job = await desk.store.get(jobId);
  const round = job && acceptedRound(job);
  if (!round) throw new AiCollabError('RESULT_NOT_VALID', '任务没有可还原的已校验稿');
  if (job.authorization && !job.authorization.allowRestorePath) {
    job.authorization.allowRestorePath = true;
    await desk.saveQuietly([job]);
  }
  await requestRestoreOnce(desk, job.caller, { jobId, roundId: round.roundId });
  return desk.projectWithDocuments((await desk.store.get(jobId)) ?? job, { renderer: true });
}
