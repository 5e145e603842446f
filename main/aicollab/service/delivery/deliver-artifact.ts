import { AiCollabError } from '#main/aicollab/jobs/job-error.ts';
import { projectArtifact } from '#main/aicollab/jobs/job-views.ts';
import type { AiCollabCaller } from '#shared/aicollab/adapters.ts';
import type { AiArtifactView } from '#shared/aicollab/job-view.ts';
import { fieldsOf, isOneOf } from '#shared/unknown-values.ts';
import type { JobDesk } from '../job-desk.ts';
import { verifyArtifact } from '../release/write-artifact.ts';
import { buildDerivedReport, dropStaleReport } from './derived-report.ts';

/** Tells the assistant where its masked document lies. It reads the file itself, and checks the hash. */
export async function getArtifactOnce(
  desk: JobDesk,
  caller: AiCollabCaller,
  params: unknown,
): Promise<AiArtifactView> {
  const { jobId, artifactId, resultKind, replaceSlotId } = fieldsOf(params);
  const job = await desk.owned(caller, jobId);
  const isBatch = Boolean(job.childJobIds?.length);
  const isNamed = artifactId !== undefined;
  const wantsReport = resultKind === 'derived_report';
  if (wantsReport && !isNamed) {
    if (job.reportSources) await dropStaleReport(desk, caller, job, replaceSlotId);
    if (isBatch && !job.artifact) await buildDerivedReport(desk, caller, job);
  }

  const isForOneDocument = isBatch && !isNamed && !wantsReport;
  if (isForOneDocument && !job.artifact) {
    throw new AiCollabError(
      'ARTIFACT_NOT_AVAILABLE',
      '本任务为批量逐份交付：请从 documents 中逐份领取，每次使用该文档的 jobId 与 sanitizedArtifact 里的 artifactId',
    );
  }
  if (isNamed && job.artifact && artifactId !== job.artifact.artifactId) {
    throw new AiCollabError(
      'ARTIFACT_MISMATCH',
      '交换件编号不匹配：任务已重新交付，请重新检查交付状态获取最新 artifactId 后再领取',
    );
  }
  const isOffered = isOneOf(job.state, [
    'sanitized_artifact_ready',
    'analyzing_by_ai',
    'ai_result_rejected',
  ] as const);
  if (!job.artifact || isForOneDocument || !isOffered) {
    throw new AiCollabError('ARTIFACT_NOT_AVAILABLE', '交换件尚未批准或编号不匹配');
  }
  await verifyArtifact(job.artifact);
  return projectArtifact(job.artifact, true);
}
