import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { replaceFileAtomically } from '#main/base/atomic-file.ts';
import { codedError } from '#shared/errors.ts';
import type { DesensitizationProfileV1 } from '#shared/profiles/desensitization-profile.ts';
import { ProfileStore } from './profile-store.ts';
import { SYSTEM_PROFILE } from './system-profile.ts';

vi.mock('#main/base/atomic-file.ts', { spy: true });

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'profiles-'));
});
afterEach(() => rmSync(folder, { recursive: true }));

const open = () => new ProfileStore(folder);
const readJson = (name: string) => JSON.parse(readFileSync(join(folder, name), 'utf8'));

/** Puts a profile there as an earlier version would have. */
function store(id: string, changes: Record<string, unknown>): void {
  mkdirSync(join(folder, 'items'), { recursive: true });
  const profile = { ...SYSTEM_PROFILE, id, name: id, source: 'user', readonly: false, ...changes };
  writeFileSync(join(folder, 'items', `${id}.json`), JSON.stringify(profile));
}

test('a first start offers the system profile, also under its retired names', async () => {
  const profiles = open();
  const { items, preferences } = await profiles.list();
  expect(items).toMatchObject([{ id: 'system-default', readonly: true }]);
  expect(preferences.defaultProfileId).toBe('system-default');
  const copy = await profiles.get('system-economic-criminal');
  expect(copy).toEqual({ ...SYSTEM_PROFILE, id: 'system-economic-criminal' });
  copy.docx.removeImages = true;
  expect((await profiles.get('system-default')).docx.removeImages).toBe(false);
});

test('a start on a full disk offers every profile, also one of an earlier version', async () => {
  store('old', { certNoPreferenceRecorded: undefined });
  const write = vi.mocked(replaceFileAtomically).mockRejectedValue(codedError('ENOSPC', 'full'));
  onTestFinished(() => write.mockRestore());
  expect((await open().list()).items).toMatchObject([{ id: 'system-default' }, { id: 'old' }]);
});

const LAST_EXPORT = { kind: 'pdf', mode: 'default_star', exportMarkdown: false } as const;

test('profiles and preferences outlive a restart', async () => {
  const first = open();
  const created = await first.create({ name: ' alpha ', profile: { ...SYSTEM_PROFILE, description: 'x' } });
  expect(created).toMatchObject({ name: 'alpha', description: 'x', source: 'user', readonly: false });
  await first.update({ ...created, name: 'Beta', createdAt: 'forged', enabledEntityTypeIds: ['phone'] });
  await first.setDefault(created.id);
  await first.recordSuccessfulExport('pdf', { ...LAST_EXPORT, maskStyle: 'white' });

  const second = open();
  const { items, preferences } = await second.list();
  expect(items[1]).toMatchObject({ name: 'Beta', enabledEntityTypeCount: 1 });
  expect(preferences).toMatchObject({
    defaultProfileId: created.id,
    lastSuccessfulExportByKind: { pdf: { maskStyle: 'white' } },
  });
  expect((await second.get(created.id)).createdAt).toBe(created.createdAt);
  await second.delete(created.id);
  expect(await open().list()).toMatchObject({
    items: [{ id: 'system-default' }],
    preferences: { defaultProfileId: 'system-default' },
  });
  expect(readdirSync(join(folder, 'items'))).toEqual([]);
});

test('no two profiles have the same name, not even when they are made at once', async () => {
  const profiles = open();
  const copies = await Promise.all([1, 2, 3].map(() => profiles.duplicate('system-default')));
  expect(copies.map(({ name }) => name)).toEqual(['系统默认 副本', '系统默认 副本 2', '系统默认 副本 3']);
  await profiles.create({ name: 'alpha' });
  await expect(profiles.create({ name: ' Alpha' })).rejects.toMatchObject({ code: 'PROFILE_NAME_CONFLICT' });
  await expect(profiles.create({ name: ' ' })).rejects.toMatchObject({ code: 'PROFILE_NAME_REQUIRED' });
  await expect(profiles.update({ ...copies[0], name: 'ALPHA' })).rejects.toThrow('已存在同名脱敏方案');
});

test('what can’t be done is refused and changes nothing', async () => {
  const profiles = open();
  const { id } = await profiles.create({ name: '甲' });
  const mine = await profiles.get(id);
  const broken = { ...mine, enabledEntityTypeIds: [] };
  await expect(profiles.update(broken)).rejects.toThrow('enabledEntityTypeIds cannot be empty');
  await expect(profiles.update({ ...SYSTEM_PROFILE })).rejects.toMatchObject({ code: 'PROFILE_READONLY' });
  await expect(profiles.delete('system-default')).rejects.toThrow('系统默认方案不可删除');
  await expect(profiles.delete('gone')).rejects.toMatchObject({ code: 'PROFILE_NOT_FOUND' });
  await expect(profiles.setDefault('gone')).rejects.toThrow('无法将不存在的方案设为默认');
  await expect(profiles.recordSuccessfulExport('docx', LAST_EXPORT)).rejects.toMatchObject({
    code: 'PROFILE_EXPORT_KIND_MISMATCH',
  });
  expect(await open().get(id)).toEqual(mine);
});

