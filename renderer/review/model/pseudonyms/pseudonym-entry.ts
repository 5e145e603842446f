import { typesStartingWith } from '#shared/entities/entity-type.ts';
import type { StoredPseudonymEntry } from '#shared/workspace/pseudonyms.ts';
import type { AmountMeta } from '../amounts/amount-context.ts';
import { textOfKey } from '../entity-keys.ts';

/** The token of one person, organisation or number in one document. Entries are replaced, never changed. */
export interface PseudonymEntry extends StoredPseudonymEntry {
  entityType: string;
  /** The text part of the key. */
  normalized: string;
  /** Live findings; an entry with none only keeps the user's choices. */
  occurrences: number;
  autoUpgraded?: boolean;
}

/** An entry as the settings panel lists it. */
export interface PseudonymPanelEntry extends PseudonymEntry {
  amountFuzzMeta?: AmountMeta;
  amountFuzzOccurrences?: { original: string; meta: AmountMeta }[];
}

export type PseudonymEntryMap = ReadonlyMap<string, PseudonymEntry>;
export type PseudonymEntryPatch = Partial<
  Pick<PseudonymEntry, 'currentValue' | 'locked' | 'legacyChoices' | 'action'>
>;

/** The order in which types are numbered and listed. */
const TYPE_ORDER: readonly string[] = typesStartingWith('name_cn', 'org_name', 'phone');

/** The pictures of a spreadsheet, which are no type, come last. */
export const typePriorityOf = (type: string): number => TYPE_ORDER.indexOf(type) + 1 || TYPE_ORDER.length + 1;

export function newPseudonymEntry(key: string, token: string, occurrences: number): PseudonymEntry {
  return {
    key,
    entityType: pseudonymEntryTypeOf({ key }),
    normalized: textOfKey(key),
    autoValue: token,
    currentValue: token,
    locked: false,
    autoUpgraded: false,
    occurrences,
  };
}

/** A review file need not hold what follows from the key, nor the count. */
export function completePseudonymEntry(
  stored: StoredPseudonymEntry & Partial<PseudonymEntry>,
): PseudonymEntry {
  return {
    ...stored,
    entityType: pseudonymEntryTypeOf(stored),
    normalized: stored.normalized ?? textOfKey(stored.key),
    occurrences: stored.occurrences ?? 1,
  };
}

export function pseudonymEntryTypeOf({ key, entityType }: { key: string; entityType?: string }): string {
  const colon = key.indexOf(':');
  return entityType || (colon > 0 ? key.slice(0, colon) : key);
}

/** Whether its token leaves. What is only painted over on pages has it in their text. */
export const writesToken = (
  { action }: Pick<PseudonymEntry, 'action'>,
  { pseudonymStyle }: { pseudonymStyle: string },
): boolean => pseudonymStyle !== 'selective' || !action || action === 'pseudonym' || action === 'mask';

/** The token in force. */
export function pseudonymEntryValue(
  entry: Pick<PseudonymEntry, 'autoValue' | 'currentValue'> | null | undefined,
): string {
  return entry?.currentValue || entry?.autoValue || '';
}
