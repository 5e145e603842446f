// 王小明2030011999 and 王小明(2030011999): a school's or an employer's list names its people with their numbers, which give them away as well.

import { placesOf } from '#main/engine/text/span-index.ts';
import { textAround } from '#main/engine/text/text-windows.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';

/**
 * 王小明-2030011999 as well. Neither a date nor a sum, nor 付云舟QH10203040 with its order; telephones and identity cards have rules of
 * their own.
 */
const NUMBER =
  /(?:\s?[（(]\s?(?=\d+\s?[）)])| ?[-－–—_+] ?)?((?!(?:19|20)\d{2}(?:0[1-9]|1[0-2])(?:[0-2]\d|3[01])(?!\d))\d{8,14})(?![\dA-Za-z年元万]|[.,，]\d)/y;

/** 2030011999-王小明 and 2030011999 王小明 at the start of a line or of an item */
const NUMBER_BEFORE =
  /[\n、，,；;（(]\s{0,4}(?!(?:19|20)\d{2}(?:0[1-9]|1[0-2])(?:[0-2]\d|3[01]))(?:(\d{8,13})(?: ?[-－–—_+] ?)?|((?:19|20)\d{7,11})[ \t]{1,2})$/;
/**
 * 王小明 2030011999, 王小明 大二 2030011999, 王小明 R31042017: behind a blank only what begins with the year of enrolment or a
 * letter
 */
const YEAR_NUMBER =
  /(?:[ \t]{1,2}(?:[男女]|大[一二三四五]|研[一二三]|博[一二三四]|(?:20)?\d\d级)){0,2}[ \t]{1,2}((?:(?:19|20)\d{2}(?!(?:0[1-9]|1[0-2])(?:[0-2]\d|3[01]))\d|[A-Z]\d{4})\d{4,8})(?=[\s、，,；;。）)]|$)/y;

