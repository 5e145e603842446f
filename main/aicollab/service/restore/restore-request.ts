// An assistant asks for the names to be put back into a result that was accepted. Only the page can do it: here the
// input is frozen, and the job announced to the page.
import { extname } from 'node:path';
import { isSameCaller } from '#main/aicollab/jobs/callers.ts';
import type { AiCollabJob, AiCollabRound } from '#main/aicollab/jobs/job.ts';
import { AiCollabError } from '#main/aicollab/jobs/job-error.ts';
import { jobWorkflow, projectJob } from '#main/aicollab/jobs/job-views.ts';
import { sha256 } from '#main/base/sha256.ts';
import type { AiCollabCaller } from '#shared/aicollab/adapters.ts';
import type { AiCollabJobState } from '#shared/aicollab/job-states.ts';
import type { AiCollabJobView } from '#shared/aicollab/job-view.ts';
import { fieldsOf, isOneOf } from '#shared/unknown-values.ts';
import type { JobDesk } from '../job-desk.ts';
import { realFolder } from '../named-paths.ts';
import { assertOwnMatter } from '../results/own-matter.ts';
import type { AiCollabRestoreArgs } from '../start/start-arguments.ts';
import { acceptedRound, formatOfRound, freezeRestoreInput, readResult } from './restore-input.ts';

export interface RestoreRequestAnswer {
  jobId: string;
  roundId: string;
  status: AiCollabJobState;
  nextAction: 'check_restore_completion';
  message?: string;
}

const RESTORABLE_STATES = [
  'validating_ai_result',
  'waiting_for_restore_approval',
  'restoring',
  'restore_failed',
] as const;

function isRestorable({ state, redactionOptions }: AiCollabJob): boolean {
  return (
    isOneOf(state, RESTORABLE_STATES) ||
    (state === 'completed' && redactionOptions?.taskMode === 'ai_process')
  );
}

export async function requestRestoreOnce(
  desk: JobDesk,
  caller: AiCollabCaller,
  params: unknown,
): Promise<RestoreRequestAnswer> {
  const { jobId, roundId } = fieldsOf(params);
  const job = await desk.owned(caller, jobId);
  const round = job.rounds.find((one) => one.roundId === roundId);
  if (!round?.validation?.valid) throw new AiCollabError('RESULT_NOT_VALID', '结果未通过校验');
  if (round !== job.rounds.at(-1) || !job.authorization?.allowRestorePath) {
    throw new AiCollabError('RESTORE_NOT_APPROVED', '本次授权不允许还原该审查轮次');
  }
  const answer = (): RestoreRequestAnswer => ({
    jobId: job.jobId,
    roundId: round.roundId,
    status: job.state,
    nextAction: 'check_restore_completion',
  });
  if (job.state === 'round_completed') return answer();
  if (!isRestorable(job)) {
    throw new AiCollabError('INVALID_STATE', '当前任务不在可还原阶段，请使用已校验的最新审查轮次');
  }
  if (!job.mappingPath) {
    throw new AiCollabError('NO_RESTORABLE_MAPPING', '原任务未绑定可还原假名表，无法追加还原');
  }
  if (job.state === 'restoring') return answer();
  if (round.restoreCompletionPending) {
    throw new AiCollabError(
      'RESTORE_CONFIRMATION_PENDING',
      '文件已生成，只有完成确认尚未保存。请提示用户在Tavrin点击重试完成确认，不要再次回填',
    );
  }

  const path = round.restoreInputPath ?? round.sanitizedOutputPath ?? round.slotPath;
  if (job.state === 'completed') await assertOwnMatter(desk, job, path);
  const bytes = await readResult(path, formatOfRound(job, round), '已校验审查稿');
  await freezeRestoreInput(desk, job, round, bytes);
  job.restoredOutputDir = (await desk.outputDirectoriesOf(job)).restoredOutputDir;
  job.state = 'restoring';
  await desk.save(job);
  return { ...answer(), message: 'Tavrin正在本机还原，并保存到 MCP 设置中的还原目录' };
}

/**
 * A restore that means the result of an earlier review goes on with that job, which knows the table. Without one there
 * is no answer. Takes the lock of the job that it finds.
 */
