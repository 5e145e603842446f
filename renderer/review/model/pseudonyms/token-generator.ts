// Proposes tokens that keep roles and surnames readable. A subject is a key: 张某 and 张某某 are two people,
// even in the same role, and only the user may say otherwise.

import { type RoleAliasSettings, roleAliasSettingsOf } from '#renderer/review/policy/export-policy.ts';
import { normalizeEntityType } from '#shared/entities/entity-type.ts';
import { type NamePartTest, partsOfNames } from '#shared/entities/name-parts.ts';
import { numberedToken, PSEUDONYM_TYPE_LABELS } from '#shared/entities/pseudonym-token.ts';
import { maskedNameForm } from '#shared/entities/surnames.ts';
import { groupBy } from '#shared/group-by.ts';
import { isOneOf } from '#shared/unknown-values.ts';
import { MATERIAL_ROUTE_KEYS } from '#shared/user-rules/rule-set.ts';
import { entityPseudonymKey, textOfKey } from '../entity-keys.ts';
import type { IncomingEntity } from '../review-entity.ts';
import { type PartyDirectory, partyDirectoryOf } from './parties/party-directory.ts';
import { type RoleAtName, respondentRoleAt, roleAtName, roleFamilyOf } from './parties/role-terms.ts';
import {
  ANONYMOUS_NAME_FORM,
  deSurnameForm,
  innerTextOf,
  keepSurnameForm,
  type RoleNumbering,
  roleToken,
  showsPartOfName,
} from './token-forms.ts';

type NameStyle = NonNullable<RoleAliasSettings['styleOverride']>;

/** Shared by the documents of a batch, so that a key keeps its token and no token is given twice. */
export interface PseudonymBatchState {
  surnameCounters: Map<string, number>;
  assignedTokens: Map<string, string>;
  /** The last number of a type or a role. */
  codeCounters: Map<string, number>;
  /** Also those that nobody here was given. */
  takenTokens: Pick<Set<string>, 'has' | 'add'>;
  /** Of the people named so far: `partsOfNames`. */
  nameParts: Set<string>;
}

export interface TokenOptions {
  settings?: RoleAliasSettings;
  documentText?: string;
  batchState?: PseudonymBatchState;
  /** Of the people whom other documents name. */
  isNamePart?: NamePartTest;
}

interface Mention {
  key: string;
  surface: string;
  start: number;
}

interface Person {
  key: string;
  name: string;
  /** The role that the document declares. */
  title: string | null;
  roleFamily?: string;
  /** The document gives no role, or several that contradict each other. */
  isIsolated: boolean;
  firstRole: RoleAtName | null;
}

export function createPseudonymBatchState(): PseudonymBatchState {
  return {
    surnameCounters: new Map(),
    assignedTokens: new Map(),
    codeCounters: new Map(),
    takenTokens: new Set(),
    nameParts: new Set(),
  };
}

/** Lets a batch go on where the stored entries of its documents stopped. */
export function seedSurnameTokenCounters(
  { surnameCounters, assignedTokens, takenTokens }: PseudonymBatchState,
  entries: readonly { key: string; autoValue: string }[],
): void {
  for (const { key, autoValue } of entries) {
    const inner = innerTextOf(autoValue);
    if (!key || !inner?.includes('某')) continue;
    const [, form, number] = /^(.*某)(\d+)$/.exec(inner) ?? [];
    if (form) surnameCounters.set(form, Math.max(surnameCounters.get(form) ?? 0, Number(number)));
    assignedTokens.set(key, autoValue);
    takenTokens.add(autoValue);
  }
}

