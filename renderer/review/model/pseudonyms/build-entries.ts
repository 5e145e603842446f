// The entries of a document that is not on screen. Whatever has a token keeps it.

import type { RoleAliasSettings } from '#renderer/review/policy/export-policy.ts';
import { entityTypeRecord, normalizeEntityType } from '#shared/entities/entity-type.ts';
import { type NamePartTest, partsOfNames } from '#shared/entities/name-parts.ts';
import { numberedToken, pseudonymLabelOf } from '#shared/entities/pseudonym-token.ts';
import type { IssuedPseudonyms, StoredPseudonymEntry } from '#shared/workspace/pseudonyms.ts';
import { type AmountDisplay, type AmountTier, semanticAmountText } from '../amounts/render-amount.ts';
import { entityPseudonymKey, normalizeEntityKey, textOfKey } from '../entity-keys.ts';
import type { IncomingEntity } from '../review-entity.ts';
import { assignPseudonymSubjectIds, mergePseudonymEntries } from './entry-merge.ts';
import { groupByEntryKey, takesPseudonym } from './key-groups.ts';
import { buildOrgAliasResolver } from './org-short-names.ts';
import { newPseudonymEntry, type PseudonymEntry, pseudonymEntryTypeOf } from './pseudonym-entry.ts';
import { reservedTokensOf } from './reserved-tokens.ts';
import { sharedKeysOf } from './shared-keys.ts';
import { innerTextOf, keepSurnameForm, showsPartOfName } from './token-forms.ts';
import {
  createPseudonymBatchState,
  generatePseudonymTokens,
  type PseudonymBatchState,
} from './token-generator.ts';

export interface EntryOptions {
  materialRoute?: string;
  roleAliasSettings?: RoleAliasSettings;
  documentText?: string;
  batchState?: PseudonymBatchState;
  issued?: IssuedPseudonyms;
  isNamePart?: NamePartTest;
  amountTier?: AmountTier;
  amountDisplay?: AmountDisplay;
}

/** A document's own numbering names seals and signatures, which a table across documents doesn't. */
export const documentTokenLabelOf = (type: string): string =>
  entityTypeRecord(type).pseudonym ?? pseudonymLabelOf(type);

/**
 * Hands out the first of the wished tokens that is free, else the next free numbered one. A label's counter goes
 * up with every call, so that the numbers don't depend on who got a role token.
 */
export function createNumbering(used: Set<string>) {
  const counters = new Map<string, number>();
  return (label: string, ...wishes: (string | undefined)[]): string => {
    let number = (counters.get(label) ?? 0) + 1;
    let token = wishes.find((wish) => wish && !used.has(wish)) ?? numberedToken(label, number);
    while (used.has(token)) token = numberedToken(label, ++number);
    counters.set(label, number);
    used.add(token);
    return token;
  };
}

/** The range or rough figure that stands in place of a token; null unless it is an amount in the semantic tier. */
export function amountTextOf(
  entity: IncomingEntity,
  { amountTier, amountDisplay }: EntryOptions,
): string | null {
  if (amountDisplay?.tierMode !== 'semantic') return null;
  return semanticAmountText(
    entity.type,
    entity.text || entity.original || '',
    amountTier,
    entity.meta,
    amountDisplay,
  );
}

export function proposeTokens(
  entities: readonly IncomingEntity[],
  options: EntryOptions,
  reserved: Iterable<string>,
): Map<string, string> {
  const { materialRoute, roleAliasSettings: settings, documentText, isNamePart } = options;
  const { batchState = createPseudonymBatchState() } = options;
  for (const token of reserved) batchState.takenTokens.add(token);
  return generatePseudonymTokens(entities, materialRoute, { settings, documentText, batchState, isNamePart });
}

/** 【知某1】 shows what the 【宋某】 of another document hides. It may have been made before that was known. */
export function showsNamePart(
  { key, autoValue, currentValue, locked }: StoredPseudonymEntry,
  { isNamePart, issued = [] }: Pick<EntryOptions, 'isNamePart' | 'issued'>,
): boolean {
  if (!isNamePart || locked || currentValue !== autoValue || pseudonymEntryTypeOf({ key }) !== 'name_cn')
    return false;
  const name = textOfKey(key);
  const isShown = innerTextOf(autoValue)?.includes(keepSurnameForm(name));
  return !!isShown && showsPartOfName(name, isNamePart) && !issued.some(([, token]) => token === autoValue);
}

