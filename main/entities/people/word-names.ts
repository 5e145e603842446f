// 成功, 方向 and 江山 are names of some people and words of every contract. Where the text holds such a word again, only the
// words around it say whether it means the person.
import type { TextSpan } from '#shared/entities/pii-match.ts';
import { isDictionaryWord, wordStarts } from '../dictionary.ts';
import { BlacklistManager } from '../word-lists.ts';
import { isNobodysName, WORDS_FOR_PEOPLE } from './non-person-name-words.ts';
import { isWeakSign, type Meaning, meaningAt } from './person-places.ts';

// 成功和, 方向（签字）: where the word ends, a name may end as well.
const END_BEHIND = /^(?:$|[^\u4e00-\u9fa5]|[和与及向由被把给让于在未不称说是系已将曾也均遂又])/;

export type PlaceTest = (text: string, span: TextSpan) => boolean;

/** 高总价, but neither 高总部署 nor 高总额外 */
const TOTAL_BEHIND = /^.总(?:[价量局]|额(?!外)|部(?![署门分]))/;
/** 于总公司, 于某日, 经某些部门, but neither 高总公司的人 nor 于某日前 and 于某种植 */
const WORD_WITH_LEAD =
  /^[于经应向时从](?:总公司|某(?:些|项|日(?![常前夜])|地(?!址)|类(?!似)|种(?![植田地菜花树粮])))/;

/** Whether what looks like a name ends inside the next word. */
function endsInsideWord(text: string, { start, end }: TextSpan): boolean {
  const around = text.slice(start, end + 2);
  return end - start === 2 && (TOTAL_BEHIND.test(around) || WORD_WITH_LEAD.test(around));
}

/** 武侯区, 江山市: a place, also where somebody is called 武侯. */
const PLACE_BEHIND = /^(?:区(?![分别])|县|市(?!场)|镇(?![定静])|籍(?!贯))/;

const ONLY_THEN = /^方[可能]$/;
/** 甲方可解除合同 */
const PARTY_BEFORE = /[甲乙丙丁戊双贵]$/;
/** 付款后方可提货, 经双方同意，方可转让, 承租方可续租, but neither 随后方可离开 nor 同意方可离开 */
const CONDITION_BEFORE =
  /(?:(?<![随此然事])后|[日时]起|合格|完毕|[缴付还结]清|[款费]|经.{1,10}(?:同意|批准|许可|授权|确认|通过)|[对我各买卖供需租托包一两三])[，,]?$/;
const CALLED_BEHIND = /^(?:的|签|名下|先生|女士)/;
const EFFECT_BEHIND = /^(?:生效|有效|成立|施行|视为)/;

/** Whether the language has a word that is written like the name. */
export const isAlsoWord = (name: string): boolean => isDictionaryWord(name) || ONLY_THEN.test(name);

/** 方可, which also says "only then", stands as that word. */
export function meansOnlyThen(text: string, { start, end }: TextSpan): boolean {
  if (!ONLY_THEN.test(text.slice(start, end))) return false;
  const before = text.slice(Math.max(0, start - 14), start);
  const behind = text.slice(end, end + 3);
  if (PARTY_BEFORE.test(before) || EFFECT_BEHIND.test(behind)) return true;
  return CONDITION_BEFORE.test(before) && !CALLED_BEHIND.test(behind) && !END_BEHIND.test(behind);
}

/** So many places show whether a text speaks of a person or only uses the word. */
const SHOWN_BY = 100;

function countMeanings(text: string, places: readonly TextSpan[]): (wanted: Meaning) => number {
  const meanings = places.slice(0, SHOWN_BY).map((place) => meaningAt(text, place));
  return (wanted) => meanings.filter((meaning) => meaning === wanted).length;
}

/** 可是江山小时候 in a text that tells of 江山; but not 发展方向 in one where 方向 has signed once. */
function mostlyMeansPerson(text: string, places: readonly TextSpan[]): boolean {
  const count = countMeanings(text, places);
  return count('person') > count('compound') + count('word');
}

const FEWEST_SHOWN = { alone: 2, besideWords: 3 };

/** 泰山哭了, 通知泰山的爷爷, 踢了泰山: most of what the text tells of the word is true of a person alone. */
function tellsOfPerson(text: string, places: readonly TextSpan[]): boolean {
  // 平台 and 家属 act like people and are nobody's name.
  if (places.length === 0 || isNobodysName(text.slice(places[0].start, places[0].end))) return false;
  const count = countMeanings(text, places);
  const people =
    count('person') - places.slice(0, SHOWN_BY).filter((place) => isWeakSign(text, place)).length;
  const others = count('compound') + count('word');
  return others === 0
    ? people >= FEWEST_SHOWN.alone
    : people >= FEWEST_SHOWN.besideWords && people > 2 * others;
}

/**
 * Tells whether a name that was found elsewhere means somebody at one of its places, too. Without a sign against it, it
 * does: a word that is hidden in error costs a click, but 随后高峰到公司 must not stay readable.
 */
export function repeatedNameTest(name: string, inText: string, places: readonly TextSpan[]): PlaceTest {
  const isListed = BlacklistManager.getInstance().isNameBlacklisted(name);
  const isWord = isListed || isDictionaryWord(name);
  let isMostlyPerson: boolean | undefined;
  let isPersonAlone: boolean | undefined;
  return (text, span) => {
    const behind = text.slice(span.end, span.end + 2);
    if (PLACE_BEHIND.test(behind) || endsInsideWord(text, span) || meansOnlyThen(text, span)) return false;
    if (!isWord) return true;
    // 安全员, where somebody is called 安全
    if (behind && WORDS_FOR_PEOPLE.has(text.slice(span.start, span.end + 1))) return false;
    const meaning = meaningAt(text, span);
    if (isListed)
      return (
        meaning !== 'word' && (meansPerson(text, span) || (isPersonAlone ??= tellsOfPerson(inText, places)))
      );
    if (meaning !== 'compound') return meaning !== 'word';
    isMostlyPerson ??= mostlyMeansPerson(inText, places);
    return isMostlyPerson;
  };
}

/** Tells whether the words around a place show that somebody is meant there. */
export function namePlaceTest(name: string): PlaceTest {
  return isDictionaryWord(name) ? meansPerson : () => true;
}

function meansPerson(text: string, span: TextSpan): boolean {
  const meaning = meaningAt(text, span);
  return meaning === 'person' || (meaning === 'open' && END_BEHIND.test(text.slice(span.end, span.end + 1)));
}

const REACH = 4;

/** How many ends of a place are those of words. */
function countWordEnds(text: string, { start, end }: TextSpan): number {
  const from = Math.max(0, start - REACH);
  const starts = wordStarts(text.slice(from, end + REACH));
  return Number(starts.has(start - from)) + Number(starts.has(end - from));
}

/** But not 大成 in 最大成本: the end of one word and the beginning of the next. */
export const isBesideWord = (text: string, span: TextSpan): boolean => countWordEnds(text, span) > 0;
/** Nor 大成 in 大成功 */
export const isWholeWord = (text: string, span: TextSpan): boolean => countWordEnds(text, span) === 2;
