// What the entries of Word files and Markdown files share.

import {
  buildRecognitionToolbarState,
  type RecognitionToolbarState,
} from '#renderer/review/components/recognition/recognition-state.ts';
import { getRenderableEntities } from '#renderer/views/document-review/findings/renderable.ts';
import type { TextReviewDraft } from '#renderer/views/document-review/review-contract.ts';
import { type BatchItem, isBeingDetected } from '../documents/batch-item.ts';
import type { DocumentKind } from './document-kind.ts';
import type { KindExport } from './export/text-kinds.ts';

/** In steps alone: a text has nothing to count. */
function recognitionState(item: BatchItem): RecognitionToolbarState {
  if (!isBeingDetected(item)) return buildRecognitionToolbarState({ runState: 'complete', unit: 'none' });
  return buildRecognitionToolbarState({ runState: 'running', stage: item.streamStage, unit: 'none' });
}

/** A text is read whole or not at all. */
export const textKind = (kind: KindExport<TextReviewDraft>) =>
  ({
    usualRoute: 'general',
    findsVisualTypes: false,
    recognitionState,
    // One finding may hide under another.
    countMarks: (item, listed) => getRenderableEntities(listed(), kind.reviewedText(item)).entities.length,
    export: kind,
  }) satisfies Partial<DocumentKind<TextReviewDraft>>;
