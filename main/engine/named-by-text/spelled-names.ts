// 林晓舟⏎linxiaozhou: below a photograph or beside a name stands what it is in Latin letters, often in one word without a capital. A
// word alone says too little; here the text names somebody whose characters begin with the same letters.

import { PINYIN_SURNAME } from '#main/entities/people/pinyin.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { comparePinyin } from '#shared/pinyin-order.ts';
import { SpanIndex } from '../text/span-index.ts';
import { asIntroduced, CONFIDENCE, nameMatch } from './named-people.ts';

/** On a line of its own, or between marks right behind the Chinese name */
const ALONE =
  /(?=[A-Za-z])(?<=^[ \t\u3000]{0,40}|[\u4e00-\u9fa5][ \t]?[ \t（(/])[A-Za-z]{2,20}(?: [A-Za-z]{2,12})?(?=[ \t\u3000]{0,40}(?:\r?$|[）)]))/gm;
const SHORTEST = 5;
const SOUND =
  '(?:[zcs]h|[bpmfdtnlgkhjqxrzcsyw])?(?:[iu]ang|iong|[aeio]ng|ia[no]|uai|uan|a[ino]|e[inr]|i[aenu]|ou|u[aeino]|ve|[aeiouv])';
const SYLLABLE = new RegExp(`^${SOUND}$`);
const PINYIN = new RegExp(`^(?:${SOUND}){2,4}$`, 'i');

/** The first character of each letter, in the order of a Chinese list */
const FIRST = '吖八嚓咑妸发旮哈丌咔垃妈拿噢趴七然仨他屲夕丫匝';
const LETTERS = 'abcdefghjklmnopqrstwxyz';
/** As surnames these are read in another way. */
const SURNAMES: Readonly<Record<string, string>> = {
  单: 's',
  翟: 'z',
  曾: 'z',
  查: 'z',
  区: 'o',
  仇: 'q',
  解: 'x',
};

function letterOf(character: string): string {
  let at = FIRST.length - 1;
  while (at > 0 && comparePinyin(FIRST[at], character) > 0) at -= 1;
  return LETTERS[at];
}

function initialsOf(name: string): string {
  const [first, ...given] = name;
  return (SURNAMES[first] ?? letterOf(first)) + given.map(letterOf).join('');
}

/** Whether the word consists of as many syllables as there are letters, each beginning with its own. */
function spells(word: string, initials: string, isSurname = true): boolean {
  if (initials === '') return word === '';
  if (word[0] !== initials[0]) return false;
  for (let length = Math.min(6, word.length); length > 0; length--) {
    const syllable = word.slice(0, length);
    if (!SYLLABLE.test(syllable) || (isSurname && !PINYIN_SURNAME.test(syllable))) continue;
    if (spells(word.slice(length), initials.slice(1), false)) return true;
  }
  return false;
}

export function findSpelledNames(text: string, matches: readonly PIIMatch[]): PIIMatch[] {
  const words = [...text.matchAll(ALONE)].filter(
    ([word]) => word.length >= SHORTEST && PINYIN.test(word.replace(' ', '')),
  );
  if (words.length === 0) return [];
  const taken = new SpanIndex();
  const names = new Set<string>();
  for (const { type, original, position } of matches) {
    taken.add(position, position);
    if (type === 'name_cn' && /^[\u4e00-\u9fa5]{2,4}$/.test(original)) names.add(original);
  }
  const initials = new Set([...names].map(initialsOf));
  return words.flatMap(({ index: start, 0: word }) => {
    const letters = word.replace(' ', '').toLowerCase();
    const span = { start, end: start + word.length };
    if (taken.overlaps(span) || ![...initials].some((one) => spells(letters, one))) return [];
    return asIntroduced(nameMatch(text, span, CONFIDENCE.bounded, 'nickname'));
  });
}