/** Whether the 【小某】 of 小明 shows a part of the whole name with this key. */
export function showsPartOf(wholeKey: string, entry: StoredPseudonymEntry, issued?: IssuedPseudonyms) {
  const type = pseudonymEntryTypeOf({ key: wholeKey });
  const parts = partsOfNames([{ type, text: textOfKey(wholeKey) }]);
  return showsNamePart(entry, { isNamePart: (key) => parts.has(key), issued });
}

/**
 * Whether an amount has a number where the profile now asks for ranges, which come with no table, or a range where it
 * asks for numbers. What was typed holds under each.
 */
export function isOfOtherTier(
  { key, autoValue, currentValue, locked }: StoredPseudonymEntry,
  { tierMode }: Pick<AmountDisplay, 'tierMode'>,
): boolean {
  if (locked || currentValue !== autoValue) return false;
  if (normalizeEntityType(pseudonymEntryTypeOf({ key })) !== 'contract_amount') return false;
  return (innerTextOf(autoValue) === null) !== (tierMode === 'semantic');
}

/** Those for the keys of an entry. A text that was also taken for something else is proposed for that as well. */
export function proposalsOf(keys: readonly string[], proposals: ReadonlyMap<string, string>): string[] {
  const [type] = keys.map((key) => pseudonymEntryTypeOf({ key }));
  return keys.flatMap((key) => (pseudonymEntryTypeOf({ key }) === type ? (proposals.get(key) ?? []) : []));
}

export function buildPseudonymEntries(
  entities: readonly IncomingEntity[],
  existing: readonly PseudonymEntry[] = [],
  options: EntryOptions = {},
): PseudonymEntry[] {
  const live = entities.filter(takesPseudonym);
  const entries = mergePseudonymEntries(existing.map((entry) => ({ ...entry, occurrences: 0 })));
  const reserved = reservedTokensOf(options.documentText, options.issued);
  const held = [...entries.values()].flatMap((e) => [e.autoValue, e.currentValue]);
  const proposals = proposeTokens(live, options, reserved);
  const tokenFor = createNumbering(new Set([...held, ...reserved]));
  const entryKeys = sharedKeysOf(live, buildOrgAliasResolver(options.documentText ?? ''));
  for (const entity of live) {
    const ownKey = entity.canonicalKey && entityPseudonymKey(entity);
    if (ownKey && !entryKeys.has(ownKey))
      entryKeys.set(ownKey, normalizeEntityKey(entity.canonicalKey ?? ownKey));
  }

  /** A sum that has left with a number gets it back once ranges are no longer asked for. */
  const leftWith = (key: string) =>
    options.issued?.findLast(
      ([own, token]) => own === key && innerTextOf(token) !== null && !held.includes(token),
    )?.[1];

  for (const { key, first, count, aliases } of groupByEntryKey(live, (own) => entryKeys.get(own) ?? own)) {
    const newToken = () =>
      amountTextOf(first, options) ??
      (isOtherTier ? leftWith(key) : undefined) ??
      tokenFor(
        documentTokenLabelOf(pseudonymEntryTypeOf({ key })),
        ...proposalsOf([key, ...aliases], proposals),
      );
    // A full name that turns up later takes over the token of its short name, but 王小明 is no 【小某】.
    const ofAliases = aliases
      .flatMap((alias) => entries.get(alias) ?? [])
      .filter((alias) => !showsPartOf(key, alias, options.issued))
      .map((alias) => ({ ...alias, key, canonicalKey: undefined }));
    const own = entries.get(key);
    const [earlier] = mergePseudonymEntries(own ? [own, ...ofAliases] : ofAliases).values();
    const { amountDisplay } = options;
    const isOtherTier = !!earlier && !!amountDisplay && isOfOtherTier(earlier, amountDisplay);
    const stays = earlier && !isOtherTier && !showsNamePart(earlier, options);
    const entry = {
      ...(stays ? earlier : { ...newPseudonymEntry(key, newToken(), 0), action: earlier?.action }),
      normalized: textOfKey(key),
      occurrences: count,
    };
    entries.set(key, entry);
    for (const alias of aliases)
      entries.set(alias, { ...entry, key: alias, canonicalKey: entry.canonicalKey ?? key });
  }
  return [...assignPseudonymSubjectIds(entries).values()];
}
