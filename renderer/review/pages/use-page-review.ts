// Builds the units that the review of a PDF file and of a picture share, and joins them.
import { until } from '@vueuse/core';
import { computed, shallowRef, watch } from 'vue';
import type { PdfRegionEvidence } from '#shared/pdf/canonical-sidecar.ts';
import { holdsFindings } from '../components/recognition/recognition-status.ts';
import type { ReviewEntity } from '../model/review-entity.ts';
import { editingBlockedBy, type ReviewSituation, TURNED_PAGES_FIRST } from '../screen/blocked-by.ts';
import { useNotice } from '../screen/notice.ts';
import { renderDiagnosticsOf } from '../screen/render-diagnostics.ts';
import type { FindingsList } from '../screen/sidebar-contract.ts';
import { useStepRecorder, useUndo } from '../screen/undo.ts';
import type { TypedText } from '../screen/view-contract.ts';
import type { PageReviewEmit, PageReviewProps } from './page-review-contract.ts';
import { usePageSearch } from './search/use-page-search.ts';
import type { AdjustTarget } from './surface-contract.ts';
import type { AmountSource } from './tools/amounts/region-amounts.ts';
import { usePageTools } from './tools/use-page-tools.ts';
import { usePageCompletion } from './units/completion.ts';
import { usePageDeletion } from './units/deletion.ts';
import { usePageDrafts } from './units/drafts.ts';
import { usePageFindings } from './units/findings.ts';
import { usePageMasking } from './units/masking.ts';
import { usePageNavigation } from './units/navigation.ts';
import { usePageState } from './units/page-state.ts';
import { usePagePane, type ZoomBounds } from './units/pane.ts';

/** What differs between the kinds of document. */
export interface PageReviewKind {
  zoomBounds: ZoomBounds;
  /** The kept pages that only OCR can read. */
  ocrPages(): readonly number[];
  /** Changes whenever more pages have been recognised. */
  ocrRevision?(): unknown;
  regionEvidence?(): readonly PdfRegionEvidence[] | undefined;
  /** The offer to read the text inside pictures. */
  imageOcr?(): FindingsList['imageOcr'];
  /** Given when amounts can be read from a drawn region. */
  amountSource?: AmountSource;
}

