// How a job of the task list is gone on with.

import { pelno } from '#renderer/shell/back-end.ts';
import type { AiCollabJobView } from '#shared/aicollab/job-view.ts';
import { messageOf } from '#shared/errors.ts';
import { showToast } from '../documents/notices.ts';
import { useAiJob } from './ai-job.ts';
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

export async function openAiCollabTask(task: AiCollabJobView): Promise<void> {
  const aiJob = useAiJob();
  if (useAiJobHandling().aiIntakeBusy && aiJob.aiCollabJob?.jobId !== task.jobId)
    return showToast('请先完成当前任务，或关闭回填面板后再打开其他任务', 'warning');
  try {
    const answer = await pelno().aiCollab[taskActionOf(task).action]({ jobId: task.jobId });
    if (!answer.success) throw new Error(answer.error || OPEN_FAILED);
    await aiJob.handleAiCollabJob(answer.job);
  } catch (error) {
    showToast(messageOf(error, OPEN_FAILED), 'error');
  }
}
