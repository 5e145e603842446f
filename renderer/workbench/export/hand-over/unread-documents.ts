// Documents of a job that were not recognised, or are no longer there. The assistant waits for each of them.

import { ocrWaitDiagnosticOf, recognitionFailureCodeOf } from '#renderer/workbench/detection/ocr-wait.ts';
import { useDocuments } from '#renderer/workbench/documents/documents.ts';
import { takesCopies, useAiJob } from '#renderer/workbench/job/ai-job.ts';
import { failDocument, recordFailure } from './job-answers.ts';
import { isAwaited } from './job-reports.ts';

export async function failUnreadDocuments(): Promise<void> {
  const aiJob = useAiJob();
  const { batchItems } = useDocuments();
  for (const item of batchItems.filter(({ detectStatus }) => detectStatus !== 'ready')) {
    const job = aiJob.findAiJobDocument(item);
    // The user has added it for a look, or the assistant is done with it.
    if (!job || !takesCopies(job)) continue;
    const code = recognitionFailureCodeOf(item);
    void ocrWaitDiagnosticOf(item).then((hold) => recordFailure(job.jobId, 'recognition', code, { hold }));
    await failDocument(job.jobId, code);
  }
  const listed = new Set(batchItems.map((item) => aiJob.findAiJobDocument(item)?.jobId));
  for (const job of aiJob.aiCollabJob?.documents ?? []) {
    // The user has taken it off the list.
    if (!listed.has(job.jobId) && isAwaited(job)) await failDocument(job.jobId, undefined);
  }
}
