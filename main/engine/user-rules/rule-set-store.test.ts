import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { replaceFileAtomically } from '#main/base/atomic-file.ts';
import { codedError } from '#shared/errors.ts';
import type { RuleEntryV1, RuleKind, RuleSetV1 } from '#shared/user-rules/rule-set.ts';
import type { MemoryRecord } from './feedback-store.ts';
import { RuleSetStore } from './rule-set-store.ts';

vi.mock('#main/base/atomic-file.ts', { spy: true });

const MIGRATED = 'migrated_default_v1';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'rulesets-'));
});
afterEach(() => rmSync(folder, { recursive: true }));

const readJson = (name: string) => JSON.parse(readFileSync(join(folder, name), 'utf8'));
const writeJson = (name: string, content: unknown) =>
  writeFileSync(join(folder, name), JSON.stringify(content));

function open(entries: MemoryRecord[] = [], loadFailed = false): RuleSetStore {
  return new RuleSetStore(folder, {
    loadFailed,
    getDictionaryEntries: () => entries,
    archiveLegacyDictionaryHints: vi.fn(),
  });
}

function entry(kind: RuleKind, pattern: string, fields: Partial<RuleEntryV1> = {}): RuleEntryV1 {
  const id = `${kind}-${pattern}`;
  const times = { createdAt: '2024', updatedAt: '2024' };
  const form = { matchMode: 'exact', enabled: true, source: 'manual' } as const;
  return {
    id,
    kind,
    pattern,
    normalizedPattern: pattern,
    entityType: 'name_cn',
    ...form,
    ...times,
    ...fields,
  };
}

async function withSet(name = '客户'): Promise<{ store: RuleSetStore; ruleSet: RuleSetV1 }> {
  const store = open();
  const { ruleSet } = await store.create({ name });
  return { store, ruleSet };
}

describe('the dictionary of earlier versions', () => {
  const word = (id: string, rule_type: string, pattern: string) => ({
    id,
    rule_type,
    pattern,
    entity_type: 'name',
  });

  test('a first start has one empty list that is not active', async () => {
    const { items, activeRuleSetId } = await open().list();
    expect(activeRuleSetId).toBeNull();
    expect(items).toMatchObject([
      { id: MIGRATED, name: '我的默认黑白名单', source: 'migrated', revision: 1, totalCount: 0 },
    ]);
    expect(readdirSync(folder).sort()).toEqual([
      'index.json',
      'legacy-dictionary-backup-v1.json',
      `${MIGRATED}.json`,
    ]);
  });

  test('becomes a list in which leaving a text alone wins', async () => {
    const dictionary = [
      word('1', 'whitelist', 'Li Lei'),
      word('2', 'whitelist', '王五'),
      word('3', 'blacklist', 'li  lei'),
      word('4', 'whitelist', 'LI LEI'),
      word('5', 'whitelist', '  '),
    ];
    const { ruleSet } = await open(dictionary).get(MIGRATED);
    expect(ruleSet.entries).toMatchObject([
      { id: 'migration_3', kind: 'forceSkip', pattern: 'li  lei', entityType: 'name_cn' },
      { id: 'migration_2', kind: 'forceDetect' },
    ]);
    expect(readJson('legacy-dictionary-backup-v1.json').entries).toEqual(dictionary);
    expect(readJson('legacy-dictionary-conflicts-v1.json').conflicts).toMatchObject([
      { legacyIds: ['1', '3'], keptKind: 'forceSkip' },
      { legacyIds: ['3', '4'] },
    ]);
  });

  test('becomes one at a later start when the disk is full', async () => {
    const dictionary = [word('1', 'blacklist', '张三')];
    const write = vi.mocked(replaceFileAtomically).mockRejectedValue(codedError('ENOSPC', 'full'));
    expect(await open(dictionary).list()).toEqual({ items: [], activeRuleSetId: null });
    write.mockRestore();
    expect((await open(dictionary).list()).items).toMatchObject([{ totalCount: 1 }]);
  });

  test('waits for a start at which it can be read', async () => {
    expect((await open([], true).list()).items).toEqual([]);
    expect((await open([word('1', 'whitelist', '甲')]).get(MIGRATED)).ruleSet.entries).toHaveLength(1);
  });
});

