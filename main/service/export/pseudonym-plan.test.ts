/*
 * Checks how a reviewed plan of pseudonyms is built from matches and held against them again at
 * export. Most cases build a plan with buildReviewedPseudonymPlan and then either accept it, alter
 * one thing so that it is refused, or expect the building itself to fail with a certain code. The
 * last test covers how a request shows that it wants pseudonyms.
 */
import { describe, expect, it } from 'vitest';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { buildReviewedPseudonymPlan } from '#shared/entities/reviewed-plan.ts';
import { assertReviewedPseudonymPlan, requestsPseudonyms } from './pseudonym-plan.ts';

/**
 * The position runs from 0 to the length of the original, so matches made here overlap; the tests
 * don't depend on where they stand.
 */
function match(original: string, masked: string, meta: PIIMatch['meta'] = {}, type = 'org_name'): PIIMatch {
  return { type, original, masked, position: { start: 0, end: original.length }, confidence: 1, meta };
}

const company = match('甲公司', '【机构001】', {
  pseudonym: true,
  fullName: '甲科技有限公司',
  definedInDocument: true,
});
const starred = match('李四', '李*', {}, 'name_cn');
const fuzzed = match('1,234 元', '约 1,000 元', { mixedAction: 'amount_fuzz' }, 'contract_amount');

describe('the confirmed pseudonyms', () => {
  it('restore a short name to its full name and fit the matches that they came from', () => {
    const matches = [company, starred, fuzzed];
    const plan = buildReviewedPseudonymPlan(matches);
    expect(plan.restores).toEqual({ '【机构001】': '甲科技有限公司' });
    // The assertion returns nothing: not throwing is the success.
    assertReviewedPseudonymPlan(plan, matches, false);
    assertReviewedPseudonymPlan({ ...plan, policy: 'entity-space-width-trim-v2' }, matches, false);

    // Only the page number differs, and that is enough to void the confirmation.
    const moved = [{ ...company, pageNumber: 2 }, starred, fuzzed];
    const changed = expect.objectContaining({ code: 'PSEUDONYM_REVIEW_CHANGED' });
    expect(() => assertReviewedPseudonymPlan(plan, moved, false)).toThrow(changed);
    // The signature is still the right one, so the comparison of restores has to catch this.
    const forged = { ...plan, restores: { '【机构001】': '乙公司' } };
    expect(() => assertReviewedPseudonymPlan(forged, matches, false)).toThrow(changed);
  });

  // In the last case the pseudonym 1,000 also stands inside the fuzzed amount 约 1,000 元, so a
  // search for it would hit both.
  it.each([
    ['a strict export with a match that has none', [company, starred], 'PSEUDONYM_PREVIEW_REQUIRED'],
    ['a pseudonym of asterisks', [match('李四', '**', { pseudonym: true })], 'PSEUDONYM_MAPPING_INCOMPLETE'],
    [
      'a pseudonym without an original',
      [match(' ', 'X', { pseudonym: true })],
      'PSEUDONYM_MAPPING_INCOMPLETE',
    ],
    [
      'a pseudonym inside a vague amount',
      [match('李四', '1,000', { pseudonym: true }), fuzzed],
      'AMOUNT_FUZZ_RESTORE_COLLISION',
    ],
  ])('refuse %s', (_case, matches, code) => {
    expect(() => buildReviewedPseudonymPlan(matches, true)).toThrow(expect.objectContaining({ code }));
  });

  it('are not expected of marks without text, nor of what is masked on purpose', () => {
    // Strict building would refuse an ordinary match without a pseudonym; these three pass and add
    // nothing to restores.
    const seal = match('', '', {}, 'seal');
    const noOriginal = match('***', '***', { pseudonymCoverage: 'no-original-mask' });
    expect(buildReviewedPseudonymPlan([seal, noOriginal, fuzzed], true).restores).toEqual({});
  });
});

it('knows whether an export wants pseudonyms', () => {
  expect(requestsPseudonyms({ matches: [starred, fuzzed], pseudonymExportMode: 'default_star' })).toBe(false);
  expect(requestsPseudonyms({ matches: [company], pseudonymExportMode: 'default_star' })).toBe(true);
  // The mode alone decides here, as there are no matches.
  expect(requestsPseudonyms({ matches: [], pseudonymExportMode: 'selective_pseudonym' })).toBe(true);
  // The partial_star action outweighs the pseudonym flag.
  const masked = match('甲公司', '甲**', { pseudonym: true, mixedAction: 'partial_star' });
  expect(requestsPseudonyms({ matches: [masked] })).toBe(false);
});
