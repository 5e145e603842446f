// Builds the units of one review screen and joins them.
import { useTimeoutFn } from '@vueuse/core';
import { computed, watch } from 'vue';
import { holdsFindings } from '#renderer/review/components/recognition/recognition-status.ts';
import { useManualEntityAdd } from '#renderer/review/model/units/manual-entity-add.ts';
import { editingBlockedBy, pagesBlockedBy } from '#renderer/review/screen/blocked-by.ts';
import { useFeedback } from '#renderer/review/screen/feedback.ts';
import { useNotice } from '#renderer/review/screen/notice.ts';
import { renderDiagnosticsOf } from '#renderer/review/screen/render-diagnostics.ts';
import { useStepRecorder, useUndo } from '#renderer/review/screen/undo.ts';
import type { DocumentReviewHandle, DocumentReviewProps, ReviewEmit } from './review-contract.ts';
import { useAudit } from './units/audit.ts';
import { useBatchAdd } from './units/batch-add.ts';
import { useCompletion } from './units/completion.ts';
import { useCorrections } from './units/corrections.ts';
import { useDeletion } from './units/deletion.ts';
import { useDrafts } from './units/drafts.ts';
import { useFindings } from './units/findings.ts';
import { useIntake } from './units/intake.ts';
import { useMasking } from './units/masking.ts';
import { useNavigation } from './units/navigation.ts';
import { usePane } from './units/pane.ts';
import { useSelectionAdd } from './units/selection-add.ts';

const REPORT_DELAY_MS = 250;

/**
 * The order of the calls is the order of need: a unit takes the ones it works with as arguments,
 * so they must be built above it. Vue ties the watchers and the timer to the component being set
 * up, so call this during setup.
 */
export function useDocumentReview(props: DocumentReviewProps, emit: ReviewEmit) {
  const feedback = useFeedback(props);
  const steps = useStepRecorder(props);
  const findings = useFindings(props, emit, steps);
  // `undo` gets its value further down. The arrow function reads it only when called; passing
  // `undo` itself here would throw, because the constant isn't initialised yet.
  const pane = usePane(props, findings, useNotice({ changes: steps.changes, undo: () => undo() }));
  const masking = useMasking(props, emit, findings, pane, steps);
  const navigation = useNavigation(props, findings, pane, masking);
  const { selection } = navigation;
  const drafts = useDrafts(props, { findings, masking, pane, selection });
  const deletion = useDeletion(props, emit, { findings, selection, feedback, pane });
  const batchAdd = useBatchAdd({ findings, selection, feedback, pane });
  const selectionAdd = useSelectionAdd(props, emit, { findings, selection, feedback, pane, batchAdd });
  // `closeMenus` can be handed over above its declaration because function declarations are
  // hoisted. It uses `deletion` and `selectionAdd`, which both exist by this point.
  const manualAdd = useManualEntityAdd({
    addText: (entry) => batchAdd.batchAddSameText(entry, 'file'),
    closeMenus,
  });
  const audit = useAudit({ findings, navigation, deletion, feedback });
  const corrections = useCorrections(props, { findings, pane, selection });
  const completion = useCompletion(props, emit, { findings, masking, feedback });
  useIntake(props, findings, drafts);
  // Undo is blocked on narrower terms than editing: only recognition is passed on here, while
  // `blockedBy` below also takes the preview into account.
  const undo = masking.inSight(
    useUndo({
      ...{ steps, findings, masking, selection },
      surface: pane.surface,
      notice: pane.notice,
      blockedBy: computed(() => pagesBlockedBy({ isRecognising: holdsFindings(props.recognition) })),
    }),
  );

  /** Why findings can't be changed now. */
  const blockedBy = computed(() =>
    editingBlockedBy({
      isRecognising: holdsFindings(props.recognition),
      isPreview: masking.isPreviewMode.value,
    }),
  );
  // One entry in either list is enough; a missing list and an empty one both count as none. For
  // Markdown the answer is false whatever the lists hold.
  const hasPictures = computed(
    () => !findings.isMarkdown.value && !!(props.docxImageCandidates?.length || props.ocrImageInfos?.length),
  );

  function closeMenus(): void {
    deletion.contextMenu.value = null;
    selectionAdd.cancelSelection();
  }

  // Runs when either value changes, so also when a block ends, but not at setup. Open menus, a
  // correction, drawing and the selection belong to the state before the change, so all are
  // dropped together.
  watch([blockedBy, () => props.fileName], () => {
    closeMenus();
    corrections.close();
    pane.isDrawing.value = false;
    selection.selectedEntityIds.value = new Set();
  });

  // Only the draft of a Markdown review keeps what was searched for.
  const reportLater = useTimeoutFn(() => emit('review-view-change'), REPORT_DELAY_MS, { immediate: false });
  // Each change starts the wait anew: edits at 0, 100 and 200 ms give one event, at 450 ms.
  watch(pane.searchQuery, () => findings.isMarkdown.value && reportLater.start());

  const handle: DocumentReviewHandle = {
    triggerConfirm: async () => completion.completeReview(),
    getReviewDraft: drafts.getReviewDraft,
    applyReviewDraft: drafts.applyReviewDraft,
    setPreviewMode: masking.setPreviewMode,
    // Read at the call, so the caller gets the current mode and not the one at setup.
    isPreviewMode: () => masking.isPreviewMode.value,
    // The result of the marking is dropped here, so the caller can't wait for it.
    deleteEntitiesByIds: (ids) => void deletion.markEntitiesAsFP(ids, '用户批量删除'),
    focusConflictByIndex: navigation.focusConflictByIndex,
    focusMarkdownReviewTargets: navigation.focusMarkdownReviewTargets,
    showProjectMissedCandidate: selectionAdd.showProjectMissedCandidate,
    openProjectAuditSearch: (text) => navigation.searchFor(text, 'out'),
    getReviewStateSignature: drafts.getReviewStateSignature,
    // While there is no surface, undefined is passed in place of the scroll element.
    getRenderDiagnostics: () =>
      renderDiagnosticsOf(
        pane.showsDocx.value ? 'docx-preview' : 'plain-text',
        findings.entities.value,
        pane.surface.value?.scrollElement(),
      ),
    isPseudonymPreviewCurrent: masking.pseudonyms.isPseudonymPreviewCurrent,
  };

  return {
    handle,
    blockedBy,
    hasPictures,
    closeMenus,
    undo,
    findings,
    pane,
    masking,
    navigation,
    deletion,
    selectionAdd,
    manualAdd,
    audit,
    corrections,
    completion,
  };
}

/**
 * Derived from the return value, so a unit added there reaches this type by itself.
 */
export type DocumentReview = ReturnType<typeof useDocumentReview>;
