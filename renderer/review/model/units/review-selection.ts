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
  /** What stood around the selected finding when it was deleted: from there the steps go on. */
  let gap: Partial<Record<Direction, string>> = {};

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
    if (id) gap = {};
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

  const besideGap = (direction: Direction) => visibleEntities.value.find(({ id }) => id === gap[direction]);

  function selectVisibleEntityEdge(direction: Direction): boolean {
    const edge = besideGap(direction) ?? visibleEntities.value.at(direction === 'next' ? 0 : -1);
    if (!edge || visibleEntities.value.some(({ id }) => id === selectedEntityId.value)) return false;
    selectEntity(edge.id);
    return true;
  }

  /** Through all findings in their order; forward it starts again at the top. */
  function stepThroughEntities(step: 1 | -1): void {
    const list = visibleEntities.value;
    const at = list.findIndex(({ id }) => id === selectedEntityId.value);
    const beside = at < 0 ? besideGap(step === 1 ? 'next' : 'prev') : undefined;
    const next = beside ?? (step === 1 ? list[(at + 1) % list.length] : list[at - 1]);
    if (next) selectEntity(next.id);
  }

  /** To be called before findings go. None takes the place of the selected one: the next key would delete it unasked. */
  function leaveSelection(going: ReadonlySet<string>): void {
    const list = visibleEntities.value;
    const at = list.findIndex(({ id }) => id === selectedEntityId.value);
    if (!going.has(selectedEntityId.value ?? '')) return;
    const stays = ({ id }: ReviewEntity) => !going.has(id);
    setCurrentSelection(null);
    if (at >= 0)
      gap = { next: list.slice(at + 1).find(stays)?.id, prev: list.slice(0, at).findLast(stays)?.id };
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
  };
}

export type ReviewSelection = ReturnType<typeof useReviewSelection>;