/** Gives out tokens, each of them once in the whole batch. */
function createTokenLedger({
  surnameCounters,
  assignedTokens,
  codeCounters,
  takenTokens,
}: PseudonymBatchState) {
  function give(key: string, token: string): boolean {
    if (takenTokens.has(token)) return false;
    takenTokens.add(token);
    assignedTokens.set(key, token);
    return true;
  }

  function giveNext(
    key: string,
    counters: Map<string, number>,
    name: string,
    tokenOf: (n: number) => string,
  ) {
    let number = (counters.get(name) ?? 0) + 1;
    while (!give(key, tokenOf(number))) number++;
    counters.set(name, number);
  }

  return {
    give,
    giveCounted: (key: string, form: string) =>
      giveNext(key, surnameCounters, form, (n) => `【${form}${n}】`),
    giveNameCode: (key: string) =>
      giveNext(key, codeCounters, 'name_cn', (n) => numberedToken(PSEUDONYM_TYPE_LABELS.name_cn, n)),
    giveRoleTokens(label: string, keys: readonly string[], numbering: RoleNumbering): void {
      const isTaken = (n: number, count: number) => takenTokens.has(roleToken(label, n, count, numbering));
      let number = codeCounters.get(label) ?? (isTaken(1, 1) ? 1 : 0);
      while (isTaken(number + 1, 2)) number++;
      const count = number + keys.length;
      for (const key of keys) {
        while (!give(key, roleToken(label, ++number, Math.max(count, number), numbering)));
      }
      codeCounters.set(label, number);
    },
  };
}

type TokenLedger = ReturnType<typeof createTokenLedger>;

/** In the order of the text. */
function mentionsOf(entities: readonly IncomingEntity[], type: string): Mention[] {
  return entities
    .filter((entity) => normalizeEntityType(entity.type) === type)
    .map((entity) => ({
      key: entityPseudonymKey(entity),
      surface: entity.text || entity.original || '',
      start: entity.startOffset ?? entity.position?.start ?? 0,
    }))
    .filter(({ key }) => key)
    .sort((a, b) => a.start - b.start);
}

function nameOrgs(
  mentions: Mention[],
  directory: PartyDirectory,
  ledger: TokenLedger,
  numbering: RoleNumbering,
) {
  const labels = new Map<string, string>();
  for (const { key, surface, start } of mentions) {
    const org = !labels.has(key) && directory.ofOrg(surface, start);
    if (org) labels.set(key, org.mainTitle + (org.nature ? `某${org.nature}` : '机构'));
  }
  for (const [label, pairs] of groupBy(labels, ([, label]) => label)) {
    ledger.giveRoleTokens(
      label,
      pairs.map(([key]) => key),
      numbering,
    );
  }
}

function personOf(key: string, mentions: Mention[], text: string, directory: PartyDirectory): Person {
  const name = textOfKey(key);
  const roles = mentions.map(({ start }) => roleAtName(text, start));
  const families = new Set(roles.flatMap((role) => role?.roleFamily ?? []));
  const identities = new Set(roles.flatMap((role) => role?.identityTerm ?? []));
  const title = directory.of(name)?.mainTitle ?? null;
  const form = maskedNameForm(name);
  const roleCount = families.size + identities.size;
  // A real name may be 原告 here and 上诉人 there; a masked one in two roles may well be two people.
  const hasManyRoles = form ? roleCount > 1 : families.size > 0 && identities.size > 0;
  return {
    key,
    name,
    title,
    roleFamily: (title && roleFamilyOf(title)) ?? [...families][0],
    isIsolated: form === 'F5' || hasManyRoles || (roleCount === 0 && !title),
    firstRole: roles[0],
  };
}

/**
 * The roles in which a document shows people and companies. What it declares counts alone: a defendant may be spoken of
 * as the plaintiff of another case.
 */
export function rolesOf(
  entities: readonly IncomingEntity[],
  documentText: string,
  isWanted: (key: string) => boolean,
): Map<string, Set<string>> {
  const roles = new Map<string, Set<string>>();
  if (!documentText) return roles;
  const directory = partyDirectoryOf(documentText);
  const mentions = ['name_cn', 'org_name'].flatMap((type) => mentionsOf(entities, type));
  for (const [key, own] of groupBy(mentions, ({ key }) => key)) {
    if (!isWanted(key)) continue;
    const [{ surface, start }] = own;
    const title = (directory.of(textOfKey(key)) ?? directory.ofOrg(surface, start))?.mainTitle;
    const atNames = own.map(
      ({ start: at }) => roleAtName(documentText, at) ?? respondentRoleAt(documentText, at),
    );
    const found = title
      ? [title, roleFamilyOf(title)]
      : atNames.flatMap((role) => [role?.roleFamily, role?.identityTerm]);
    roles.set(key, new Set(found.filter((role) => role != null)));
  }
  return roles;
}

