// Which findings of a text review are selected, and where the selection goes next.

import { computed, type Ref, ref, shallowRef } from 'vue';
import { entityGroupKey } from '../entities/entity-identity.ts';
import type { ReviewEntity } from '../review-entity.ts';

export type SelectionSource = 'sidebar' | 'doc';
type Direction = 'next' | 'prev';

export interface ReviewSelectionNeeds {
  entities: Readonly<Ref<readonly ReviewEntity[]>>;
  /** In the order of the sidebar. */
  visibleEntities: Readonly<Ref<readonly ReviewEntity[]>>;
  /** Brings the finding into view: in the sidebar when it was chosen in the document, else in the document. */
  revealEntity(entity: ReviewEntity, source: SelectionSource): void;
}

export function useReviewSelection({ entities, visibleEntities, revealEntity }: ReviewSelectionNeeds) {
  const selectedEntityId = ref<string | null>(null);
  const selectedOccurrenceStart = ref<number | null>(null);
  /** The ticks in the sidebar. */
  const selectedEntityIds = shallowRef<ReadonlySet<string>>(new Set());

  const liveEntity = (id: string | null | undefined) =>
    id ? entities.value.find((entity) => entity.id === id && !entity.deleted) : undefined;
  const selectedEntity = computed(() => liveEntity(selectedEntityId.value));

  function isEntityInSelectedGroup(entity: ReviewEntity): boolean {
    return !!selectedEntity.value && entityGroupKey(entity) === entityGroupKey(selectedEntity.value);
  }

  /** All live occurrences of the finding's text under its type, itself included. */
  function getRelatedSelectedEntityIds(id: string | null): string[] {
    const chosen = liveEntity(id);
    if (!chosen) return [];
    const key = entityGroupKey(chosen);
    return entities.value
      .filter((other) => !other.deleted && entityGroupKey(other) === key)
      .map(({ id }) => id);
  }

  function setCurrentSelection(id: string | null, options: { occurrenceStart?: number } = {}): void {
    selectedEntityId.value = id || null;
    selectedOccurrenceStart.value = id
      ? (options.occurrenceStart ?? liveEntity(id)?.startOffset ?? null)
      : null;
  }

  function selectEntity(
    id: string,
    options: { source?: SelectionSource; occurrenceStart?: number } = {},
  ): void {
    setCurrentSelection(id, options);
    const entity = entities.value.find((candidate) => candidate.id === id);
    if (entity) revealEntity(entity, options.source ?? 'sidebar');
  }

  function clearSelection(): void {
    selectedEntityIds.value = new Set();
    setCurrentSelection(null);
  }

  function toggleEntitySelection(id: string): void {
    const ids = new Set(selectedEntityIds.value);
    if (!ids.delete(id)) ids.add(id);
    selectedEntityIds.value = ids;
  }

  function isCurrentSelectedOccurrence(id: string, start?: number | null): boolean {
    const selectedStart = selectedOccurrenceStart.value;
    return (
      id === selectedEntityId.value && (selectedStart === null || (start ?? selectedStart) === selectedStart)
    );
  }

  function cycleSelectedEntityGroup(direction: Direction): boolean {
    const group = getRelatedSelectedEntityIds(selectedEntityId.value);
    if (group.length === 0) return false;
    const step = direction === 'next' ? 1 : group.length - 1;
    selectEntity(group[(group.indexOf(selectedEntityId.value ?? '') + step) % group.length]);
    return true;
  }

  function selectVisibleEntityEdge(direction: Direction): boolean {
    const edge = visibleEntities.value.at(direction === 'next' ? 0 : -1);
    if (!edge || visibleEntities.value.some(({ id }) => id === selectedEntityId.value)) return false;
    selectEntity(edge.id);
    return true;
  }

  /** To be asked before the deletion. null also when the selected finding isn't among those that go. */
  function getNextEntityIdAfterDelete(ids: Iterable<string>): string | null {
    const going = new Set(ids);
    if (!selectedEntityId.value || !going.has(selectedEntityId.value)) return null;
    const stays = (entity: ReviewEntity) => !entity.deleted && !going.has(entity.id);
    const sibling = entities.value.find((entity) => stays(entity) && isEntityInSelectedGroup(entity));
    return (sibling ?? visibleEntities.value.find(stays))?.id ?? null;
  }

  return {
    selectedEntityId,
    selectedOccurrenceStart,
    selectedEntityIds,
    selectedEntity,
    multiSelectedEntityCount: computed(() => selectedEntityIds.value.size),
    selectEntity,
    setCurrentSelection,
    clearSelection,
    toggleEntitySelection,
    getRelatedSelectedEntityIds,
    isEntityInSelectedGroup,
    isCurrentSelectedOccurrence,
    cycleSelectedEntityGroup,
    selectVisibleEntityEdge,
    getNextEntityIdAfterDelete,
  };
}

export type ReviewSelection = ReturnType<typeof useReviewSelection>;
