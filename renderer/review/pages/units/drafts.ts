// The whole review as a record, out of the view and back into it.
import { nextTick, shallowRef, toRaw, watch } from 'vue';
import { sameCanonicalJson } from '#renderer/review/model/pseudonyms/review-signature.ts';
import type { ReviewSelection } from '#renderer/review/model/units/review-selection.ts';
import { normalizeTypeActions } from '#renderer/review/policy/mask-actions.ts';
import { clamp } from '#shared/numbers.ts';
import { pageEntitiesFrom } from '../findings/page-entity.ts';
import type {
  PageReviewDraft,
  PageReviewDraftInput,
  PageReviewProps,
  PageReviewViewport,
} from '../page-review-contract.ts';
import type { PageSearch } from '../search/use-page-search.ts';
import type { PageFindings } from './findings.ts';
import type { PageMasking } from './masking.ts';
import type { PageState } from './page-state.ts';
import type { PagePane } from './pane.ts';

interface Needs {
  findings: PageFindings;
  pages: PageState;
  pane: PagePane;
  masking: PageMasking;
  selection: ReviewSelection;
  search: PageSearch;
}

export function usePageDrafts(
  props: PageReviewProps,
  { findings, pages, pane, masking, selection, search }: Needs,
) {
  const { pseudonyms } = masking;
  /** Where the surface is to stand once it has loaded. */
  const initialViewport = shallowRef<Partial<PageReviewViewport> | null>(null);
  /** The workbench hands these back as a property, by when the user may have gone on. */
  const seen = new WeakSet<object>();
  /** The same goes for the viewport of a draft that returns with further findings. */
  let toldViewport: PageReviewViewport | undefined;

  function viewport(): PageReviewViewport | undefined {
    if (pane.zoom.value === null) return undefined;
    const place = pane.isRendered.value ? pane.surface.value?.scrollElement() : initialViewport.value;
    return {
      pageNumber: pages.currentPage.value,
      scrollTop: place?.scrollTop ?? 0,
      scrollLeft: place?.scrollLeft ?? 0,
      scale: pane.zoom.value,
      searchText: search.query.value,
    };
  }

  function restoreViewport(wanted: Partial<PageReviewViewport>): void {
    const { scale, pageNumber = 1, scrollTop = 0, scrollLeft = 0, searchText = '' } = wanted;
    if (scale && Number.isFinite(scale))
      pane.zoom.value = clamp(scale, pane.zoomBounds.least, pane.zoomBounds.most);
    pages.currentPage.value = pageNumber;
    search.restoreQuery(searchText);
    pane.isSearchOpen.value = searchText !== '';
    if (!pane.isRendered.value) initialViewport.value = wanted;
    else void nextTick().then(() => pane.surface.value?.scrollElement()?.scrollTo(scrollLeft, scrollTop));
  }

  function getReviewDraft(): PageReviewDraft {
    masking.settle();
    toldViewport = viewport();
    const draft = {
      ...masking.settings(),
      entities: [...findings.entities.value],
      selectedEntityId: selection.selectedEntityId.value,
      isPreviewMode: masking.isPreviewMode.value,
      pseudonymEntries: pseudonyms.draftPseudonymEntries(),
      pageRotations: { ...pages.pageRotations.value },
      manualOnlyRotationPages: [...pages.manualOnlyPages.value],
      deletedPageNumbers: [...pages.deletedPageNumbers.value],
      ...(toldViewport && { viewport: { ...toldViewport } }),
    };
    seen.add(draft);
    return draft;
  }

  function applySettings(draft: PageReviewDraftInput): void {
    masking.isPreviewMode.value = !!draft.isPreviewMode;
    masking.hasVisitedPreview.value = !!(draft.hasVisitedPreview || draft.isPreviewMode);
    masking.enablePseudonymization.value = !!draft.enablePseudonymization;
    pseudonyms.pseudonymStyle.value = draft.pseudonymStyle === 'selective' ? 'selective' : 'custom';
    pseudonyms.pseudonymTypeActions.value = normalizeTypeActions(draft.pseudonymTypeActions);
    pseudonyms.reviewMaskStyle.value = draft.maskStyle ?? 'black';
  }

  function applyReviewDraft(given: PageReviewDraftInput): void {
    const draft = toRaw(given);
    seen.add(draft);
    if (draft.entities) findings.entities.value = pageEntitiesFrom(draft.entities);
    applySettings(draft);
    if (draft.viewport && !sameCanonicalJson(draft.viewport, toldViewport ?? null))
      restoreViewport(draft.viewport);
    pages.setRotations(draft.pageRotations, draft.manualOnlyRotationPages);
    pages.setDeletedPages(draft.deletedPageNumbers ?? []);
    selection.setCurrentSelection(findings.liveEntity(draft.selectedEntityId)?.id ?? null);
    if (draft.pseudonymEntries) pseudonyms.loadPseudonymEntries(draft.pseudonymEntries);
    masking.refreshEntries({ restoreSaved: true });
  }

  applyReviewDraft(props.initialReviewDraft ?? { entities: props.detectedEntities });
  watch(
    () => props.initialReviewDraft,
    (draft) => draft && !seen.has(toRaw(draft)) && applyReviewDraft(draft),
  );

  return { initialViewport, getReviewDraft, applyReviewDraft };
}
