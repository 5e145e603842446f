// One entry per key, and one subject for all keys that stand for the same person or organisation.
import { codedError } from '#shared/errors.ts';
import { doAtOnce, type LongWork } from '#shared/long-work.ts';
import { PSEUDONYM_IDENTITY_POLICY, type StoredPseudonymEntry } from '#shared/workspace/pseudonyms.ts';
import { normalizeEntityKey, normalizeEntityText } from '../entity-keys.ts';
import { pseudonymEntryTypeOf } from './pseudonym-entry.ts';

export function newSubjectId(): string {
  return `subject:${crypto.randomUUID()}`;
}

/** Equal for entries that were merged. */
export function subjectKeyOf({
  key,
  canonicalKey,
}: Pick<StoredPseudonymEntry, 'key' | 'canonicalKey'>): string {
  return canonicalKey || key;
}

/** Keys that shared an entry share its successor. */
export function mapEntries<Entry>(
  entries: ReadonlyMap<string, Entry>,
  change: (entry: Entry, key: string) => Entry,
): Map<string, Entry> {
  return doAtOnce(mappingWork(entries, change));
}

function* mappingWork<Entry>(
  entries: ReadonlyMap<string, Entry>,
  change: (entry: Entry, key: string) => Entry,
): LongWork<Map<string, Entry>> {
  const successors = new Map<Entry, Entry>();
  const changed = new Map<string, Entry>();
  for (const [key, entry] of entries) {
    const successor = successors.get(entry) ?? change(entry, key);
    successors.set(entry, successor);
    changed.set(key, successor);
    yield;
  }
  return changed;
}

export function assignPseudonymSubjectIds<Entry extends StoredPseudonymEntry>(
  entries: ReadonlyMap<string, Entry>,
  previous?: ReadonlyMap<string, StoredPseudonymEntry>,
): Map<string, Entry> {
  return doAtOnce(assigningWork(entries, previous));
}

function* assigningWork<Entry extends StoredPseudonymEntry>(
  entries: ReadonlyMap<string, Entry>,
  previous: ReadonlyMap<string, StoredPseudonymEntry> = new Map(),
): LongWork<Map<string, Entry>> {
  const subjectIds = new Map<string, string>();
  for (const entry of [...previous.values(), ...entries.values()]) {
    yield;
    if (!entry.subjectId) continue;
    const subject = normalizeEntityKey(subjectKeyOf(entry));
    if (!subjectIds.has(subject) || entry.key === subject) subjectIds.set(subject, entry.subjectId);
  }
  return yield* mappingWork(entries, (entry, key) => {
    const subject = normalizeEntityKey(subjectKeyOf(entry));
    const subjectId = subjectIds.get(subject) ?? newSubjectId();
    subjectIds.set(subject, subjectId);
    const legacyChoices = entry.legacyChoices ?? (previous.get(key) ?? previous.get(subject))?.legacyChoices;
    return {
      ...entry,
      subjectId,
      identityPolicy: PSEUDONYM_IDENTITY_POLICY,
      ...(legacyChoices && { legacyChoices }),
    };
  });
}

function legacyChoicesOf(earlier: StoredPseudonymEntry | undefined, later: StoredPseudonymEntry) {
  const choices = [...(earlier?.legacyChoices ?? []), ...(later.legacyChoices ?? [])];
  if (earlier?.locked && later.locked && earlier.currentValue.trim() !== later.currentValue.trim()) {
    for (const { key, currentValue: value, subjectId } of [earlier, later]) {
      const choice = { key, value, subjectId };
      if (value.trim()) choices.push(choice);
    }
  }
  return [...new Map(choices.map((choice) => [choice.value, choice])).values()];
}

type MergedEntry = StoredPseudonymEntry & { normalized?: string };

export function mergePseudonymEntries<Entry extends MergedEntry>(
  entries: Iterable<Entry>,
): Map<string, Entry> {
  return doAtOnce(entryMergingWork(entries));
}

/** The user's token wins over an automatic one. Two different ones of the user's are kept for him to choose from. */
export function* entryMergingWork<Entry extends MergedEntry>(
  entries: Iterable<Entry>,
): LongWork<Map<string, Entry>> {
  const merged = new Map<string, Entry>();
  for (const entry of entries) {
    yield;
    if (!entry.key) continue;
    const key = normalizeEntityKey(entry.key);
    const earlier = merged.get(key);
    const legacyChoices = legacyChoicesOf(earlier, entry);
    merged.set(key, {
      ...(!earlier || (!earlier.locked && entry.locked) ? entry : earlier),
      key,
      ...(entry.canonicalKey && { canonicalKey: normalizeEntityKey(entry.canonicalKey) }),
      ...(entry.normalized && {
        normalized: normalizeEntityText(pseudonymEntryTypeOf({ key }), entry.normalized),
      }),
      ...(legacyChoices.length > 0 && { legacyChoices }),
    });
  }
  return yield* assigningWork(merged);
}

export function hasLegacyConflict({
  legacyChoices = [],
}: Pick<StoredPseudonymEntry, 'legacyChoices'>): boolean {
  return legacyChoices.length > 1;
}

export function assertNoPseudonymMigrationNeeded(
  entries: readonly Pick<StoredPseudonymEntry, 'legacyChoices'>[],
): void {
  if (!entries.some(hasLegacyConflict)) return;
  throw codedError(
    'PSEUDONYM_MIGRATION_REQUIRED',
    '旧审查中同一内容保存了不同的人工假名，请在假名设置中选择本次使用的假名后再导出',
  );
}

/** Gives the keys one token. Their short names, and whatever was merged with them before, come along. */
export function mergePseudonymEntryKeys<Entry extends StoredPseudonymEntry>(
  entries: ReadonlyMap<string, Entry>,
  keys: readonly string[],
  token: string,
): Map<string, Entry> {
  const members = token ? keys.flatMap((key) => entries.get(key) ?? []) : [];
  const subjects = new Set(members.map(subjectKeyOf));
  const [canonicalKey] = subjects;
  return mapEntries(entries, (entry) =>
    subjects.has(subjectKeyOf(entry))
      ? { ...entry, currentValue: token, locked: true, canonicalKey, legacyChoices: [] }
      : entry,
  );
}
