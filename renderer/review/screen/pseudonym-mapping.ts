import type { PseudonymEntry } from '../model/pseudonyms/pseudonym-entry.ts';
import type { PseudonymMapping } from './view-contract.ts';

/** What an export needs of an entry. */
export function pseudonymMappingOf(entry: PseudonymEntry): PseudonymMapping {
  const {
    key,
    subjectId,
    identityPolicy,
    legacyChoices,
    canonicalKey,
    currentValue,
    locked,
    autoValue,
    action,
  } = entry;
  return {
    key,
    subjectId,
    identityPolicy,
    legacyChoices,
    canonicalKey,
    currentValue,
    locked,
    autoValue,
    action,
  };
}
