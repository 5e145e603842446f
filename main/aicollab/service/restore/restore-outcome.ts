// What the page reports of a restore. A completion is saved in two steps: once a restored file exists, the only way on
// is to confirm it, never to restore again.

import type { AiCollabJob, AiCollabRound } from '#main/aicollab/jobs/job.ts';
import { AiCollabError } from '#main/aicollab/jobs/job-error.ts';
import { jobWorkflow, projectJob } from '#main/aicollab/jobs/job-views.ts';
import { nextRoundId } from '#main/aicollab/jobs/new-ids.ts';
import { countTokensIn } from '#main/aicollab/jobs/token-counts.ts';
import type { AiCollabJobView } from '#shared/aicollab/job-view.ts';
import { fieldsOf, isOneOf, numberOf } from '#shared/unknown-values.ts';
import type { JobDesk } from '../job-desk.ts';
import { artifactFormatOf, writeArtifact } from '../release/write-artifact.ts';
import { acceptedRound, readRestoreInput } from './restore-input.ts';

/** The page names the round of a review, and none for a standalone restore. */
export function isAboutRestore(job: AiCollabJob, roundId: string | undefined): boolean {
  if (roundId === undefined) return jobWorkflow(job) === 'standalone_restore';
  return acceptedRound(job)?.roundId === roundId;
}

export async function markRestoreFailedOnce(
  desk: JobDesk,
  jobId: string,
  roundId?: string,
): Promise<AiCollabJobView> {
  const job = await desk.store.get(jobId);
  const isUnderWay = isOneOf(job?.state, ['waiting_for_restore_approval', 'restoring'] as const);
  if (!job || !isUnderWay || !isAboutRestore(job, roundId)) {
    throw new AiCollabError('RESTORE_NOT_APPROVED', '本轮尚未进入还原状态');
  }
  job.state = 'restore_failed';
  return projectJob(await desk.save(job), { renderer: true });
}

function mayComplete({ state, rounds }: AiCollabJob): boolean {
  if (state === 'restore_failed') return rounds.at(-1)?.restoreCompletionPending === true;
  return state === 'waiting_for_restore_approval' || state === 'restoring';
}

async function savePending(
  desk: JobDesk,
  job: AiCollabJob,
  round: AiCollabRound,
  counts: unknown,
): Promise<void> {
  const { replacementCount, residualTokenCount, isUnchecked } = fieldsOf(counts);
  round.replacementCount = Math.max(numberOf(replacementCount), 0);
  round.residualTokenCount = Math.max(numberOf(residualTokenCount), 0);
  if (isUnchecked === true) round.isUnchecked = true;
  round.restoreCompletionPending = true;
  await desk.save(job, { announce: false });
}

/** The accepted result, still with its pseudonyms, becomes the document that a next round reviews. */
export async function markRestoreCompletedOnce(
  desk: JobDesk,
  jobId: string,
  roundId: string,
  counts: unknown,
): Promise<AiCollabJobView> {
  const job = await desk.store.get(jobId);
  if (job?.state === 'round_completed' && job.rounds.at(-1)?.roundId === roundId) {
    return projectJob(job, { renderer: true });
  }
  const round = job && acceptedRound(job);
  if (!round || round.roundId !== roundId || !mayComplete(job)) {
    throw new AiCollabError('RESTORE_NOT_APPROVED', '本轮尚未进入还原状态');
  }
  await savePending(desk, job, round, counts);
  try {
    return await completeRound(desk, structuredClone(job));
  } catch (cause) {
    job.state = 'restore_failed';
    await desk.save(job).catch(() => undefined);
    throw new AiCollabError(
      'RESTORE_CONFIRMATION_PENDING',
      '文件已生成，但完成确认未保存。请重试确认；不会重新回填',
      { cause },
    );
  }
}

async function completeRound(desk: JobDesk, job: AiCollabJob): Promise<AiCollabJobView> {
  const round = job.rounds.at(-1)!;
  const bytes = await readRestoreInput(job, round, '本轮已校验输入发生变化，不能确认还原完成');
  // The user may have corrected the document since: then the result holds what was missed in it.
  if (round.sourceArtifactId === job.artifact?.artifactId) {
    const format = artifactFormatOf(round.slotPath);
    const tokenCounts = await countTokensIn(format, bytes, job.approvedTokens ?? []);
    await writeArtifact(desk, job, { safeDisplayName: round.suggestedName, format, bytes, tokenCounts });
  }
  delete round.restoreCompletionPending;
  job.state = 'round_completed';
  return projectJob(await desk.save(job), { renderer: true });
}

export async function markStandaloneRestoreCompletedOnce(
  desk: JobDesk,
  jobId: string,
  counts: unknown,
): Promise<AiCollabJobView> {
  const job = await desk.store.get(jobId);
  const isStandalone = job && jobWorkflow(job) === 'standalone_restore';
  if (isStandalone && job.state === 'round_completed') return projectJob(job, { renderer: true });
  if (!isStandalone || !mayComplete(job)) {
    throw new AiCollabError('RESTORE_NOT_APPROVED', '独立还原任务状态无效');
  }
  job.workflow = 'standalone_restore';
  const round = job.rounds.at(-1) ?? {
    roundId: nextRoundId(job),
    slotId: 'local-restore',
    slotPath: '',
    sourceArtifactId: 'local',
    suggestedName: '本地还原结果.docx',
  };
  if (job.rounds.length === 0) job.rounds.push(round);
  await savePending(desk, job, round, counts);
  delete job.requestedSourcePath;
  delete job.requestedSourcePaths;
  delete round.restoreCompletionPending;
  job.state = 'round_completed';
  return projectJob(await desk.save(job), { renderer: true });
}
