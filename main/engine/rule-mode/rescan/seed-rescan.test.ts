import { describe, expect, test } from 'vitest';
import type { FindingSource } from '#shared/entities/finding-source.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { doAtOnce } from '#shared/long-work.ts';
import { findFullNames } from './full-name-definitions.ts';
import {
  extractHighConfidenceSeeds,
  type HighConfidenceSeed,
  isValidSeedEntity,
  type RescanEntity,
} from './seed-entities.ts';
import { rescanFullText, rescanWork } from './seed-rescan.ts';

function entity(text: string, original: string, type: string, source: FindingSource, from = 0): RescanEntity {
  const start = text.indexOf(original, from);
  return {
    text: original,
    type,
    start,
    end: start + original.length,
    source,
  };
}

function seed(text: string, type: string, tpCount = 1): HighConfidenceSeed {
  return { text, type, tpCount, sources: ['role_line'], relaxedContext: false };
}

describe('seeds', () => {
  const seedsOf = (entities: RescanEntity[], text: string) =>
    extractHighConfidenceSeeds(entities, text, new Set()).map((found) => found.text);

  test('a short name needs a good source and six places of its own', () => {
    const text = '李国，'.repeat(6);
    expect(seedsOf([entity(text, '李国', 'name_cn', 'role_line')], text)).toEqual(['李国']);
    expect(seedsOf([entity(text, '李国', 'name_cn', 'nickname')], text)).toEqual([]);
    const inWords = '原告李国称'.repeat(6);
    expect(seedsOf([entity(inWords, '李国', 'name_cn', 'role_line')], inWords)).toEqual([]);
  });

  test('a defined abbreviation brings its full name along', () => {
    const name = '深圳市甲乙智能科技有限公司';
    const text = `原告${name}（以下简称甲乙公司）与他人签约。${name}付款。`;
    const abbreviation = entity(text, '甲乙公司', 'org_name', 'org_short_form_definition');
    const found = extractHighConfidenceSeeds(Array(6).fill(abbreviation), text, new Set(['甲乙公司']));
    expect(found.map((item) => item.text)).toEqual(['甲乙公司', name]);
    expect(findFullNames(['丙丁公司'], text)).toEqual(new Map());
  });

  test.each([
    ['甲', 'name_cn', false],
    ['本院', 'name_cn', false],
    ['李四9', 'name_cn', false],
    ['该公司', 'org_name', false],
    ['北京甲乙有限公司', 'org_name', true],
  ])('%s as %s: %s', (text, type, expected) => {
    expect(isValidSeedEntity(text, type, false)).toBe(expected);
  });
});

describe('the rescan', () => {
  const found = (text: string, seeds: ReturnType<typeof seed>[], entities: RescanEntity[] = []) =>
    rescanFullText(seeds, text, entities).map(
      (result) => `${result.text}@${result.start} ${result.confidence}`,
    );

  test('trusts the head of a text, frequent seeds and legal surroundings', () => {
    const text = `${'。'.repeat(499)}李建国${'。'.repeat(60)}李建国${'。'.repeat(60)}本院认为李建国`;
    expect(found(text, [seed('李建国', 'name_cn')])).toEqual(['李建国@499 0.97', '李建国@629 0.95']);
    expect(found(text, [seed('李建国', 'name_cn', 5)])).toHaveLength(3);
  });

  test('leaves branches and places inside other findings alone', () => {
    const text = '北京甲乙有限公司深圳分公司与北京甲乙有限公司签约。住北京甲乙有限公司宿舍';
    const dormitory = entity(text, '北京甲乙有限公司宿舍', 'address', 'must_redact:address_labeled');
    expect(found(text, [seed('北京甲乙有限公司', 'org_name')], [dormitory])).toEqual([
      '北京甲乙有限公司@14 0.97',
    ]);
  });

  test('finds a name inside a phrase that was taken for one finding', () => {
    const text = '李建国诉被告王晓明';
    const phrase = entity(text, text, 'org_name', 'role_line_org');
    expect(found(text, [seed('王晓明', 'name_cn')], [phrase])).toEqual(['王晓明@6 0.97']);
  });
});

test('the chain gets new matches with their lineage, and never an exception', () => {
  const rescan = (matches: PIIMatch[], type: string) =>
    doAtOnce(rescanWork(text, matches, type, (list) => list));
  const text = `原告：李建国，男。${'。'.repeat(30)}李建国到场，李建国签字。`;
  const match: PIIMatch = {
    type: 'name_cn',
    original: '李建国',
    position: { start: 3, end: 6 },
    confidence: 0.9,
    meta: { source: 'role_line' },
  };
  const [, added, ...more] = rescan([match], 'judgment');
  expect(more).toHaveLength(1);
  expect(added).toMatchObject({
    meta: { source: 'high_confidence_rescan', seedSources: 'role_line', isHeader: true },
  });
  expect(rescan([match], 'other')).toEqual([match]);
  const broken = [
    { ...match, original: null as unknown as string, meta: null as unknown as PIIMatch['meta'] },
  ];
  expect(rescan(broken, 'judgment')).toBe(broken);
});
