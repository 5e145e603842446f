// 番总, 余工, 来陪审员: people who are called by surname and title. The name model knows the common ones; of the others the
// title itself tells, and best where the document names somebody with that surname in full.

import { isDictionaryWord, wordStarts } from '#main/entities/dictionary.ts';
import { findPatternMatches } from '#main/entities/literal-finder.ts';
import { matchSurname } from '#main/entities/people/surnames.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import type { LongWork } from '#shared/long-work.ts';
import { placesOf, SpanIndex } from '../text/span-index.ts';
import { isFunctionWord, personNameEnd } from '../validators/name-span.ts';
import { isFamiliarName, isWordOfItsOwn } from './given-names.ts';
import { isName, nameMatch, SENTENCE_SURNAMES } from './named-people.ts';
import { ROLES, TITLES } from './person-roles.ts';

const TITLE = new RegExp(
  `副?(?:${TITLES.join('|')})|[总董哥姐嫂叔婶伯姨局队庭律]|(?<![车水])工|(?<!高)处(?![理分罚于在境置长])|科(?![目技学室长员])|所(?=$|[^\\u4e00-\\u9fa5]|[来去的与跟让叫问已也就没不会])|老(?![一二三四五六七八九大小幺板师伯弟兄乡年人家公婆客旧化龄员宅房城街路])`,
  'g',
);

/** 原经理, 任经理, 向法官: before a title these are words of the sentence more often than surnames. */
const QUALIFIERS = `${SENTENCE_SURNAMES}任原和时方常`;
/** Unless the text has named somebody so: no sentence goes on with 单会计. */
const SELDOM_QUALIFIERS = '单常尚';
/** 时所产生, 应处罚金, 经庭审: before these they never are surnames. */
const SENTENCE_TITLES = '所处科庭';
/** 车队长, 区委员, 养老大哥: surnames that make words of their own together with many titles. */
const WORD_SURNAMES = '司连车校商国区镇法门房家水花海母单年公后干计经别油茶鱼古东南农林牧工党班养查管巡';
/** 找余工, 由高经理 */
const LEADS_TO_NAME = /(?:^|[^\u4e00-\u9fa5]|[的与和跟找给由让请及是叫问被把])$/;
/** 质检科柯工, 施工方代表逯工, 人事部亓专员 */
const BEHIND_POST = /(?:[科处部股]|[大中支]队|[一-龥]室|工程师|(?:代表|主管|管理员|安全员|护士|管家|监理))$/;
const LONGEST_POST = 4;
/** 小苗和老瞿 */
const FAMILIAR_PAIR = /[小老][\u4e00-\u9fa5][、和与跟](?=([小老][\u4e00-\u9fa5]))/g;
/** Linda（林达） */
const LATIN_AND_CHINESE =
  /(?<![A-Za-z@.])(?<latin>[A-Z][a-z]{1,12}(?: [A-Z][a-z]{1,12})?) ?[（(](?<chinese>[\u4e00-\u9fa5]{2,4})[）)]/dg;
const HAN = /[\u4e00-\u9fa5]/;
/** 雷所来调解, 余工测了, 张哥拿钱, 周工提出 */
const ACT_BEHIND = /^(?:提[出议交供]|[来讲问打找带回签批要同走催拿做买卖送]|[\u4e00-\u9fa5][了着过])/;
const REACH = 6;
const LEAST_CONFIDENCE = 0.87;
/** Too little to hide 向工 wherever else the text holds it, as in 转向工地. */
const CONFIDENCE = 0.84;
const BESIDE_OTHER = 0.95;

