// An interrupted review comes back from the disk without its job, while the assistant still waits for it.

import { pelno } from '#renderer/shell/back-end.ts';
import { useWorkspaceStore } from '#renderer/shell/workspace-store.ts';
import type { AiCollabJobView } from '#shared/aicollab/job-view.ts';
import type { WorkspaceDocument } from '#shared/workspace/documents.ts';
import { settingsFor } from '../detection/job-settings.ts';
import { holdSameBytes, registerBatchSource } from '../documents/sources.ts';
import { withinTime } from '../documents/within-time.ts';
import { useAiJob } from '../job/ai-job.ts';
import { requestedFile, requestedItemId } from '../job/requested-file.ts';

/** The user's own reviews open without the service for assistants too. */
const ANSWER_LIMIT_MS = 1000;

type SourceRefs = ReturnType<typeof useWorkspaceStore>['sourceRefs'];

/** They bear the ids that they got as requested ones. A file that the user has picked has another, at the same path too. */
function askedForAll(job: AiCollabJobView, documents: readonly WorkspaceDocument[]): boolean {
  const asked = new Set(job.sourceRequest?.paths.map(requestedItemId));
  return (
    job.workflow === 'secure_review' &&
    job.status === 'waiting_for_human_review' &&
    documents.length === asked.size &&
    documents.every(({ id }) => asked.has(id))
  );
}

/** Only what was masked from the very file that was asked for may leave, so that file becomes the source again. */
async function originalsOf(paths: readonly string[], stored: SourceRefs): Promise<SourceRefs | null> {
  const originals: SourceRefs = {};
  const release = () =>
    pelno().desensitization.releaseSources({ sourceIds: Object.values(originals).map(({ id }) => id) });
  try {
    for (const path of paths) {
      const id = requestedItemId(path);
      const { sourceRef } = await registerBatchSource(requestedFile(path));
      if (sourceRef) originals[id] = sourceRef;
      if (!(await holdSameBytes(sourceRef, stored[id]))) {
        await release();
        return null;
      }
    }
    return originals;
  } catch {
    await release().catch(() => {});
    return null;
  }
}

/** Of a half-read PDF file the pages that are known belong to the stored source, and would be lost with it. */
const isHalfRead = ({ detection }: WorkspaceDocument) => detection.pdfOcrProgress?.status === 'incomplete';

/** The job that waits for the review of these documents, which have just been read. Without one they are the user's own. */
export async function findJobOfReview(
  documents: readonly WorkspaceDocument[],
): Promise<AiCollabJobView | null> {
  // After a start nobody announces a job that only waits for the user.
  const waiting = await withinTime(pelno().aiCollab.listPending(), ANSWER_LIMIT_MS).catch(() => []);
  const job = waiting?.find((each) => askedForAll(each, documents));
  if (!job?.sourceRequest || documents.some(isHalfRead)) return null;
  const workspace = useWorkspaceStore();
  const stored = workspace.sourceRefs;
  const originals = await originalsOf(job.sourceRequest.paths, stored);
  if (!originals) return null;
  const { aiJobDetectionSettings } = useAiJob();
  for (const { jobId, redactionOptions } of [job, ...(job.documents ?? [])])
    if (redactionOptions) aiJobDetectionSettings.set(jobId, await settingsFor(redactionOptions));
  workspace.sourceRefs = originals;
  await pelno().desensitization.releaseSources({ sourceIds: Object.values(stored).map(({ id }) => id) });
  return job;
}
