/*
 * Runs the rule set editor, the workbook import and the promotion of corrections on real stores,
 * with just the back end's rule set calls stubbed. `setUp` gives each test new stores and an
 * opened editor on one rule set with one entry. The tests then follow entries from typing,
 * pasting, importing or a review into that set, and check what is refused, what is asked before
 * closing or deleting, and how the stores recover from a failed call.
 */
import { createPinia, setActivePinia } from 'pinia';
import { afterEach, expect, test, vi } from 'vitest';
import { createCloseGuard } from '#renderer/shell/close-guard.ts';
import { useConfirmStore } from '#renderer/shell/confirm-store.ts';
import { useRulesetsStore } from '#renderer/shell/rule-sets/rulesets-store.ts';
import { useToastStore } from '#renderer/shell/toast-store.ts';
import { useWorkspaceStore } from '#renderer/shell/workspace-store.ts';
import { useDocuments } from '#renderer/workbench/documents/documents.ts';
import { useReviewRules } from '#renderer/workbench/documents/review-rules.ts';
import type { StoredRuleSet } from '#shared/user-rules/rule-set.ts';
import type { WorkspaceSnapshotV2 } from '#shared/workspace/snapshot.ts';
import { createPromotion } from './promotion.ts';
import { createRuleSetEditor } from './rule-set-editor.ts';
import { createWorkbookImport, NEW_RULESET_TARGET } from './workbook-import.ts';

const ok = (data: unknown) => ({ success: true, data });
/**
 * Serves both as an entry and as a row of a workbook; the row number matters to the import alone.
 */
const rule = (pattern: string, row = 0) => ({
  row,
  pattern,
  entityType: 'org_name',
  kind: 'forceDetect' as const,
});

async function setUp() {
  const ruleSet = { id: 'first', name: '新建黑白名单', entries: [rule('Acme  Ltd')] };
  // `list`, `create` and `update` are mocks, so a test can change an answer or inspect the calls.
  const rulesets = {
    list: vi.fn(async () => ok({ items: [ruleSet], activeRuleSetId: null as string | null })),
    get: async () => ok({ ruleSet, revision: 1 }),
    create: vi.fn(async ({ name }) => ok({ ruleSet: { id: 'second', name, entries: [] }, revision: 1 })),
    update: vi.fn(async (stored: StoredRuleSet): Promise<unknown> => ok(stored)),
    // Judged as if against the set 'first': both spellings of its entry come back as conflicts,
    // although they also repeat each other.
    importExcel: async () =>
      ok({
        cleanEntries: [rule('甲公司', 3)],
        conflicts: [{ imported: rule('acme ltd', 2) }, { imported: rule('ACME LTD', 4) }],
        errors: [],
      }),
    delete: async () => ok(null),
    // Accepts whatever it is sent, so the outcome depends on the ticks and not on the back end.
    previewPromotion: async ({ corrections }: { corrections: unknown }) => ok({ accepted: corrections }),
  };
  // A real EventTarget, so that listeners can be added to this window.
  vi.stubGlobal('window', Object.assign(new EventTarget(), { pelno: { rulesets } }));
  setActivePinia(createPinia());
  const editor = createRuleSetEditor(() => {});
  await editor.open();
  const patterns = () => useRulesetsStore().current?.entries.map(({ pattern }) => pattern);
  return { editor, rulesets, patterns };
}

afterEach(() => vi.unstubAllGlobals());

test('an entry that the back end would refuse is not added', async () => {
  const { editor, patterns } = await setUp();
  editor.addEntry(rule(' ACME Ltd'));
  // Same key as the stored entry but the other kind, hence the different message. Case and extra
  // spaces make no difference to the key.
  editor.addEntry({ ...rule('acme ltd'), kind: 'forceSkip' });
  editor.addEntry(rule(' '));
  editor.addEntry(rule(' 乙公司 '));
  expect(useToastStore().items.map(({ title }) => title)).toEqual([
    '规则已存在',
    '与相反名单中的规则冲突',
    '敏感信息内容不能为空',
  ]);
  expect(patterns()).toEqual(['Acme  Ltd', '乙公司']);
});

test('each text of a pasted column becomes an entry, and those that can’t are named', async () => {
  const { editor, patterns } = await setUp();
  // Line breaks and tabs separate entries, also inside quotes, which are removed. The line with
  // just a zero-width space vanishes without a message. Of the rest, the second 甲公司 and 'ACME ltd'
  // are already there, which leaves five.
  editor.addEntry(rule('甲公司\r\n乙公司\t丙公司\n\u200b\n甲公司\nACME ltd\n"丁公司\n戊公司"'));
  expect(patterns()).toEqual(['Acme  Ltd', '甲公司', '乙公司', '丙公司', '丁公司', '戊公司']);
  expect(useToastStore().items.map(({ title, description }) => [title, description])).toEqual([
    ['规则已存在', '甲公司、ACME ltd'],
    ['已添加 5 条', undefined],
  ]);
});

test('closing the window over an entry that is not saved asks', async () => {
  const { editor } = await setUp();
  const answer = vi.fn(async () => {});
  const guard = createCloseGuard(answer, () => null);
  editor.addEntry(rule('乙公司'));
  // With an unsaved entry the guard shows its warning and gives no answer yet.
  await guard.onBeforeClose({ requestId: 'a' });
  expect([guard.warningText.value, answer.mock.calls]).toEqual([
    '黑白名单有未保存的修改，现在退出不会保留。',
    [],
  ]);
  guard.cancel();
  await editor.save();
  // Once saved, the same question is answered at once.
  await guard.onBeforeClose({ requestId: 'b' });
  expect(answer).toHaveBeenLastCalledWith({ requestId: 'b', decision: 'allow' });
});