export function* findTitledNames(text: string, matches: readonly PIIMatch[]): LongWork<PIIMatch[]> {
  const surnames = new Set(matches.flatMap((match) => surnameOf(match) ?? surnameOfNickname(match) ?? []));
  const taken = placesOf(matches);
  const found: PIIMatch[] = [];
  for (const { index, 0: title } of text.matchAll(TITLE)) {
    yield;
    const end = index + title.length;
    const start = [2, 1]
      .map((length) => index - length)
      .find((from) => isCalled(text, from, index, end, surnames));
    if (start === undefined || taken.overlaps({ start, end })) continue;
    found.push(nameMatch(text, { start, end }, CONFIDENCE, 'given_name'));
  }
  yield;
  found.push(...findCalledAgain(text, [...matches, ...found]));
  for (const { index, 0: first, 1: second } of text.matchAll(FAMILIAR_PAIR)) {
    const places = [index, index + first.length].map((start) => ({ start, end: start + 2 }));
    const isSomebody = [first.slice(0, 2), second!].every(
      (name, place) => isFamiliarName(name) || taken.overlaps(places[place]),
    );
    for (const span of isSomebody ? places : []) {
      if (taken.overlaps(span)) continue;
      taken.add(span, span);
      found.push(nameMatch(text, span, CONFIDENCE, 'given_name'));
    }
  }
  found.push(...findSecondNames(text, matches), ...findFullNames(text, [...matches, ...found]));
  found.push(...findFriends(text, [...matches, ...found]));
  return found;
}

const FRIENDS = [...'哥弟姐妹'];
/** 大哥, 表姐 and 学妹 may be anybody's. */
const OF_ANYBODY = '大小老二三四五六七八九幺表堂亲帅美靓的学师徒兄';

/** 岚哥 for 佘晓岚 */
function findFriends(text: string, matches: readonly PIIMatch[]): PIIMatch[] {
  const taken = placesOf(matches);
  const lastCharacters = matches.flatMap((match) => {
    const { original } = match;
    const isWhole = original.length === 3 && surnameOf(match)?.length === 1;
    return isWhole && !TITLES.includes(original.slice(1)) ? original[2] : [];
  });
  const called = [...new Set(lastCharacters)]
    .filter((last) => !OF_ANYBODY.includes(last))
    .flatMap((last) => FRIENDS.map((friend) => last + friend))
    .filter((name) => !isDictionaryWord(name));
  return [...findPatternMatches(text, called).values()]
    .flat()
    .filter(
      (span) =>
        !taken.overlaps(span) &&
        // 他和哥们, where 李永和 is somebody
        !/[哥弟姐妹们]/.test(text.charAt(span.end)) &&
        isWordOfItsOwn(text, span.start, span.end),
    )
    .map((span) => nameMatch(text, span, CONFIDENCE, 'given_name'));
}

const CALLED = /^[\u4e00-\u9fa5][工总哥姐叔姨嫂]$/;

/** 会上周工提出, where 周工汇报 has shown him: the dictionary reads 上周 here. */
function findCalledAgain(text: string, matches: readonly PIIMatch[]): PIIMatch[] {
  const taken = placesOf(matches);
  const called = matches.flatMap(({ type, original }) =>
    type === 'name_cn' && CALLED.test(original) && !isDictionaryWord(original) ? original : [],
  );
  const places = [...findPatternMatches(text, [...new Set(called)]).values()].flat();
  return places.flatMap(({ start, end }) => {
    // 周工作报告
    const goesOn = HAN.test(text.charAt(end)) && isDictionaryWord(text.slice(end - 1, end + 1));
    return goesOn || taken.overlaps({ start, end })
      ? []
      : nameMatch(text, { start, end }, CONFIDENCE, 'given_name');
  });
}

const TITLED = new RegExp(`^(?<surname>[\\u4e00-\\u9fa5]{1,2}?)(?<title>${TITLES.join('|')})$`);

/** 会计辛苦, whom the text also calls 辛会计: the title on the other side shows that the word is a name. */
function findFullNames(text: string, matches: readonly PIIMatch[]): PIIMatch[] {
  const taken = new SpanIndex();
  const called = new Set<string>();
  for (const { type, original, position } of matches) {
    taken.add(position, position);
    const { surname, title } = (type === 'name_cn' && TITLED.exec(original)?.groups) || {};
    if (surname && title && matchSurname(surname, 'full') === surname) called.add(title + surname);
  }
  const places = [...findPatternMatches(text, [...called]).values()].flat();
  return places.flatMap(({ pattern, start: titleStart, end: surnameEnd }) => {
    const start = surnameEnd - (matchSurname(pattern.slice(-2), 'full') === pattern.slice(-2) ? 2 : 1);
    const end = personNameEnd(text, start);
    if (end === undefined || TITLES.includes(text.slice(surnameEnd, end))) return [];
    // 会计辛勤工作
    const isWhole = !HAN.test(text.charAt(end)) || isFunctionWord(text, end);
    if (!isWhole || taken.overlaps({ start: titleStart, end })) return [];
    const match = nameMatch(text, { start, end }, LEAST_CONFIDENCE, 'given_name');
    return [{ ...match, meta: { ...match.meta, ner: { introduced: true } } }];
  });
}

