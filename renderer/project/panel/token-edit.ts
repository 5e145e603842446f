import { nextTick, ref } from 'vue';
import { useConfirmStore } from '#renderer/shell/confirm-store.ts';
import type { ProjectPanelEvents, ProjectPanelRow } from './panel-contract.ts';
import { hasToken, shownTextOf, tokenCommitOf } from './panel-rows.ts';

type Emit = <Name extends 'reset-token' | 'update-token' | 'update-split-token'>(
  name: Name,
  ...payload: ProjectPanelEvents[Name]
) => void;

/** One token at a time is edited in place. A new one is asked about, since it goes into every document. */
export function createTokenEdit(defaultTokens: () => ReadonlyMap<string, string>, emit: Emit) {
  const confirm = useConfirmStore();
  const editedKey = ref<string | null>(null);
  /** It outlives the row's element, which goes when it is scrolled out of sight. */
  const typed = ref('');

  function start(row: ProjectPanelRow): void {
    if (!hasToken(row)) return;
    editedKey.value = row.key;
    typed.value = row.token;
  }

  function cancel(): void {
    editedKey.value = null;
    typed.value = '';
  }

  async function commit(row: ProjectPanelRow): Promise<void> {
    if (editedKey.value !== row.key) return;
    const token = typed.value.trim();
    const meaning = tokenCommitOf(row, token, defaultTokens().get(row.key));
    const members = row.mergedKeys.length + 1;
    cancel();
    if (meaning === 'reset') emit('reset-token', row.key, members);
    if (meaning !== 'change') return;
    // The question gives the focus back to where it was, which must no longer be the field.
    await nextTick();
    const change = `「${shownTextOf(row)}」的假名从 ${row.token} 修改为 ${token}`;
    const answer = await confirm.open(
      row.isSplitEntry
        ? {
            title: '修改独立假名',
            description: `将「${row.fileOccurrences.map(({ fileName }) => fileName).join('、')}」中 ${change}，是否确认？`,
            confirmText: '确认修改',
            cancelText: '取消',
          }
        : {
            title: '修改假名',
            description: `将${change}，将对 ${row.fileOccurrences.length} 个文件重新应用，是否确认？`,
            confirmText: '确认修改',
            cancelText: '取消',
          },
    );
    if (answer !== true) return;
    if (!row.isSplitEntry) emit('update-token', row.key, token, members);
    else if (row.splitFromKey && row.splitToken)
      emit('update-split-token', row.splitFromKey, row.splitToken, token);
  }

  return { editedKey, typed, start, cancel, commit };
}
