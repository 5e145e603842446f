// What is selected or searched for, and how it is brought into sight.

import { computed, nextTick, shallowRef, watch } from 'vue';
import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import type { DocSearchScope } from '#renderer/review/model/units/document-search.ts';
import { type SelectionSource, useReviewSelection } from '#renderer/review/model/units/review-selection.ts';
import type { DocumentReviewProps } from '../review-contract.ts';
import type { Findings } from './findings.ts';
import type { Masking } from './masking.ts';
import type { Pane } from './pane.ts';
import { useSearch } from './search.ts';

export function useNavigation(
  props: DocumentReviewProps,
  findings: Findings,
  pane: Pane,
  masking: Pick<Masking, 'isPreviewMode' | 'preview'>,
) {
  const sidebar = shallowRef<{ focusEntity(id: string): unknown } | null>(null);
  /** The findings that a refused export named. */
  const reviewTargetIds = shallowRef<ReadonlySet<string>>(new Set());

  async function show({ id, startOffset }: ReviewEntity, source: SelectionSource): Promise<void> {
    await nextTick();
    sidebar.value?.focusEntity(id);
    const isMarked = await pane.surface.value?.scrollToEntity(id, source === 'doc' ? 'nearest' : 'center');
    if (isMarked || (await pane.surface.value?.scrollToOffset(startOffset)) !== false) return;
    pane.notice.value = '该处不在预览中显示，导出时仍会脱敏';
  }

  const selection = useReviewSelection({
    entities: findings.entities,
    visibleEntities: findings.listed,
    revealEntity: show,
  });
  const search = useSearch(props, findings, pane, masking);

  // A finding may leave the list without being deleted: a longer one took it in, or a detection dropped it.
  watch(findings.entities, (list) => {
    if (selection.selectedEntityId.value && !selection.selectedEntity.value)
      selection.setCurrentSelection(null);
    const ticked = selection.selectedEntityIds.value;
    if (ticked.size === 0) return;
    selection.selectedEntityIds.value = new Set(
      list.filter(({ id, deleted }) => !deleted && ticked.has(id)).map(({ id }) => id),
    );
  });

  const selectedIds = computed((): ReadonlySet<string> => {
    const id = selection.selectedEntityId.value;
    const ticked = selection.selectedEntityIds.value;
    return ticked.size === 0 && id ? new Set([id]) : ticked;
  });
  const relatedIds = computed((): ReadonlySet<string> => {
    const ticked = selection.selectedEntityIds.value;
    return ticked.size > 0
      ? ticked
      : new Set(selection.getRelatedSelectedEntityIds(selection.selectedEntityId.value));
  });

  function onMarkClick(markId: string, event: MouseEvent): void {
    const id = findings.listedIdOf(markId);
    if (event.ctrlKey || event.metaKey) {
      selection.toggleEntitySelection(id);
      const ticked = selection.selectedEntityIds.value;
      if (!ticked.has(id)) {
        selection.setCurrentSelection([...ticked].at(-1) ?? null);
        return;
      }
    } else selection.clearSelection();
    selection.selectEntity(id, { source: 'doc' });
  }

  function focusConflictByIndex(index = 0): boolean {
    const conflict = findings.conflicts.value[index];
    if (!conflict) return false;
    masking.isPreviewMode.value = false;
    selection.selectEntity(conflict.longEntityId);
    return true;
  }

  async function focusMarkdownReviewTargets(targets: readonly { entityId?: string }[]): Promise<boolean> {
    masking.isPreviewMode.value = false;
    reviewTargetIds.value = new Set(targets.flatMap(({ entityId }) => entityId || []));
    const first = findings.masked.value.find(({ id }) => reviewTargetIds.value.has(id));
    if (first) selection.selectEntity(findings.listedIdOf(first.id));
    await nextTick();
    return !!first;
  }

  function searchFor(text: string, scope: DocSearchScope = 'all'): void {
    if (!text.trim()) return;
    pane.isSearchOpen.value = true;
    pane.searchQuery.value = text.trim();
    search.setDocSearchScope(scope);
    search.refreshDocSearchMarks();
  }

  return {
    sidebar,
    selection,
    search,
    selectedIds,
    relatedIds,
    reviewTargetIds,
    onMarkClick,
    focusConflictByIndex,
    focusMarkdownReviewTargets,
    searchFor,
  };
}

export type Navigation = ReturnType<typeof useNavigation>;
