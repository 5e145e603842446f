// A review comes back from the disk without its job, while the assistant still waits for it, or works on a copy that the
// user may yet correct.

import type { SourceRef } from '#bridge/contract/sources.ts';
import { pelno } from '#renderer/shell/back-end.ts';
import { useWorkspaceStore } from '#renderer/shell/workspace-store.ts';
import type { AiCollabJobView } from '#shared/aicollab/job-view.ts';
import type { WorkspaceDocument } from '#shared/workspace/documents.ts';
import { settingsFor } from '../detection/job-settings.ts';
import { showToast } from '../documents/notices.ts';
import { holdSameBytes, registerBatchSource } from '../documents/sources.ts';
import { withinTime } from '../documents/within-time.ts';
import { isDelivered, useAiJob } from '../job/ai-job.ts';
import { requestedFile, requestedItemId, requestedPathsOf } from '../job/requested-file.ts';

/** The user's own reviews open without the service for assistants too. */
const ANSWER_LIMIT_MS = 1000;

/** They bear the ids that they got as requested ones. A file that the user has picked has another, at the same path too. */
function isOfReview(job: AiCollabJobView, documents: readonly WorkspaceDocument[]): boolean {
  const asked = new Set(requestedPathsOf(job).map(requestedItemId));
  const isAskedFor = ({ id }: WorkspaceDocument) => asked.has(id);
  if (job.workflow !== 'secure_review' || job.parentJobId) return false;
  // The list may have changed since they were handed over.
  if (isDelivered(job)) return documents.some(isAskedFor);
  const isWaiting = job.status === 'waiting_for_human_review' && !documents.some(isHalfRead);
  return isWaiting && documents.length === asked.size && documents.every(isAskedFor);
}

/** Of a half-read PDF file the pages that are known belong to the stored source, and would be lost with it. */
const isHalfRead = ({ detection }: WorkspaceDocument) => detection.pdfOcrProgress?.status === 'incomplete';

/**
 * The file in which the user has kept his work on this job. In one on the same documents for another job he may have left
 * other names readable.
 */
export async function savedReviewOf({ jobId }: AiCollabJobView): Promise<string | undefined> {
  const workspace = useWorkspaceStore();
  await workspace.listRecent();
  return workspace.recent.find(({ aiJobId, fileExists }) => fileExists && aiJobId === jobId)?.filePath;
}

const release = (refs: readonly SourceRef[]) =>
  pelno().desensitization.releaseSources({ sourceIds: refs.map(({ id }) => id) });

/**
 * Only what was masked from the very file that was asked for may leave, so that file becomes the source again. False
 * when one has changed or gone.
 */
async function takeOriginals(
  job: AiCollabJobView,
  documents: readonly WorkspaceDocument[],
): Promise<boolean> {
  const workspace = useWorkspaceStore();
  const stored = workspace.sourceRefs;
  const originals: typeof stored = {};
  const others: SourceRef[] = [];
  let isComplete = true;
  for (const path of requestedPathsOf(job)) {
    const document = documents.find(({ id }) => id === requestedItemId(path));
    if (!document) continue;
    const file = { ...requestedFile(path), reviewed: stored[document.id] };
    const { sourceRef } = await registerBatchSource(file).catch(() => ({ sourceRef: undefined }));
    const isSame = !isHalfRead(document) && (await holdSameBytes(sourceRef, stored[document.id]));
    if (isSame && sourceRef) originals[document.id] = sourceRef;
    else if (sourceRef) others.push(sourceRef);
    isComplete &&= isSame;
  }
  if (isComplete || isDelivered(job)) {
    workspace.sourceRefs = { ...stored, ...originals };
    others.push(...Object.keys(originals).map((id) => stored[id]));
  } else others.unshift(...Object.values(originals));
  if (others.length > 0) await release(others);
  return isComplete;
}

/**
 * The job that waits for the review of these documents, which have just been read, or whose assistant has copies of
 * them. Without one they are the user's own.
 */
export async function findJobOfReview(
  documents: readonly WorkspaceDocument[],
): Promise<AiCollabJobView | null> {
  // After a start nobody announces a job that only waits for the user.
  const listed = await withinTime(pelno().aiCollab.listPending(), ANSWER_LIMIT_MS).catch(() => []);
  // Two conversations may have asked for the same documents.
  const ownId = useWorkspaceStore().snapshot?.aiJobId;
  const jobs = listed?.filter((job) => (!ownId || job.jobId === ownId) && isOfReview(job, documents)) ?? [];
  const job = jobs.find((each) => !isDelivered(each)) ?? jobs.at(0);
  if (!job) return null;
  if (!(await takeOriginals(job, documents))) {
    if (!isDelivered(job)) return null;
    showToast('原文件已移走或改动，更正后不能重新交付。要撤回已交付的脱敏稿，请点击“取消协作”', 'warning');
  }
  const { aiJobDetectionSettings } = useAiJob();
  for (const { jobId, redactionOptions } of [job, ...(job.documents ?? [])]) {
    // A profile that has been deleted since is still in the review.
    const settings = redactionOptions && (await settingsFor(redactionOptions).catch(() => null));
    if (settings) aiJobDetectionSettings.set(jobId, settings);
  }
  return job;
}
