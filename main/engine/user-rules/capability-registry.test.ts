/*
 * Checks the registry against real files in a temporary folder, from reading packs and profiles to
 * the rules, flags and record checks that come out. Most tests hand pack records to a helper that
 * writes them with a profile and an active-profile file, then opens a registry on the folder. The
 * helper leaves that registry and the codes of its faults in shared variables, which later
 * assertions read. Files have to be written before the registry is initialised, as it reads them
 * only then. The last tests call the record assertions directly, without files.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { assertCapabilityPackV1, assertCapabilityProfileV1 } from './capability-records.ts';
import {
  applyCapabilityProfile,
  CapabilityRegistry,
  exportConfigPackFlags,
  matchesPseudonymMapRecordFields,
} from './capability-registry.ts';
import type { RuntimeRuleUpdate } from './runtime-rules.ts';

let folder: string;
/**
 * Set anew by each call of the opening helper. Tests that build a local registry shadow it.
 */
let registry: CapabilityRegistry;
let faults: string[];
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'capability-'));
  for (const name of ['packs', 'profiles']) mkdirSync(join(folder, name));
});
// With force, the clean-up also passes when a test has removed the folder itself.
afterEach(() => {
  rmSync(folder, { recursive: true, force: true });
});

/**
 * The extra fields are spread last, so they can replace any default, the id and version included.
 */
const pack = (id: string, kind: string, payload: unknown, fields = {}) => {
  return { schemaVersion: 1, id, version: '1.0.0', kind, payload, lang: null, requires: [], ...fields };
};
/**
 * Here the extra fields go into the payload, not the pack. To change the pack's own id or version,
 * spread the result into a new object.
 */
const rules = (patterns: string[], fields = {}) =>
  pack('names', 'rules', {
    entries: patterns.map((pattern) => ({ entityType: 'org_name', pattern })),
    ...fields,
  });
const profile = (packIds: string[], fields = {}) => ({
  schemaVersion: 1,
  id: 'office',
  packRefs: packIds.map((id) => ({ id, version: '*' })),
  normalization: { matchTextNormalization: 'default' },
  hardwareTierHint: 'high',
  ...fields,
});

/** The packs of a registry whose profile names them all. */
async function open(packs: ReturnType<typeof pack>[], profileFields = {}): Promise<CapabilityRegistry> {
  // With the mark that Windows puts before a text.
  const write = (path: string, content: unknown) =>
    writeFileSync(join(folder, path), `\ufeff${JSON.stringify(content)}`);
  // The index names the file, not the id, so two packs with the same id can both be written.
  for (const [index, content] of packs.entries()) write(`packs/capability-pack.${index}.json`, content);
  // The set keeps a repeated id from being referenced twice. Given profile fields may replace
  // these references.
  write('profiles/a.json', profile([...new Set(packs.map(({ id }) => id))], profileFields));
  write('active-profile.json', { activeProfileId: 'office' });
  registry = new CapabilityRegistry(folder);
  faults = (await registry.initialize()).map(({ code }) => code);
  return registry;
}

/**
 * Stands in for an engine and records each update. It uses the shared registry, so that has to be
 * set first.
 */
function appliedRules(): RuntimeRuleUpdate[] {
  const updates: RuntimeRuleUpdate[] = [];
  applyCapabilityProfile({ applyRuntimeRuleUpdate: (update) => updates.push(update) }, registry);
  return updates;
}

test('without packs nothing is added', async () => {
  // Not initialised yet: applying it has to yield nothing rather than fail.
  registry = new CapabilityRegistry(folder);
  expect(appliedRules()).toEqual([]);
  // Without any folder or active-profile file the registry still becomes operational, with no
  // packs.
  rmSync(folder, { recursive: true });
  await registry.initialize();
  expect(registry.isOperational()).toBe(true);
  expect(appliedRules()).toEqual([]);
  expect(matchesPseudonymMapRecordFields([{ a: 1 }], registry)).toBe(false);
});

