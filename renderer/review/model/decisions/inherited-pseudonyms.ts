// The tokens of an earlier review that the user chose to continue, and what keeps new tokens clear of them.

import { normalizeEntityType } from '#shared/entities/entity-type.ts';
import { spellingOfKey } from '#shared/entities/spelling.ts';
import { pushToMultimap } from '#shared/group-by.ts';
import {
  type InheritedPseudonymEntry,
  type InheritedPseudonymProfile,
  PSEUDONYM_IDENTITY_POLICY,
} from '#shared/workspace/pseudonyms.ts';
import { normalizeEntityKey } from '../entity-keys.ts';
import { mergePseudonymEntries, newSubjectId } from '../pseudonyms/entry-merge.ts';
import {
  newPseudonymEntry,
  type PseudonymEntry,
  type PseudonymEntryMap,
} from '../pseudonyms/pseudonym-entry.ts';
import { innerTextOf } from '../pseudonyms/token-forms.ts';

/** "【姓名007】" */
const NUMBERED_TOKEN = /^【(.+?)(\d+)】$/;

type Inherited = InheritedPseudonymEntry & Pick<PseudonymEntry, 'legacyChoices'>;

function toPseudonymRegistryKey(key: string): string {
  const normalized = normalizeEntityKey(key);
  const colon = normalized.indexOf(':');
  return colon < 0 ? normalized : normalizeEntityType(normalized.slice(0, colon)) + normalized.slice(colon);
}

/** Every entry has a token, and the aliases of one subject agree on theirs. */
export function isCompletePseudonymProfile({ entries }: Pick<InheritedPseudonymProfile, 'entries'>): boolean {
  const tokens = new Map<string, string>();
  return entries.every(({ canonicalKey, token: written }) => {
    const token = written.trim();
    if (!tokens.has(canonicalKey)) tokens.set(canonicalKey, token);
    return token !== '' && tokens.get(canonicalKey) === token;
  });
}

function asLockedEntry({ token, ...entry }: InheritedPseudonymEntry): PseudonymEntry {
  const key = toPseudonymRegistryKey(entry.key);
  const canonicalKey = toPseudonymRegistryKey(entry.canonicalKey);
  return {
    ...newPseudonymEntry(key, token, 0),
    ...entry,
    key,
    canonicalKey,
    currentValue: token,
    locked: true,
  };
}

export class InheritedPseudonymRegistry {
  #active = false;
  #epoch = 0;
  readonly #entries = new Map<string, Inherited>();
  readonly #reserved = new Set<string>();
  readonly #counters = new Map<string, number>();
  readonly #aliases = new Map<string, string[]>();
  /** The first key of each spelling, once a key is asked for that has no entry. */
  #spellings: Map<string, string> | undefined;
  /** Until something changes: a large profile is stored only once. */
  #snapshot: InheritedPseudonymProfile | undefined;

  get enabled(): boolean {
    return this.#active;
  }

  /** Rises with every `set`: what was worked out before is stale. */
  get generation(): number {
    return this.#epoch;
  }

  maximumSequence(label: string): number {
    return this.#counters.get(label) ?? 0;
  }

