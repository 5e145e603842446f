// The keys that the user has picked, and their deletion.
import { shallowRef, watch } from 'vue';

export interface MultiDeletionHost {
  /** The document; another one starts afresh. */
  scopeKey?: unknown;
  disabled?: boolean;
  /** Changes whenever the entities do. */
  revision?: unknown;
  isKeyActive: (key: string) => boolean;
  remove: (keys: string[]) => void;
}

export function useMultiDeletion(host: MultiDeletionHost) {
  const selected = shallowRef<ReadonlySet<string>>(new Set());

  function select(keys: Iterable<string>): void {
    selected.value = new Set([...keys].filter((key) => host.isKeyActive(key)));
  }

  function deleteSelected(): void {
    select(selected.value);
    if (selected.value.size === 0 || host.disabled) return;
    host.remove([...selected.value]);
    select([]);
  }

  watch(
    () => host.scopeKey,
    () => select([]),
    { flush: 'sync' },
  );
  watch([() => host.revision, () => host.disabled], () => {
    if (selected.value.size > 0) select(host.disabled ? [] : selected.value);
  });

  return { selected, select, deleteSelected };
}
