// The tokens of a review by identity. Those that its documents used count before those that it inherited or shared.
// A token stays with the first identity that holds it; the others get new ones.

import type { ReviewProfile } from '#bridge/contract/workspace.ts';
import { normalizeEntityType } from '#shared/entities/entity-type.ts';
import { normalizeEntityIdentityKey } from '#shared/entities/identity-text.ts';
import { groupBy } from '#shared/group-by.ts';
import { recordsOf, textOf, trimmedTextOf } from '#shared/unknown-values.ts';
import type { ReviewDocumentDraft } from '#shared/workspace/drafts.ts';
import { PSEUDONYM_IDENTITY_POLICY, type StoredPseudonymEntry } from '#shared/workspace/pseudonyms.ts';
import type { WorkspaceSnapshot } from '#shared/workspace/snapshot.ts';
import { pairsOf } from './records.ts';

/**
 * Insertion order counts in both the map and the sets: the first token of a set is the one lent,
 * and an earlier key beats a later one to a token that both hold.
 */
type Tokens = Map<string, Set<string>>;
type MergedKeys = ReadonlyMap<string, string>;

/**
 * The type before the first colon is normalized once more by itself; a later colon belongs to the
 * text. A key without a colon comes back untyped, and collectTokens then takes no token for it.
 */
function identityKey(written: unknown): string {
  const key = normalizeEntityIdentityKey(textOf(written));
  const colon = key.indexOf(':');
  return colon < 0 ? key : normalizeEntityType(key.slice(0, colon)) + key.slice(colon);
}

/**
 * Entries follow the order of poolTokens, and that order settles who keeps a disputed token.
 */
export function reusablePseudonyms(
  snapshot: WorkspaceSnapshot,
  newId: () => string,
): Pick<ReviewProfile, 'pseudonyms' | 'conflicts'> {
  const merged = mergedKeysOf(snapshot);
  const { candidates, reserved } = collectTokens(snapshot, merged);
  const subjects = subjectsOf(snapshot);
  const entries: ReviewProfile['pseudonyms']['entries'] = [];
  const conflicts: ReviewProfile['conflicts'] = [];
  const owners = new Map<string, string>();
  for (const [key, pool] of poolTokens(candidates, merged)) {
    const canonicalKey = merged.get(key) ?? key;
    // Each document numbers its own, so that two of them may have the same token for two people.
    const tokens = [...pool].filter((token) => (owners.get(token) ?? canonicalKey) === canonicalKey);
    // With 【联系002】 and 【联系003】 held by phone:222, a later phone:444 that has 【联系003】 alone ends
    // here without an entry.
    if (tokens.length === 0) continue;
    // The alternatives are claimed too, since the conflict below offers them as choices of this
    // identity.
    for (const token of tokens) owners.set(token, canonicalKey);
    const subjectId = subjects.get(canonicalKey) ?? subjects.get(key) ?? `subject:${newId()}`;
    // Kept under the canonical key, so that an alias later in the loop gets this subject and not a
    // new id.
    subjects.set(canonicalKey, subjectId);
    const [token] = tokens;
    entries.push({ key, token, canonicalKey, subjectId, identityPolicy: PSEUDONYM_IDENTITY_POLICY });
    if (tokens.length > 1) conflicts.push({ key, choices: tokens, reason: 'multiple-values' });
  }
  return { pseudonyms: { schemaVersion: 1, entries, reservedTokens: [...reserved] }, conflicts };
}

function inheritedEntries({ inheritedPseudonymProfile }: WorkspaceSnapshot) {
  return inheritedPseudonymProfile?.entries ?? [];
}

function documentEntries({ documents }: WorkspaceSnapshot): StoredPseudonymEntry[] {
  return documents.flatMap(({ review }) => recordsOf(review.pseudonymEntries));
}

/**
 * For the same key a later source overwrites an earlier one: project merges, then inherited
 * entries, then those of the documents.
 */
function mergedKeysOf(snapshot: WorkspaceSnapshot): MergedKeys {
  const merged = new Map<string, string>();
  for (const [key, into] of pairsOf(snapshot.projectModeSnapshot?.mergedInto))
    merged.set(identityKey(key), identityKey(into));
  for (const entry of [...inheritedEntries(snapshot), ...documentEntries(snapshot)]) {
    if (!entry.canonicalKey) continue;
    const [key, into] = [identityKey(entry.key), identityKey(entry.canonicalKey)];
    // An entry that is its own canonical key neither adds a merge nor undoes one set before.
    if (key !== into) merged.set(key, into);
  }
  return merged;
}

/**
 * The last source wins here, so a subject named in a document replaces an inherited one.
 */
function subjectsOf(snapshot: WorkspaceSnapshot): Map<string, string> {
  const subjects = new Map<string, string>();
  const known = [
    ...inheritedEntries(snapshot),
    ...recordsOf(snapshot.projectModeSnapshot?.subjects),
    ...documentEntries(snapshot),
  ];
  for (const { key, subjectId } of known) if (subjectId) subjects.set(identityKey(key), subjectId);
  return subjects;
}

