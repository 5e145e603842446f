// What the user does to entries, and how they pass between the screen, its panel and its draft.
import { groupBy } from '#shared/group-by.ts';
import type { IssuedPseudonyms, StoredPseudonymEntry } from '#shared/workspace/pseudonyms.ts';
import { withAmountFuzzContext } from '../amounts/amount-context.ts';
import { entityPseudonymKey, normalizeEntityKey, textOfKey } from '../entity-keys.ts';
import type { ReviewEntity } from '../review-entity.ts';
import { mapEntries, subjectKeyOf } from './entry-merge.ts';
import type {
  PseudonymEntry,
  PseudonymEntryMap,
  PseudonymEntryPatch,
  PseudonymPanelEntry,
} from './pseudonym-entry.ts';

/** Somebody else who has the token. A token of the user's counts even while its findings are deleted. */
export function otherHolderOf(
  token: string,
  entries: Iterable<PseudonymEntry>,
  own: readonly PseudonymEntry[],
): PseudonymEntry | undefined {
  const subjects = new Set(own.map(subjectKeyOf));
  return [...entries].find(
    (entry) =>
      (entry.occurrences > 0 || entry.locked) &&
      entry.currentValue.trim() === token.trim() &&
      !subjects.has(subjectKeyOf(entry)),
  );
}

/** Somebody else for whom it stood in a file that has left. */
export function issuedOwnerOf(
  token: string,
  entries: PseudonymEntryMap,
  own: readonly PseudonymEntry[],
  issued: IssuedPseudonyms,
): string | undefined {
  // Spreadsheets keep finer types in their keys.
  const subjects = new Set(own.flatMap((entry) => [entry.key, subjectKeyOf(entry)].map(normalizeEntityKey)));
  const other = issued.find(
    ([key, left]) =>
      left === token.trim() && !subjects.has(normalizeEntityKey(subjectKeyOf(entries.get(key) ?? { key }))),
  );
  return other && textOfKey(other[0]);
}

export function sharedTokenQuestion(token: string, holder: PseudonymEntry) {
  return {
    title: '该假名已被使用',
    description: `假名“${token.trim()}”已被“${holder.normalized}”使用。继续共用后，将使用去掉空格后最长的原文统一还原。`,
    confirmText: '确认共用',
    cancelText: '取消修改',
    variant: 'warning',
    icon: 'warning',
  } as const;
}

/** A new token holds for all that were merged with the entry; an action only for the entry itself. */
export function patchedEntry<Entry extends StoredPseudonymEntry>(
  entry: Entry,
  target: StoredPseudonymEntry,
  { action, ...tokenPatch }: PseudonymEntryPatch,
): Entry {
  if (subjectKeyOf(entry) !== subjectKeyOf(target)) return entry;
  const settlesChoice = tokenPatch.currentValue !== undefined;
  return {
    ...entry,
    ...tokenPatch,
    ...(settlesChoice && { legacyChoices: [] }),
    ...(action && entry.key === target.key && { action }),
  };
}

export function patchEntry(entries: PseudonymEntryMap, target: PseudonymEntry, patch: PseudonymEntryPatch) {
  return mapEntries(entries, (entry) => patchedEntry(entry, target, patch));
}

/** With their automatic tokens back, merged entries are subjects of their own again. */
export function resetEntries<Entry extends StoredPseudonymEntry>(
  entries: ReadonlyMap<string, Entry>,
  resetsActions: boolean,
) {
  return mapEntries(entries, (entry) => {
    const isSplit = entries.get(subjectKeyOf(entry))?.autoValue !== entry.autoValue;
    return {
      ...entry,
      currentValue: entry.autoValue,
      locked: false,
      ...(isSplit && { canonicalKey: undefined, subjectId: undefined }),
      ...(resetsActions && { action: 'pseudonym' as const }),
    };
  });
}

/** For a draft or an export: one entry per key, so that a short name finds its token too. */
export function listPseudonymEntries(entries: PseudonymEntryMap): PseudonymEntry[] {
  return [...entries].map(([key, entry]) =>
    key === entry.key ? entry : { ...entry, key, canonicalKey: subjectKeyOf(entry) },
  );
}

/** An automatic token as the document shows it: without the role where that stands beside each of the names. */
function shownEntry(entry: PseudonymEntry, tokens: Iterable<string>): PseudonymEntry {
  const [shown, other] = new Set(tokens);
  const isChanged =
    shown !== entry.currentValue && other === undefined && entry.currentValue === entry.autoValue;
  return isChanged ? { ...entry, autoValue: shown, currentValue: shown } : entry;
}

/** The rows of the settings panel: one per written form that has an entry. */
export function groupEntityOccurrencesByKey(
  entities: readonly ReviewEntity[],
  entries: PseudonymEntryMap,
  textOf: (entity: ReviewEntity) => string,
  documentText = '',
  tokenAt = (entry: PseudonymEntry, _entity: ReviewEntity) => entry.currentValue,
): PseudonymPanelEntry[] {
  const groups = groupBy(entities, (entity) => entityPseudonymKey({ ...entity, text: textOf(entity) }));
  return [...groups].flatMap(([key, members]) => {
    const entry = entries.get(key);
    if (!entry || !textOfKey(key)) return [];
    const row = {
      ...shownEntry(
        entry,
        members.map((entity) => tokenAt(entry, entity)),
      ),
      key,
      canonicalKey: subjectKeyOf(entry),
      normalized: textOf(members[0]).trim(),
      occurrences: members.length,
    };
    if (entry.entityType !== 'contract_amount') return row;
    const amountFuzzOccurrences = members.map((entity) => ({
      original: textOf(entity).trim(),
      meta: withAmountFuzzContext(entity.meta, documentText, entity.startOffset, entity.endOffset),
    }));
    return { ...row, amountFuzzMeta: amountFuzzOccurrences[0].meta, amountFuzzOccurrences };
  });
}