test('profiles of earlier versions are brought to today’s form, once', async () => {
  const { excel, markdown, certNoPreferenceRecorded, pseudonymTypeActions, ...old } = SYSTEM_PROFILE;
  const missing = { excel: undefined, markdown: undefined, certNoPreferenceRecorded: undefined };
  store('profile_1', {
    ...missing,
    pseudonymTypeActions: [],
    enabledEntityTypeIds: ['case_number', 'signature', 'case_number'],
    pseudonymTemplate: { kind: 'party_slots', slots: [] },
    docx: { ...old.docx, defaultMode: 'selective_pseudonym' },
    pdf: { ...old.pdf, defaultMode: 'default_pseudonym' },
    batch: { ...old.batch, markdownDefaultMode: 'default_pseudonym' },
  });
  const upgraded: Partial<DesensitizationProfileV1> = {
    // Signatures stay masked in the documents of a user who has asked for it.
    enabledEntityTypeIds: ['case_number', 'signature', 'cert_no', 'face'],
    pseudonymTypeActions: {},
    pseudonymTemplate: { kind: 'standard' },
    excel,
    markdown: { defaultMode: 'custom_pseudonym' },
    docx: old.docx,
    pdf: { ...old.pdf, defaultMode: 'custom_pseudonym' },
    certNoPreferenceRecorded: true,
  };
  expect(await open().get('profile_1')).toMatchObject(upgraded);
  const stored = readJson('items/profile_1.json');
  expect(stored).toMatchObject(upgraded);
  // The user takes the new type out again: that counts.
  await open().update({ ...stored, enabledEntityTypeIds: ['case_number'] });
  expect((await open().get('profile_1')).enabledEntityTypeIds).toEqual(['case_number']);
});

test('a profile that can’t be read is named, stays the chosen one, and comes back by itself', async () => {
  const first = open();
  const { id } = await first.create({ name: '对外提交' });
  await first.create({ name: '乙' });
  await first.setDefault(id);
  const path = join(folder, 'items', `${id}.json`);
  renameSync(path, `${path}.held`);

  const next = open();
  expect(await next.list()).toMatchObject({
    items: [{ name: '系统默认' }, { name: '乙' }],
    unreadable: [{ id, name: '对外提交' }],
    preferences: { defaultProfileId: id },
  });
  await expect(next.get(id)).rejects.toMatchObject({ code: 'PROFILE_UNREADABLE' });
  await expect(next.create({ name: '对外提交' })).rejects.toMatchObject({ code: 'PROFILE_NAME_CONFLICT' });
  await next.recordSuccessfulExport('pdf', LAST_EXPORT);

  renameSync(`${path}.held`, path);
  for (const profiles of [next, open()]) {
    const { items, unreadable, preferences } = await profiles.list();
    expect(items.map(({ name }) => name)).toEqual(['系统默认', '对外提交', '乙']);
    expect([unreadable, preferences.defaultProfileId]).toEqual([undefined, id]);
  }

  writeFileSync(path, '');
  const last = open();
  await last.list();
  await last.delete(id);
  expect(await last.list()).toEqual(await open().list());
  expect((await last.list()).preferences.defaultProfileId).toBe('system-default');
});

test('a damaged file costs only what it held', async () => {
  const profiles = open();
  const lost = await profiles.create({ name: '甲' });
  const kept = await profiles.create({ name: '乙' });
  await profiles.setDefault(kept.id);
  writeFileSync(join(folder, 'items', `${lost.id}.json`), '{"schemaVersion":1,"id');
  writeFileSync(join(folder, 'index.json'), '\0\0\0');
  const names = async () => (await open().list()).items.map(({ name }) => name);
  expect(await names()).toEqual(['系统默认', '乙']);
  expect((await open().list()).preferences.defaultProfileId).toBe(kept.id);
  expect(readdirSync(join(folder, 'items'))).toContain(`${lost.id}.json`);

  writeFileSync(join(folder, 'preferences.json'), '');
  expect((await open().list()).preferences.defaultProfileId).toBe('system-default');
  writeFileSync(join(folder, 'index.json'), JSON.stringify({ userIds: ['../preferences', kept.id] }));
  expect(await names()).toEqual(['系统默认', '乙']);
});
