import { defineStore } from 'pinia';
import { computed, ref, shallowRef } from 'vue';
import { cloneJson } from '#shared/clone-json.ts';
import type { RuleSetSummary, RuleSetV1, StoredRuleSet } from '#shared/user-rules/rule-set.ts';
import { dataOf, pelno } from '../back-end.ts';

export const NEW_RULESET_NAME = '新建黑白名单';

/** Every action throws the back end's failure with its code; the caller finds the words. */
export const useRulesetsStore = defineStore('rulesets', () => {
  const items = shallowRef<RuleSetSummary[]>([]);
  const activeRuleSetId = ref<string | null>(null);
  /** The stored form of the active rule set: what a detection is given. */
  const activeRuleSetSnapshot = shallowRef<RuleSetV1 | null>(null);
  /** Of the rule set that should be active and can't be read; empty when not even its name is known. */
  const unreadableName = ref<string | null>(null);
  /** The manager's draft, edited in place. */
  const current = ref<RuleSetV1 | null>(null);
  const saved = shallowRef<RuleSetV1 | null>(null);
  const revision = ref(0);
  const loading = ref(false);
  const saving = ref(false);

  const savedText = computed(() => JSON.stringify(saved.value));
  const dirty = computed(() => JSON.stringify(current.value) !== savedText.value);
  const activeSummary = computed(() => items.value.find(({ id }) => id === activeRuleSetId.value) ?? null);

  function noteUnreadable(): void {
    unreadableName.value ??= activeSummary.value?.name ?? '';
  }

  async function refresh(): Promise<void> {
    loading.value = true;
    try {
      const list = await dataOf(pelno().rulesets.list());
      items.value = list.items;
      activeRuleSetId.value = list.activeRuleSetId;
      await refreshActiveSnapshot();
      unreadableName.value = list.unreadableActiveName ?? null;
    } catch (error) {
      noteUnreadable();
      throw error;
    } finally {
      loading.value = false;
    }
  }

  async function refreshActiveSnapshot(): Promise<void> {
    const id = activeRuleSetId.value;
    let ruleSet: RuleSetV1 | null = null;
    try {
      if (id) ({ ruleSet } = await dataOf(pelno().rulesets.get({ id })));
    } catch (error) {
      noteUnreadable();
      throw error;
    } finally {
      // When another one became active meanwhile, its own refresh brings the right snapshot.
      if (activeRuleSetId.value === id) activeRuleSetSnapshot.value = ruleSet;
    }
    if (ruleSet && activeRuleSetId.value === id) unreadableName.value = null;
  }

  /** null leaves no draft. */
  function accept(stored: StoredRuleSet | null): void {
    saved.value = cloneJson(stored?.ruleSet ?? null);
    revision.value = stored?.revision ?? 0;
    discardDraft();
  }

  function discardDraft(): void {
    current.value = cloneJson(saved.value);
  }

  async function select(id: string): Promise<void> {
    accept(await dataOf(pelno().rulesets.get({ id })));
  }

  async function create(name = NEW_RULESET_NAME): Promise<void> {
    const applicability: RuleSetV1['applicability'] = { mode: 'all', materialRouteKeys: [] };
    accept(await dataOf(pelno().rulesets.create({ name, description: '', applicability })));
    await refresh();
  }

  /** @param ruleSet Stored in the draft's place; after a failure the draft is as it was. */
  async function save(ruleSet = current.value): Promise<void> {
    if (!ruleSet) return;
    saving.value = true;
    try {
      accept(
        await dataOf(pelno().rulesets.update({ ruleSet: cloneJson(ruleSet), revision: revision.value })),
      );
      await refresh();
    } finally {
      saving.value = false;
    }
  }

  async function remove(id: string): Promise<void> {
    await dataOf(pelno().rulesets.delete({ id }));
    if (current.value?.id === id) accept(null);
    await refresh();
  }

  async function activate(id: string | null): Promise<void> {
    activeRuleSetId.value = (await dataOf(pelno().rulesets.setActive({ id }))).activeRuleSetId;
    await refresh();
  }

  /** Goes on without the rule set that can't be read, also when this can't be stored. */
  async function giveUpUnreadable(): Promise<void> {
    await activate(null).catch(() => {
      activeRuleSetId.value = null;
      activeRuleSetSnapshot.value = null;
    });
    unreadableName.value = null;
  }

  // These three answer null when the user cancels the file dialog.
  async function importExcel(id = current.value?.id) {
    return id ? dataOf(pelno().rulesets.importExcel({ id })) : null;
  }

  async function exportExcel() {
    return current.value ? dataOf(pelno().rulesets.exportExcel({ id: current.value.id })) : null;
  }

  async function downloadExcelTemplate() {
    return dataOf(pelno().rulesets.downloadExcelTemplate());
  }

  return {
    items,
    activeRuleSetId,
    activeRuleSetSnapshot,
    unreadableName,
    current,
    saved,
    revision,
    loading,
    saving,
    dirty,
    activeSummary,
    refresh,
    refreshActiveSnapshot,
    select,
    accept,
    discardDraft,
    create,
    save,
    remove,
    activate,
    giveUpUnreadable,
    importExcel,
    exportExcel,
    downloadExcelTemplate,
  };
});
