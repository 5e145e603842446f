// A new conversation asks to go on with a job that was already delivered to an earlier one.

import {
  AI_COLLAB_EXCHANGE_MAX_BYTES,
  AI_COLLAB_SOURCE_MAX_BYTES,
  type AiCollabAuthorization,
  type AiCollabJob,
} from '#main/aicollab/jobs/job.ts';
import { AiCollabError } from '#main/aicollab/jobs/job-error.ts';
import { jobWorkflow, projectJob } from '#main/aicollab/jobs/job-views.ts';
import { sha256 } from '#main/base/sha256.ts';
import type { AiCollabCaller } from '#shared/aicollab/adapters.ts';
import { JOB_ID } from '#shared/aicollab/job-ids.ts';
import type { AiCollabJobView } from '#shared/aicollab/job-view.ts';
import { isOneOf, isRecord } from '#shared/unknown-values.ts';
import { type JobDesk, touch } from '../job-desk.ts';
import { readRegularFile } from '../named-paths.ts';
import { addRequest } from '../start/requests.ts';

const DELIVERED_STATES = [
  'sanitized_artifact_ready',
  'analyzing_by_ai',
  'ai_result_rejected',
  'round_completed',
  'restore_failed',
  'waiting_for_restore_approval',
] as const;

function canResumeDeliveredJob(job: AiCollabJob): boolean {
  const hasChildren = Boolean(job.childJobIds?.length);
  if (jobWorkflow(job) !== 'secure_review' || (!job.artifact && !hasChildren)) return false;
  if (isOneOf(job.state, DELIVERED_STATES)) return true;
  if (job.state !== 'completed' || job.redactionOptions?.taskMode !== 'ai_process') return false;
  return hasChildren || Boolean(job.mappingPath && job.rounds.at(-1)?.validation?.valid);
}

function isEligible(job: AiCollabJob): boolean {
  return !job.parentJobId && !job.resumeSourceJobId && canResumeDeliveredJob(job);
}

export async function requestSessionResumeOnce(
  desk: JobDesk,
  caller: AiCollabCaller,
  args: unknown,
): Promise<AiCollabJobView> {
  const { jobId, ...others } = isRecord(args) ? args : { jobId: null };
  const isNamed = typeof jobId === 'string' && JOB_ID.test(jobId);
  if ((jobId !== undefined && !isNamed) || Object.keys(others).length > 0) {
    throw new AiCollabError('INVALID_ARGUMENTS', '接续参数无效');
  }
  const wanted = isNamed
    ? await desk.store.get(jobId)
    : (await desk.store.listForRenderer()).find(isEligible);
  if (!wanted || !isEligible(wanted)) {
    throw new AiCollabError(
      'RESUME_NOT_AVAILABLE',
      '没有可接续的已交付任务；未导出的人工复核请先在Tavrin完成导出',
    );
  }
  const asked = (await desk.store.listPending()).find(
    (job) =>
      job.resumeSourceJobId === wanted.jobId &&
      job.state === 'waiting_for_session_authorization' &&
      job.caller.adapterId === caller.adapterId &&
      job.caller.sessionId === caller.sessionId,
  );
  if (asked) return projectJob(asked);
  return addRequest(desk, caller, {
    purpose: wanted.purpose,
    workflow: 'secure_review',
    scope: wanted.scope,
    resumeSourceJobId: wanted.jobId,
    redactionOptions: wanted.redactionOptions,
    documentNames: wanted.documentNames,
  });
}

/** The request's own lock is held by the caller; those of the delivered documents are taken here. */
export async function approveSessionResume(
  desk: JobDesk,
  request: AiCollabJob,
  authorization: AiCollabAuthorization,
): Promise<AiCollabJobView> {
  const wanted = await desk.store.get(request.resumeSourceJobId!);
  if (!wanted) throw new AiCollabError('RESUME_NOT_AVAILABLE', '原任务不可接续');
  // Always in the same order, so that two approvals can't wait for each other.
  const ids = [wanted.jobId, ...(wanted.childJobIds ?? [])].sort();
  const lockAll = (index: number): Promise<AiCollabJobView> =>
    index === ids.length
      ? takeOver(desk, request, authorization)
      : desk.withJobLock(ids[index]!, () => lockAll(index + 1));
  return lockAll(0);
}

