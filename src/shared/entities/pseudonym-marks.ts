// What a reviewed match says about the way it leaves: as a pseudonym, as stars, or as a vague amount.
import type { PIIMatch } from './pii-match.ts';

type Marked = Pick<PIIMatch, 'meta'>;

const FUZZ_ACTIONS: readonly unknown[] = ['amount_fuzz', 'amount_fuzz_fine'];
const MASKING_ACTIONS: readonly unknown[] = ['mask', 'partial_star', 'full_star', ...FUZZ_ACTIONS];

export function isFuzzedAmount({ meta }: Marked): boolean {
  return FUZZ_ACTIONS.includes(meta?.mixedAction);
}

/** Such a match never gets a pseudonym, whatever else it says. */
export function hasMaskingAction({ meta }: Marked): boolean {
  return MASKING_ACTIONS.includes(meta?.mixedAction);
}

export function isMarkedPseudonym({ meta }: Marked): boolean {
  return meta?.pseudonym === true || typeof meta?.pseudonym === 'string';
}

export function leavesAsPseudonym(match: Marked): boolean {
  return isMarkedPseudonym(match) && !hasMaskingAction(match);
}
