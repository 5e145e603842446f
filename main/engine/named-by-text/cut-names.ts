// 钱乐⟦来⟧ and ⟦任⟧雨泽 in a list of winners: the name model takes the first or last character of some names for a word of a sentence,
// though a list has none. Of others it knows the surname alone.

import { isDictionaryWord } from '#main/entities/dictionary.ts';
import { isForcedFinding } from '#main/entities/matches/sure-finding.ts';
import { matchSurname } from '#main/entities/people/surnames.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { SpanIndex } from '../text/span-index.ts';
import { beginsNextLine, isFunctionWord, personNameEnd } from '../validators/name-span.ts';
import { asIntroduced, nameMatch } from './named-people.ts';

/** What stands alone on a line or between blanks. */
const ITEM = /(?<![^\s、])[\u4e00-\u9fa5]{3}(?![^\s、])/g;
/** 钱乐男, 钱乐等, 钱乐代 */
const NO_NAME_END = /[男女等代签章印]$/;
/** From one name of a list to the next, with the heading of another department between them. */
const REACH = 24;

/** 莫文澜 ⟦灼⟧明程 辛桐 钱乐来 李知秋: no list holds every surname. */
const ROW = /^\s*[\u4e00-\u9fa5]{2,3}(?:[ \u3000]{1,8}[\u4e00-\u9fa5]{2,3}){4,60}\s*$/;
const LONGEST_ROW = 300;

function isInRow(text: string, start: number): boolean {
  const before = text.slice(Math.max(0, start - LONGEST_ROW), start);
  const behind = text.slice(start, start + LONGEST_ROW);
  return ROW.test(/[^\n]*$/.exec(before)![0] + /^[^\n]*/.exec(behind)![0]);
}

export function withWholeItems(text: string, matches: readonly PIIMatch[]): PIIMatch[] {
  const taken = new SpanIndex<PIIMatch>();
  for (const match of matches) taken.add(match.position, match);
  const whole = new Map<PIIMatch, PIIMatch>();
  for (const { index: start, 0: name } of text.matchAll(ITEM)) {
    const end = start + name.length;
    const part = taken.firstOverlapping({ start, end });
    if (part?.type !== 'name_cn' || isForcedFinding(part)) continue;
    const { position } = part;
    if (position.start < start || position.end > end || position.end - position.start !== 2) continue;
    if (taken.firstOverlapping({ start, end }, (other) => other !== part)) continue;
    const hasSurname = matchSurname(name, 'full')?.length === 1;
    const isPerson = hasSurname ? !NO_NAME_END.test(name) && !isDictionaryWord(name) : isInRow(text, start);
    // 请钱乐、沈岚于 2031 年3月到场
    if (beginsNextLine(text, end - 1)) continue;
    const isBeside = (other: PIIMatch) => other !== part && other.type === 'name_cn';
    const isInList = taken.firstOverlapping(
      { start: Math.max(0, start - REACH), end: end + REACH },
      isBeside,
    );
    if (!isPerson || !isInList) continue;
    const found = nameMatch(text, { start, end }, part.confidence, 'nickname');
    whole.set(part, asIntroduced({ ...found, meta: part.meta }));
  }
  return matches.map((match) => whole.get(match) ?? match);
}

const SEVERAL = /^[\u4e00-\u9fa5]{2,4}(?:[\s、]{1,8}[\u4e00-\u9fa5]{2,4})+$/;

/** 汪青禾 莫远山 李知秋, of which the model makes one name: no test of its shape would let it pass. */
export function withSingleNames(text: string, matches: readonly PIIMatch[]): PIIMatch[] {
  return matches.flatMap((match) => {
    const { type, original, position, confidence, meta } = match;
    if (type !== 'name_cn' || isForcedFinding(match) || !SEVERAL.test(original)) return match;
    const names = [...original.matchAll(/[\u4e00-\u9fa5]+/g)];
    // 欧阳 晓舟 is one, and 沙马 阿依 of the Yi.
    const mode = names.length > 2 ? 'full' : 'conservative';
    const areNames = names.every(([name]) => {
      const surname = matchSurname(name, mode);
      return surname !== undefined && surname !== name;
    });
    if (!areNames) return match;
    return names.map(({ index, 0: name }) => {
      const start = position.start + index;
      return { ...nameMatch(text, { start, end: start + name.length }, confidence, 'nickname'), meta };
    });
  });
}

const HAN = /[\u4e00-\u9fa5]/;

/** Nothing but a name: 既明 before a comma or 的, but neither 后来 nor 是我 */
function isGivenNameAt(text: string, start: number): boolean {
  const given = text.slice(start, start + 2);
  const isRead = [0, 1].every((at) => HAN.test(given.charAt(at)) && !isFunctionWord(text, start + at));
  const endsThere = !HAN.test(text.charAt(start + 2)) || isFunctionWord(text, start + 2);
  return isRead && endsThere && !isDictionaryWord(given);
}

/** 东方称，, 东方付。: a mark stands behind these words too. */
const DONE_BY_HIM = /^[称说诉辩述问答等收付交借还代签家]/;

/** Only where a mark shows that nothing else follows: 监护人东方⟦明⟧， */
const isOneCharacterName = (text: string, { start, end }: TextSpan): boolean =>
  !HAN.test(text.charAt(end + 1)) &&
  !DONE_BY_HIM.test(text.charAt(end)) &&
  personNameEnd(text, start) === end + 1;

/** 他妹妹东方⟦既明⟧, where friends call 东方既白 by his surname */
export function withGivenNamesBehind(text: string, matches: readonly PIIMatch[]): PIIMatch[] {
  return matches.map((match) => {
    const { type, original, position, confidence, meta } = match;
    const isSurname = original.length === 2 && matchSurname(original, 'full') === original;
    if (type !== 'name_cn' || !isSurname || isForcedFinding(match)) return match;
    const given = isGivenNameAt(text, position.end) ? 2 : Number(isOneCharacterName(text, position));
    if (given === 0) return match;
    const whole = nameMatch(text, { ...position, end: position.end + given }, confidence, 'nickname');
    return asIntroduced({ ...whole, meta });
  });
}