test('the texts of the active profile are always masked, each once', async () => {
  // The name doesn't fit the pattern of pack files, so its content is never parsed.
  writeFileSync(join(folder, 'packs', 'notes.json'), 'not a pack');
  // The first pattern splits at the blank lines into two texts, while the single line break inside
  // the second stays. The repeated 甲公司 is dropped. ABC is accepted because it stands as a word of
  // its own in ABC 有限公司.
  await open([rules(['甲公司\n \n\n乙公司\n丙', '甲公司', 'ABC', 'ABC 有限公司'])]);
  expect(appliedRules()).toEqual(
    ['甲公司', '乙公司\n丙', 'ABC', 'ABC 有限公司'].map((pattern) => {
      return { entityType: 'org_name', pattern, ruleType: 'whitelist' };
    }),
  );
});

test('tells what was read, and from where', async () => {
  const registry = await open([
    rules(['甲公司', '乙公司']),
    pack('map', 'pseudonym-map', { occurrencesRecordFields: ['a'] }),
  ]);
  // The payload text {"occurrencesRecordFields":["a"]} is 33 characters long.
  expect(registry.listRegisteredPacks()).toMatchObject([
    { id: 'names', kind: 'rules', rulesEntryCount: 2, source: join(folder, 'packs/capability-pack.0.json') },
    { id: 'map', version: '1.0.0', rulesEntryCount: 0, payloadBytes: 33 },
  ]);
  expect(registry.listRegisteredProfiles().map(({ id }) => id)).toEqual(['office']);
  expect(registry.getActiveProfileId()).toBe('office');
});

test('packs may come from several folders, and from nothing else', async () => {
  const sources = ['packs', 'more'].map((name) => ({ kind: 'external-dir', path: join(folder, name) }));
  mkdirSync(join(folder, 'more'));
  for (const [name, id] of Object.entries({ packs: 'a', more: 'b' }))
    writeFileSync(join(folder, name, 'capability-pack.x.json'), JSON.stringify({ ...rules(['甲公司']), id }));
  const registry = new CapabilityRegistry(folder, sources);
  await registry.initialize();
  expect(registry.listRegisteredPacks().map(({ id }) => id)).toEqual(['a', 'b']);
  // The kind is refused before the path is used. This rejects initialize instead of becoming a
  // fault, and the registry stays out of operation.
  const remote = new CapabilityRegistry(folder, [{ kind: 'remote', path: 'https://packs.example' }]);
  await expect(remote.initialize()).rejects.toMatchObject({ code: 'CAPABILITY_SOURCE_UNSUPPORTED' });
  expect(remote.isOperational()).toBe(false);
});

test('replacement records have to have the declared fields in their order', async () => {
  await open([pack('map', 'pseudonym-map', { occurrencesRecordFields: ['token', 'text'] })]);
  const good = { token: 'a', text: 'b' };
  expect(matchesPseudonymMapRecordFields([good, good], registry)).toBe(true);
  // In turn: no records, no list, a null among good records, the right fields in the wrong order,
  // and a field too few.
  for (const records of [[], null, [good, null], [good, { text: 'b', token: 'a' }], [{ token: 'a' }]]) {
    expect(matchesPseudonymMapRecordFields(records, registry)).toBe(false);
  }
});

test('the flags of the Word export come from packs of that kind only', async () => {
  const flags = { replacementsReport: true, healDanglingFontRels: false };
  const { packs } = (await open([pack('export', 'export-config', flags), rules([])])).resolveAssembly();
  // The rules pack yields false for both flags; the second was false already, so only the first
  // differs from the export pack.
  expect(packs.map(exportConfigPackFlags)).toEqual([flags, { ...flags, replacementsReport: false }]);
});

/**
 * Its id is "names", which the duplicate row below repeats. Its text has to survive in every row.
 */
const good = rules(['蓝鲸计划'], {});

