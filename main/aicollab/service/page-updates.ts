// What the page reports of a job while the user works on it.
import { AI_COLLAB_FAILURE_MESSAGES, type AiCollabFailureCode } from '#shared/aicollab/failure-messages.ts';
import type { AiCollabJobState } from '#shared/aicollab/job-states.ts';
import type {
  AiCollabJobView,
  AiDocumentStatistics,
  AiJobStatistics,
  AiReviewIntent,
} from '#shared/aicollab/job-view.ts';
import type { AiCollabRedactionOptions } from '#shared/aicollab/redaction-options.ts';
import { EXPORT_MODES } from '#shared/profiles/desensitization-profile.ts';
import {
  type Fields,
  fieldsOf,
  isFiniteNumber,
  isOneOf,
  isRecord,
  numberOf,
  textOf,
} from '#shared/unknown-values.ts';
import { type AiCollabJob, MAX_DOCUMENTS } from '../jobs/job.ts';
import { AiCollabError } from '../jobs/job-error.ts';
import { projectJob } from '../jobs/job-views.ts';
import { safeResultName } from '../jobs/result-names.ts';
import type { JobDesk } from './job-desk.ts';
import { findFormerCopies, withCopies } from './release/former-copies.ts';
import { withdrawExport } from './release/prepared-export.ts';
import { validateRedactionOptions } from './start/redaction-options.ts';

const MAX_OPEN_POINTS = 20;
const ENDED: readonly AiCollabJobState[] = ['completed', 'round_completed', 'cancelled_by_user'];

async function jobIn(
  desk: JobDesk,
  jobId: string,
  isAllowed: (state: AiCollabJobState) => boolean,
  refusal: string,
): Promise<AiCollabJob> {
  const job = await desk.store.get(jobId);
  if (!job || !isAllowed(job.state)) throw new AiCollabError('INVALID_STATE', refusal);
  return job;
}

async function saved(desk: JobDesk, job: AiCollabJob): Promise<AiCollabJobView> {
  return projectJob(await desk.save(job), { renderer: true });
}

function count(value: unknown, most = Number.MAX_SAFE_INTEGER): number {
  return Math.min(Math.max(Math.floor(numberOf(value)), 0), most);
}

/** The job waits for the recognition engine, or for the user's answer; an assistant that asks meanwhile is told so. */
export async function holdRecognitionOnce(
  desk: JobDesk,
  jobId: string,
  hold: unknown,
): Promise<AiCollabJobView> {
  const allowed: readonly AiCollabJobState[] = [
    'waiting_for_user_file_selection',
    'waiting_for_human_review',
    'building_sanitized_artifact',
  ];
  const job = await jobIn(desk, jobId, (state) => allowed.includes(state), '任务当前不能记录识别等待状态');
  const { reason, ocrBackendState, waitedMs, retryCount, imageLike, pageCount } = fieldsOf(hold);
  job.recognitionHold = {
    reason: reason === 'user_is_asked' ? reason : 'ocr_backend_not_ready',
    ocrBackendState: isOneOf(ocrBackendState, ['initializing', 'unavailable', 'ready'] as const)
      ? ocrBackendState
      : 'unavailable',
    waitedMs: count(waitedMs),
    retryCount: count(retryCount),
    imageLike: imageLike === true,
    ...(isFiniteNumber(pageCount) && { pageCount: count(pageCount) }),
    heldAt: new Date().toISOString(),
  };
  return saved(desk, job);
}

export async function clearRecognitionHoldOnce(desk: JobDesk, jobId: string): Promise<AiCollabJobView> {
  const job = await desk.store.get(jobId);
  if (!job) throw new AiCollabError('JOB_NOT_AVAILABLE', '任务不存在');
  if (!job.recognitionHold) return projectJob(job, { renderer: true });
  delete job.recognitionHold;
  return saved(desk, job);
}

export async function recordStatisticsOnce(
  desk: JobDesk,
  jobId: string,
  report: unknown,
): Promise<AiCollabJobView> {
  const allowed: readonly AiCollabJobState[] = [
    'waiting_for_human_review',
    'building_sanitized_artifact',
    'sanitized_artifact_ready',
  ];
  const job = await jobIn(desk, jobId, (state) => allowed.includes(state), '当前任务不能更新脱敏统计');
  const fields = fieldsOf(report);
  const { appliedExportMode } = fields;
  if (appliedExportMode !== undefined) {
    if (!isOneOf(appliedExportMode, EXPORT_MODES)) {
      throw new AiCollabError('INVALID_ARGUMENTS', '实际导出模式无效');
    }
    const options = job.redactionOptions as AiCollabRedactionOptions;
    const advanced = { ...options.advanced, exportMode: appliedExportMode };
    job.redactionOptions = validateRedactionOptions({ ...options, advanced });
  }
  job.statistics = statisticsOf(fields);
  await desk.save(job);
  return desk.projectWithDocuments(job, { renderer: true });
}