describe('changes', () => {
  test('are stored under the next revision, and a stale copy is refused', async () => {
    const { store, ruleSet } = await withSet(' 客户 ');
    expect(ruleSet).toMatchObject({ name: '客户', entries: [], description: '' });
    const routes = { mode: 'materialTypes', materialRouteKeys: ['contract'] };
    const edited = { ...ruleSet, applicability: routes, source: 'system' as const, readonly: true };
    edited.entries = [entry('forceDetect', ' 张三 ', { entityType: 'name', matchMode: 'contains' })];
    expect(await store.update({ ruleSet: edited, revision: 1 })).toMatchObject({
      revision: 2,
      ruleSet: {
        source: 'user',
        readonly: false,
        applicability: { mode: 'all', materialRouteKeys: [] },
        entries: [{ pattern: '张三', normalizedPattern: '张三', entityType: 'name_cn', matchMode: 'exact' }],
      },
    });
    await expect(store.update({ ruleSet, revision: 1 })).rejects.toMatchObject({
      code: 'RULESET_REVISION_CONFLICT',
      details: { currentRevision: 2 },
    });
    expect((await open().get(ruleSet.id)).revision).toBe(2);
  });

  test.each<[string, RuleEntryV1[], object]>([
    [' ', [], { code: 'RULESET_NAME_REQUIRED', details: { field: 'name' } }],
    ['我的默认黑白名单 ', [], { code: 'RULESET_NAME_CONFLICT' }],
    ['a', [entry('forceDetect', ' ')], { code: 'RULESET_PATTERN_REQUIRED' }],
    ['a', [entry('forceDetect', '')], { message: 'RuleEntryV1.pattern must be a non-empty string' }],
    ['a', [entry('forceSkip', 'A'), entry('forceSkip', 'a ')], { code: 'RULESET_DUPLICATE_ENTRY' }],
    ['a', [entry('forceSkip', 'A'), entry('forceDetect', 'a')], { code: 'RULESET_ENTRY_CONFLICT' }],
  ])('are refused for a list %j with %j', async (name, entries, error) => {
    const { store, ruleSet } = await withSet();
    const update = store.update({ ruleSet: { ...ruleSet, name, entries }, revision: 1 });
    await expect(update).rejects.toMatchObject(error);
    expect((await store.get(ruleSet.id)).revision).toBe(1);
  });

  test('made at the same time are all kept', async () => {
    const store = open();
    await Promise.all(['a', 'b', 'c', 'd'].map((name) => store.create({ name })));
    await expect(store.create({ name: ' B' })).rejects.toMatchObject({ code: 'RULESET_NAME_CONFLICT' });
    expect((await open().list()).items).toHaveLength(5);
  });

  test('reach only what may be changed', async () => {
    const { store, ruleSet } = await withSet();
    await store.setActive(ruleSet.id);
    expect((await open().getActive('contract'))?.id).toBe(ruleSet.id);
    await store.delete(ruleSet.id);
    expect(await store.getActive('contract')).toBeNull();
    await expect(store.setActive('system_empty')).rejects.toMatchObject({ code: 'RULESET_NOT_ACTIVATABLE' });
    await expect(store.setActive(ruleSet.id)).rejects.toMatchObject({ code: 'RULESET_NOT_FOUND' });
    await expect(store.get('../index')).rejects.toMatchObject({ code: 'RULESET_NOT_FOUND' });
    const { ruleSet: preset } = await store.get(MIGRATED);
    writeJson(`${MIGRATED}.json`, { ruleSet: { ...preset, readonly: true }, revision: 1 });
    const message = '系统预置黑白名单不可删除';
    await expect(store.delete(MIGRATED)).rejects.toMatchObject({ code: 'RULESET_READONLY', message });
  });
});