async function takeOver(
  desk: JobDesk,
  request: AiCollabJob,
  authorization: AiCollabAuthorization,
): Promise<AiCollabJobView> {
  const wanted = await desk.store.get(request.resumeSourceJobId!);
  if (!wanted || !canResumeDeliveredJob(wanted)) {
    throw new AiCollabError('RESUME_NOT_AVAILABLE', '原任务状态已变化，请重新接续');
  }
  const children = await desk.childrenOf(wanted);
  const members = [wanted, ...children];
  const isMissing = children.length < (wanted.childJobIds?.length ?? 0);
  if (isMissing || members.some(({ state }) => state === 'restoring')) {
    throw new AiCollabError('RESTORE_BUSY', '本机正在还原，请完成当前还原后再接续');
  }
  if (!authorization.allowRestorePath && members.some(({ artifact }) => artifact?.restorable)) {
    throw new AiCollabError('PATH_PERMISSION_REQUIRED', '接续还原须允许本机还原');
  }
  for (const member of members) {
    await assertUnchanged(desk, member);
    rewind(member, member === wanted);
    member.caller = request.caller;
    member.origin = request.caller.adapterId;
    member.authorization = authorization;
    touch(member);
  }
  request.state = 'completed';
  request.resumedJobId = wanted.jobId;
  await desk.store.updateMany([...members, request]);
  for (const { jobId } of [...members, request]) desk.wake(jobId);
  const view = await desk.projectWithDocuments(wanted, { renderer: true });
  desk.announce(view);
  return view;
}

function isWaitingForRestore({ state }: AiCollabJob): boolean {
  return state === 'restore_failed' || state === 'waiting_for_restore_approval';
}

/** Nobody may have touched what was delivered, nor what waits to be restored. */
async function assertUnchanged(desk: JobDesk, job: AiCollabJob): Promise<void> {
  const { artifact, mappingPath } = job;
  if (artifact) {
    const { bytes } = await readRegularFile(artifact.exchangePath, {
      extension: `.${artifact.format}`,
      maxBytes: AI_COLLAB_SOURCE_MAX_BYTES,
      label: '接续脱敏稿',
    });
    if (sha256(bytes) !== artifact.sha256) {
      throw new AiCollabError('HASH_MISMATCH', '接续脱敏稿已变化，不能使用旧版本');
    }
    if (mappingPath) await desk.dependencies.readApprovedTokens(mappingPath);
  }
  if (!isWaitingForRestore(job)) return;
  const round = job.rounds.at(-1);
  if (!round?.validation?.valid || !round.restoreInputPath) {
    throw new AiCollabError('RESUME_NOT_AVAILABLE', '缺少已校验的固定还原稿');
  }
  const { bytes } = await readRegularFile(round.restoreInputPath, {
    extension: `.${round.outputFormat ?? artifact?.format ?? 'docx'}`,
    maxBytes: AI_COLLAB_EXCHANGE_MAX_BYTES,
    label: '接续还原输入',
  });
  if (sha256(bytes) !== round.submittedSha256) {
    throw new AiCollabError('HASH_MISMATCH', '接续还原稿已变化');
  }
}

/** Back to where a new conversation can take the job up. */
function rewind(job: AiCollabJob, isWanted: boolean): void {
  if (isWaitingForRestore(job)) {
    job.state = 'waiting_for_restore_approval';
    return;
  }
  const isOpen = isOneOf(job.state, ['analyzing_by_ai', 'ai_result_rejected'] as const);
  if (!isOpen && !(isWanted && job.state === 'round_completed')) return;
  job.rounds = job.rounds.filter(
    ({ replacementCount, sanitizedOutputPath }) => replacementCount !== undefined || sanitizedOutputPath,
  );
  job.state = 'sanitized_artifact_ready';
}
