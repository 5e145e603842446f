// Picking entries for a merge or for deleting several at once.
import { computed, ref, shallowRef } from 'vue';

export type SelectionMode = 'none' | 'merge' | 'batch';
export type PolicySelection = ReturnType<typeof createPolicySelection>;

export function createPolicySelection() {
  const selectionMode = ref<SelectionMode>('none');
  const selectedKeys = shallowRef<ReadonlySet<string>>(new Set());

  function clearSelection(): void {
    selectedKeys.value = new Set();
  }

  function toggleMode(mode: SelectionMode): void {
    selectionMode.value = selectionMode.value === mode ? 'none' : mode;
    clearSelection();
  }

  function toggleGroupSelect(keys: readonly string[]): void {
    const next = new Set(selectedKeys.value);
    const areAllSelected = keys.every((key) => next.has(key));
    for (const key of keys) areAllSelected ? next.delete(key) : next.add(key);
    selectedKeys.value = next;
  }

  return {
    selectionMode,
    isSelecting: computed(() => selectionMode.value !== 'none'),
    /** In the order in which they were picked. */
    selectedKeys,
    toggleMode,
    toggleSelect: (key: string) => toggleGroupSelect([key]),
    toggleGroupSelect,
    clearSelection,
    exitMode: () => toggleMode('none'),
  };
}

/** Why the picked entries can't be merged; empty when they can. */
export function mergingBlockedBy(keys: readonly string[], types: readonly string[]): string {
  if (keys.length < 2) return '请勾选至少 2 项';
  return new Set(types).size > 1 ? '只能合并同类型实体' : '';
}