describe('stored files', () => {
  test('of an earlier version get the form of this one', async () => {
    const { ruleSet } = await withSet();
    const entries = [
      entry('forceDetect', '甲'),
      entry('forceSkip', '乙'),
      entry('forceSkip', ' 甲', { entityType: 'name', matchMode: 'contains' }),
      entry('forceDetect', '乙', { matchMode: 'contains' }),
    ];
    const applicability = { mode: 'materialTypes', materialRouteKeys: ['contract'] };
    writeJson(`${ruleSet.id}.json`, { ruleSet: { ...ruleSet, applicability, entries }, revision: 4 });
    const upgraded = await open().get(ruleSet.id);
    expect(upgraded).toMatchObject({ revision: 5, ruleSet: { applicability: { mode: 'all' } } });
    expect(upgraded.ruleSet.entries.map(({ id }) => id)).toEqual(['forceDetect-甲', 'forceDetect-乙']);
    expect((await open().get(ruleSet.id)).revision).toBe(5);
  });

  test.each(['', '{"schemaVersion": 2, "ids": []}'])('are found without a good index: %j', async (index) => {
    const { store, ruleSet } = await withSet();
    const { ruleSet: preset } = await store.get(MIGRATED);
    await store.update({ ruleSet: { ...preset, entries: [entry('forceDetect', '甲')] }, revision: 1 });
    writeFileSync(join(folder, 'index.json'), index);
    const reopened = open();
    expect((await reopened.list()).items.map(({ id }) => id).sort()).toEqual([MIGRATED, ruleSet.id]);
    expect((await reopened.get(MIGRATED)).ruleSet.entries).toHaveLength(1);
  });

  test('that are damaged stay where they are and leave the other lists usable', async () => {
    const { ruleSet } = await withSet();
    const path = join(folder, `${ruleSet.id}.json`);
    writeFileSync(path, '{"ruleSet"');
    const store = open();
    expect((await store.list()).items).toHaveLength(1);
    await store.create({ name: 'new' });
    await expect(store.get(ruleSet.id)).rejects.toMatchObject({ code: 'RULESET_DATA_INVALID' });
    expect(readFileSync(path, 'utf8')).toBe('{"ruleSet"');
  });

  test('of the active list, once damaged, never switch it off in silence', async () => {
    const { store, ruleSet } = await withSet('当事人');
    await store.update({ ruleSet: { ...ruleSet, entries: [entry('forceDetect', '甲')] }, revision: 1 });
    await store.setActive(ruleSet.id);
    const path = join(folder, `${ruleSet.id}.json`);
    const content = readFileSync(path, 'utf8');
    writeFileSync(path, '\0\0');
    const reopened = open();
    expect(await reopened.list()).toMatchObject({ activeRuleSetId: null, unreadableActiveName: '当事人' });
    await expect(reopened.getActive('contract')).rejects.toThrow('“当事人”');
    // Another program may only have held it.
    writeFileSync(path, content);
    expect(await reopened.list()).toMatchObject({ activeRuleSetId: ruleSet.id });

    writeFileSync(join(folder, 'index.json'), '\0\0');
    await open().list();
    const again = open();
    expect(await again.list()).toMatchObject({ activeRuleSetId: null, unreadableActiveName: '' });
    await expect(again.getActive('contract')).rejects.toMatchObject({ code: 'RULESET_ACTIVE_LOST' });
    await again.setActive(null);
    expect(await again.list()).not.toHaveProperty('unreadableActiveName');
    expect(await open().getActive('contract')).toBeNull();
  });

  test('outside the folder are out of reach', async () => {
    writeJson('index.json', {
      schemaVersion: 1,
      migrationVersion: 1,
      ids: ['../secret'],
      activeRuleSetId: null,
    });
    await expect(open().get('../secret')).rejects.toMatchObject({ code: 'RULESET_ID_INVALID' });
  });
});

test('rows of a workbook are compared with the list and with one another', () => {
  const row = (number: number, pattern: string, kind: RuleKind) => {
    return { row: number, pattern, kind, entityType: 'name', matchMode: 'exact' as const, enabled: true };
  };
  const ruleSet = { entries: [entry('forceDetect', '甲')] };
  const rows = [
    row(2, '甲 ', 'forceDetect'),
    row(3, '甲', 'forceSkip'),
    row(4, 'B', 'forceDetect'),
    row(5, 'b', 'forceSkip'),
    row(6, ' b', 'forceSkip'),
  ];
  const preview = open().previewImport(ruleSet, 'a.xlsx', rows, [{ row: 1, message: 'x' }]);
  expect(preview.cleanEntries).toEqual([rows[2]]);
  expect(preview.conflicts.map(({ kind }) => kind)).toEqual(['duplicate', 'opposite']);
  expect(preview.errors.slice(1)).toEqual([
    { row: 5, message: '文件内规则冲突' },
    { row: 6, message: '文件内规则重复' },
  ]);
});

test('corrections of a review are compared with the list', () => {
  const candidate = (action: RuleKind, pattern: string, normalizedPattern = '') => {
    return { id: pattern, action, pattern, normalizedPattern, entityType: 'name_cn', riskLevel: 'low' };
  };
  const candidates = [
    candidate('forceDetect', 'X', ' A  b'),
    candidate('forceSkip', 'a B'),
    candidate('forceSkip', 'c'),
  ];
  const preview = open().previewPromotion({ entries: [entry('forceDetect', 'a b')] }, candidates);
  expect(preview).toMatchObject({
    duplicates: [candidates[0]],
    conflicts: [{ candidate: candidates[1] }],
    accepted: [candidates[2]],
  });
});