// Each row gives the expected code, the bad packs, fields for the reference to pack "b", and the
// ids that should be missed. In the duplicate row "names" is missed although the first pack of
// that id works.
test.each<[string, ReturnType<typeof pack>[], object, string[]]>([
  ['CAPABILITY_PACK_INVALID', [{ ...rules([]), id: 'bad', version: '1' }], {}, ['bad']],
  ['CAPABILITY_PACK_DUPLICATE_ID', [rules(['其他'])], {}, ['names']],
  [
    'CAPABILITY_PACK_DANGLING_REF',
    [{ ...rules([]), id: 'b', requires: ['other'] as never[] }],
    {},
    ['other'],
  ],
  [
    'CAPABILITY_PACK_GUARD_WORD_LIST_HIT',
    [{ ...rules([' 甲方'], { guardWordLists: { roles: ['甲方'] } }), id: 'bad' }],
    {},
    ['bad'],
  ],
  ['CAPABILITY_PACK_CONSENSUS_UNCONFIRMED', [{ ...rules(['ABC', 'ABCD 有限公司']), id: 'bad' }], {}, ['bad']],
  ['CAPABILITY_PACK_VERSION_MISMATCH', [{ ...rules(['乙']), id: 'b' }], { version: '1.0.1' }, ['b']],
])('a pack that can not be used fails alone, and is missed: %s', async (code, bad, reference, missing) => {
  // The extra reference fields reach only pack "b": there the profile asks for 1.0.1 while the
  // pack is 1.0.0.
  const packRefs = [good, ...bad].map(({ id }) => ({ id, version: '*', ...(id === 'b' && reference) }));
  await open([good, ...bad], { packRefs });
  expect(appliedRules().map(({ pattern }) => pattern)).toEqual(['蓝鲸计划']);
  // Other codes may stand beside it, since a pack that was not registered also leaves the
  // profile's reference dangling.
  expect(faults).toContain(code);
  expect(registry.missingParts()).toEqual(missing);
});

// In the first row the profile itself is refused; in the second it loads as "home" while "office"
// is named as active.
test.each<[string, object, string]>([
  ['CAPABILITY_PROFILE_INVALID', { hardwareTierHint: 'low' }, 'office'],
  ['CAPABILITY_ACTIVE_PROFILE_MISSING', { id: 'home' }, 'office'],
])('a profile that should be in force is missed: %s', async (code, profileFields, missing) => {
  await open([good], profileFields);
  // The good pack was read, but without the active profile nothing refers to it, so no rule is
  // applied.
  expect([appliedRules(), registry.missingParts()]).toEqual([[], [missing]]);
  expect(faults).toContain(code);
});

test('another normalisation only fails when it is used', async () => {
  await open([], { normalization: { matchTextNormalization: 'strict' } });
  // The function is passed uncalled, so that the matcher can catch what it throws.
  expect(appliedRules).toThrow(expect.objectContaining({ code: 'CAPABILITY_NORMALIZATION_UNSUPPORTED' }));
});

test.each<[unknown, string]>([
  [[], 'CapabilityPackV1 must be an object'],
  [{ ...rules([]), extra: 1 }, 'CapabilityPackV1.extra is an unknown field'],
  [rules([], { extra: 1 }), 'CapabilityPackV1.payload.extra is an unknown field'],
  [rules([' ']), 'CapabilityPackV1.payload.entries[].pattern must be a non-empty string'],
  [
    rules([], { guardWordLists: { a: [] } }),
    'CapabilityPackV1.payload.guardWordLists.a must be a non-empty array of non-empty strings',
  ],
  [
    pack('e', 'export-config', { replacementsReport: true }),
    'CapabilityPackV1.payload.healDanglingFontRels must be a boolean',
  ],
  [pack('e', 'pseudonym-map', null), 'CapabilityPackV1.payload must be an object'],
])('%j is refused', (value, message) => {
  expect(() => assertCapabilityPackV1(value)).toThrow(message);
});

test('a profile says which of its fields is wrong', () => {
  // The reference lacks its version. The id is checked first and passes, so the message names the
  // version.
  const references = { packRefs: [{ id: 'a' }] };
  expect(() => assertCapabilityProfileV1(profile([], references))).toThrow(
    'CapabilityProfileV1.packRefs[].version must be a non-empty string',
  );
});
