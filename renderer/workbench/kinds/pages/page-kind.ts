// What the entries of PDF files and pictures share: a picture is a document of one page.

import {
  buildRecognitionToolbarState,
  type RecognitionToolbarState,
  type RecognitionUnit,
} from '#renderer/review/components/recognition/recognition-state.ts';
import { visibleReviewEntities } from '#renderer/review/pages/findings/listed-entities.ts';
import { maskedPageEntities } from '#renderer/review/pages/findings/masked-entities.ts';
import type { PageReviewDraft } from '#renderer/review/pages/page-review-contract.ts';
import { normalizeTypeActions } from '#renderer/review/policy/mask-actions.ts';
import { type BatchItem, isBeingDetected } from '#renderer/workbench/documents/batch-item.ts';
import { modeSettingsOf } from '#renderer/workbench/documents/export-modes.ts';
import {
  uncheckedPagesNoteOf,
  unclearNoteOf,
  unreadKeptPagesOf,
} from '#renderer/workbench/documents/unchecked-parts.ts';
import type { DocumentKind } from '../document-kind.ts';
import type { DraftDefaults } from '../draft-defaults.ts';
import { MARKDOWN_COPY } from '../export/markdown-copy.ts';
import { keptOcrPagesOf } from './kept-ocr-pages.ts';
import { mergePageFindings } from './merge-findings.ts';

export function emptyPageDraft(kind: 'pdf' | 'image', { profile, mode }: DraftDefaults): PageReviewDraft {
  const { enablePseudonymization, pseudonymStyle } = modeSettingsOf(mode);
  return {
    entities: [],
    selectedEntityId: null,
    isPreviewMode: false,
    hasVisitedPreview: false,
    enablePseudonymization,
    pseudonymStyle,
    pseudonymEntries: [],
    pseudonymTypeActions: normalizeTypeActions(profile?.pseudonymTypeActions),
    maskStyle: profile?.[kind].maskStyle ?? 'black',
    pageRotations: {},
    manualOnlyRotationPages: [],
    deletedPageNumbers: [],
  };
}

const withFindings: DocumentKind<PageReviewDraft>['withFindings'] = (
  _item,
  draft,
  findings,
  isFinal,
  pageNumbers,
) => ({
  ...draft,
  entities: mergePageFindings(draft.entities, findings, isFinal, pageNumbers),
});

export const PAGE_KIND = {
  findsVisualTypes: true,
  withFindings,
  listed: ({ entities, deletedPageNumbers }) =>
    visibleReviewEntities(maskedPageEntities(entities, { deletedPageNumbers }).entities),
  countMarks: (_item, listed) => listed().length,

  uncheckedNote: uncheckedPagesNoteOf,
  // They are read with their pages.
  unreadPictures: () => 0,

  modeScope: 'visual',
  asMarkdown: MARKDOWN_COPY,
  showsSourceBytes: true,
} satisfies Partial<DocumentKind<PageReviewDraft>>;

export const pageViewProps = (item: BatchItem) => ({
  documentText: item.documentText,
  ocrCacheKey: item.file.sourceRef && `source:${item.file.sourceRef.id}`,
  keptOcrPages: keptOcrPagesOf(item),
  entityStreamActive: isBeingDetected(item),
});

/** Of a run that is going on, or has just ended. */
export function pageRecognitionState(
  item: BatchItem,
  unit: RecognitionUnit,
  isRetry = false,
): RecognitionToolbarState {
  const { stream, completedPages, targetPages, totalPages, retryCount } = item.pages;
  if (isBeingDetected(item)) {
    const state = buildRecognitionToolbarState({
      runState: 'running',
      // A picture is marked last.
      stage: unit === 'image' && item.streamStage === 'mask' ? 'finalize' : item.streamStage,
      processedPages: stream.processed,
      totalPages: stream.total,
      completedPages,
      targetPages,
      retryingScope: isRetry ? 'failed-pages' : null,
      unit,
    });
    // The last step goes over the pages once more, and only its messages count them.
    return { ...state, statusTextOverride: state.segment === 3 ? item.streamMessage : '' };
  }
  const failedState = completedPages.length > 0 ? 'page-failed' : 'failed';
  const unclear = unclearNoteOf(item);
  const unread = unreadKeptPagesOf(item);
  const state = buildRecognitionToolbarState({
    runState: unread.length > 0 ? failedState : 'complete',
    processedPages: completedPages.length,
    totalPages: targetPages.length || totalPages,
    completedPages,
    targetPages: [...completedPages, ...unread],
    // After a retry the toolbar leads into the review. Here the first one would be in vain.
    retryCount: unclear ? Math.max(1, retryCount) : retryCount,
    unit,
  });
  return { ...state, statusTextOverride: unclear };
}