function collectTokens(snapshot: WorkspaceSnapshot, merged: MergedKeys) {
  const canonical = (key: string) => merged.get(key) ?? key;
  const reserved = new Set(snapshot.inheritedPseudonymProfile?.reservedTokens);
  const candidates: Tokens = new Map();
  const add = (key: string, written: unknown) => {
    const token = trimmedTextOf(written);
    // Blank tokens and keys without a type are dropped, so a key in the candidates has at least
    // one token.
    if (token && key.includes(':'))
      candidates.set(key, (candidates.get(key) ?? new Set<string>()).add(token));
  };

  for (const { key, token } of inheritedEntries(snapshot)) add(identityKey(key), token);
  // Grouped before the documents add theirs, so that it lists inherited keys alone.
  const inheritedKeys = groupBy(candidates.keys(), canonical);
  const used = new Set<string>();
  for (const { review, exportState } of snapshot.documents) {
    const issued = pairsOf(exportState?.issuedPseudonyms);
    const leftFor = groupBy(issued, ([written]) => identityKey(written));
    for (const [, token] of issued) reserved.add(token);
    for (const entry of entriesInUse(review)) {
      const key = identityKey(entry.key);
      const choices = recordsOf(entry.legacyChoices).map(({ value }) => value);
      // Reserved whether lent or not: an entry with autoValue 丙 and currentValue 未用 reserves both,
      // though one of them becomes its token.
      for (const token of [entry.autoValue, entry.currentValue, ...choices].map(trimmedTextOf))
        if (token) reserved.add(token);
      // The first use of an identity drops the inherited tokens of all its aliases. Done again for
      // a second document, this would also delete what the first one had added under those keys.
      if (!used.has(canonical(key))) {
        used.add(canonical(key));
        for (const inherited of inheritedKeys.get(canonical(key)) ?? []) candidates.delete(inherited);
      }
      // Added before the older choices, so that the document's own token comes first in the set.
      add(key, asItLeft(tokenOf(entry, review), leftFor.get(key)));
      for (const value of choices) add(key, value);
    }
  }
  // Shared tokens fill in for identities that no document used. If 老张 is merged into a used 张三,
  // the shared token of 老张 is passed over.
  for (const [written, token] of pairsOf(snapshot.projectModeSnapshot?.sharedMapping)) {
    const key = identityKey(written);
    if (!used.has(canonical(key))) add(key, token);
  }
  return { candidates, reserved };
}

/** In the selective style only some findings get a token, though all have an entry. */
function entriesInUse(review: ReviewDocumentDraft): StoredPseudonymEntry[] {
  const entries = recordsOf(review.pseudonymEntries);
  const isSelective = review.pseudonymStyle === 'selective';
  // Outside workbooks the entry itself carries the action; for workbooks the findings are asked
  // below.
  if (review.kind !== 'excel')
    return isSelective ? entries.filter(({ action }) => action === 'pseudonym') : entries;
  const ofCells = entries.filter(({ key }) => !textOf(key).startsWith('image:'));
  if (!isSelective) return ofCells;
  // Keys are built from the findings in the same normalized form, or they would not match those of
  // the entries.
  const chosen = new Set(
    review.entities
      .filter(
        ({ deleted, selected, target, action }) =>
          !deleted && selected && target !== 'image' && action === 'pseudonym',
      )
      .map(({ type, text }) => identityKey(`${type}:${text}`)),
  );
  return ofCells.filter(({ key }) => chosen.has(identityKey(key)));
}

/**
 * A locked value that isn't blank wins in any style. Otherwise the default style takes autoValue,
 * and the others take currentValue unless it is empty.
 */
function tokenOf(
  { locked, currentValue, autoValue }: StoredPseudonymEntry,
  { pseudonymStyle }: ReviewDocumentDraft,
): string {
  if (locked === true && trimmedTextOf(currentValue)) return currentValue;
  return pseudonymStyle === 'default' ? autoValue : currentValue || autoValue;
}

/** Beside the word 原告 the token 【原告张某】 was shortened to 【张某】, by which others know the person now. */
function asItLeft(token: string, issued: readonly (readonly [key: string, token: string])[] = []): string {
  // The set counts a token issued several times once. Two different ones give no clear answer, and
  // the entry's token stays.
  const [left, ...others] = new Set(issued.map(([, written]) => written));
  // 【原告张某】 ends with 张某】, so 【张某】 is taken; 【乙】 does not end with 李某】, so it stays.
  return left && others.length === 0 && token.endsWith(left.replace('【', '')) ? left : token;
}

/** All keys of one identity get all of its tokens. */
function poolTokens(candidates: Tokens, merged: MergedKeys): Tokens {
  const pools: Tokens = new Map();
  const pooled: Tokens = new Map();
  for (const [key, tokens] of candidates) {
    const canonical = merged.get(key) ?? key;
    const pool = pools.get(canonical) ?? new Set();
    for (const token of tokens) pool.add(token);
    // The set itself is shared, not copied: a token that a later alias adds also reaches the keys
    // pooled earlier.
    pools.set(canonical, pool);
    pooled.set(key, pool);
  }
  for (const [canonical, pool] of pools) if (!pooled.has(canonical)) pooled.set(canonical, pool);
  // Aliases that brought no token are appended last, so they get an entry without moving ahead of
  // keys that did.
  for (const [key, canonical] of merged) {
    const pool = pools.get(canonical);
    if (pool && !pooled.has(key)) pooled.set(key, pool);
  }
  return pooled;
}
