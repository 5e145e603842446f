// How far a document's recognition had come when it was saved, and where it goes on when it is opened.

import type { RecognitionProgress, WorkspaceDocument } from '#shared/workspace/documents.ts';
import type { BatchItem, DetectStatus } from '../documents/batch-item.ts';

export function buildRecognitionProgressRecord(item: BatchItem, now: string): RecognitionProgress {
  const { detectStatus, docxImageScan, hasOnlyRules, missingRulePacks } = item;
  const hasUnreadPictures = docxImageScan.count > 0 && !docxImageScan.recognized;
  // What the model or a missing pack of rules could not look for is looked for when the file is opened.
  const isOwed = hasOnlyRules || missingRulePacks.length > 0;
  const isWaiting = detectStatus === 'idle' || detectStatus === 'queued' || isOwed;
  const isComplete = detectStatus === 'ready' && !hasUnreadPictures && !isOwed;
  return {
    schemaVersion: 1,
    status: isComplete ? 'complete' : isWaiting ? 'pending' : 'incomplete',
    ...(detectStatus === 'canceled' && { stopReason: 'user-cancel' }),
    processedPages: 0,
    totalPages: null,
    updatedAt: now,
  };
}

export function storedDetectStatus({ detection }: WorkspaceDocument): DetectStatus {
  const progress = detection.recognitionProgress;
  if (progress?.stopReason === 'user-cancel') return 'canceled';
  if (!progress || progress.status === 'complete') return 'ready';
  // Pages that had failed are read again when the user says so.
  const control = detection.pdfOcrProgress?.controlState;
  if (control === 'paused' || control === 'skipped') return 'ready';
  // Pictures are counted when the text has been read. Reading them is the user's choice, and no reason to start over.
  const onlyPicturesRemain =
    progress.status === 'incomplete' && Number(detection.docxImageScan?.data.count) > 0;
  return onlyPicturesRemain ? 'ready' : 'queued';
}
