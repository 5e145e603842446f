import { AiCollabError } from '#main/aicollab/jobs/job-error.ts';
import { projectArtifact } from '#main/aicollab/jobs/job-views.ts';
import type { AiCollabCaller } from '#shared/aicollab/adapters.ts';
import type { AiArtifactView } from '#shared/aicollab/job-view.ts';
import { fieldsOf, isOneOf } from '#shared/unknown-values.ts';
import type { JobDesk } from '../job-desk.ts';

/** Opens the document for another round; the next result slot begins it. */
export async function continueReviewOnce(
  desk: JobDesk,
  caller: AiCollabCaller,
  params: unknown,
): Promise<AiArtifactView> {
  const job = await desk.owned(caller, fieldsOf(params).jobId);
  if (!job.artifact) throw new AiCollabError('ARTIFACT_NOT_AVAILABLE', '当前任务没有可继续审查的脱敏文档');
  if (!isOneOf(job.state, ['round_completed', 'sanitized_artifact_ready'] as const)) {
    throw new AiCollabError('INVALID_STATE', '当前任务不能开始下一轮审查');
  }
  job.state = 'sanitized_artifact_ready';
  await desk.save(job);
  return projectArtifact(job.artifact, true);
}