/** 王小明（E0231), by which his employer knows him; G1234次 in brackets is a train. */
const STAFF_BEHIND = /\s?[（(]\s?([A-Z]\d{3,6})(?=\s?[）)])/y;
/** E0231王小明, but not 合同编号：A0231王小明签字 */
const STAFF_BEFORE = /(?:[\s，,。；;、（(由让给向和与及]|工号[:：]?)([A-Z]\d{3,6})$/;

/** 联系方式：王小明,85123407 and 联系人：王小明（办公室）85123407: behind a person's name the number lacks its label, and often the area code. */
const TELEPHONE =
  /(?:先生|女士|老师|同志)?(?:\s?[（(][^（）()\n\d]{1,10}[）)])?[ \t\u3000]{0,8}[，,、;；:：/／（( \t\u3000]?[ \t\u3000]{0,8}((?!(?:19|20)\d{2}(?:0[1-9]|1[0-2])(?:[0-2]\d|3[01])(?!\d))(?!(?:19|20)\d{2}-)[2-9]\d{2,3}-?\d{4}(?:[-－转]\d{1,5})?)(?![\dA-Za-z年元万股%]|[.,]\d|，\d{3}(?!\d))/y;
/** 联系人：王小明⏎85123407, but neither 3200000 螺栓 nor a round sum */
const TELEPHONE_BELOW =
  /(?:先生|女士|老师|同志)?[ \t\u3000]{0,8}\r?\n[ \t\u3000]{0,8}((?!20\d{2}(?:0[1-9]|1[0-2]))[2-9]\d{2,3}-?\d{4}(?<!000))(?![ \t\u3000]{0,8}[^\s])/y;
const CONTACT = /(?:联\s?系|联络|咨询|报名|经办)(?:人|方式|电话)|电\s{0,4}话|手机|座机/;
const LONGEST_LINE = 60;
const LONGEST_LEAD = 24;

interface NumberBehind {
  original: string;
  /** Where it ends */
  last: number;
  type: string;
}

/** 王小明 3612-4555, the telephone inside a firm. One may be the years of a life; several are none. 0830-1730 are hours of work. */
const INSIDE_FIRM = / {0,2}(\d{4})-(\d{4})(?![\d-]|\s?年)/y;
const FEWEST_INSIDE = 3;
const YEAR = /^(?:1[5-9]|20)/;
const CLOCK = /^(?:[01]\d|2[0-4])[0-5][05]$/;
const isSpan = (from: string, to: string): boolean =>
  (YEAR.test(from) && YEAR.test(to) && from <= to) || (CLOCK.test(from) && CLOCK.test(to));

function numbersInsideFirm(text: string, people: readonly TextSpan[]): NumberBehind[] {
  const numbers = people.flatMap(({ end }) => {
    INSIDE_FIRM.lastIndex = end;
    const found = INSIDE_FIRM.exec(text);
    if (!found) return [];
    const [, from, to] = found;
    const number = { original: `${from}-${to}`, last: INSIDE_FIRM.lastIndex, type: 'landline' };
    return { number, isSpan: isSpan(from!, to!) };
  });
  const clear = numbers.filter(({ isSpan }) => !isSpan).length;
  return clear >= FEWEST_INSIDE && 2 * clear > numbers.length ? numbers.map(({ number }) => number) : [];
}

/** The number behind the name that ends at a place, with its type. */
function numberBehind(text: string, { start, end }: TextSpan): NumberBehind | undefined {
  NUMBER.lastIndex = end;
  const number = NUMBER.exec(text)?.[1];
  if (number) return { original: number, last: NUMBER.lastIndex, type: 'cert_no' };
  YEAR_NUMBER.lastIndex = end;
  const ofYear = YEAR_NUMBER.exec(text)?.[1];
  if (ofYear) return { original: ofYear, last: YEAR_NUMBER.lastIndex, type: 'cert_no' };
  STAFF_BEHIND.lastIndex = end;
  const ofStaff = STAFF_BEHIND.exec(text)?.[1];
  if (ofStaff) return { original: ofStaff, last: STAFF_BEHIND.lastIndex, type: 'cert_no' };
  const lead = text.slice(Math.max(0, start - LONGEST_LEAD), start);
  const leadOnLine = start > LONGEST_LEAD ? lead : `\n${lead}`;
  const [, joined, apart] = NUMBER_BEFORE.exec(leadOnLine) ?? [];
  const before = joined ?? apart ?? STAFF_BEFORE.exec(leadOnLine)?.[1];
  if (before)
    return {
      original: before,
      last: start - lead.length + lead.lastIndexOf(before) + before.length,
      type: 'cert_no',
    };
  for (const form of [TELEPHONE, TELEPHONE_BELOW]) {
    form.lastIndex = end;
    const telephone = form.exec(text)?.[1];
    if (!telephone) continue;
    const line = text.slice(Math.max(0, start - LONGEST_LINE), start);
    const isContact = CONTACT.test(line.slice(line.lastIndexOf('\n') + 1));
    return isContact ? { original: telephone, last: form.lastIndex, type: 'landline' } : undefined;
  }
  return undefined;
}

export function findNumbersBesideNames(text: string, matches: readonly PIIMatch[]): PIIMatch[] {
  const taken = placesOf(matches);
  const people = matches.flatMap(({ type, position }) => (type === 'name_cn' ? position : []));
  const numbers = [
    ...people.flatMap((name) => numberBehind(text, name) ?? []),
    ...numbersInsideFirm(text, people),
  ];
  return numbers.flatMap(({ original, last, type }) => {
    const position = { start: last - original.length, end: last };
    if (taken.overlaps(position)) return [];
    taken.add(position, position);
    return {
      type,
      original,
      position,
      confidence: 0.88,
      context: textAround(text, position.start, position.end, 20),
      meta: { source: 'must_redact:cert_no_behind_name' },
    };
  });
}
