import { expect, it } from 'vitest';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { summarizeAmounts, summarizeExemptions } from './apply-result.ts';

it('counts how amounts were treated', () => {
  const amount = (meta: PIIMatch['meta'], type = 'contract_amount') => ({ type, meta }) as PIIMatch;
  const matches = [
    amount({ amountTier: 'full_star', amountTierFallback: true }),
    amount({}, 'contract_amount:total'),
    amount({ amountTier: 'unknown', amountTierUnchanged: true }),
    amount({ amountTier: 'full_star' }, 'name_cn'),
  ];
  expect(summarizeAmounts(matches, { starLength: 6 })).toMatchObject({
    action: { full_star: 1, amount_range: 1, amount_fuzz: 0 },
    display: { starLength: 6, starChar: '*' },
    summary: { count: 3, fallbackCount: 1, unchangedCount: 1 },
  });
  expect(summarizeAmounts([], undefined)).toBeUndefined();
});

it('sums up the organisations that stay readable', () => {
  const ledger = [
    { text: '甲公司', category: 'court', occurrences: 3 },
    { text: '乙公司', category: 'court' },
    { text: '丙公司', category: 'bank', occurrences: 2 },
  ];
  expect(summarizeExemptions(ledger)).toEqual({
    policyVersion: 'orgcat-v2',
    totalKept: 6,
    byCategory: { court: { entities: 2, occurrences: 4 }, bank: { entities: 1, occurrences: 2 } },
  });
});
