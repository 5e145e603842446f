// How a job of the task list is gone on with.

import { pelno } from '#renderer/shell/back-end.ts';
import type { AiCollabJobView } from '#shared/aicollab/job-view.ts';
import { messageOf } from '#shared/errors.ts';
import { showToast } from '../documents/notices.ts';
import { isAwaited } from '../export/hand-over/job-reports.ts';
import { useAiJob } from '../job/ai-job.ts';
import { useAiJobHandling } from './job-handling.ts';

/** The list is complete, but not offered to users yet. */
export const AI_TASKS_PANEL_ENABLED: boolean = false;

const OPEN_FAILED = '无法打开协作任务';

type Action = 'restartPreparation' | 'restoreSavedTask' | 'openTask';

export function taskActionOf({ status, validation, sanitizedArtifact }: AiCollabJobView): {
  label: string;
  action: Action;
} {
  if (status === 'failed') return { label: '重新接入失败文件', action: 'restartPreparation' };
  if (status === 'completed' && validation?.valid && sanitizedArtifact?.restorable)
    return { label: '还原已保存的审查稿', action: 'restoreSavedTask' };
  return { label: '打开任务', action: 'openTask' };
}

async function goOnWith(task: AiCollabJobView): Promise<void> {
  try {
    const answer = await pelno().aiCollab[taskActionOf(task).action]({ jobId: task.jobId });
    if (!answer.success) throw new Error(answer.error || OPEN_FAILED);
    await useAiJob().handleAiCollabJob(answer.job);
  } catch (error) {
    showToast(messageOf(error, OPEN_FAILED), 'error');
  }
}

export async function openAiCollabTask(task: AiCollabJobView): Promise<void> {
  if (useAiJobHandling().aiIntakeBusy && useAiJob().aiCollabJob?.jobId !== task.jobId)
    return showToast('请先完成当前任务，或关闭回填面板后再打开其他任务', 'warning');
  await goOnWith(task);
}

/** What can be tried again. A batch that was delivered without some documents has not failed itself, only they have. */
export function failedTasksOf(job: AiCollabJobView | null): readonly AiCollabJobView[] {
  if (job?.workflow !== 'secure_review' || isAwaited(job)) return [];
  return job.status === 'failed' ? [job] : (job.documents ?? []).filter(({ status }) => status === 'failed');
}

/** The user is asked about each, one after another. */
export async function restartFailedTasks(job: AiCollabJobView): Promise<void> {
  for (const task of failedTasksOf(job)) await goOnWith(task);
}