/** Siemens（西门子） looks alike: one of the two has to be somebody, or a role stands before them. */
function findSecondNames(text: string, matches: readonly PIIMatch[]): PIIMatch[] {
  const taken = new SpanIndex<PIIMatch>();
  for (const match of matches) taken.add(match.position, match);
  return [...text.matchAll(LATIN_AND_CHINESE)].flatMap(({ index, groups, indices }) => {
    const chinese = groups!.chinese!;
    if (!matchSurname(chinese, 'full') || !isName(chinese) || isDictionaryWord(chinese)) return [];
    const spans = [indices!.groups!.latin!, indices!.groups!.chinese!].map(([start, end]) => ({
      start,
      end,
    }));
    const before = text.slice(Math.max(0, index - REACH), index);
    const isSomebody =
      ROLES.some((role) => before.endsWith(role)) ||
      spans.some((span) => taken.firstOverlapping(span, ({ type }) => type === 'name_cn'));
    return spans
      .filter((span) => isSomebody && !taken.overlaps(span))
      .map((span) => nameMatch(text, span, BESIDE_OTHER, 'nickname'));
  });
}

export function surnameOf({ type, original, confidence }: PIIMatch): string | undefined {
  if (type !== 'name_cn' || confidence < LEAST_CONFIDENCE || !/^[\u4e00-\u9fa5]{2,4}$/.test(original))
    return undefined;
  // 来美娟: no list holds every surname.
  const surname = matchSurname(original, 'full') ?? (original.length === 3 ? original[0] : undefined);
  return surname === original ? undefined : surname;
}

/** 单 for 老单 */
const surnameOfNickname = ({ type, original }: PIIMatch): string | undefined =>
  type === 'name_cn' && isFamiliarName(original, 'full') ? original[1] : undefined;

function isCalled(
  text: string,
  start: number,
  titleStart: number,
  end: number,
  known: ReadonlySet<string>,
): boolean {
  const surname = text.slice(start, titleStart);
  const isCompound = surname.length > 1;
  if (start < 0 || (isCompound && matchSurname(surname, 'full') !== surname)) return false;
  // 第五会计年度, 南门店长
  const isKnown = known.has(surname) || (isCompound && !/^第|门$/.test(surname));
  const before = text.slice(Math.max(0, start - LONGEST_POST), start);
  const isWord = isDictionaryWord(text.slice(start, end));
  const isAlone = LEADS_TO_NAME.test(before) || (!isWord && BEHIND_POST.test(before));
  const isShort = end - titleStart === 1;
  const isSurname = matchSurname(surname, isAlone ? 'full' : 'conservative') === surname;
  if (!isKnown && (!isSurname || WORD_SURNAMES.includes(surname))) return false;
  if (QUALIFIERS.includes(surname)) {
    const isClear = isShort || SELDOM_QUALIFIERS.includes(surname);
    if (!isKnown || !isClear || SENTENCE_TITLES.includes(text[titleStart])) return false;
  } else if (!isKnown && (isWord || (isShort && !isAlone))) return false;
  // 代工收到联系单, but neither 代工生产 nor 车队、车库
  if (isWord && WORD_SURNAMES.includes(surname)) return false;
  if (isWord) return isAlone && (!HAN.test(text.charAt(end)) || isFunctionWord(text, end));
  const from = Math.max(0, start - REACH);
  const starts = wordStarts(text.slice(from, end + REACH));
  if (!isAlone && !starts.has(start - from)) return false;
  if (!HAN.test(text.charAt(end))) return true;
  // 余工复核, but not 高总价 or 王老吉
  const isWordBehind =
    isFunctionWord(text, end) ||
    ACT_BEHIND.test(text.slice(end, end + 2)) ||
    isDictionaryWord(text.slice(end, end + 2));
  if (isShort && !isWordBehind) return false;
  // 马队长说, but not 花园长廊
  const isTitle = isShort || starts.has(titleStart - from) || isFunctionWord(text, end);
  return isTitle && starts.has(end - from);
}
