// What the masks of one place hide, those of another must not show: beside 宋知礼, whose mask is 宋**, that of 知礼 would
// show 知; and an identity number that is hidden whole at one place is so at all.

import { withoutRadicals } from '../pdf/radicals.ts';
import { withoutSpace } from '../without-space.ts';
import { normalizeEntityType } from './entity-type.ts';
import { normalizeEntityIdentityText } from './identity-text.ts';
import type { KnownName } from './known-names.ts';
import { beginsWithCommonSurname } from './surnames.ts';
import { starsFor } from './type-masks.ts';

/** Whether another mask hides the text that has this key: a part of somebody's name, or a whole identity number. */
export type NamePartTest = (key: string) => boolean;

const WORD = /[\p{L}\p{M}\p{N}]+/gu;
const HAN = /^\p{Script=Han}+$/u;
/** 小宋 and 老宋 have the surname where others have the given name. */
const NICKNAME = /^[小老阿大]..?$/u;
/** 礼哥, 燕子, 知礼总; the 宋 of 宋总 is a surname. */
const CALLED = /(?:[哥姐兄弟妹叔伯婶姨爷嫂儿子]|(?<=..)(?:[总工董]|先生|女士|老师|律师|同学|经理|主任))$/u;
const DOUBLED = /^(.)\1$/u; // 礼礼
/** What is longer is no name, and would have too many parts. */
const MOST_PIECES = 8;

/** The characters of a Chinese name, the words of any other: 宋 知礼, John Smith, 阿里木·买买提 */
function piecesOf(name: string): string[] {
  const compact = withoutRadicals(withoutSpace(name));
  if (HAN.test(compact)) return [...compact];
  return name.normalize('NFKC').toLowerCase().match(WORD) ?? [];
}

const keyOf = (pieces: readonly string[]): string => pieces.join('');

/** The keys of what the masks of these findings hide. */
export function partsOfNames(findings: readonly (KnownName & { masked?: string })[]): Set<string> {
  const names = new Set<string>();
  const parts = new Set<string>();
  for (const { type, text, masked } of findings) {
    if (isPerson(type)) names.add(text);
    else if (masked && isIdentityNumber(type) && masked === starsFor(text))
      parts.add(normalizeEntityIdentityText(text));
  }
  for (const name of names) {
    const pieces = piecesOf(name).slice(0, MOST_PIECES);
    const isChinese = HAN.test(keyOf(pieces));
    if (isChinese && NICKNAME.test(keyOf(pieces))) continue;
    for (let start = 1; start < pieces.length; start++) {
      for (let end = start + 1; end <= pieces.length; end++) parts.add(keyOf(pieces.slice(start, end)));
      // Smith, John
      if (!isChinese) parts.add(keyOf([...pieces.slice(start), ...pieces.slice(0, start)]));
    }
  }
  return parts;
}

const isPerson = (type: string): boolean => normalizeEntityType(type) === 'name_cn';
const isIdentityNumber = (type: string): boolean => normalizeEntityType(type) === 'id_card';

/** Whether it is a part of a name, or what friends make of one. */
export function beginsWithNamePart(name: string, isPart: NamePartTest): boolean {
  const pieces = piecesOf(name);
  const whole = keyOf(pieces);
  if (isPart(whole)) return true;
  if (!HAN.test(whole) || NICKNAME.test(whole)) return false;
  // 文华哥哥; and 知禮, 知礼爸爸, 礼总: nobody has such a surname.
  if (pieces.length > 2 && isPart(keyOf(pieces.slice(0, 2)))) return true;
  if (isPart(pieces[0]) && !beginsWithCommonSurname(whole)) return true;
  const called = whole.replace(CALLED, '').replace(DOUBLED, '$1');
  return called !== whole && isPart(called);
}

/** Whether its own mask would show some of that. */
export function showsHidden({ type, text }: KnownName, isPart: NamePartTest): boolean {
  if (isIdentityNumber(type)) return isPart(normalizeEntityIdentityText(text));
  return isPerson(type) && beginsWithNamePart(text, isPart);
}
