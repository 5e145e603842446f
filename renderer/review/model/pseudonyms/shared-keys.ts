// Texts that are written differently and mean the same: each such key shares the entry, and so the token, of another.
import { normalizeEntityType } from '#shared/entities/entity-type.ts';
import { surnameOf } from '#shared/entities/surnames.ts';
import { groupBy } from '#shared/group-by.ts';
import { entityPseudonymKey, makePseudonymKey } from '../entity-keys.ts';
import type { IncomingEntity } from '../review-entity.ts';
import { fullNameKeysOf, type OrgAliasResolver } from './org-short-names.ts';

/** 138-0013-8000, (010)62345678 */
const NUMBER_SEPARATORS = /[-()\u2010-\u2015\u2212]/g;

/** Only where the document has the bare number too: a key with hyphens may have had its own token for long. */
function bareNumberKeysOf(entities: readonly IncomingEntity[]): [string, string][] {
  const phones = entities.filter(({ type }) => normalizeEntityType(type) === 'phone');
  const keys = new Set(phones.map(entityPseudonymKey));
  return [...keys].flatMap((key): [string, string][] => {
    const bareKey = key.replace(NUMBER_SEPARATORS, '');
    return bareKey !== key && keys.has(bareKey) ? [[key, bareKey]] : [];
  });
}

const WHOLE_NAME = /^name_cn:([\u4e00-\u9fa5]{3,4})$/;

/** 知礼 for 宋知礼, but not 安宁 for 李安宁: that may be somebody of the surname 安. */
export function givenNameKeyOf(key: string): string | undefined {
  const name = WHOLE_NAME.exec(key)?.[1] ?? '';
  const given = name.slice(surnameOf(name)?.length ?? name.length);
  const isGivenName = given.length === 2 && !given.includes('某') && surnameOf(given) === null;
  return isGivenName ? makePseudonymKey('name_cn', given) : undefined;
}

/** Detection takes a given name that stands alone for a company at times. */
export const asPersonKey = (key: string): string => key.replace(/^org_name:/, 'name_cn:');
export const asOrganisationKey = (key: string): string => key.replace(/^name_cn:/, 'org_name:');

/** Unless two people of the document have the same one. */
function wholeNameKeysOf(entities: readonly IncomingEntity[]): [string, string][] {
  const keys = new Set(entities.map(entityPseudonymKey));
  const wholeNames = groupBy(keys, givenNameKeyOf);
  return [...keys].flatMap((key): [string, string][] => {
    const whole = wholeNames.get(asPersonKey(key));
    return whole?.length === 1 ? [[key, whole[0]]] : [];
  });
}

const SHORT_NAME = /^name_cn:[\u4e00-\u9fa5]{2,4}$/;

/** One text that was found as a person here and as an organisation there would read as two parties. */
function joinTypes(entities: readonly IncomingEntity[], shared: Map<string, string>): void {
  const keys = new Set(entities.map(entityPseudonymKey));
  const joined = new Map<string, string>();
  for (const person of keys) {
    const organisation = asOrganisationKey(person);
    if (organisation === person || !keys.has(organisation)) continue;
    // What is short for a longer name stays with that. 知礼 may be somebody whom another document names.
    const isPerson = shared.has(person) || (!shared.has(organisation) && SHORT_NAME.test(person));
    const [key, other] = isPerson ? [person, organisation] : [organisation, person];
    joined.set(other, shared.get(key) ?? key);
  }
  for (const [key, whole] of shared) shared.set(key, joined.get(whole) ?? whole);
  for (const [key, whole] of joined) shared.set(key, whole);
}

/** The keys without an entry of their own, each with the key whose entry they share. */
export function sharedKeysOf(
  entities: readonly IncomingEntity[],
  definedIn: OrgAliasResolver,
): Map<string, string> {
  const shared = new Map([
    ...wholeNameKeysOf(entities),
    ...fullNameKeysOf(entities, definedIn),
    ...bareNumberKeysOf(entities),
  ]);
  joinTypes(entities, shared);
  return shared;
}
