import { AiCollabError } from '#main/aicollab/jobs/job-error.ts';
import type { AiCollabCaller } from '#shared/aicollab/adapters.ts';
import { fieldsOf } from '#shared/unknown-values.ts';
import type { JobDesk, WaitedView } from '../job-desk.ts';

export interface RestoreCompletion extends WaitedView {
  /** Polling on is of no use. */
  retry?: false;
  nextAction?: 'retry_confirmation_locally_in_morvek' | 'retry_locally_in_morvek';
  instructions?: string;
}

export async function waitForRestoreCompletion(
  desk: JobDesk,
  caller: AiCollabCaller,
  params: unknown,
): Promise<RestoreCompletion> {
  const { jobId, roundId, waitSeconds } = fieldsOf(params);
  const known = await desk.owned(caller, jobId);
  if (roundId !== undefined && roundId !== known.rounds.at(-1)?.roundId) {
    throw new AiCollabError('SLOT_NOT_AVAILABLE', '还原轮次已变化，请使用当前轮次查询');
  }
  await desk.showAgain(known);
  const { status, wait } = await desk.waitForStates(caller, jobId, waitSeconds, ['round_completed']);
  const job = await desk.owned(caller, jobId);
  const answer = { ...(await desk.projectWithDocuments(job)), ...(wait && { wait }) };
  if (status !== 'restore_failed') return answer;
  return job.rounds.at(-1)?.restoreCompletionPending
    ? {
        ...answer,
        retry: false,
        nextAction: 'retry_confirmation_locally_in_morvek',
        instructions:
          '文件已生成，只有完成确认尚未保存。请提示用户在Tavrin点击重试完成确认，不要再次生成或回填文件，不要读取实名稿。停止轮询。',
      }
    : {
        ...answer,
        retry: false,
        nextAction: 'retry_locally_in_morvek',
        instructions:
          '本机还原失败，已校验的假名稿仍保留。请提示用户在Tavrin检查目录后重试；可为本次失败任务重新选择还原目录。用户要求重试时，也可用 jobId 和 roundId 调用 open_morvek_restore。不得要求选择假名表、另存到 AI 工作区或读取实名稿。不要无限轮询。',
      };
}
