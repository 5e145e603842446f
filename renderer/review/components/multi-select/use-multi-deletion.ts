// The keys that the user has picked, their deletion, and the way back.
import { refAutoReset } from '@vueuse/core';
import { onScopeDispose, shallowRef, watch } from 'vue';

const MOST_UNDOS = 20;
const MESSAGE_MS = 2200;

/** Restores what it still can, and answers how many that were. */
export type UndoDeletion = () => number | Promise<number>;

export interface MultiDeletionHost {
  /** The document; another one starts afresh. */
  scopeKey?: unknown;
  disabled?: boolean;
  /** Changes whenever the entities do. */
  revision?: unknown;
  isKeyActive: (key: string) => boolean;
  remove: (keys: string[]) => UndoDeletion | null | undefined | Promise<UndoDeletion | null | undefined>;
}

export function useMultiDeletion(host: MultiDeletionHost) {
  const selected = shallowRef<ReadonlySet<string>>(new Set());
  const undos = shallowRef<readonly UndoDeletion[]>([]);
  const isBusy = shallowRef(false);
  const message = refAutoReset('', MESSAGE_MS);
  let generation = 0;

  function select(keys: Iterable<string>): void {
    selected.value = new Set([...keys].filter((key) => host.isKeyActive(key)));
  }

  /** What `work` ends with is applied only if the document is still the same. */
  async function run<Result>(
    work: () => Result | Promise<Result>,
    onDone: (result: Result) => void,
    failure: string,
  ) {
    const startedIn = generation;
    isBusy.value = true;
    try {
      const result = await work();
      if (startedIn === generation) onDone(result);
    } catch {
      if (startedIn === generation) message.value = failure;
    } finally {
      if (startedIn === generation) isBusy.value = false;
    }
  }

  async function deleteSelected(): Promise<void> {
    select(selected.value);
    if (selected.value.size === 0 || isBusy.value || host.disabled) return;
    await run(
      () => host.remove([...selected.value]),
      (undo) => {
        if (undo) undos.value = [...undos.value, undo].slice(-MOST_UNDOS);
        select([]);
      },
      '删除未完成，请重试',
    );
  }

  async function undoLast(): Promise<void> {
    const undo = undos.value.at(-1);
    if (!undo || isBusy.value || host.disabled) return;
    await run(
      undo,
      (count) => {
        undos.value = undos.value.slice(0, -1);
        message.value = count > 0 ? `已撤销 ${count} 处删除` : '所选内容已有后续修改，未撤销';
      },
      '撤销未完成，请重试',
    );
  }

  watch(
    () => host.scopeKey,
    () => {
      generation++;
      isBusy.value = false;
      message.value = '';
      undos.value = [];
      select([]);
    },
    { flush: 'sync' },
  );
  watch([() => host.revision, () => host.disabled], () => {
    if (selected.value.size > 0) select(host.disabled ? [] : selected.value);
  });
  onScopeDispose(() => generation++);

  return { selected, undos, isBusy, message, select, deleteSelected, undoLast };
}
