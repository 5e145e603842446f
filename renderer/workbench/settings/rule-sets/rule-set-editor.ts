import { computed, ref, shallowRef } from 'vue';
import { warnBeforeClose } from '#renderer/shell/close-guard.ts';
import { useConfirmStore } from '#renderer/shell/confirm-store.ts';
import { NEW_RULESET_NAME, useRulesetsStore } from '#renderer/shell/rule-sets/rulesets-store.ts';
import { useToastStore } from '#renderer/shell/toast-store.ts';
import { unusedName } from '#renderer/shell/unused-name.ts';
import { useRuleSetInReview } from '#renderer/workbench/detection/rule-set-in-review.ts';
import { useDocuments } from '#renderer/workbench/documents/documents.ts';
import { useReviewRules } from '#renderer/workbench/documents/review-rules.ts';
import { cloneJson } from '#shared/clone-json.ts';
import { codeOf } from '#shared/errors.ts';
import type { RuleEntryV1, RuleKind, RuleSetV1 } from '#shared/user-rules/rule-set.ts';
import { listedTexts } from '#shared/user-rules/rule-transfer.ts';
import { createEntries, ruleKeyOf } from './rule-entries.ts';

const RULESET_ERROR_TEXTS: Record<string, string> = {
  RULESET_REVISION_CONFLICT: '黑白名单已在其他位置更新；请先重新载入，核对当前修改后再保存。',
  RULESET_NAME_CONFLICT: '已有同名黑白名单；请改用其他名称后再试。',
  RULESET_NAME_REQUIRED: '请输入黑白名单名称后再保存。',
  RULESET_PATTERN_REQUIRED: '规则文本不能为空；请核对空白行后再保存。',
  RULESET_DUPLICATE_ENTRY: '存在重复规则；请检查后再保存。',
  RULESET_ENTRY_CONFLICT: '同一内容不能同时设为强制脱敏和强制跳过；请先解决冲突。',
  RULESET_READONLY: '系统预置黑白名单不可修改或删除。',
  RULESET_NOT_FOUND: '目标黑白名单已不存在；请重新打开列表核对。',
  RULESET_NOT_ACTIVATABLE: '该预置黑白名单不能启用，请选择其他黑白名单。',
};
const ACTIVATION = '启用黑白名单';
const ACTIVATED = '本次审查已启用该黑白名单';
const DEACTIVATED = '本次审查已设为无黑白名单';
const UNCONFIRMED = '请先核对当前名单和保存状态，确认未完成后再重试；不要重复导入或删除。';

export type RuleSetEditor = ReturnType<typeof createRuleSetEditor>;