export async function reuseSecureReviewRestore(
  desk: JobDesk,
  caller: AiCollabCaller,
  args: AiCollabRestoreArgs,
  path: string | undefined,
  folder: string | undefined,
): Promise<AiCollabJobView | undefined> {
  const chosen = args.jobId ? await namedJob(desk, caller, args) : await matchingJob(desk, caller, path);
  if (!chosen) return undefined;
  return desk.withJobLock(chosen.jobId, async () => {
    const job = await desk.owned(caller, chosen.jobId);
    const round = acceptedRound(job);
    if (!round || round.roundId !== chosen.rounds.at(-1)?.roundId) {
      throw new AiCollabError('RESULT_NOT_VALID', '审查轮次已变化，请使用最新轮次追加还原');
    }
    if (path) {
      // One answer for all: the assistant isn't to learn which of the user's files exist.
      const bytes = await readResult(path, formatOfRound(job, round), '待还原审查稿').catch(() => undefined);
      if (!bytes || !isResult(round, sha256(bytes))) {
        throw new AiCollabError('HASH_MISMATCH', '待还原文档不存在，或与指定任务的已校验审查稿不一致');
      }
    }
    const { restoredOutputDir } = await desk.outputDirectoriesOf(job);
    if (folder && (await realFolder(folder)) !== (await realFolder(restoredOutputDir))) {
      throw new AiCollabError(
        'OUTPUT_DIRECTORY_OVERRIDE_NOT_AUTHORIZED',
        '不能在已授权任务中改写还原目录；请使用原任务已批准的位置',
      );
    }
    await requestRestoreOnce(desk, caller, { jobId: job.jobId, roundId: round.roundId });
    return projectJob(await desk.owned(caller, job.jobId));
  });
}

/** As it was submitted, or as the user has it. */
const isResult = ({ submittedSha256, sanitizedOutputSha256 }: AiCollabRound, hash: string): boolean =>
  hash === submittedSha256 || hash === sanitizedOutputSha256;

function isReusable(job: AiCollabJob, caller: AiCollabCaller): boolean {
  return (
    isSameCaller(job.caller, caller) &&
    jobWorkflow(job) === 'secure_review' &&
    (job.state === 'round_completed' || isRestorable(job)) &&
    acceptedRound(job) !== undefined
  );
}

async function namedJob(
  desk: JobDesk,
  caller: AiCollabCaller,
  { jobId, roundId }: AiCollabRestoreArgs,
): Promise<AiCollabJob> {
  const job = await desk.owned(caller, jobId);
  const isMeant = roundId === undefined || roundId === job.rounds.at(-1)?.roundId;
  if (isMeant && isReusable(job, caller)) return job;
  throw new AiCollabError(
    'RESULT_NOT_VALID',
    '指定任务或轮次没有可追加还原的已校验审查稿，请核对原任务和最新轮次',
  );
}

async function matchingJob(
  desk: JobDesk,
  caller: AiCollabCaller,
  path: string | undefined,
): Promise<AiCollabJob | undefined> {
  const jobs = (await desk.store.listForRestoration()).filter((job) => isReusable(job, caller));
  if (jobs.length === 0) return undefined;
  if (!path) return onlyOne(jobs, '存在多个可还原任务，请传入本次 job_id 和 round_id');
  const extension = extname(path).slice(1).toLowerCase();
  const format = isOneOf(extension, ['docx', 'md', 'xlsx', 'csv']) ? extension : 'docx';
  const bytes = await readResult(path, format, '待还原审查稿').catch(() => undefined);
  if (!bytes) return undefined;
  const hash = sha256(bytes);
  return onlyOne(
    jobs.filter(({ rounds }) => isResult(rounds.at(-1)!, hash)),
    '多个任务包含相同审查稿，请传入本次 job_id 和 round_id',
  );
}

function onlyOne(jobs: AiCollabJob[], refusal: string): AiCollabJob | undefined {
  if (jobs.length > 1) throw new AiCollabError('AMBIGUOUS_RESTORE_TASK', refusal);
  return jobs[0];
}