function statisticsOf(fields: Fields): AiJobStatistics {
  const entityCount = count(fields.entityCount);
  const lowConfidenceCount = count(fields.lowConfidenceCount, entityCount);
  const isSelective = fields.appliedExportMode === 'selective_pseudonym';
  return {
    entityCount,
    irreversibleAmountCount: isSelective ? count(fields.irreversibleAmountCount, entityCount) : 0,
    irreversibleCount: count(fields.irreversibleCount, entityCount),
    lowConfidenceCount,
    unknownConfidenceCount: count(fields.unknownConfidenceCount, entityCount - lowConfidenceCount),
    documentCount: Math.max(count(fields.documentCount), 1),
    humanReviewed: fields.humanReviewed === true,
    measuredAt: new Date().toISOString(),
    ...(Array.isArray(fields.openPoints) && {
      openPoints: fields.openPoints.slice(0, MAX_OPEN_POINTS).map((point) => textOf(point).slice(0, 60)),
    }),
    ...(count(fields.leftReadable) > 0 && { leftReadable: count(fields.leftReadable) }),
    ...(Array.isArray(fields.perDocument) && {
      perDocument: fields.perDocument.slice(0, MAX_DOCUMENTS).map(documentStatisticsOf),
    }),
  };
}

function documentStatisticsOf(value: unknown): AiDocumentStatistics {
  const fields = fieldsOf(value);
  return {
    safeDisplayName: safeResultName(fields.safeDisplayName),
    entityCount: count(fields.entityCount),
    lowConfidenceCount: count(fields.lowConfidenceCount),
    unknownConfidenceCount: count(fields.unknownConfidenceCount),
  };
}

export async function failOnce(desk: JobDesk, jobId: string, failureCode: unknown): Promise<AiCollabJobView> {
  const known = await desk.store.get(jobId);
  // Also of a job that was called off while its copies were written.
  if (known) await withdrawExport(desk, known);
  const job = await jobIn(desk, jobId, (state) => !ENDED.includes(state), '任务当前不能标记失败');
  job.state = 'failed';
  if (typeof failureCode === 'string' && Object.hasOwn(AI_COLLAB_FAILURE_MESSAGES, failureCode)) {
    job.failureCode = failureCode as AiCollabFailureCode;
  } else {
    delete job.failureCode;
  }
  // It may have been the correction that failed.
  delete job.artifact;
  const view = await saved(desk, job);
  await desk.clearFolders(job);
  const formerCopies = await findFormerCopies(desk, job);
  return { ...view, ...(formerCopies.length > 0 && { formerCopies }) };
}

export async function cancelOnce(desk: JobDesk, jobId: string): Promise<AiCollabJobView> {
  const isOpen = (state: AiCollabJobState) => !ENDED.includes(state) && state !== 'restoring';
  const job = await jobIn(desk, jobId, isOpen, '该任务当前不能取消');
  const documents = (await desk.childrenOf(job)).filter(
    ({ state }) => state !== 'restoring' && state !== 'round_completed',
  );
  const cancelled = [job, ...documents];
  for (const one of cancelled) one.state = 'cancelled_by_user';
  await desk.saveAll(cancelled);
  for (const one of cancelled) {
    await withdrawExport(desk, one);
    await desk.clearFolders(one);
  }
  return withCopies(desk, await desk.projectWithDocuments(job, { renderer: true }));
}

const TASK_TYPES = [
  'contract_review',
  'relation_extraction',
  'timeline',
  'document_comparison',
  'custom',
] as const;
const DEPTHS = ['quick', 'standard', 'deep'] as const;
const OUTPUT_MODES = ['redline', 'comments', 'risk_report', 'negotiation_notes', 'structured_data'] as const;

function isReviewIntent(value: unknown): value is AiReviewIntent {
  if (!isRecord(value)) return false;
  const { taskType, depth, outputModes, focusAreas, customInstruction = '' } = value;
  return (
    isOneOf(taskType, TASK_TYPES) &&
    isOneOf(depth, DEPTHS) &&
    Array.isArray(outputModes) &&
    outputModes.every((mode) => isOneOf(mode, OUTPUT_MODES)) &&
    Array.isArray(focusAreas) &&
    focusAreas.length <= 20 &&
    typeof customInstruction === 'string' &&
    customInstruction.length <= 2000
  );
}

export async function setReviewIntentOnce(
  desk: JobDesk,
  jobId: string,
  intent: unknown,
): Promise<AiCollabJobView> {
  const job = await desk.store.get(jobId);
  if (job?.state !== 'waiting_for_task_selection' || !job.artifact) {
    throw new AiCollabError('INVALID_STATE', '脱敏文档尚未进入任务选择阶段');
  }
  if (intent === undefined || intent === null) delete job.reviewIntent;
  else if (isReviewIntent(intent)) job.reviewIntent = intent;
  else throw new AiCollabError('INVALID_REVIEW_INTENT', '审查任务配置无效');
  job.state = 'sanitized_artifact_ready';
  return saved(desk, job);
}