  reserve(token: string | undefined): void {
    if (!this.#active || !token || this.#reserved.has(token)) return;
    this.#snapshot = undefined;
    this.#reserved.add(token);
    const [, label, digits] = NUMBERED_TOKEN.exec(token) ?? [];
    // Beyond the safe integers counting on would stand still.
    if (label && Number(digits) < 1e15 && Number(digits) > this.maximumSequence(label)) {
      this.#counters.set(label, Number(digits));
    }
  }

  set(profile: InheritedPseudonymProfile | null | undefined): void {
    this.#epoch++;
    this.#snapshot = undefined;
    this.#spellings = undefined;
    for (const held of [this.#entries, this.#reserved, this.#counters, this.#aliases]) held.clear();
    this.#active = !!profile?.entries.length;
    if (!profile) return;
    for (const token of profile.reservedTokens ?? []) this.reserve(token);
    const owners = new Map<string, string>();
    for (const [key, entry] of mergePseudonymEntries(profile.entries.map(asLockedEntry))) {
      const canonicalKey = entry.canonicalKey ?? key;
      // Earlier releases handed one token on to several people. It stays with the first.
      const owner = owners.get(entry.currentValue) ?? canonicalKey;
      if (owner !== canonicalKey) continue;
      owners.set(entry.currentValue, owner);
      const { currentValue: token, subjectId, identityPolicy, legacyChoices } = entry;
      this.#entries.set(key, { key, token, canonicalKey, subjectId, identityPolicy, legacyChoices });
      this.reserve(entry.currentValue);
      for (const { value } of entry.legacyChoices ?? []) this.reserve(value);
      if (key !== canonicalKey) pushToMultimap(this.#aliases, canonicalKey, key);
    }
  }

  snapshot(): InheritedPseudonymProfile | undefined {
    if (!this.#active) return undefined;
    this.#snapshot ??= {
      schemaVersion: 1,
      entries: [...this.#entries.values()],
      reservedTokens: [...this.#reserved],
    };
    return this.#snapshot;
  }

  canonicalKey(key: string): string {
    return this.#stored(key)?.canonicalKey ?? key;
  }

  /** A token that is handed out becomes part of the profile. */
  tokenFor(key: string, proposed: string): string {
    if (!this.#active) return proposed;
    const stored = this.#stored(key);
    if (stored) return stored.token;
    const token = this.#freeToken(proposed);
    const registryKey = toPseudonymRegistryKey(key);
    this.#entries.set(registryKey, {
      key: registryKey,
      token,
      canonicalKey: registryKey,
      subjectId: newSubjectId(),
      identityPolicy: PSEUDONYM_IDENTITY_POLICY,
    });
    this.#spellings?.set(spellingOfKey(registryKey), registryKey);
    this.reserve(token);
    return token;
  }

  /** `taken`: further tokens that nobody new may get. */
  apply(
    entries: PseudonymEntryMap,
    current: PseudonymEntryMap = new Map(),
    taken: Iterable<string> = [],
  ): Map<string, PseudonymEntry> {
    if (!this.#active) return new Map(entries);
    for (const token of taken) this.reserve(token);
    for (const { locked, currentValue } of current.values()) if (locked) this.reserve(currentValue);
    const result = new Map<string, PseudonymEntry>();
    for (const [key, entry] of entries) result.set(key, this.#inherit(key, entry, current.get(key)));
    for (const [key, entry] of [...result]) {
      for (const alias of this.#aliases.get(key) ?? []) if (!result.has(alias)) result.set(alias, entry);
    }
    return result;
  }

  /** Also what the earlier review has written otherwise. What it told apart stays apart. */
  #stored(key: string): Inherited | undefined {
    if (!this.#active) return undefined;
    const registryKey = toPseudonymRegistryKey(key);
    return this.#entries.get(registryKey) ?? this.#entries.get(this.#keySpelledLike(registryKey) ?? '');
  }

  #keySpelledLike(key: string): string | undefined {
    // From the last to the first, which so holds.
    this.#spellings ??= new Map(
      [...this.#entries.keys()].reverse().map((each) => [spellingOfKey(each), each]),
    );
    return this.#spellings.get(spellingOfKey(key));
  }

  #inherit(key: string, entry: PseudonymEntry, current: PseudonymEntry | undefined): PseudonymEntry {
    const autoValue = this.tokenFor(key, entry.autoValue);
    const stored = this.#stored(key);
    const canonicalKey = current?.canonicalKey ?? entry.canonicalKey ?? this.canonicalKey(key);
    const subject = this.#stored(canonicalKey) ?? stored;
    return {
      ...entry,
      autoValue,
      currentValue: current?.locked ? current.currentValue : autoValue,
      locked: current?.locked === true,
      canonicalKey,
      subjectId: subject?.subjectId,
      identityPolicy: subject?.identityPolicy,
      legacyChoices: current?.legacyChoices ?? entry.legacyChoices ?? stored?.legacyChoices,
    };
  }

  #freeToken(proposed: string): string {
    const label = NUMBERED_TOKEN.exec(proposed)?.[1];
    const inner = innerTextOf(proposed);
    const formOf = (step: number) => {
      if (label) return `【${label}${String(this.maximumSequence(label) + step).padStart(3, '0')}】`;
      if (step === 1) return proposed;
      // A number behind the bracket gets lost, and what is left is the token of somebody else.
      return inner === null ? `${proposed}${step}` : `【${inner}${step}】`;
    };
    let step = 1;
    while (this.#reserved.has(formOf(step))) step++;
    return formOf(step);
  }
}

/** One for the page: all documents of a project draw their tokens from it. */
export const inheritedPseudonymRegistry = new InheritedPseudonymRegistry();
