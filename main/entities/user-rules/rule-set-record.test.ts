import { expect, test } from 'vitest';
import { messageOf } from '#shared/errors.ts';
import { normalizeRuleEntityType } from '#shared/user-rules/rule-entity-type.ts';
import { normalizeRuleMatchText } from '#shared/user-rules/rule-match-text.ts';
import type { RuleSetV1 } from '#shared/user-rules/rule-set.ts';
import { assertRuleSetV1, isRuleSetApplicable } from './rule-set-record.ts';

const ENTRY = {
  id: 'rule_1',
  kind: 'forceDetect',
  pattern: '青禾',
  normalizedPattern: '青禾',
  entityType: 'org_name',
  matchMode: 'exact',
  enabled: true,
  source: 'manual',
  createdAt: '2026-01-01T00:00:00.000Z',
  updatedAt: '2026-01-01T00:00:00.000Z',
};
const RULE_SET = {
  id: 'set',
  schemaVersion: 1,
  name: '',
  description: '',
  source: 'user',
  readonly: false,
  applicability: { mode: 'all', materialRouteKeys: [] },
  createdAt: '',
  updatedAt: '',
  entries: [ENTRY],
};

function refusal(change: object): string | undefined {
  try {
    assertRuleSetV1({ ...RULE_SET, ...change });
    return undefined;
  } catch (error) {
    return messageOf(error);
  }
}

test('the first thing that is wrong with a rule set is said', () => {
  const limited = (materialRouteKeys: unknown, mode = 'materialTypes') => ({
    applicability: { mode, materialRouteKeys },
  });
  const entry = (change: object) => ({ entries: [ENTRY, { ...ENTRY, ...change }] });
  const cases: [object, string | undefined][] = [
    [{}, undefined],
    [limited(['contract']), undefined],
    [{ schemaVersion: 2, id: 1 }, 'RuleSetV1.schemaVersion must be 1'],
    [{ description: null }, 'RuleSetV1.description must be a string'],
    [{ source: 'manual' }, 'RuleSetV1.source is invalid'],
    [{ readonly: 0 }, 'RuleSetV1.readonly must be boolean'],
    [{ applicability: [] }, 'RuleSetV1.applicability is required'],
    [limited([], 'some'), 'RuleSetV1 applicability mode is invalid'],
    [limited(['letter']), 'RuleSetV1 materialRouteKeys are invalid'],
    [limited(['contract'], 'all'), 'RuleSetV1 all applicability must use an empty route list'],
    [limited([]), 'RuleSetV1 materialTypes applicability requires routes'],
    [{ entries: {} }, 'RuleSetV1.entries must be an array'],
    [{ entries: [null] }, 'RuleEntryV1 must be an object'],
    [entry({ pattern: '' }), 'RuleEntryV1.pattern must be a non-empty string'],
    [entry({ kind: 'mask' }), 'RuleEntryV1.kind is invalid'],
    [entry({ matchMode: 'regex' }), 'RuleEntryV1.matchMode is invalid'],
    [entry({ enabled: 1 }), 'RuleEntryV1.enabled must be boolean'],
    [entry({ source: 'user' }), 'RuleEntryV1.source is invalid'],
    [entry({ originWorkspaceId: 7 }), 'RuleEntryV1.originWorkspaceId must be a string'],
  ];
  expect(cases.map(([change]) => refusal(change))).toEqual(cases.map(([, message]) => message));
});

test('types fold without losing what the catalogue does not know, texts without case, blanks and widths', () => {
  const types = [
    ' name_en ',
    'org_name_party',
    'passport',
    'landline',
    'ein',
    'contract_amount',
    'gender',
    '',
    null,
  ];
  expect(types.map(normalizeRuleEntityType)).toEqual([
    'name_cn',
    'org_name',
    'id_card',
    'phone',
    'uscc',
    'contract_amount',
    'gender',
    '',
    '',
  ]);
  expect(normalizeRuleMatchText('　Acme \n  Ｌtd—２ ')).toBe('acmeltd-2');
});

test('a limited rule set applies to its routes only', () => {
  const applicability = { mode: 'materialTypes', materialRouteKeys: ['contract'] };
  const ruleSet = { ...RULE_SET, applicability } as unknown as RuleSetV1;
  expect(['contract', 'judgment'].map((route) => isRuleSetApplicable(ruleSet, route))).toEqual([true, false]);
});
