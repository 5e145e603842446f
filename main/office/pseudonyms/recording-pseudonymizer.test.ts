/*
 * Runs `RecordingPseudonymizer` together with its registry: tokens are assigned, recorded,
 * exported as JSON and read back, and an already filled registry steers a later run. The last test
 * covers the identity normalizer on its own.
 */
import { expect, test } from 'vitest';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { EntityIdentityNormalizer } from './entity-identity-normalizer.ts';
import { PseudonymMappingRegistry } from './pseudonym-registry.ts';
import { RecordingPseudonymizer } from './recording-pseudonymizer.ts';

function match(type: string, original: string, more: Partial<PIIMatch> = {}): PIIMatch {
  return { type, original, masked: '**', position: { start: 0, end: 1 }, confidence: 1, meta: {}, ...more };
}

const chosen = (type: string, original: string, token: string) =>
  match(type, original, { masked: token, meta: { pseudonym: true } });

test('writes a mapping file that it reads back', () => {
  const pseudonymizer = new RecordingPseudonymizer();
  pseudonymizer.apply([
    match('name_cn', '张三', { position: { start: 3, end: 5 }, pageNumber: 2 }),
    chosen('org_name', '甲公司', '【机构001】'),
    chosen('org_name', '甲乙丙公司', '【机构001】'),
    match('contract_amount', '100元', { meta: { mixedAction: 'fuzzy' } }),
  ]);
  const text = pseudonymizer.exportMapping('合同.docx');
  // The amount with a `mixedAction` comes back untouched and is not recorded, which leaves three
  // mappings. Both organisations hold 【机构001】, so the longer name is written for it and their
  // counts add up to 2.
  expect(JSON.parse(text)).toMatchObject({
    _meta: { version: '0.5', sourceFile: '合同.docx', totalMappings: 3, byType: { name_cn: 1, org_name: 2 } },
    mappings: {
      '【姓名001】': '张三',
      '【机构001】': '甲乙丙公司',
      '【姓名001】::occurrences': { occurrences: 1, positions: [{ start: 3, end: 5, pageNumber: 2 }] },
      '【机构001】::occurrences': { occurrences: 2 },
    },
  });

  const read = new PseudonymMappingRegistry();
  read.importFromJSON(text);
  expect(read.get('name_cn', '张三')).toBe('【姓名001】');
  // An import replaces what the registry held, so one entry remains rather than a merged set.
  read.importFromJSON(JSON.stringify(read.getAll().slice(0, 1)));
  expect(read.getStats().totalMappings).toBe(1);
  expect(() => read.importFromJSON('{"a":1}')).toThrow(
    'Failed to import mappings: Unrecognized mapping format',
  );
  // The rest of the message comes from the JSON parser, so only the prefix is compared.
  expect(() => read.importFromJSON('{')).toThrow(/^Failed to import mappings: /);
});

test('goes on with the tokens that a registry holds, until it is reset', () => {
  const store = new PseudonymMappingRegistry();
  store.set('name_cn', '张三', '【姓名001】');
  const pseudonymizer = new RecordingPseudonymizer(store);
  const tokens = () =>
    pseudonymizer.apply([match('name_cn', '李四'), match('name_cn', '张 三')]).map(({ masked }) => masked);
  // 李四 comes first but can't have 001, which the registry holds; `张 三` finds that entry once its
  // space is removed.
  expect(tokens()).toEqual(['【姓名002】', '【姓名001】']);
  // One from `set` above and one from the run.
  expect(store.getMapping('name_cn', '张三')?.occurrences).toBe(2);
  pseudonymizer.reset();
  // `reset` also emptied the registry passed in, so numbering follows document order again.
  expect(tokens()).toEqual(['【姓名001】', '【姓名002】']);
});

test('one rule says for every type which texts mean the same', () => {
  const items = ['张 三', 'ＡＢＣ１２３', 'abc'].map((raw) => ({ type: 'name_cn', raw }));
  // Full-width characters are folded to half-width, but letter case is kept.
  expect(EntityIdentityNormalizer.normalizeMany(items).map(({ normalized }) => normalized)).toEqual([
    '张三',
    'ABC123',
    'abc',
  ]);
  expect(EntityIdentityNormalizer.normalize('phone', '138 0013')).toBe('1380013');
});
