// A batch has up to a hundred documents. Of each the assistant needs what it takes to fetch it, or why it can't.
import type { AiArtifactView, AiCollabJobView } from '#shared/aicollab/job-view.ts';

export interface DeliveredDocument
  extends Pick<AiCollabJobView, 'jobId' | 'status' | 'message' | 'failureCode'> {
  /**
   * Without `exchangePath`: the assistant gets the path when it fetches the document by its own
   * job.
   */
  sanitizedArtifact?: Pick<AiArtifactView, 'artifactId' | 'safeDisplayName' | 'format' | 'fallbackReason'>;
}

/**
 * The three counts add up to the number of documents, as each document falls under exactly one.
 */
export interface BatchDelivery {
  deliveredDocumentCount: number;
  failedDocumentCount: number;
  unfinishedDocumentCount: number;
  documents: DeliveredDocument[];
}

const GIVEN_UP = new Set(['failed', 'cancelled_by_user']);

export function batchDelivery(documents: readonly AiCollabJobView[]): BatchDelivery {
  const failed = documents.filter(({ status }) => GIVEN_UP.has(status)).length;
  // A document given up may still have an artifact. It counts as failed only, else it would be
  // subtracted twice below. Of five documents with two delivered and one failed, two are
  // unfinished.
  const delivered = documents.filter(
    ({ status, sanitizedArtifact }) => sanitizedArtifact && !GIVEN_UP.has(status),
  ).length;
  return {
    deliveredDocumentCount: delivered,
    failedDocumentCount: failed,
    unfinishedDocumentCount: documents.length - delivered - failed,
    documents: documents.map(briefOf),
  };
}

function briefOf({
  jobId,
  status,
  message,
  failureCode,
  sanitizedArtifact,
}: AiCollabJobView): DeliveredDocument {
  const brief: DeliveredDocument = { jobId, status, message };
  // Fields without a value are left out altogether, which keeps the answer for a hundred documents
  // short.
  if (failureCode) brief.failureCode = failureCode;
  if (sanitizedArtifact) {
    const { artifactId, safeDisplayName, format, fallbackReason } = sanitizedArtifact;
    brief.sanitizedArtifact = {
      artifactId,
      safeDisplayName,
      format,
      ...(fallbackReason && { fallbackReason }),
    };
  }
  return brief;
}
