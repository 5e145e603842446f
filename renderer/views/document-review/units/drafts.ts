// The whole review as a record, out of the view and back into it.
import { computed, ref } from 'vue';
import { reviewEntitiesSignature } from '#renderer/review/model/entities/entity-index.ts';
import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import type { ReviewSelection } from '#renderer/review/model/units/review-selection.ts';
import { normalizeTypeActions } from '#renderer/review/policy/mask-actions.ts';
import { entitiesForDraft, entitiesFrom } from '../findings/entity-list.ts';
import { serializeMarkdownEntity } from '../findings/markdown-entity.ts';
import type { DocumentReviewDraft, DocumentReviewProps, ReviewDraftInput } from '../review-contract.ts';
import type { Findings } from './findings.ts';
import type { Masking } from './masking.ts';
import type { Pane } from './pane.ts';

const MARKDOWN_ENDING = /\.(?:md|markdown)$/i;
const LINE_HEIGHT = 24;

interface Needs {
  findings: Findings;
  masking: Masking;
  pane: Pane;
  selection: ReviewSelection;
}

export function useDrafts(props: DocumentReviewProps, { findings, masking, pane, selection }: Needs) {
  const { pseudonyms } = masking;
  /** As last handed out. When only tokens have changed it comes back, and must not disturb what the user is doing. */
  let told: { draft: DocumentReviewDraft; list: readonly ReviewEntity[] } | undefined;
  const storedTableName = ref('');
  const pseudonymTableName = computed(
    () => storedTableName.value || `${props.fileName.replace(MARKDOWN_ENDING, '')}_假名表`,
  );

  function getReviewDraft(): DocumentReviewDraft {
    const draft = currentDraft();
    told = { draft, list: findings.entities.value };
    return draft;
  }

  function currentDraft(): DocumentReviewDraft {
    masking.settle();
    const viewport = pane.viewport();
    const draft = {
      ...masking.settings(),
      entities: entitiesForDraft(findings.entities.value).map(masking.withCurrentMask),
      selectedEntityId: selection.selectedEntityId.value,
      isPreviewMode: masking.isPreviewMode.value,
      pseudonymEntries: pseudonyms.draftPseudonymEntries(),
      exportMaskingMode: masking.exportMaskingMode.value,
      viewport,
    };
    if (!findings.isMarkdown.value) return draft;
    // Embedded content can't be reviewed, so its removal is never left open.
    const blockers = props.markdownSourceSidecar?.blockers ?? [];
    const firstVisibleLine = Math.floor(viewport.scrollTop / (LINE_HEIGHT * viewport.zoom)) + 1;
    return {
      ...draft,
      schemaVersion: 2,
      kind: 'markdown',
      entities: draft.entities.map((entity) =>
        serializeMarkdownEntity(entity, draft, pseudonyms.pseudonymEntries.value),
      ),
      blockerDecisions: blockers.map(({ id }) => ({ blockerId: id, action: 'remove' })),
      pseudonymTableName: pseudonymTableName.value,
      viewport: { ...viewport, firstVisibleLine },
    };
  }

  function applySettings(draft: ReviewDraftInput): void {
    const keepsComments = draft.commentHandlingMode
      ? draft.commentHandlingMode === 'keep'
      : draft.removeComments === false;
    masking.commentHandlingMode.value = keepsComments ? 'keep' : 'remove';
    masking.removeHeaderFooter.value = draft.removeHeaderFooter !== false;
    masking.removeImages.value = !!draft.removeImages;
    masking.isPreviewMode.value = !!draft.isPreviewMode;
    masking.hasVisitedPreview.value = !!(draft.hasVisitedPreview || draft.isPreviewMode);
    masking.enablePseudonymization.value = !!draft.enablePseudonymization;
    masking.exportMaskingMode.value = draft.exportMaskingMode ?? 'partial';
    pseudonyms.pseudonymStyle.value = draft.pseudonymStyle === 'selective' ? 'selective' : 'custom';
    pseudonyms.pseudonymTypeActions.value = normalizeTypeActions(draft.pseudonymTypeActions);
    pseudonyms.reviewMaskStyle.value = draft.maskStyle ?? 'black';
  }

  function applyReviewDraft(draft: ReviewDraftInput): void {
    if (draft.entities !== told?.draft.entities || findings.entities.value !== told?.list) {
      findings.entities.value = entitiesFrom(draft.entities ?? [], findings.document.value);
      selection.clearSelection();
      selection.setCurrentSelection(findings.liveEntity(draft.selectedEntityId)?.id ?? null);
    }
    applySettings(draft);
    if (findings.isMarkdown.value) {
      pane.searchQuery.value = draft.viewport?.searchText ?? '';
      pane.isSearchOpen.value = pane.searchQuery.value !== '';
      storedTableName.value = draft.pseudonymTableName ?? '';
    }
    if (draft.viewport && draft.viewport !== told?.draft.viewport) pane.restoreViewport(draft.viewport);
    pseudonyms.loadPseudonymEntries(draft.pseudonymEntries ?? []);
    masking.refreshEntries({ restoreSaved: true });
  }

  function getReviewStateSignature(): string {
    masking.settle();
    const isMarkdown = findings.isMarkdown.value;
    const blockers = (isMarkdown && props.markdownSourceSidecar?.blockers) || [];
    return JSON.stringify({
      entities: reviewEntitiesSignature(props.fileName, findings.entities.value),
      selectedEntityId: selection.selectedEntityId.value,
      isPreviewMode: masking.isPreviewMode.value,
      ...masking.settings(),
      exportMaskingMode: masking.exportMaskingMode.value,
      blockerIds: blockers.map(({ id }) => id).sort(),
      pseudonymTableName: isMarkdown ? pseudonymTableName.value : '',
      viewport: Object.values(pane.viewport()),
      pseudonymEntries: [...pseudonyms.pseudonymEntries.value].map(([key, entry]) => [
        key,
        entry.currentValue,
        entry.locked,
        entry.action ?? '',
        entry.occurrences,
      ]),
    });
  }

  return { getReviewDraft, applyReviewDraft, getReviewStateSignature };
}

export type Drafts = ReturnType<typeof useDrafts>;