/** What the manager's buttons do to the store's draft. */
export function createRuleSetEditor(onStored: () => void) {
  const store = useRulesetsStore();
  const toast = useToastStore();
  const confirm = useConfirmStore();
  const documents = useDocuments();
  const rules = useReviewRules();
  const inReview = useRuleSetInReview();
  const banner = shallowRef<{ title: string; description: string } | null>(null);
  const isBusy = ref(false);
  const visibleItems = computed(() =>
    store.items.filter(({ id, readonly }) => !readonly && id !== 'system_empty'),
  );

  function showRuleSetOperationError(action: string, error?: unknown): void {
    const text = RULESET_ERROR_TEXTS[codeOf(error) ?? ''];
    banner.value = { title: `${action}${text ? '未完成' : '结果未确认'}`, description: text ?? UNCONFIRMED };
  }

  /** One operation at a time, so that the draft cannot change under a running one. */
  async function run(action: string, work: () => Promise<unknown>): Promise<boolean> {
    if (isBusy.value) return false;
    isBusy.value = true;
    banner.value = null;
    try {
      await work();
      return true;
    } catch (error) {
      showRuleSetOperationError(action, error);
      return false;
    } finally {
      isBusy.value = false;
    }
  }

  async function mayDropEdits(title: string, description: string, confirmText: string): Promise<boolean> {
    if (!store.dirty) return true;
    const answer = await confirm.open({
      ...{ title, description, confirmText },
      cancelText: '继续编辑',
      variant: 'danger',
      prefersCancel: true,
    });
    return answer === true;
  }
  const maySwitch = () => mayDropEdits('有未保存修改', '切换会放弃当前修改。', '放弃并切换');

  async function show(item = visibleItems.value.at(0)): Promise<void> {
    if (item) await store.select(item.id);
    else store.accept(null);
  }

  const open = () =>
    run('加载黑白名单', async () => {
      await store.refresh();
      await show(visibleItems.value.find(({ id }) => id === rules.idInUse));
    });

  async function create(): Promise<void> {
    if (await maySwitch())
      await run('新建黑白名单', () => store.create(unusedName(NEW_RULESET_NAME, store.items)));
  }

  async function switchTo(id: string): Promise<void> {
    if (id !== store.current?.id && (await maySwitch())) await run('切换黑白名单', () => store.select(id));
  }

  async function mayClose(): Promise<boolean> {
    if (!(await mayDropEdits('关闭黑白名单', '当前修改尚未保存。', '放弃修改并关闭'))) return false;
    store.discardDraft();
    return true;
  }

  warnBeforeClose(() => (store.dirty ? '黑白名单有未保存的修改，现在退出不会保留。' : ''));

  /** Of a pasted column each text that can be one becomes an entry; the others are named. */
  function addEntry(seed: { pattern: string; entityType: string; kind: RuleKind }): boolean {
    if (!store.current) return false;
    const patterns = listedTexts(seed.pattern);
    if (patterns.length === 0) {
      toast.warning('敏感信息内容不能为空');
      return false;
    }
    const kinds = new Map(store.current.entries.map((entry) => [ruleKeyOf(entry), entry.kind]));
    const added: (typeof seed)[] = [];
    const refused = new Map<string, string[]>();
    for (const pattern of patterns) {
      const key = ruleKeyOf({ ...seed, pattern });
      const known = kinds.get(key);
      if (known) {
        const reason = known === seed.kind ? '规则已存在' : '与相反名单中的规则冲突';
        refused.set(reason, [...(refused.get(reason) ?? []), pattern]);
      } else added.push({ ...seed, pattern });
      kinds.set(key, known ?? seed.kind);
    }
    store.current.entries.push(...createEntries(added, { source: 'manual' }));
    for (const [reason, texts] of refused)
      toast.error(reason, patterns.length > 1 ? { description: texts.join('、') } : {});
    if (patterns.length > 1 && added.length > 0) toast.success(`已添加 ${added.length} 条`);
    return added.length > 0;
  }

  async function saveDraft(): Promise<boolean> {
    if (store.current?.name.trim()) return run('保存黑白名单', () => store.save());
    toast.warning('请输入黑白名单规则名称');
    return false;
  }

  /** The draft gets the entries only once they are stored, so that a second try cannot add them twice. */
  async function saveWith(entries: RuleEntryV1[], name?: string): Promise<void> {
    const draft = store.current;
    if (!draft) throw new Error('无法创建导入目标');
    await store.save({ ...draft, name: name ?? draft.name, entries: [...draft.entries, ...entries] });
  }

  function reportStored(text: string): void {
    toast.success(text);
    onStored();
    // The review has a copy of its list.
    if (documents.reviewing && store.saved?.id === rules.idInUse)
      useInReview(store.saved).catch((error) => showRuleSetOperationError(ACTIVATION, error));
  }

  async function useInReview(ruleSet: RuleSetV1 | null): Promise<void> {
    const description = await inReview.use(cloneJson(ruleSet));
    if (description !== null) toast.success(ruleSet ? ACTIVATED : DEACTIVATED, { description });
  }

  async function save(): Promise<void> {
    if (await saveDraft()) reportStored('黑白名单已保存');
  }

  async function remove(): Promise<void> {
    if (!store.current) return;
    const { id, name } = store.current;
    const isInReview = documents.reviewing && id === rules.idInUse;
    const answer = await confirm.open({
      title: '删除黑白名单',
      description: [
        `确定删除“${name}”吗？此操作不可撤销。`,
        isInReview && '本次审查正在使用它：仅删除时，本次审查仍按其中的内容脱敏和保留。',
        id === store.activeRuleSetId && '新的审查默认使用它：删除后，新的审查不使用黑白名单。',
      ]
        .filter(Boolean)
        .join('\n'),
      cancelText: '取消',
      confirmText: isInReview ? '仅删除' : '确认删除',
      ...(isInReview && { extraText: '停止使用并删除' }),
      variant: 'danger',
    });
    if (!answer) return;
    await run('删除黑白名单', async () => {
      if (isInReview) rules.keepForReview();
      await store.remove(id);
      await show();
      // From now on there is no other way to stop it.
      if (answer === 'extra') await useInReview(null);
    });
  }

  /** Within a review it counts for that review alone; before one, for those to come. */
  async function activate(id: string | null): Promise<void> {
    // What the user sees is what comes into force.
    if (id && store.dirty && !(await saveDraft())) return;
    await run(ACTIVATION, async () => {
      if (documents.reviewing) return useInReview(id ? store.saved : null);
      await store.activate(id);
      toast.success(id ? ACTIVATED : DEACTIVATED);
    });
  }

  const downloadTemplate = () =>
    run(
      '下载 Excel 模板',
      async () => (await store.downloadExcelTemplate()) && toast.success('下载 Excel 模板'),
    );

  const exportWorkbook = () =>
    run('导出黑白名单 Excel', async () => (await store.exportExcel()) && toast.success('Excel 已导出'));

  return {
    banner,
    isBusy,
    visibleItems,
    showRuleSetOperationError,
    run,
    open,
    create,
    switchTo,
    mayClose,
    addEntry,
    saveDraft,
    saveWith,
    reportStored,
    save,
    remove,
    activate,
    downloadTemplate,
    exportWorkbook,
  };
}
