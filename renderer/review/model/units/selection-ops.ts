// Decisions about what is selected: by key, by the ticks in the sidebar, or by a marquee over the document.

import { computed, type Ref } from 'vue';
import type { ConfirmAnswer, ConfirmRequest } from '#renderer/shell/confirm-store.ts';
import type { ReviewEntity } from '../review-entity.ts';
import type { ReviewSelection } from './review-selection.ts';

export interface SelectionOpsNeeds {
  entities: Readonly<Ref<readonly ReviewEntity[]>>;
  selection: Pick<ReviewSelection, 'selectedEntityId' | 'selectedEntityIds' | 'clearSelection'>;
  confirmStore: { open(request: ConfirmRequest): Promise<ConfirmAnswer> };
  markEntitiesAsFP(
    ids: string[],
    note: string,
    options?: { saveFeedback?: boolean; occurrenceOnly?: boolean },
  ): unknown;
  /** Takes the new list after a confirmation. */
  replaceEntities(entities: readonly ReviewEntity[]): void;
}

export function useReviewSelectionOps({ entities, selection, ...needs }: SelectionOpsNeeds) {
  const liveById = computed(
    () => new Map(entities.value.filter(({ deleted }) => !deleted).map((entity) => [entity.id, entity])),
  );

  function deleteSelectedEntityByKeyboard(): void {
    const id = selection.selectedEntityId.value;
    if (id) needs.markEntitiesAsFP([id], '用户键盘删除（误报）');
  }

  async function confirmBatchConfirmEntities(): Promise<void> {
    const count = selection.selectedEntityIds.value.size;
    if (count === 0) return;
    const answer = await needs.confirmStore.open({
      title: '批量确认',
      description: `确认将这 ${count} 个实体标记为已确认吗？`,
      confirmText: '确认',
      cancelText: '取消',
      details: [{ label: '确认数量', value: `${count} 个` }],
    });
    if (answer !== true) return;
    const wanted = selection.selectedEntityIds.value;
    const list = entities.value.map((entity) => {
      if (!wanted.has(entity.id) || entity.confirmed || entity.deleted) return entity;
      const reviewState = {
        entityId: entity.id,
        status: 'confirmed',
        operationSource: 'user',
        note: '用户批量确认',
      } as const;
      const meta = {
        ...entity.meta,
        operationSource: 'user',
        reviewState: { ...entity.meta.reviewState, ...reviewState },
      };
      return { ...entity, confirmed: true, meta };
    });
    if (list.some((entity, index) => entity !== entities.value[index])) needs.replaceEntities(list);
    selection.clearSelection();
  }

  async function confirmBatchDeleteSelection(): Promise<void> {
    const count = selection.selectedEntityIds.value.size;
    if (count === 0) return;
    const answer = await needs.confirmStore.open({
      title: `批量删除：已选${count}处`,
      description: `确认要删除当前选中的 ${count} 处敏感信息吗？`,
      confirmText: '确认删除',
      cancelText: '取消',
      variant: 'danger',
      icon: 'warning',
    });
    const ids = [...selection.selectedEntityIds.value];
    if (answer === true && ids.length > 0) needs.markEntitiesAsFP(ids, '用户批量删除（误报）');
  }

  function isDocMultiSelectKeyActive(key: string): boolean {
    return liveById.value.has(key);
  }

  /** Every occurrence is a finding of its own, so a mark's id is the key. */
  function resolveDocMultiSelectKey(mark: Pick<Element, 'getAttribute'>): string | null {
    const id = mark.getAttribute('data-id');
    return id && isDocMultiSelectKeyActive(id) ? id : null;
  }

  function deleteDocMultiSelection(keys: Iterable<string>): void {
    const going = [...new Set(keys)].filter(isDocMultiSelectKeyActive);
    needs.markEntitiesAsFP(going, '用户删除：页面多选删除（误报）', {
      saveFeedback: false,
      occurrenceOnly: true,
    });
  }

  return {
    deleteSelectedEntityByKeyboard,
    confirmBatchConfirmEntities,
    confirmBatchDeleteSelection,
    isDocMultiSelectKeyActive,
    resolveDocMultiSelectKey,
    deleteDocMultiSelection,
  };
}
