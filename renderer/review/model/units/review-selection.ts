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
  /** The ticks in the sidebar. */
  const selectedEntityIds = shallowRef<ReadonlySet<string>>(new Set());

  const liveEntity = (id: string | null | undefined) =>
    id ? entities.value.find((entity) => entity.id === id && !entity.deleted) : undefined;
  const selectedEntity = computed(() => liveEntity(selectedEntityId.value));
  /** The selected finding took the place of a deleted one: nobody has chosen it. */
  let isSuccessor = false;

  /** All live occurrences of the finding's text under its type, itself included. */
  function getRelatedSelectedEntityIds(id: string | null): string[] {
    const chosen = liveEntity(id);
    if (!chosen) return [];
    const key = entityGroupKey(chosen);
    return entities.value
      .filter((other) => !other.deleted && entityGroupKey(other) === key)
      .map(({ id }) => id);
  }

  function setCurrentSelection(id: string | null): void {
    selectedEntityId.value = id || null;
    isSuccessor = false;
  }

  function selectEntity(id: string, { source = 'sidebar' }: { source?: SelectionSource } = {}): void {
    setCurrentSelection(id);
    const entity = entities.value.find((candidate) => candidate.id === id);
    if (entity) revealEntity(entity, source);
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

  /** Through all findings in their order; forward it starts again at the top. */
  function stepThroughEntities(step: 1 | -1): void {
    const list = visibleEntities.value;
    const at = list.findIndex(({ id }) => id === selectedEntityId.value);
    const next = step === 1 ? list[(at + 1) % list.length] : list[at - 1];
    if (next) selectEntity(next.id);
  }

  /** The next place of the same text, else of any; behind the last comes the first. */
  function getNextEntityIdAfterDelete(going: ReadonlySet<string>): string | null {
    const list = visibleEntities.value;
    const at = list.findIndex(({ id }) => id === selectedEntityId.value);
    const group = new Set(getRelatedSelectedEntityIds(selectedEntityId.value));
    const staying = [...list.slice(at + 1), ...list.slice(0, at + 1)].filter(({ id }) => !going.has(id));
    return (staying.find(({ id }) => group.has(id)) ?? staying[0])?.id ?? null;
  }

  /** To be called before findings go. The document doesn't move: a key shows the new place before it deletes it. */
  function leaveSelection(going: ReadonlySet<string>): void {
    if (!going.has(selectedEntityId.value ?? '')) return;
    setCurrentSelection(getNextEntityIdAfterDelete(going));
    isSuccessor = true;
  }

  return {
    selectedEntityId,
    selectedEntityIds,
    selectedEntity,
    multiSelectedEntityCount: computed(() => selectedEntityIds.value.size),
    selectEntity,
    setCurrentSelection,
    clearSelection,
    toggleEntitySelection,
    getRelatedSelectedEntityIds,
    cycleSelectedEntityGroup,
    selectVisibleEntityEdge,
    stepThroughEntities,
    leaveSelection,
    isSuccessorSelected: () => isSuccessor,
  };
}

export type ReviewSelection = ReturnType<typeof useReviewSelection>;
