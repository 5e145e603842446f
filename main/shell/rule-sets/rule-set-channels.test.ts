/*
 * Runs the rule set channels against a real store in a temporary folder, with only the channel
 * registry and the dialogs replaced. Registration fills a map of handlers, ask calls them as a
 * page would, and the shared user object decides what the dialogs answer. Workbooks are really
 * written and read.
 */
import { existsSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Envelope } from '#bridge/contract/envelope.ts';
import type { RuleSetRequests } from '#bridge/contract/rulesets.ts';
import { RuleSetStore } from '#main/engine/user-rules/rule-set-store.ts';
import type { RuleEntryV1 } from '#shared/user-rules/rule-set.ts';
import { registerRuleSetIpc } from './rule-set-channels.ts';

/**
 * Vitest lifts the mocks above the imports, so what their factories use must be hoisted with them.
 */
const handlers = vi.hoisted(() => new Map<string, (page: unknown, request?: unknown) => unknown>());
/**
 * No path means that the user cancels. The proposed name is what the save dialog was last given.
 */
const user = vi.hoisted(() => ({ path: undefined as string | undefined, proposed: '', replaces: true }));
// Registering a channel simply sets an entry in the map, and a later test replaces those of the
// one before.
vi.mock('#main/base/channels.ts', () => ({ handle: handlers.set.bind(handlers) }));
vi.mock('#platform/dialogs.ts', () => ({
  showOpenDialog: async () => ({ canceled: !user.path, filePaths: user.path ? [user.path] : [] }),
  showSaveDialog: async ({ defaultPath }: { defaultPath: string }) => {
    user.proposed = defaultPath;
    return { canceled: !user.path, filePath: user.path };
  },
  // Button 0 replaces the existing file, 1 leaves it.
  showMessageBox: async () => (user.replaces ? 0 : 1),
}));

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'ruleset-channels-'));
  user.path = undefined;
  // Stands in for the older dictionary, here empty and readable, so each store starts without rule
  // sets from it.
  const dictionary = {
    loadFailed: false,
    getDictionaryEntries: () => [],
    archiveLegacyDictionaryHints: vi.fn(),
  };
  registerRuleSetIpc(new RuleSetStore(join(folder, 'rulesets'), dictionary));
});
afterEach(() => rmSync(folder, { recursive: true }));

/**
 * The page is an empty object, so the dialogs get no parent window.
 */
const ask = async <Channel extends keyof RuleSetRequests>(
  channel: Channel,
  request?: Parameters<RuleSetRequests[Channel]>[0],
) => (await handlers.get(channel)!({}, request)) as ReturnType<RuleSetRequests[Channel]>;

function dataOf<Data>(answer: Envelope<Data>): NonNullable<Data> {
  if (!answer.success || !answer.data) throw new Error(JSON.stringify(answer));
  return answer.data;
}

test('a list goes out as a workbook and comes back as a preview that changes nothing', async () => {
  const { ruleSet, revision } = dataOf(await ask('ruleset:create', { name: '甲/乙' }));
  const { id } = ruleSet;
  // No path is set yet: a cancelled export is a success without data, not a failure.
  expect(await ask('ruleset:export-excel', { id })).toEqual({ success: true, data: null });
  // The slash can't stand in a file name and becomes an underscore.
  expect(user.proposed).toBe('甲_乙.xlsx');

  const entry: RuleEntryV1 = {
    id: 'e',
    kind: 'forceDetect',
    pattern: '张三',
    normalizedPattern: '张三',
    entityType: 'name_cn',
    matchMode: 'exact',
    enabled: true,
    source: 'manual',
    createdAt: '1',
    updatedAt: '1',
  };
  await ask('ruleset:update', { ruleSet: { ...ruleSet, entries: [entry] }, revision });
  user.path = join(folder, '名单');
  expect(await ask('ruleset:export-excel', { id })).toEqual({
    success: true,
    data: { filePath: `${user.path}.xlsx` },
  });
  // The dialog asked about the name without the ending.
  user.replaces = false;
  expect(await ask('ruleset:export-excel', { id })).toEqual({ success: true, data: null });
  // The ending counts in capitals too, so no second one is added.
  user.path = join(folder, '模板.XLSX');
  expect(dataOf(await ask('ruleset:download-excel-template')).filePath).toBe(user.path);
  expect(existsSync(user.path)).toBe(true);

  // The template serves as the import: its row 2 repeats the entry stored above, row 3 is new.
  expect(dataOf(await ask('ruleset:import-excel', { id }))).toMatchObject({
    filePath: user.path,
    cleanEntries: [{ row: 3, pattern: '某某科技有限公司', kind: 'forceSkip' }],
    conflicts: [{ kind: 'duplicate', imported: { row: 2 } }],
    errors: [],
  });
  // Still the one entry from the update.
  expect(dataOf(await ask('ruleset:get', { id })).ruleSet.entries).toHaveLength(1);
});

test('a failure keeps its code and details, or gets the code of all others', async () => {
  const { ruleSet } = dataOf(await ask('ruleset:create', { name: '甲' }));
  // A new set has revision 1, so an update based on 7 is refused.
  expect(await ask('ruleset:update', { ruleSet, revision: 7 })).toMatchObject({
    success: false,
    error: { code: 'RULESET_REVISION_CONFLICT', details: { currentRevision: 1 } },
  });
  expect(await ask('ruleset:import-excel', { id: ruleSet.id })).toEqual({ success: true, data: null });
  // Plain text under the right ending gets past the dialog and fails only in the reader, whose
  // error ends with the general code.
  user.path = join(folder, 'text.xlsx');
  writeFileSync(user.path, 'text');
  const failure = { success: false, error: { code: 'RULESET_OPERATION_FAILED' } };
  expect(await ask('ruleset:import-excel', { id: ruleSet.id })).toMatchObject(failure);
});
