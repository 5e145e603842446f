// What the entries make of one finding. The preview and the export both ask here, and so cannot differ.

import { maskedTextForAction, type TypeActions, typeActionOf } from '#renderer/review/policy/mask-actions.ts';
import { normalizeEntityType } from '#shared/entities/entity-type.ts';
import type { NamePartTest } from '#shared/entities/name-parts.ts';
import { tokensInText } from '#shared/entities/tokens-in-text.ts';
import type { IssuedPseudonyms } from '#shared/workspace/pseudonyms.ts';
import { type AmountMeta, withAmountFuzzContext } from '../amounts/amount-context.ts';
import { type AmountDisplay, renderAmountByAction } from '../amounts/render-amount.ts';
import { entityPseudonymKey, makePseudonymKey } from '../entity-keys.ts';
import type { ReviewEntity } from '../review-entity.ts';
import { subjectKeyOf } from './entry-merge.ts';
import { isWordless, takesPseudonym } from './key-groups.ts';
import {
  type PseudonymEntry,
  type PseudonymEntryMap,
  pseudonymEntryTypeOf,
  pseudonymEntryValue,
} from './pseudonym-entry.ts';
import { findSharedRoleTokens, stripRoleTitleFromToken, type TokenMention } from './role-title.ts';

export type LookedUp = Pick<ReviewEntity, 'type' | 'text'> &
  Partial<Pick<ReviewEntity, 'id' | 'meta' | 'startOffset'>>;

export interface LookupSources {
  entities: readonly ReviewEntity[];
  entries: PseudonymEntryMap;
  documentText: string;
  isSelective: boolean;
  amountDisplay: AmountDisplay;
  /**
   * Its tokens are those of a whole matter, in unified mode or continued from an earlier review. They stay whole:
   * beside 原告 and 被告 two people of different documents could both become 【李某】, and one person would have another
   * token in each.
   */
  isUnified?: boolean;
  issued?: IssuedPseudonyms;
  isNamePart: NamePartTest;
  /** One text has one replacement, and so has one person: 【张某】 and 【原告张某】 would read as two. */
  replacesByText?: boolean;
}

/**
 * The lookup answers the text itself when it has no entry, and nothing when it is shown as stars. `tokenAt` is the token
 * that an entry has at one place.
 */
export function createPseudonymLookup({
  entities,
  entries,
  documentText,
  isSelective,
  amountDisplay,
  isUnified = false,
  issued = [],
  isNamePart,
  replacesByText = false,
}: LookupSources) {
  const names = entities.filter((entity) => normalizeEntityType(entity.type) === 'name_cn');
  const mentions = names.filter(takesPseudonym).flatMap((entity) => {
    const entry = entries.get(entityPseudonymKey(entity));
    if (!entry) return [];
    const token = pseudonymEntryValue(entry);
    return { nameStart: entity.startOffset, name: entity.text, token, subjectKey: subjectKeyOf(entry) };
  });
  const earlier = issued.map(([key, token]) => {
    const subjectKey = subjectKeyOf(entries.get(key) ?? { key });
    return { nameStart: -1, name: '', token, subjectKey };
  });
  const shared = findSharedRoleTokens([...earlier, ...mentions], documentText);
  const inText = tokensInText(documentText);
  /** 【张某】 may have been typed for a company. */
  const ofOthers = new Set(
    [...entries.values()]
      .filter((entry) => pseudonymEntryTypeOf(entry) !== 'name_cn')
      .map((entry) => pseudonymEntryValue(entry)),
  );
  /** For each person the mention whose words decide: the first of the whole name. */
  const deciding = new Map<string, TokenMention>();
  if (replacesByText) {
    const inOrder = mentions
      .filter(({ nameStart }) => nameStart >= 0)
      .sort((a, b) => a.nameStart - b.nameStart);
    const isWhole = ({ name, subjectKey }: TokenMention) => makePseudonymKey('name_cn', name) === subjectKey;
    for (const mention of [...inOrder.filter(isWhole), ...inOrder])
      if (!deciding.has(mention.subjectKey)) deciding.set(mention.subjectKey, mention);
  }
  const ownTokens = new Set(issued.map(([key, token]) => key + token));

  function tokenAt(entry: PseudonymEntry, type: string, text: string, start = -1): string {
    const token = pseudonymEntryValue(entry);
    const subjectKey = subjectKeyOf(entry);
    // What was taken for an organisation here may be a person elsewhere.
    const isPerson = [type, pseudonymEntryTypeOf({ key: subjectKey })].some(
      (each) => normalizeEntityType(each) === 'name_cn',
    );
    // What the user has typed leaves as he typed it.
    if (isUnified || entry.locked || !isPerson) return token;
    const { nameStart, name } = deciding.get(subjectKey) ?? { nameStart: start, name: text };
    const key = makePseudonymKey('name_cn', name);
    const isTaken = (short: string) =>
      inText.has(short) || ofOthers.has(short) || (shared.has(short) && !ownTokens.has(key + short));
    return stripRoleTitleFromToken(documentText, nameStart, name, token, isTaken);
  }

  function lookup(finding: LookedUp): string {
    const { type, text, meta, startOffset: start = -1 } = finding;
    // Also when an earlier review has an entry for it.
    if (isWordless(type)) return '';
    const entry = entries.get(entityPseudonymKey(finding));
    if (!entry) return text;
    const token = tokenAt(entry, type, text, start) || text;
    if (!isSelective) return token;
    const context = withAmountFuzzContext(meta, documentText, start, start + text.length);
    return maskedTextForAction(entry.action, type, text, token, isNamePart, context, amountDisplay) ?? '';
  }
  return Object.assign(lookup, { tokenAt });
}

/** What stands for an amount that has no token. */
export function amountDisplayText(
  text: string,
  context: AmountMeta,
  typeActions: Partial<TypeActions>,
  display: AmountDisplay,
): string {
  const action = typeActionOf(typeActions, 'contract_amount');
  const shown = maskedTextForAction(action, 'contract_amount', text, '', () => false, context, display);
  return shown && shown !== text ? shown : renderAmountByAction(text, 'full_star', context, display).text;
}
