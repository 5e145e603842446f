// A pseudonymised export writes exactly the pseudonyms that the user saw. The page sends the plan that it showed;
// here it is computed again from the matches that arrived.
import type { DesensitizationApplyRequest, ReviewedPseudonymPlan } from '#bridge/contract/export.ts';
import { longestEntityRestoreText } from '#main/office/pseudonyms/restore-text.ts';
import { normalizeEntityType } from '#shared/entities/entity-type.ts';
import { normalizeEntityIdentityText } from '#shared/entities/identity-text.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import {
  hasMaskingAction,
  isFuzzedAmount,
  isMarkedPseudonym,
  leavesAsPseudonym,
} from '#shared/entities/pseudonym-marks.ts';
import { codedError } from '#shared/errors.ts';
import { stableFingerprint } from '#shared/stable-fingerprint.ts';
import { trimmedTextOf } from '#shared/unknown-values.ts';

export const PSEUDONYM_IDENTITY_POLICY = 'entity-space-width-trim-role-alias-v1';
/** Reviews that were confirmed under the earlier policy stay valid. */
const ACCEPTED_POLICIES: readonly unknown[] = [PSEUDONYM_IDENTITY_POLICY, 'entity-space-width-trim-v2'];

const PSEUDONYM_MODES: readonly unknown[] = ['default_pseudonym', 'custom_pseudonym', 'selective_pseudonym'];
/** The user knows that these have no text to restore. */
const MASKED_WITHOUT_ORIGINAL: readonly unknown[] = ['no-original-mask', 'no-original-star'];

const ONLY_ASTERISKS = /^\*+$/;

export function requestsPseudonyms(
  request: Pick<DesensitizationApplyRequest, 'enablePseudonymization' | 'pseudonymExportMode' | 'matches'>,
): boolean {
  return (
    request.enablePseudonymization === true ||
    PSEUDONYM_MODES.includes(request.pseudonymExportMode) ||
    request.matches.some(leavesAsPseudonym)
  );
}

function isTextlessMark(type: string, identity: string): boolean {
  const kind = normalizeEntityType(type);
  return (kind === 'seal' || kind === 'face') && !identity;
}

/** What the page must have confirmed for these matches. `strict`: every match has to have its pseudonym. */
export function buildReviewedPseudonymPlan(
  matches: readonly PIIMatch[],
  strict = false,
): ReviewedPseudonymPlan {
  const originalsByToken = new Map<string, string[]>();
  for (const match of matches) {
    if (hasMaskingAction(match)) continue;
    const { meta } = match;
    const token = trimmedTextOf(match.masked);
    const original = String(meta?.restoreOriginal || match.original || match.text || '');
    const identity = normalizeEntityIdentityText(original);
    if (!isMarkedPseudonym(match)) {
      const isExpected =
        isTextlessMark(match.type, identity) || MASKED_WITHOUT_ORIGINAL.includes(meta?.pseudonymCoverage);
      if (isExpected || !strict) continue;
      throw codedError('PSEUDONYM_PREVIEW_REQUIRED', '假名尚未完整生成，请返回预览核对后再导出');
    }
    if (!token || ONLY_ASTERISKS.test(token) || !identity) {
      throw codedError('PSEUDONYM_MAPPING_INCOMPLETE', '假名或原文映射不完整，请返回审查后重试');
    }
    const originals = originalsByToken.get(token) ?? [];
    originals.push(original);
    if (meta?.fullName && meta.definedInDocument === true) originals.push(meta.fullName);
    originalsByToken.set(token, originals);
  }

  const fuzzed = matches.filter((match) => match.masked && isFuzzedAmount(match));
  for (const token of originalsByToken.keys()) {
    // A restore would put an exact text into a figure that was made vague on purpose.
    if (fuzzed.some(({ masked }) => masked.includes(token))) {
      throw codedError(
        'AMOUNT_FUZZ_RESTORE_COLLISION',
        '普通假名与模糊金额重合，会影响约数保留；请更换普通假名后重新导出',
      );
    }
  }
  return {
    policy: PSEUDONYM_IDENTITY_POLICY,
    signature: stableFingerprint(matches),
    restores: Object.fromEntries(
      [...originalsByToken].map(([token, originals]) => [token, longestEntityRestoreText(originals) ?? '']),
    ),
  };
}

export function assertReviewedPseudonymPlan(
  plan: ReviewedPseudonymPlan,
  matches: readonly PIIMatch[],
  strict: boolean,
): void {
  const expected = buildReviewedPseudonymPlan(matches, strict);
  const isConfirmed =
    ACCEPTED_POLICIES.includes(plan.policy) &&
    plan.signature === expected.signature &&
    stableFingerprint(plan.restores) === stableFingerprint(expected.restores);
  if (!isConfirmed) {
    throw codedError('PSEUDONYM_REVIEW_CHANGED', '确认后的实体或假名已经变化，请重新预览并确认导出');
  }
}

const MODE_USES_PSEUDONYMS: ReadonlyMap<unknown, boolean> = new Map([
  ['default_star', false],
  ['full_star', false],
  ['default_pseudonym', true],
  ['custom_pseudonym', true],
  ['selective_pseudonym', false],
]);

export function exportModeUsesPseudonyms(mode: unknown, fallback: boolean): boolean {
  return MODE_USES_PSEUDONYMS.get(mode) ?? fallback;
}
