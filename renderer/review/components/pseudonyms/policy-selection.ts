// Picking entries for a merge or for deleting several at once.
import { computed, ref, shallowRef } from 'vue';
import type { PseudonymEntry } from '#renderer/review/model/pseudonyms/pseudonym-entry.ts';

export type SelectionMode = 'none' | 'merge' | 'batch';

export function createPolicySelection() {
  const selectionMode = ref<SelectionMode>('none');
  const selectedKeys = shallowRef<ReadonlySet<string>>(new Set());
  /** In the order in which they were picked. */
  const selectedKeyList = computed(() => [...selectedKeys.value]);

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

  function canConfirmMerge(entries: readonly PseudonymEntry[]): boolean {
    const types = entries
      .filter(({ key }) => selectedKeys.value.has(key))
      .map(({ entityType }) => entityType);
    return selectionMode.value === 'merge' && types.length >= 2 && new Set(types).size === 1;
  }

  return {
    selectionMode,
    selectedKeys,
    selectedKeyList,
    toggleMode,
    toggleSelect: (key: string) => toggleGroupSelect([key]),
    toggleGroupSelect,
    canConfirmMerge,
    clearSelection,
    exitMode: () => toggleMode('none'),
  };
}
