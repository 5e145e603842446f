// A pseudonymised export writes exactly the pseudonyms that the user saw. The page sends the plan that it showed;
// here it is computed again from the matches that arrived.
import type { DesensitizationApplyRequest } from '#bridge/contract/export.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { leavesAsPseudonym } from '#shared/entities/pseudonym-marks.ts';
import { buildReviewedPseudonymPlan, type ReviewedPseudonymPlan } from '#shared/entities/reviewed-plan.ts';
import { codedError } from '#shared/errors.ts';
import { stableFingerprint } from '#shared/stable-fingerprint.ts';
import { PSEUDONYM_IDENTITY_POLICY } from '#shared/workspace/pseudonyms.ts';

/** Reviews that were confirmed under the earlier policy stay valid. */
const ACCEPTED_POLICIES: readonly unknown[] = [PSEUDONYM_IDENTITY_POLICY, 'entity-space-width-trim-v2'];

/**
 * Typed as unknown so that includes takes whatever mode arrives, even undefined.
 */
const PSEUDONYM_MODES: readonly unknown[] = ['default_pseudonym', 'custom_pseudonym', 'selective_pseudonym'];

export function requestsPseudonyms(
  request: Pick<DesensitizationApplyRequest, 'enablePseudonymization' | 'pseudonymExportMode' | 'matches'>,
): boolean {
  // Any one sign is enough: a default_star request still counts when a single match leaves as a
  // pseudonym.
  return (
    request.enablePseudonymization === true ||
    PSEUDONYM_MODES.includes(request.pseudonymExportMode) ||
    request.matches.some(leavesAsPseudonym)
  );
}

/**
 * Returns silently when the plan still fits and throws otherwise, so it has to run before anything
 * is written.
 */
export function assertReviewedPseudonymPlan(
  plan: ReviewedPseudonymPlan,
  matches: readonly PIIMatch[],
  strict: boolean,
): void {
  // This may throw first, with a code of its own, when the matches allow no complete plan.
  const expected = buildReviewedPseudonymPlan(matches, strict);
  // The restores are compared apart from the signature, since a plan could carry the right
  // signature beside altered restores.
  const isConfirmed =
    ACCEPTED_POLICIES.includes(plan.policy) &&
    plan.signature === expected.signature &&
    stableFingerprint(plan.restores) === stableFingerprint(expected.restores);
  if (!isConfirmed) {
    throw codedError('PSEUDONYM_REVIEW_CHANGED', '确认后的实体或假名已经变化，请重新预览并确认导出');
  }
}

/**
 * selective_pseudonym is false here, although requestsPseudonyms counts it as a request.
 */
const MODE_USES_PSEUDONYMS: ReadonlyMap<unknown, boolean> = new Map([
  ['default_star', false],
  ['full_star', false],
  ['default_pseudonym', true],
  ['custom_pseudonym', true],
  ['selective_pseudonym', false],
]);

export function exportModeUsesPseudonyms(mode: unknown, fallback: boolean): boolean {
  // Only a mode that the map lacks takes the fallback: default_star stays false even with a
  // fallback of true.
  return MODE_USES_PSEUDONYMS.get(mode) ?? fallback;
}
