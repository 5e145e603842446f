import { computed, ref, shallowRef } from 'vue';
import { NEW_RULESET_NAME, useRulesetsStore } from '#renderer/shell/rule-sets/rulesets-store.ts';
import { unusedName } from '#renderer/shell/unused-name.ts';
import type { ImportPreview } from '#shared/user-rules/rule-transfer.ts';
import { createEntries, reclassifyImportRows } from './rule-entries.ts';
import type { RuleSetEditor } from './rule-set-editor.ts';

export const NEW_RULESET_TARGET = '__new_ruleset__';

export type WorkbookImport = ReturnType<typeof createWorkbookImport>;

export function createWorkbookImport(editor: RuleSetEditor) {
  const store = useRulesetsStore();
  /** The back end's judgement of the workbook against the draft; null while no import is under way. */
  const read = shallowRef<ImportPreview | null>(null);
  const target = ref('');
  const name = ref('');
  const isForNew = computed(() => target.value === NEW_RULESET_TARGET);

  const targets = computed(() => [
    { value: store.current?.id ?? '', label: store.current?.name ?? '' },
    { value: NEW_RULESET_TARGET, label: NEW_RULESET_NAME },
  ]);

  const preview = computed(() => {
    if (!read.value) return null;
    const { cleanEntries, conflicts, errors } = read.value;
    const rows = [...cleanEntries, ...conflicts.map(({ imported }) => imported)].sort(
      (a, b) => a.row - b.row,
    );
    return reclassifyImportRows(rows, errors, isForNew.value ? [] : (store.current?.entries ?? []));
  });

  const canConfirm = computed(() => {
    if (!preview.value || editor.isBusy.value || !name.value.trim()) return false;
    const renames = !isForNew.value && name.value.trim() !== store.current?.name.trim();
    return preview.value.cleanEntries.length > 0 || renames;
  });

  function chooseTarget(value: string): void {
    target.value = value;
    name.value = isForNew.value ? unusedName(NEW_RULESET_NAME, store.items) : (store.current?.name ?? '');
  }

  async function start(): Promise<void> {
    // The back end compares the workbook with what is stored.
    if (store.dirty && !(await editor.saveDraft())) return;
    await editor.run('预检导入文件', async () => {
      read.value = await store.importExcel();
      chooseTarget(store.current?.id ?? '');
    });
  }

  function cancel(): void {
    if (!editor.isBusy.value) read.value = null;
  }

  async function confirm(): Promise<void> {
    if (!canConfirm.value || !preview.value) return;
    const chosenName = name.value.trim();
    const entries = createEntries(preview.value.cleanEntries, { source: 'excelImport' });
    await editor.run('导入并保存黑白名单', async () => {
      if (isForNew.value) {
        await store.create(chosenName);
        // Should the save fail, the next try goes into the rule set that now exists.
        chooseTarget(store.current?.id ?? '');
      }
      await editor.saveWith(entries, chosenName);
      read.value = null;
      editor.reportStored(`已导入并保存“${chosenName}”`);
    });
  }

  return { preview, target, targets, name, canConfirm, chooseTarget, start, cancel, confirm };
}
