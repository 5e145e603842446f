/*
 * Checks which matches `Pseudonymizer` counts as one entity and which token that entity gets. The
 * helpers build bare matches, with or without a token chosen in review, and the cases compare the
 * resulting masks in document order. Further cases cover abbreviations that go by their full name,
 * and the `meta` fields that record how a token was found.
 */
import { describe, expect, test } from 'vitest';
import type { FindingSource } from '#shared/entities/finding-source.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { Pseudonymizer } from './pseudonymizer.ts';

/**
 * `more` is spread last, so a case can replace any default, `meta` as a whole included.
 */
function match(type: string, original: string, more: Partial<PIIMatch> = {}): PIIMatch {
  return { type, original, masked: '**', position: { start: 0, end: 1 }, confidence: 1, meta: {}, ...more };
}

/**
 * Only the flag in `meta` makes the mask count as a chosen token; the plain `**` of `match` is
 * ignored.
 */
const chosen = (type: string, original: string, token: string) =>
  match(type, original, { masked: token, meta: { pseudonym: true } });

/**
 * A new instance for each list keeps numbering at 001. Tokens must come from `apply`, since its
 * first pass registers the chosen ones before any is generated.
 */
const tokensOf = (matches: PIIMatch[]) => new Pseudonymizer().apply(matches).map(({ masked }) => masked);

describe('one token per entity', () => {
  test.each<[string, PIIMatch[], string[]]>([
    [
      'however the name is spaced',
      [match('name_cn', '张三'), match('name', '张 三'), match('name_cn', '李四')],
      ['【姓名001】', '【姓名001】', '【姓名002】'],
    ],
    [
      'whatever dot stands in it',
      [match('name_cn', '阿里·木'), match('name_cn', '阿里•木')],
      ['【姓名001】', '【姓名001】'],
    ],
    [
      'and the choices of the review stay, wherever they stand',
      [match('name_cn', '张三'), match('name_cn', '李四'), chosen('name_cn', '李四', '【姓名001】')],
      ['【姓名002】', '【姓名001】', '【姓名001】'],
    ],
    [
      'except where the review gave one entity two',
      [
        chosen('name_cn', '李四', '【姓名007】'),
        chosen('name_cn', '李四', '【姓名008】'),
        match('name_cn', '李四'),
      ],
      ['【姓名007】', '【姓名008】', '【姓名007】'],
    ],
    [
      'by the text that will be restored',
      [match('name_cn', '张＊', { meta: { restoreOriginal: ' 张三 ' } }), match('name_cn', '张三')],
      ['【姓名001】', '【姓名001】'],
    ],
    [
      'while an amount with an action of its own stays as it is',
      [
        match('contract_amount', '100元', { masked: '约100元', meta: { mixedAction: 'fuzzy' } }),
        match('contract_amount', '100元'),
      ],
      ['约100元', '【金额001】'],
    ],
    ['also for a chosen mask that is blank', [chosen('name_cn', '张三', ' ')], ['【姓名001】']],
  ])('%s', (_case, matches, expected) => {
    // In the review case, 李四 owns 001 before generation starts, so 张三 gets 002 although it stands
    // first.
    expect(tokensOf(matches)).toEqual(expected);
  });
});

describe('an abbreviation shares the token of its full name', () => {
  // Eight characters with an accepted ending, so it passes the minimum length of six. `tokens`
  // counts distinct masks for the abbreviation and its full name: 1 means shared, 2 means
  // separate.
  const FULL = '甲乙科技有限公司';
  const tokens = (meta: PIIMatch['meta'], full = FULL, type = 'org_name') =>
    new Set(tokensOf([match(type, '甲乙', { meta: { fullName: full, ...meta } }), match('org_name', full)]))
      .size;

  // The counts are computed while the table is built; the test body only compares them. `甲乙公司`
  // fails with four characters, and `org_short` fails because the full name is considered only
  // when the raw type is `org_name`.
  test.each<[string, number, number]>([
    ['defined in the document', tokens({ definedInDocument: true }), 1],
    [
      'found by a definition pattern of an earlier version',
      tokens({ source: 'pattern2.5-abbrev-definition' as FindingSource }),
      1,
    ],
    ['of an unknown source', tokens({ source: 'role_line_org' }), 2],
    ['too short', tokens({ definedInDocument: true }, '甲乙公司'), 2],
    ['without the ending of an organisation', tokens({ definedInDocument: true }, '甲乙科技有限责任'), 2],
    ['of a subtype', tokens({ definedInDocument: true }, FULL, 'org_short'), 2],
  ])('%s', (_case, found, expected) => {
    expect(found).toBe(expected);
  });
});

test('tells where a token comes from and what it stands for', () => {
  const [engine, review] = new Pseudonymizer().apply([
    match('org_name', '甲乙', {
      meta: { fullName: '甲乙科技有限公司', definedInDocument: true, region: 'table' },
    }),
    chosen('name_cn', '李四', ' 【姓名009】 '),
  ]);
  // The key differs from the text 甲乙, which is what makes the key source `trusted_full_name`.
  // `region` is still there because the existing `meta` is spread before the new fields.
  expect(engine.meta).toMatchObject({
    pseudonym: true,
    pseudonymBaseType: 'org_name',
    pseudonymKey: '甲乙科技有限公司',
    pseudonymKeySource: 'trusted_full_name',
    pseudonymSource: 'engine',
    region: 'table',
  });
  // The chosen mask is trimmed, and `frontend` is the default when a chosen match names no source.
  expect(review).toMatchObject({ masked: '【姓名009】', meta: { pseudonymSource: 'frontend' } });
});
