// The one gate behind which a finding is gone. It closes for a word of `words.ts` alone, or because the name model only guessed
// (`guesses.ts`), and never for what the text itself calls a name, what the model is sure of, or what is masked elsewhere.

import { isForcedFinding } from '#main/entities/matches/sure-finding.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { dropContractNoise } from './contract-noise.ts';
import { openToDoubt } from './doubt.ts';
import { resolveOverlappingNameMatches } from './overlapping-names.ts';
import { isWordOfNoName } from './words.ts';

/** The last clean-up of every text, whatever kind of document it comes from. */
export function finalizeDetectedTextMatches(
  matches: PIIMatch[],
  text: string,
  documentType: string,
): PIIMatch[] {
  if (!Array.isArray(matches) || matches.length === 0) return matches;
  const named = applyFinalEntityFpGate(matches);
  return dropContractNoise(resolveOverlappingNameMatches(named), text, documentType);
}

const NAMES: ReadonlySet<string> = new Set(['name_cn', 'org_name', 'address']);

/** The register that every licence names. The pages of its provinces would tell where a company is. */
const NATIONAL_REGISTER = /^(?:https?[:：]\/{1,2})?(?:w{2,3}\.)?gsxt\.gov\.cn\/?$/i;

/** Drops persons, organisations and places that are none, and the one address that every licence holds. */
export function applyFinalEntityFpGate(matches: PIIMatch[]): PIIMatch[] {
  const isDoubtful = openToDoubt(matches);
  return matches.filter((match) => {
    const { type, original } = match;
    if (type === 'website_url') return isForcedFinding(match) || !NATIONAL_REGISTER.test(original);
    return !NAMES.has(type) || !isWordOfNoName(type, original) || !isDoubtful(match);
  });
}