test('an import into a new rule set is judged anew, and a second try doubles nothing', async () => {
  const { editor, rulesets, patterns } = await setUp();
  const workbook = createWorkbookImport(editor);
  await workbook.start();
  expect(workbook.preview.value?.conflicts).toHaveLength(2);
  // In an empty target the old conflicts no longer exist: row 2 is accepted, and row 4 now counts
  // as a repetition of it.
  workbook.chooseTarget(NEW_RULESET_TARGET);
  expect(workbook.preview.value).toMatchObject({
    conflicts: [],
    errors: [{ row: 4, message: '文件内规则重复' }],
  });

  // Fails once, after the new rule set has been created.
  rulesets.update.mockResolvedValueOnce({ success: false, error: { code: 'RULESET_REVISION_CONFLICT' } });
  await workbook.confirm();
  expect(editor.banner.value?.title).toBe('导入并保存黑白名单未完成');
  await workbook.confirm();
  // Two confirmations, one creation: the second try goes on with the set from the first. The name
  // is numbered because 'first' already bears the plain one.
  expect(rulesets.create.mock.calls.flat()).toMatchObject([{ name: '新建黑白名单 2' }]);
  // The entries follow the row numbers, 2 before 3, although the back end listed row 3 separately.
  expect([patterns(), workbook.preview.value]).toEqual([['acme ltd', '甲公司'], null]);
});

test('only corrections of the active document that are still ticked are saved', async () => {
  const { editor, patterns } = await setUp();
  // The id doubles as the pattern, so the saved patterns show which corrections came through.
  const correction = (id: string, decision: string) => ({
    ...rule(id),
    id,
    enabled: true,
    sourceDecisionIds: [decision],
  });
  // 甲 belongs to document 'a' through an event, 乙 through its decision id, and 丙 to 'b' in the
  // same way.
  useWorkspaceStore().replaceSnapshot({
    projectId: 'p',
    activeDocumentId: 'a',
    reviewDecisionEvents: [{ id: 'e1', documentId: 'a' }],
    workspaceCorrections: [correction('甲', 'e1'), correction('乙', 'x:a:1'), correction('丙', 'x:b:1')],
  } as unknown as WorkspaceSnapshotV2);
  const promotion = createPromotion(editor, () => {});
  const listed = () => promotion.corrections.value.map(({ id }) => id);
  expect(listed()).toEqual(['甲', '乙']);
  // Nothing has been changed since the user went on to it.
  useDocuments().activeBatchDocId = 'b';
  // The snapshot still names 'a' as active; the document on screen decides.
  expect(listed()).toEqual(['丙']);
  useDocuments().activeBatchDocId = 'a';

  promotion.tick('甲', true);
  promotion.tick('乙', true);
  await promotion.check();
  // Unticking discards the preview, so the save that follows does nothing. The second check
  // previews 甲 alone, and that is what gets stored.
  promotion.tick('乙', false);
  await promotion.save();
  await promotion.check();
  await promotion.save();
  expect(patterns()).toEqual(['Acme  Ltd', '甲']);
});

// Either button deletes the list. After 'confirm' the open review keeps its rules, after 'extra'
// it goes on without them.
test.each([
  ['confirm', 'first'],
  ['extra', undefined],
] as const)(
  'who deletes the list of the open review is told that it stays in force: %s',
  async (answer, left) => {
    const { editor, rulesets } = await setUp();
    const { items } = (await rulesets.list()).data as { items: unknown[] };
    // Holds for one call: the list read after the deletion names no active rule set again.
    rulesets.list.mockResolvedValueOnce(ok({ items, activeRuleSetId: 'first' }));
    await useRulesetsStore().refresh();
    useDocuments().reviewing = true;
    const removed = editor.remove();
    // The removal can't be awaited yet, since it waits for the dialog; polling covers the time
    // until that opens.
    await expect.poll(() => useConfirmStore().active?.description).toContain('本次审查正在使用它');
    useConfirmStore()[answer]();
    await removed;
    expect([useRulesetsStore().activeRuleSetId, useReviewRules().inForce?.id]).toEqual([null, left]);
  },
);

test('a rule set that becomes readable again is no longer named as unreadable', async () => {
  const { rulesets } = await setUp();
  const store = useRulesetsStore();
  rulesets.list.mockResolvedValue(
    ok({ items: [{ id: 'first', name: '新建黑白名单' } as never], activeRuleSetId: 'first' }),
  );
  const { get } = rulesets;
  // The list still answers while the set itself can't be read, so the name is known but there are
  // no entries to hold as a snapshot.
  rulesets.get = () => Promise.reject(new Error('busy'));
  await expect(store.refresh()).rejects.toThrow('busy');
  expect([store.unreadableName, store.activeRuleSetSnapshot]).toEqual(['新建黑白名单', null]);
  rulesets.get = get;
  // A successful read of the active set is enough to clear the name; the list needn't be
  // refreshed.
  await store.refreshActiveSnapshot();
  expect([store.unreadableName, store.activeRuleSetSnapshot?.id]).toEqual([null, 'first']);
});
