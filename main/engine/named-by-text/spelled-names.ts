// 林晓舟⏎linxiaozhou: below a photograph or beside a name stands what it is in Latin letters, often in one word without a capital. A
// word alone says too little; here the text names somebody whose characters begin with the same letters.

import { isPinyinName, isPinyinPlace } from '#main/entities/people/pinyin.ts';
import { initialsOfName, initialsOfSpelledName } from '#main/entities/people/pinyin-initials.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { SpanIndex } from '../text/span-index.ts';
import { asIntroduced, CONFIDENCE, nameMatch } from './named-people.ts';

/** On a line of its own, or between marks right behind the Chinese name */
const ALONE =
  /(?=[A-Za-z])(?<=^[ \t\u3000]{0,40}|[\u4e00-\u9fa5][ \t]?[ \t（(/])[A-Za-z]{2,20}(?: [A-Za-z]{2,12})?(?=[ \t\u3000]{0,40}(?:\r?$|[）)]))/gm;
const SHORTEST = 5;
/** XiaozhouLin, between whose words recognition has lost the blank */
const JOINED = /^[A-Z][a-z]+[A-Z][a-z]+$/;

export function findSpelledNames(text: string, matches: readonly PIIMatch[]): PIIMatch[] {
  const words = [...text.matchAll(ALONE)].flatMap(({ index: start, 0: word }) => {
    if (word.length < SHORTEST || isPinyinPlace(word)) return [];
    const parts = word.split(/ |(?<=[a-z])(?=[A-Z])/).map((part) => part.toLowerCase());
    // Xiaozhou Lin as well as Lin Xiaozhou
    const orders = parts.length > 1 ? [parts.join(''), parts.toReversed().join('')] : parts;
    const initials = orders.flatMap(initialsOfSpelledName);
    return initials.length > 0 ? { start, end: start + word.length, word, initials } : [];
  });
  if (words.length === 0) return [];
  const taken = new SpanIndex();
  const names = new Set<string>();
  let hasLatinPeople = false;
  for (const { type, original, position } of matches) {
    taken.add(position, position);
    if (type === 'name_cn' && /^[\u4e00-\u9fa5]{2,4}$/.test(original)) names.add(original);
    hasLatinPeople ||= type === 'name_cn' && original.includes(' ') && isPinyinName(original);
  }
  const known = new Set([...names].map(initialsOfName));
  return words.flatMap(({ start, end, word, initials }) => {
    const span = { start, end };
    const isAmongPeople = hasLatinPeople && JOINED.test(word) && isPinyinName(word);
    if (taken.overlaps(span) || !(isAmongPeople || initials.some((letters) => known.has(letters)))) return [];
    return asIntroduced(nameMatch(text, span, CONFIDENCE.bounded, 'nickname'));
  });
}
