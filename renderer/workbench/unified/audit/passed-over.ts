// Detection has judged every place of its documents. What it has passed over far more often than it has marked it is a word
// or a brand that was found in error, as 公积 in 公积金: to mask it everywhere would spoil the document. The user is asked
// about it all the same, but has to tick it.

import type { TypedText } from '#renderer/review/screen/view-contract.ts';
import { normalizeEntityType } from '#shared/entities/entity-type.ts';
import { hasOrgSuffix } from '#shared/entities/org-suffix.ts';
import { beginsWithCommonSurname, surnameOf } from '#shared/entities/surnames.ts';
import { groupBy, pushToMultimap } from '#shared/group-by.ts';

export interface MarkedText {
  isByHand: boolean;
  /** How often, by document. */
  counts: ReadonlyMap<string, number>;
}

export interface OpenText {
  text: TypedText;
  /** By which texts are compared. */
  form: string;
  fileId: string;
  /** Nothing stands beside it in its cell, or between its signs. */
  isAlone: boolean;
  /** Nor anything else in its line. */
  fillsLine: boolean;
}

/** They are soon read, and somebody may well be missed so often. */
const FEW = 5;
const FAR_MORE = 5;
/** Detection knows a whole name again, and a party may be called by its short name all the time. But 白露醇 is a liquor. */
const FAR_MORE_THAN_A_NAME = 50;
/** 自动化 stands in the names of so many firms that it means none of them. */
const MANY_NAMES = 10;

const CHINESE_NAME = /^\p{Script=Han}{2,4}$/u;
const NUMBER = /\d{3}/;

/** 王伟, but also 公积: 公 is a surname, too. */
function isLikePerson({ text, type }: TypedText): boolean {
  if (normalizeEntityType(type) !== 'name_cn' || !CHINESE_NAME.test(text)) return false;
  return beginsWithCommonSurname(text) && text.length - (surnameOf(text)?.length ?? 0) <= 2;
}

/** 星河贸易有限公司 and 350,000元 are what they are, however often they were missed. */
const saysWhatItIs = ({ text, type }: TypedText): boolean =>
  normalizeEntityType(type) === 'contract_amount' || NUMBER.test(text) || hasOrgSuffix(text);

const countMarks = ({ counts }: MarkedText): number =>
  [...counts.values()].reduce((sum, count) => sum + count, 0);

/** Every stretch of a text, itself included. Of a hundred thousand masked texts, few are compared with any other. */
function stretchesOf(text: string, longest = text.length): Set<string> {
  const stretches = new Set<string>();
  for (let start = 0; start < text.length; start++)
    for (let end = start + 1; end <= Math.min(text.length, start + longest); end++)
      stretches.add(text.slice(start, end));
  return stretches;
}

/** 宋知礼 of 知礼 */
function holdersOf(
  forms: ReadonlySet<string>,
  marked: ReadonlyMap<string, MarkedText>,
): Map<string, MarkedText[]> {
  const holders = new Map<string, MarkedText[]>();
  if (forms.size === 0) return holders;
  const longest = [...forms].reduce((most, { length }) => Math.max(most, length), 0);
  for (const [text, one] of marked)
    for (const part of stretchesOf(text, longest)) if (forms.has(part)) pushToMultimap(holders, part, one);
  return holders;
}

function isPassedOver(
  places: readonly OpenText[],
  marked: ReadonlyMap<string, MarkedText>,
  holding: readonly MarkedText[],
): boolean {
  const [{ text, form }] = places;
  const own = marked.get(form);
  if (places.length <= FEW || own?.isByHand || saysWhatItIs(text)) return false;
  // 知礼, which nobody has marked alone, is known as often as 宋知礼.
  const holders = own ? [own] : holding;
  // 星河, which is marked in most places of 星河天下: there the name was seen, though not the whole of it.
  const parts = [...stretchesOf(form)].flatMap((part) => (part === form ? [] : (marked.get(part) ?? [])));
  const markedInPart = new Set(
    [...groupBy(places, ({ fileId }) => fileId)].flatMap(([fileId, { length }]) =>
      parts.some(({ counts }) => 2 * (counts.get(fileId) ?? 0) > length) ? fileId : [],
    ),
  );
  const isPerson = isLikePerson(text);
  const isFirm = normalizeEntityType(text.type) === 'org_name';
  const passed = places.filter(({ fileId, isAlone, fillsLine }) => {
    // 王伟 and the short name of a firm are meant where they fill a cell.
    const isMeant = (isAlone && (isPerson || !own)) || (fillsLine && isFirm) || markedInPart.has(fileId);
    // Where none of them is marked, nobody has looked for it.
    return !isMeant && holders.some(({ counts }) => counts.has(fileId));
  });
  const count = holders.reduce((most, one) => Math.max(most, countMarks(one)), 0);
  const isName = own ? isPerson && text.text.length > 2 : holders.length < MANY_NAMES;
  const farMore = (isName ? FAR_MORE_THAN_A_NAME : FAR_MORE) * count;
  return passed.length > Math.max(FEW, farMore);
}

/** The forms of the texts that are more likely words. */
export function findPassedOver(
  places: readonly OpenText[],
  marked: ReadonlyMap<string, MarkedText>,
): Set<string> {
  const byForm = groupBy(places, ({ form }) => form);
  const unmarked = new Set(
    [...byForm].flatMap(([form, own]) => (own.length > FEW && !marked.has(form) ? form : [])),
  );
  const holders = holdersOf(unmarked, marked);
  return new Set(
    [...byForm].flatMap(([form, own]) => (isPassedOver(own, marked, holders.get(form) ?? []) ? form : [])),
  );
}
