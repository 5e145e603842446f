// The entries of the document on screen. Automatic tokens follow the findings; the user's own stay.

import { type TypeActions, typeActionOf } from '#renderer/review/policy/mask-actions.ts';
import { tokensInText } from '#shared/entities/tokens-in-text.ts';
import { groupBy } from '#shared/group-by.ts';
import type { PseudonymTypeAction } from '#shared/profiles/desensitization-profile.ts';
import type { IssuedPseudonyms } from '#shared/workspace/pseudonyms.ts';
import { entityPseudonymKey, makePseudonymKey } from '../entity-keys.ts';
import type { ReviewEntity } from '../review-entity.ts';
import {
  amountTextOf,
  createNumbering,
  documentTokenLabelOf,
  type EntryOptions,
  isOfOtherTier,
  proposalsOf,
  proposeTokens,
  showsNamePart,
} from './build-entries.ts';
import { mapEntries, subjectKeyOf } from './entry-merge.ts';
import { groupByEntryKey, type KeyGroup, takesPseudonym } from './key-groups.ts';
import type { OrgAliasResolver } from './org-short-names.ts';
import {
  newPseudonymEntry,
  type PseudonymEntry,
  type PseudonymEntryMap,
  pseudonymEntryTypeOf,
  typePriorityOf,
} from './pseudonym-entry.ts';
import { sharedKeysOf } from './shared-keys.ts';
import { innerTextOf, isNumberedLabelToken } from './token-forms.ts';
import { createPseudonymBatchState } from './token-generator.ts';

export interface RecomputeOptions extends EntryOptions {
  /** The previous entries come from a draft, and keep their automatic tokens too. */
  restoreSaved: boolean;
  /** Only in the mixed style. */
  typeActions?: TypeActions;
  paintsMasks?: boolean;
  definedIn: OrgAliasResolver;
  inheritedKeyOf(key: string): string;
}

const priorityOf = (group: KeyGroup) => typePriorityOf(pseudonymEntryTypeOf(group));
/** A finding without a place in the text comes last. */
const placeOf = ({ startOffset }: ReviewEntity) => (startOffset >= 0 ? startOffset : Number.MAX_SAFE_INTEGER);

/** Text can't be painted over, so "mask" is no action there. */
export function entryActionOf(
  { action, entityType }: Pick<PseudonymEntry, 'action' | 'entityType'>,
  typeActions: TypeActions,
  paintsMasks = false,
): PseudonymTypeAction {
  const isPossible = (each?: PseudonymTypeAction) => paintsMasks || each !== 'mask';
  if (action && isPossible(action)) return action;
  const ofType = typeActionOf(typeActions, entityType);
  return isPossible(ofType) ? ofType : 'pseudonym';
}

/** A choice that the user made for a short name holds for the full name that it turns out to have. */
function earlierEntryOf({ key, aliases }: KeyGroup, previous: PseudonymEntryMap): PseudonymEntry | undefined {
  const ownEntryOf = (each: string) => (previous.get(each)?.key === each ? previous.get(each) : undefined);
  return [key, ...aliases].map(ownEntryOf).find((entry) => entry?.locked) ?? ownEntryOf(key);
}

/** Whether the automatic token of a draft is still the best one. */
function keepsSavedToken(saved: PseudonymEntry, proposal: string | undefined): boolean {
  const { autoValue, currentValue, locked, entityType } = saved;
  if (!autoValue) return false;
  if (locked || currentValue !== autoValue) return true;
  // A range, left from the semantic tier, would be restored as one amount for all that share it.
  if (entityType === 'contract_amount' && innerTextOf(autoValue) === null) return false;
  return !(proposal && isNumberedLabelToken(autoValue, documentTokenLabelOf(entityType)));
}

const subjectKeyIn = (entries: PseudonymEntryMap, key: string): string =>
  subjectKeyOf(entries.get(key) ?? { key });

/** The tokens that nobody else may be given: those that a draft holds, that have left, and that the user chose. */
function ownersOfTokens(
  previous: PseudonymEntryMap,
  restoreSaved: boolean,
  issued: IssuedPseudonyms,
): Map<string, string> {
  const entries = [...previous.values()];
  const saved = restoreSaved ? entries.toReversed() : [];
  const chosen = entries.filter(({ locked }) => locked);
  return new Map([
    ...saved.map((entry) => [entry.autoValue, subjectKeyOf(entry)] as const),
    ...issued.map(([key, token]) => [token, subjectKeyIn(previous, key)] as const),
    ...chosen.map((entry) => [entry.currentValue, subjectKeyOf(entry)] as const),
  ]);
}

/**
 * The registry is asked once per entry, since it would give a short name a token of its own, and never for a range
 * or rough figure, which it would number to make it unique.
 */
export function withInheritedTokens(
  entries: PseudonymEntryMap,
  inherit: (entries: PseudonymEntryMap) => PseudonymEntryMap,
): PseudonymEntryMap {
  const isFigure = ({ entityType, autoValue }: PseudonymEntry) =>
    entityType === 'contract_amount' && !innerTextOf(autoValue);
  // In a draft's list a short name has a copy of the entry under its own key.
  const isCopy = ({ key, canonicalKey, autoValue }: PseudonymEntry) =>
    !!canonicalKey && canonicalKey !== key && entries.get(canonicalKey)?.autoValue === autoValue;
  const own = [...entries].filter(([key, entry]) => key === entry.key && !isFigure(entry) && !isCopy(entry));
  const inherited = inherit(new Map(own));
  const continued = mapEntries(entries, (entry) => {
    const full = isCopy(entry) && inherited.get(subjectKeyOf(entry));
    if (!full) return inherited.get(entry.key) ?? entry;
    return {
      ...entry,
      autoValue: full.autoValue,
      currentValue: full.currentValue,
      subjectId: full.subjectId,
    };
  });
  return new Map([...continued, ...[...inherited].filter(([key]) => !continued.has(key))]);
}