/** Null when the form would give the real name away. */
function styleFormOf(name: string, style: NameStyle, isNamePart: NamePartTest): string | null {
  const isMasked = maskedNameForm(name) !== null;
  // 【文某】 beside the 【李某】 of 李文华
  if (!isMasked && showsPartOfName(name, isNamePart)) return ANONYMOUS_NAME_FORM;
  if (style !== 'keep_surname') return isMasked ? deSurnameForm(name) : ANONYMOUS_NAME_FORM;
  const form = keepSurnameForm(name);
  return isMasked || form !== name ? form : null;
}

function namePeople(
  people: Person[],
  style: NameStyle,
  formOf: (name: string) => string | null,
  ledger: TokenLedger,
  numbering: RoleNumbering,
): void {
  let anchored = people.filter(({ isIsolated }) => !isIsolated);
  if (style === 'role_token') {
    for (const [family, members] of groupBy(anchored, ({ roleFamily }) => roleFamily)) {
      if (family)
        ledger.giveRoleTokens(
          family,
          members.map(({ key }) => key),
          numbering,
        );
    }
    anchored = anchored.filter(({ roleFamily }) => !roleFamily);
  }
  for (const { key, name, title } of anchored) {
    const form = formOf(name);
    if (form && !(title && ledger.give(key, `【${title}${form}】`))) ledger.giveCounted(key, form);
  }
  for (const { key, name, firstRole } of people.filter(({ isIsolated }) => isIsolated)) {
    const form = formOf(name);
    if (!form) continue;
    const roleWord = firstRole?.roleFamily ?? firstRole?.identityTerm;
    if (roleWord) ledger.give(key, `【${roleWord}${form}】`);
    else ledger.giveCounted(key, form);
  }
}

/** Tokens by key, for names and organisations. A key without one takes the numbered token of its type. */
export function generatePseudonymTokens(
  entities: readonly IncomingEntity[],
  route = 'general',
  {
    settings = roleAliasSettingsOf(),
    documentText = '',
    batchState = createPseudonymBatchState(),
    isNamePart = () => false,
  }: TokenOptions = {},
): Map<string, string> {
  const orgs = mentionsOf(entities, 'org_name');
  const names = mentionsOf(entities, 'name_cn');
  if (!settings.enabled || orgs.length + names.length === 0) return new Map();
  const { assignedTokens, nameParts } = batchState;
  const written = new Set(names.map(({ surface }) => surface));
  for (const part of partsOfNames([...written].map((text) => ({ type: 'name_cn', text }))))
    nameParts.add(part);
  const isNew = ({ key }: Mention) => !assignedTokens.has(key);
  const directory = partyDirectoryOf(documentText);
  const ledger = createTokenLedger(batchState);

  nameOrgs(orgs.filter(isNew), directory, ledger, settings.numberingOverride ?? 'cn');
  const mentionsByKey = groupBy(names.filter(isNew), ({ key }) => key);
  if (settings.tokenMode === 'plain_code') {
    for (const key of mentionsByKey.keys()) ledger.giveNameCode(key);
  } else {
    const people = [...mentionsByKey].map(([key, mentions]) =>
      personOf(key, mentions, documentText, directory),
    );
    const style =
      settings.styleOverride ?? (isOneOf(route, MATERIAL_ROUTE_KEYS) ? 'keep_surname' : 'de_surname');
    const formOf = (name: string) => styleFormOf(name, style, (key) => nameParts.has(key) || isNamePart(key));
    namePeople(people, style, formOf, ledger, settings.numberingOverride ?? 'heavenly');
  }

  const tokenByKey = new Map<string, string>();
  for (const { key } of [...orgs, ...names]) {
    const token = assignedTokens.get(key);
    if (token) tokenByKey.set(key, token);
  }
  return tokenByKey;
}
