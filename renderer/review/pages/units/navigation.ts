// Which finding is selected, and how it is brought into sight.
import { computed, nextTick, shallowRef, watch } from 'vue';
import { entityPageNumber } from '#renderer/review/model/entities/pages/unlocated.ts';
import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import { type SelectionSource, useReviewSelection } from '#renderer/review/model/units/review-selection.ts';
import { inPlaceOnPages } from '../findings/listed-entities.ts';
import type { PageFindings } from './findings.ts';
import type { PageMasking } from './masking.ts';
import type { PagePane } from './pane.ts';

export function usePageNavigation(findings: PageFindings, pane: PagePane, masking: PageMasking) {
  const sidebar = shallowRef<{ focusEntity(id: string): unknown } | null>(null);
  /** The findings that a refused export named. */
  const reviewTargetIds = shallowRef<ReadonlySet<string>>(new Set());

  async function show(entity: ReviewEntity, source: SelectionSource): Promise<void> {
    await nextTick();
    sidebar.value?.focusEntity(entity.id);
    if (source === 'doc' || (await pane.surface.value?.scrollToEntity(entity.id)) !== false) return;
    const pageNumber = entityPageNumber(entity);
    await pane.surface.value?.scrollToBox({ pageNumber, x: 0, y: 0, width: 1, height: 1 });
    pane.warning.value = `该处未能在第 ${pageNumber} 页定位，导出时无法遮盖，请框选补录或删除该项`;
  }

  const inPlace = computed(() => inPlaceOnPages(findings.listed.value));
  const selection = useReviewSelection({
    entities: inPlace,
    visibleEntities: inPlace,
    revealEntity: show,
  });
  const selectedIds = computed((): ReadonlySet<string> => {
    const id = selection.selectedEntityId.value;
    return new Set(id ? [id] : []);
  });

  // A finding may leave without being deleted: a longer one took it in, or its page went.
  watch(selection.selectedEntity, (entity) => {
    if (!entity) selection.clearSelection();
    if (pane.adjusting.value && !findings.liveEntity(pane.adjusting.value.entityId))
      pane.adjusting.value = null;
  });

  function focusFirst(isMeant: (entity: ReviewEntity) => boolean): boolean {
    const first = findings.listed.value.find(isMeant);
    if (!first) return false;
    masking.setPreviewMode(false);
    selection.selectEntity(first.id);
    return true;
  }

  async function focusMarkdownReviewTargets(targets: readonly { entityId?: string }[]): Promise<boolean> {
    reviewTargetIds.value = new Set(targets.flatMap(({ entityId }) => entityId || []));
    const isFound = focusFirst(({ id }) => reviewTargetIds.value.has(id));
    await nextTick();
    return isFound;
  }

  return {
    sidebar,
    selection,
    selectedIds,
    reviewTargetIds,
    focusMarkdownReviewTargets,
    focusConflictByIndex: (index = 0) =>
      focusFirst(({ id }) => id === findings.conflicts.value[index]?.longEntityKey),
  };
}

export type PageNavigation = ReturnType<typeof usePageNavigation>;
