// Texts that are written differently and mean the same: each such key shares the entry, and so the token, of another.
import { NAME_DOTS, spellingOfKey } from '#shared/entities/spelling.ts';
import { beginsWithCommonSurname, surnameOf } from '#shared/entities/surnames.ts';
import { groupBy, pushToMultimap } from '#shared/group-by.ts';
import { isUserAddedEntity } from '#shared/workspace/finding-origin.ts';
import { entityPseudonymKey, makePseudonymKey, textOfKey } from '../entity-keys.ts';
import type { IncomingEntity } from '../review-entity.ts';
import { fullNameKeysOf, type OrgAliasResolver } from './org-short-names.ts';

/** The plain spelling stands for the others, or else always the same one, whatever the order of the findings. */
function spellingKeysOf(entities: readonly IncomingEntity[]): [string, string][] {
  const keys = new Set(entities.map(entityPseudonymKey));
  return [...groupBy(keys, spellingOfKey)].flatMap(([spelling, same]): [string, string][] => {
    const main = keys.has(spelling) ? spelling : same.toSorted()[0];
    return same.flatMap((key) => (key === main ? [] : [[key, main]]));
  });
}

const WHOLE_NAME = /^name_cn:([\u4e00-\u9fa5]{3,4})$/;
/** JohnSmith: keys have no spaces. */
const LATIN_WHOLE_NAME = /^name_cn:(?:(?:Mc|O['’])?[A-Z][a-z]{2,}){2}$/;
const LATIN_PART = /(?:Mc|O['’])?[A-Z][a-z]+/g;
/** Zhang and Li are called many people. */
const PINYIN_SYLLABLE = /^(?:[zcs]h?|[bpmfdtnlgkhjqxrwy])?[aeiouü]{1,3}(?:ng?)?$/i;
/** 约翰·史密斯. What stands last may be the father's name, as in 阿里木·买买提. */
const DOTTED_NAME = new RegExp(`^name_cn:([\\u4e00-\\u9fa5]{2,})[${NAME_DOTS}.]`);

/** 知礼 for 宋知礼, but not 安宁 for 李安宁: that may be somebody of the surname 安. Smith for John Smith, 约翰 for 约翰·史密斯 */
export function givenNameKeysOf(key: string): string[] {
  if (LATIN_WHOLE_NAME.test(key))
    return (textOfKey(key).match(LATIN_PART) ?? [])
      .filter((part) => !PINYIN_SYLLABLE.test(part))
      .map((part) => makePseudonymKey('name_cn', part.toLowerCase()));
  const [, first] = DOTTED_NAME.exec(key) ?? [];
  if (first) return [makePseudonymKey('name_cn', first)];
  const name = WHOLE_NAME.exec(spellingOfKey(key))?.[1] ?? '';
  const given = name.slice(surnameOf(name)?.length ?? name.length);
  const isGivenName = given.length === 2 && !given.includes('某') && !beginsWithCommonSurname(given);
  return isGivenName ? [makePseudonymKey('name_cn', given)] : [];
}

const TITLES =
  '先生|女士|小姐|太太|老师|教授|律师|法官|医生|会计|出纳|经理|总监|主任|主管|老板|师傅|[队厂局处科]长|书记|秘书|助理';
/** 老顾, 小顾; 顾总, 顾先生, 明远哥 */
const CALLED = new RegExp(
  `^name_cn:(?:[老小阿大]([\\u4e00-\\u9fa5]{1,2})|([\\u4e00-\\u9fa5]{1,2}?)(?:[总工董哥姐叔姨]|${TITLES}))$`,
);
/** 约翰·史密斯, without its dot */
const FOREIGN_NAME = /^name_cn:[\u4e00-\u9fa5]{5,}$/;
const HAN = /[\u4e00-\u9fa5]/;

/**
 * Whether somebody may be called so: 老顾 for 顾明远, John Smith or 史密斯 for 约翰·史密斯. Only who knows the matter can say
 * that he is.
 */
export function mayBeCalled(key: string, wholeNameKey: string): boolean {
  const [, behind, before = behind] = CALLED.exec(spellingOfKey(key)) ?? [];
  const whole = spellingOfKey(wholeNameKey);
  if (!HAN.test(key)) return HAN.test(whole);
  if (FOREIGN_NAME.test(whole)) return key !== wholeNameKey && whole.includes(textOfKey(key));
  return before !== undefined && SHORT_NAME.test(whole) && !CALLED.test(whole) && whole.includes(before);
}

/** Detection takes a given name that stands alone for a company at times. */
export const asPersonKey = (key: string): string => key.replace(/^org_name:/, 'name_cn:');
export const asOrganisationKey = (key: string): string => key.replace(/^name_cn:/, 'org_name:');

/** Unless two people of the document have the same one. */
function wholeNameKeysOf(
  entities: readonly IncomingEntity[],
  spellings: ReadonlyMap<string, string>,
): [string, string][] {
  const keys = new Set(entities.map(entityPseudonymKey));
  const wholeNames = new Map<string, string[]>();
  for (const key of keys) {
    if (spellings.has(key)) continue;
    for (const given of givenNameKeysOf(key)) pushToMultimap(wholeNames, given, key);
  }
  return [...keys].flatMap((key): [string, string][] => {
    const whole = wholeNames.get(spellingOfKey(asPersonKey(key)));
    return whole?.length === 1 ? [[key, whole[0]]] : [];
  });
}

const SHORT_NAME = /^name_cn:[\u4e00-\u9fa5]{2,4}$/;

/** One text that was found as a person here and as an organisation there would read as two parties. */
function joinTypes(entities: readonly IncomingEntity[], shared: Map<string, string>): void {
  const keys = new Set(entities.map(entityPseudonymKey));
  const added = new Set(entities.filter(isUserAddedEntity).map(entityPseudonymKey));
  const joined = new Map<string, string>();
  for (const person of keys) {
    const organisation = asOrganisationKey(person);
    if (organisation === person || !keys.has(organisation)) continue;
    // An organisation is the user's own choice, a person what he was offered. What is short for a longer name stays with
    // that. 知礼 may be somebody whom another document names.
    const isPerson =
      !added.has(organisation) &&
      (shared.has(person) || (!shared.has(organisation) && SHORT_NAME.test(person)));
    const [key, other] = isPerson ? [person, organisation] : [organisation, person];
    joined.set(other, shared.get(key) ?? key);
  }
  redirect(shared, joined);
}

/** What has joined another key takes along whatever shared its entry. */
function redirect(shared: Map<string, string>, joined: ReadonlyMap<string, string>): void {
  for (const [key, whole] of shared) shared.set(key, joined.get(whole) ?? whole);
  for (const [key, whole] of joined) shared.set(key, whole);
}

/** The keys without an entry of their own, each with the key whose entry they share. */
export function sharedKeysOf(
  entities: readonly IncomingEntity[],
  definedIn: OrgAliasResolver,
): Map<string, string> {
  const spellings = new Map(spellingKeysOf(entities));
  const shared = new Map([...wholeNameKeysOf(entities, spellings), ...fullNameKeysOf(entities, definedIn)]);
  redirect(shared, new Map([...spellings].map(([key, main]) => [key, shared.get(main) ?? main])));
  joinTypes(entities, shared);
  return shared;
}