/** An alias key gets the same entry as its full name. */
export function recomputeEntries(
  entities: readonly ReviewEntity[],
  previous: PseudonymEntryMap,
  options: RecomputeOptions,
): Map<string, PseudonymEntry> {
  const { restoreSaved, typeActions, paintsMasks, definedIn, inheritedKeyOf, issued = [] } = options;
  const live = entities.filter(takesPseudonym).sort((a, b) => placeOf(a) - placeOf(b));
  const sharedKeys = sharedKeysOf(live, definedIn);
  const groups = groupByEntryKey(live, (key) => {
    const inherited = inheritedKeyOf(key);
    return inherited === key ? inheritedKeyOf(sharedKeys.get(key) ?? key) : inherited;
  }).sort((a, b) => priorityOf(a) - priorityOf(b));
  const issuedTo = groupBy(issued, ([key]) => key);
  const inText = tokensInText(options.documentText ?? '');
  const reserved = [...inText, ...issued.map(([, token]) => token)];
  const batchState = createPseudonymBatchState();
  for (const key of issuedTo.keys()) {
    const token = previous.get(key)?.autoValue;
    if (token) batchState.assignedTokens.set(key, token);
  }
  const proposals = proposeTokens(live, { batchState, ...options }, reserved);

  const ownerOf = ownersOfTokens(previous, restoreSaved, issued);
  const used = new Set([...ownerOf.keys(), ...reserved]);
  const tokenFor = createNumbering(used);

  /** The first of the tokens that may go back to the subject of these keys. */
  function reclaim(keys: readonly string[], tokens: readonly string[]): string | undefined {
    const subjects = keys.map((key) => subjectKeyIn(previous, key));
    const isOwn = (token: string) => subjects.includes(ownerOf.get(token) ?? '') && !inText.has(token);
    const kept = tokens.find((token) => token && (isOwn(token) || !used.has(token)));
    if (kept && isOwn(kept)) {
      ownerOf.delete(kept);
      used.delete(kept);
    }
    return kept;
  }

  const entries = new Map<string, PseudonymEntry>();
  for (const group of groups) {
    const { key, first, count, aliases } = group;
    const earlier = earlierEntryOf(group, previous);
    const members = [key, ...aliases];
    // One that somebody has already would only have the document numbered anew each time that it is opened.
    const proposal = proposalsOf(members, proposals).find((token) => !used.has(token));
    const amountText = amountTextOf(first, options);
    const isSaved =
      restoreSaved &&
      earlier &&
      amountText === null &&
      !showsNamePart(earlier, options) &&
      keepsSavedToken(earlier, proposal);
    const left = members.flatMap((each) => issuedTo.get(each) ?? []).map(([, token]) => token);
    const stays = earlier && (isSaved || earlier.locked || left.length > 0);
    const tier = { tierMode: amountText === null ? 'code' : 'semantic' } as const;
    const fitting = [
      ...(stays ? [earlier] : []),
      ...left.map((token) => newPseudonymEntry(key, token, count)),
    ]
      .filter((entry) => !isOfOtherTier(entry, tier))
      .map(({ autoValue }) => autoValue);
    const kept = reclaim(members, fitting);
    const entry = newPseudonymEntry(
      key,
      amountText ?? tokenFor(documentTokenLabelOf(pseudonymEntryTypeOf({ key })), kept, proposal),
      count,
    );
    if (earlier) {
      const keepsValue = earlier.locked || (isSaved && earlier.currentValue !== earlier.autoValue);
      if (keepsValue && earlier.currentValue) entry.currentValue = earlier.currentValue;
      entry.locked = !!earlier.locked;
      if (earlier.canonicalKey && earlier.locked) entry.canonicalKey = earlier.canonicalKey;
      if (earlier.action && (paintsMasks || earlier.action !== 'mask')) entry.action = earlier.action;
    }
    if (typeActions) entry.action = entryActionOf(entry, typeActions, paintsMasks);
    for (const each of [key, ...aliases]) entries.set(each, entry);
  }
  // The user's choices wait for a finding that comes back.
  for (const [key, entry] of previous) {
    if (entry.key === key && !entries.has(key)) entries.set(key, { ...entry, occurrences: 0 });
  }
  return entries;
}

/** The same map when no count has changed. */
export function recountEntries(
  entities: readonly ReviewEntity[],
  entries: PseudonymEntryMap,
): PseudonymEntryMap {
  const counts = new Map<string, number>();
  for (const entity of entities.filter(takesPseudonym)) {
    const { fullName } = entity.meta;
    const keys = [entityPseudonymKey(entity), fullName ? makePseudonymKey(entity.type, fullName) : ''];
    for (const key of new Set(keys.map((each) => entries.get(each)?.key))) {
      if (key) counts.set(key, (counts.get(key) ?? 0) + 1);
    }
  }
  const countOf = ({ key }: PseudonymEntry) => counts.get(key) ?? 0;
  const isCurrent = (entry: PseudonymEntry) => entry.occurrences === countOf(entry);
  if ([...entries.values()].every(isCurrent)) return entries;
  return mapEntries(entries, (entry) =>
    isCurrent(entry) ? entry : { ...entry, occurrences: countOf(entry) },
  );
}
