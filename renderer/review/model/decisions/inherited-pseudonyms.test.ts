import { expect, test } from 'vitest';
import { validateInheritedPseudonymProfile } from '#shared/workspace/pseudonyms.ts';
import { newPseudonymEntry } from '../pseudonyms/pseudonym-entry.ts';
import { InheritedPseudonymRegistry, isCompletePseudonymProfile } from './inherited-pseudonyms.ts';

const ZHANG = { key: 'name_cn:张三', canonicalKey: 'name_cn:张三', token: '【姓名007】' };
const ALIAS = { ...ZHANG, key: 'name_cn:老张' };

function inherited() {
  const registry = new InheritedPseudonymRegistry();
  registry.set({ schemaVersion: 1, entries: [ZHANG, ALIAS], reservedTokens: ['【原告】'] });
  return registry;
}

test('old tokens are kept, new ones avoid them, and both survive a save', () => {
  const asked = [
    ['name:张 三', '【姓名001】'],
    ['name_cn:李四', '【姓名001】'],
    ['name_cn:王五', '【原告】'],
  ];
  const registry = inherited();
  const tokens = asked.map(([key, proposed]) => registry.tokenFor(key, proposed));
  expect(tokens).toEqual(['【姓名007】', '【姓名008】', '【原告2】']);
  const saved = registry.snapshot();
  validateInheritedPseudonymProfile(saved);
  registry.set(null);
  expect([registry.snapshot(), registry.tokenFor(ZHANG.key, '甲'), registry.generation]).toEqual([
    undefined,
    '甲',
    2,
  ]);
  registry.set(saved);
  expect(asked.map(([key]) => registry.tokenFor(key, '乙'))).toEqual(tokens);
});

test('a name that the earlier review has written otherwise keeps its token, and what it told apart stays apart', () => {
  const names = ['阿里·木', '约翰·史密斯', '约翰•史密斯'].map((name) => `name_cn:${name}`);
  const registry = new InheritedPseudonymRegistry();
  const entries = names.map((key, at) => ({ key, canonicalKey: key, token: `【姓名00${at + 1}】` }));
  registry.set({ schemaVersion: 1, entries });
  const asked = ['阿里•木', '约翰•史密斯', '约翰‧史密斯', '阿里'].map((name) => `name_cn:${name}`);
  expect(asked.map((key) => registry.tokenFor(key, '【阿某】'))).toEqual([
    '【姓名001】',
    '【姓名003】',
    '【姓名002】',
    '【阿某】',
  ]);
});

test('entries take the inherited tokens, but for one that the user fixed', () => {
  const fresh = new Map(
    [ZHANG.key, 'name_cn:李四'].map((key) => [key, newPseudonymEntry(key, '【姓名001】', 1)]),
  );
  const fixed = { ...newPseudonymEntry('name_cn:李四', '【姓名020】', 1), locked: true };
  const applied = inherited().apply(fresh, new Map([[fixed.key, fixed]]));
  expect([...applied].map(([key, entry]) => `${key}${entry.autoValue}${entry.currentValue}`)).toEqual([
    'name_cn:张三【姓名007】【姓名007】',
    'name_cn:李四【姓名021】【姓名020】',
    'name_cn:老张【姓名007】【姓名007】',
  ]);
});

test('a profile is incomplete with an empty token, or two for one subject', () => {
  const lists = [[ZHANG, ALIAS], [{ ...ZHANG, token: ' ' }], [ZHANG, { ...ALIAS, token: '乙' }]];
  expect(lists.map((entries) => isCompletePseudonymProfile({ entries }))).toEqual([true, false, false]);
});

test('the pseudonyms of a whole ledger can be taken over and stored again', () => {
  const registry = new InheritedPseudonymRegistry();
  const entries = Array.from({ length: 200_000 }, (_, at) => {
    const key = `phone:${13_800_000_000 + at}`;
    return { key, token: `【联系${at}】`, canonicalKey: key };
  });
  registry.set({ schemaVersion: 1, entries });
  const saved = registry.snapshot();
  validateInheritedPseudonymProfile(saved);
  expect([saved?.entries.length, registry.snapshot() === saved]).toEqual([200_000, true]);
});