export function usePageReview(props: PageReviewProps, emit: PageReviewEmit, kind: PageReviewKind) {
  const pages = usePageState();
  const steps = useStepRecorder(props);
  const messages = useNotice({ changes: steps.changes, undo: () => undo() });
  const pane = usePagePane(props, kind.zoomBounds, messages);
  const findings = usePageFindings(props, emit, pages.deletedPageNumbers, steps);
  const masking = usePageMasking(props, emit, { findings, pages, pane, steps });
  const navigation = usePageNavigation(findings, pane, masking);
  const { selection } = navigation;
  const ocrSource = computed(() => ({
    fileName: props.fileName,
    ocrCacheKey: props.ocrCacheKey,
    keptOcrPages: props.keptOcrPages,
  }));
  const search = usePageSearch({
    surface: () => (pane.isRendered.value ? pane.surface.value : null),
    ocrSource: () => ocrSource.value,
    ocrPages: kind.ocrPages,
    ocrRevision: kind.ocrRevision,
    context: () => ({
      entities: findings.masked.value,
      isPicture: !props.pdfType,
      exempted: findings.exempted.value,
      regionEvidence: kind.regionEvidence?.(),
      deletedPages: pages.deletedPageNumbers.value,
    }),
  });
  const deletion = usePageDeletion(props, emit, { findings, selection, pane, ocrPages: kind.ocrPages });
  const drafts = usePageDrafts(props, { findings, pages, pane, masking, selection, search });
  const completion = usePageCompletion(props, emit, { findings, pages, pane, masking });
  const showsConflictHint = shallowRef(false);
  const takeBackLast = masking.inSight(
    useUndo({
      ...{ steps, findings, masking, selection },
      surface: pane.surface,
      notice: pane.notice,
      blockedBy: pane.blockedBy,
    }),
  );

  /** A turn is no step: what came before it, a mark perhaps, would go in its place. */
  async function undo(): Promise<void> {
    if (pages.pendingPages.value.length > 0) pane.warning.value = TURNED_PAGES_FIRST;
    else await takeBackLast();
  }

  const situation = computed(
    (): ReviewSituation => ({
      isRecognising: holdsFindings(props.recognition),
      isLoading: !pane.isRendered.value,
      isPreview: masking.isPreviewMode.value,
      hasTurnedPages: pages.pendingPages.value.length > 0,
    }),
  );
  /** Why findings can't be changed now. */
  const blockedBy = computed(() => editingBlockedBy(situation.value));
  watch(blockedBy, (reason) => reason && pane.dismiss());

  function searchFor(text: string, scope: 'all' | 'out' = 'all'): void {
    if (!text.trim()) return;
    pane.isSearchOpen.value = true;
    void search.searchFor(text, scope);
  }

  function closeSearch(): void {
    search.clear();
    pane.isSearchOpen.value = false;
  }

  const { ocrPages, amountSource } = kind;
  const tools = usePageTools(props, emit, {
    findings,
    pane,
    pages,
    selection,
    deletion,
    blockedBy,
    ocrPages,
    searchFor,
    amountSource,
  });

  /** The workbench may have brought this document to the screen just now. */
  async function showProjectMissedCandidate(wanted: TypedText): Promise<boolean> {
    await until(pane.isRendered).toBe(true);
    return tools.selectionAdd.showProjectMissedCandidate(wanted);
  }

  /** To a place where its text stands unmasked, with the menu that adds it there; else to its page. */
  async function settleUnlocated({ id, text, type }: ReviewEntity): Promise<void> {
    masking.setPreviewMode(false);
    selection.selectEntity(id, { source: 'doc' });
    if (!(await showProjectMissedCandidate({ text, type }))) selection.selectEntity(id);
  }

  function focusFirstUnlocatedEntity(): boolean {
    const [first] = findings.unlocated.value;
    if (first) void settleUnlocated(first);
    return first !== undefined;
  }

  function takeRefined(refined: ReviewEntity[]): void {
    findings.refine(
      refined.filter(({ id }) => {
        const entity = findings.liveEntity(id);
        return entity && !entity.meta.userAdjusted;
      }),
    );
  }

  const conflicts = computed(() =>
    findings.conflicts.value.map(({ entityKeys, longEntityKey }) => ({
      entityIds: entityKeys,
      longEntityId: longEntityKey,
    })),
  );
  /** For `v-bind` on the surface. */
  const surfaceProps = computed(() => ({
    entities: masking.isPreviewMode.value ? findings.masked.value : findings.listed.value,
    selectedIds: navigation.selectedIds.value,
    reviewTargetIds: navigation.reviewTargetIds.value,
    conflicts: conflicts.value,
    hits: search.hits.value,
    activeHit: search.activeHit.value,
    preview: masking.preview.value,
    zoom: pane.zoom.value,
    adjusting: pane.adjusting.value,
    locked: pane.blockedBy.value !== '',
    tool: tools.tool.value,
    outlines: tools.outlines.value,
  }));
  /** For `v-on` on the surface. */
  const surfaceListeners = {
    'box-click': (id: string) => selection.selectEntity(id, { source: 'doc' }),
    'box-menu': deletion.openMenu,
    'box-drawn': tools.onBoxDrawn,
    'blank-click': selection.clearSelection,
    'conflict-click'(id: string) {
      selection.selectEntity(id, { source: 'doc' });
      showsConflictHint.value = true;
    },
    'entity-adjusted': (entity: ReviewEntity) => findings.liveEntity(entity.id) && findings.replace([entity]),
    'update:zoom': (zoom: number) => (pane.zoom.value = zoom),
    'update:adjusting'(target: AdjustTarget | null) {
      if (target) pane.dismiss();
      pane.adjusting.value = target;
    },
  };

  const handle = {
    triggerConfirm: completion.triggerConfirm,
    getReviewDraft: drafts.getReviewDraft,
    applyReviewDraft: drafts.applyReviewDraft,
    setPreviewMode: masking.setPreviewMode,
    isPreviewMode: () => masking.isPreviewMode.value,
    deleteEntitiesByIds: (ids: readonly string[]) => void deletion.deleteEntities(ids),
    focusConflictByIndex: navigation.focusConflictByIndex,
    focusMarkdownReviewTargets: navigation.focusMarkdownReviewTargets,
    focusFirstUnlocatedEntity,
    openProjectAuditSearch: (text: string) => searchFor(text, 'out'),
    showProjectMissedCandidate,
    getRenderDiagnostics: () =>
      renderDiagnosticsOf('pdf-overlay', findings.entities.value, pane.surface.value?.scrollElement()),
    isPseudonymPreviewCurrent: masking.pseudonyms.isPseudonymPreviewCurrent,
    getConflictCount: () => findings.conflicts.value.length,
  };

  return {
    props,
    emit,
    handle,
    situation,
    blockedBy,
    undo,
    showsConflictHint,
    imageOcr: kind.imageOcr,
    ocrSource,
    surfaceProps,
    surfaceListeners,
    tools,
    searchFor,
    closeSearch,
    takeRefined,
    pages,
    pane,
    findings,
    masking,
    navigation,
    search,
    deletion,
    drafts,
  };
}

export type PageReview = ReturnType<typeof usePageReview>;
