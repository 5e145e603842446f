// 安宁盖章, 由支持负责, 证人明白到庭: people who are called by an everyday word, which the name model passes over. Here only
// what nobody but a person does counts; where else in the document the word means them, its place there says.

import { isDictionaryWord } from '#main/entities/dictionary.ts';
import { findPatternMatches } from '#main/entities/literal-finder.ts';
import { isForcedFinding, isSureFinding } from '#main/entities/matches/sure-finding.ts';
import {
  isPetName,
  MANNERS,
  NON_PERSON_NAME_WORDS,
  WORDS_FOR_PEOPLE,
} from '#main/entities/people/non-person-name-words.ts';
import { actsAt, isPlainWord, meaningAt, PLAIN_ACTS } from '#main/entities/people/person-places.ts';
import { matchSurname } from '#main/entities/people/surnames.ts';
import { tellsOfPerson } from '#main/entities/people/word-names.ts';
import { words } from '#main/entities/word-matching.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { REGION_NAMES } from '#shared/entities/region-names.ts';
import type { LongWork } from '#shared/long-work.ts';
import { isPersonNameNoise, NAME_NOISE } from '../validators/person-name.ts';
import { isWordOfItsOwn } from './given-names.ts';
import { isModelMatch } from './model-match.ts';
import { asIntroduced, CONFIDENCE, FIELD, INSTITUTION, isName, nameMatch } from './named-people.ts';
import { KIN, ROLES, TITLES } from './person-roles.ts';

const NAME = '(?<name>[\\u4e00-\\u9fa5]{2})';
const END = '(?=[，,。；;、：:！!？?）)\\s]|$)';
const ACT = `(?=(?:[也都均又就曾已]|没有?|不)?(?:${PLAIN_ACTS}|称[，,：:]|(?:给|跟|对|向)[我你他她])(?!的))`;
const ROLE = `(?:${ROLES.join('|')}|业主|承租人|物业|辅警|校医)`;
/** What somebody is asked to do, or does for others */
const TASK =
  '(?=负责(?!人)|代[打签收办交写投课班管]|接[任手]|起草|审核|检修|整理|处理|值[班守]|开车|望风|帮忙|打电话|去[找拿取送买催]|来[找拿取送接修]|转[交告达])';
/** Here a person stands even if the word also says how something is done. */
const PLACES = [
  // 由方向签收, 让安宁保管, 由支持负责检修
  new RegExp(`(?:由|让|叫|派|找)${NAME}(?:${TASK}|${ACT})`, 'dg'),
  // 审批人是明确，
  new RegExp(`${ROLE}[是叫系]${NAME}${END}`, 'dg'),
  // 可能在高兴那里
  new RegExp(`[在到去从找]${NAME}(?=那[里儿边]|手[里上]|家里)`, 'dg'),
  // 通知了经理关键，关键到场
  new RegExp(`${ROLE}${NAME}(?=[，。；、]\\k<name>)`, 'dg'),
  // 去找物业明白，
  new RegExp(`(?:找|问|通知|交给|告诉|联系|介绍)了?${ROLE}${NAME}${END}`, 'dg'),
  // 转给方向，
  new RegExp(`(?:[转交借还付送退卖租嫁]给|转交|退还)了?${NAME}${END}`, 'dg'),
  // 户名成功，, 我叫于是，
  new RegExp(`(?:(?<!用)户名|姓名|名叫|名字叫|[我他她]叫)${NAME}${END}`, 'dg'),
  // 安排（仓管）：
  new RegExp(
    `^[ \\t\\u3000]{0,8}${NAME}(?=[（(][\\u4e00-\\u9fa5]{0,4}(?:[工管]|${[...ROLES, ...TITLES].join('|')})[）)][：:])`,
    'dgm',
  ),
  // 容易\n2023年9月14日, at the end of a letter
  new RegExp(
    `^[ \\t\\u3000]{0,40}${NAME}(?=[ \\t\\u3000]{0,8}\\r?\\n[ \\t\\u3000]{0,40}\\d{4}年\\d{1,2}月\\d{1,2}日\\s*(?![\\s\\S]))`,
    'dgm',
  ),
];
const ACTING = [
  // 请齐全代打卡
  new RegExp(`请${NAME}(?:${TASK}|${ACT})`, 'dg'),
  // 证人支持到庭, 财务关键回复
  new RegExp(`${ROLE}${NAME}${ACT}`, 'dg'),
  // 关键回复称, 江山签字、安宁盖章
  new RegExp(`(?<![\\u4e00-\\u9fa5])${NAME}${ACT}`, 'dg'),
];
/** 被询问人：马上，曾用名马小上, 患者花生，女: personal data follow a name, whatever word it is */
const WITH_DATA = new RegExp(
  `(?:(?:^|(?:姓名|[人员者告方])[：:])[ \\t\\u3000]{0,8}|${ROLE}|[我他她]叫)(?<name>[\\u4e00-\\u9fa5]{2,3})(?=[，,（(](?:[男女](?![\\u4e00-\\u9fa5])|曾用名|又名|外号|绰号|(?:公民)?身份证?号|今年\\s?\\d|现年\\s?\\d|\\d{1,2}\\s?岁))`,
  'dgm',
);
/** 评标专家谈判, 。周末承认: somebody may be called so, if the text tells more of him. */
const MAY_NAME = new RegExp(
  `(?:${ROLE}|(?<![\\u4e00-\\u9fa5]))(?<name>[\\u4e00-\\u9fa5]{2})(?=[\\u4e00-\\u9fa5])`,
  'dg',
);
/** 孙子当当, 前台兜兜, but not 证人清清楚楚; 204815937 当当: whom a list of accounts names behind his number */
const DOUBLED = new RegExp(
  `(?:${ROLE}|${KIN}|(?<=(?<!\\d)\\d{6,12}[ \\t\\u3000]{1,4})(?![\\u4e00-\\u9fa5]{3}))(?<name>(?<one>[\\u4e00-\\u9fa5])\\k<one>)(?![\\u4e00-\\u9fa5]?[爸妈]|(?<next>[\\u4e00-\\u9fa5])\\k<next>)`,
  'dg',
);
/** 严格、白露、卢海鸥 */
const LIST = /^[\u4e00-\u9fa5]{2,4}(?:[、，,][\u4e00-\u9fa5]{2,4})+(?![\u4e00-\u9fa5])/;
const LONGEST_LIST = 200;
/** What stands above the date of a letter, too */
const CLOSES: ReadonlySet<string> = new Set(words('谢谢 敬启 敬上 敬礼 祝好 公示 公告 通告 通知'));
/** 家属, 单位, 海关: who acts without being named */
const GROUP = /[们人员者属友客众民方会委户主长队组店行机关位]$/;

export function* findWordPeople(text: string): LongWork<PIIMatch[]> {
  const found = new Map<number, PIIMatch>();
  const add = (span: TextSpan) => {
    found.set(span.start, asIntroduced(nameMatch(text, span, CONFIDENCE.read, 'role_line')));
  };
  for (const pattern of [...PLACES, ...ACTING]) {
    for (const { indices } of text.matchAll(pattern)) {
      const [start, end] = indices!.groups!.name!;
      const word = text.slice(start, end);
      if (mayBeCalled(word) && !(ACTING.includes(pattern) && MANNERS.has(word))) add({ start, end });
    }
    yield;
  }
  for (const { index, 0: label } of text.matchAll(FIELD)) {
    for (const span of listedWords(text, index + label.length)) add(span);
    yield;
  }
  for (const { indices, groups } of text.matchAll(DOUBLED)) {
    const [start, end] = indices!.groups!.name!;
    // 董事会会议
    if (isPetName(groups!.name!) && isWordOfItsOwn(text, start, end)) add({ start, end });
  }
  yield;
  for (const { indices, groups } of text.matchAll(WITH_DATA)) {
    const [start, end] = indices!.groups!.name!;
    if (mayBeShown(groups!.name!)) add({ start, end });
  }
  yield;
  for (const [, places] of findPatternMatches(text, yield* toldWords(text))) {
    yield;
    if (!actsHimself(text, places)) continue;
    for (const { start, end } of places)
      if (meaningAt(text, { start, end }) === 'person') add({ start, end });
  }
  return [...found.values()];
}

/** The words of which the text tells what people do */
function* toldWords(text: string): LongWork<string[]> {
  const acting = new Set<string>();
  for (const { groups, indices } of text.matchAll(MAY_NAME)) {
    const [start, end] = indices!.groups!.name!;
    if (!acting.has(groups!.name!) && actsAt(text, { start, end })) acting.add(groups!.name!);
  }
  yield;
  return [...acting].filter((word) => matchSurname(word, 'full') && mayBeShown(word) && !MANNERS.has(word));
}

/** 谈判没有达成一致 and 谈判记录 tell of no person, and neither does 经理高度重视. */
const FEWEST_ACTS = 2;
const ACTS = new RegExp(
  `^(?:${ACT}|的(?:[父母妻]亲|[妻儿女]子|丈夫|女儿|[爸妈]|老[婆公]|媳妇|电话|手机|签[字名]))`,
);

/** 。周末承认超时营业，周末已签收: no model has seen somebody of that name, so he has to speak or sign himself. */
function actsHimself(text: string, places: readonly TextSpan[]): boolean {
  let acts = 0;
  for (const { start, end } of places) {
    if (/[\u4e00-\u9fa5]/.test(text.charAt(start - 1)) || !ACTS.test(text.slice(end, end + 8))) continue;
    acts += 1;
    if (acts === FEWEST_ACTS) return tellsOfPerson(text, places);
  }
  return false;
}

/** For a word whose place shows somebody, though no list of names would hold it */
function mayBeShown(word: string): boolean {
  if (WORDS_FOR_PEOPLE.has(word) || ROLES.includes(word) || TITLES.includes(word)) return false;
  // 仡佬族，男
  if (word.endsWith('族') || REGION_NAMES.includes(word) || NAME_NOISE.has(word)) return false;
  return isDictionaryWord(word) && !GROUP.test(word) && !INSTITUTION.test(word) && !CLOSES.has(word);
}

/** 成员：严格、白露、卢海鸥: among people, lists of words that are no names don't count. */
function listedWords(text: string, from: number): TextSpan[] {
  const list = LIST.exec(text.slice(from, from + LONGEST_LIST))?.[0] ?? '';
  const items = [...list.matchAll(/[^、，,]+/g)].map(({ index, 0: item }) => ({ start: from + index, item }));
  if (!items.some(({ item }) => isName(item) && matchSurname(item) && !isDictionaryWord(item))) return [];
  return items
    .filter(({ item }) => item.length === 2 && mayBeCalled(item))
    .map(({ start }) => ({ start, end: start + 2 }));
}

/** Whether a word of the language is somebody's name as well. */
export function mayBeCalled(word: string): boolean {
  if (!matchSurname(word, 'full') || !isDictionaryWord(word)) return false;
  if (NON_PERSON_NAME_WORDS.has(word) || ROLES.includes(word) || TITLES.includes(word)) return false;
  return !GROUP.test(word) && !INSTITUTION.test(word) && !isPersonNameNoise(word) && !CLOSES.has(word);
}

/** Below this the model is wrong about as often as it is right. */
const LEAST_CONFIRMED = 0.6;

/** 优秀班, 优秀人才培养计划 */
const SCHEME_BEHIND = /^(?:班(?![上长里组主])|人才)/;

/** The places at which the model takes an everyday word for a name, read again by the words around them. */
export function* settleWordPeople(text: string, matches: readonly PIIMatch[]): LongWork<PIIMatch[]> {
  const people = matches.filter(({ type }) => type === 'name_cn');
  const names = new Set(people.map(({ original }) => original));
  const wordNames = new Set([...names].filter(isDictionaryWord));
  yield;
  const called = people.filter((match) => wordNames.has(match.original) && !isForcedFinding(match));
  const inScheme = new Set(
    called.filter(
      (match) =>
        !isSureFinding(match) && SCHEME_BEHIND.test(text.slice(match.position.end, match.position.end + 2)),
    ),
  );
  // Kelly问题 is no word of the language, though the dictionary takes any Latin letters for one.
  const plain = new Set(
    called.filter(({ original, position }) => !/^[A-Za-z]/.test(original) && isPlainWord(text, position)),
  );
  const meant = new Set(people.filter((match) => !plain.has(match)).map(({ original }) => original));
  yield;
  const starts = new Set(people.map(({ position }) => position.start));
  const ends = new Set(people.map(({ position }) => position.end));
  const isListed = ({ start, end }: TextSpan) =>
    text[start - 1] === '、' && ends.has(start - 1) && text[end] === '、' && starts.has(end + 1);
  // 钱途、顺利、金贵四人, 顺利不信: neighbours and acts show that the model was right.
  const confirmed = new Set(
    called.filter(
      (match) =>
        isModelMatch(match) &&
        !NON_PERSON_NAME_WORDS.has(match.original) &&
        match.confidence >= LEAST_CONFIRMED &&
        (isListed(match.position) || meaningAt(text, match.position) === 'person'),
    ),
  );
  // 大家很高兴, where 高兴 has signed: the word, not the person
  const kept = matches.filter(
    (match) => !inScheme.has(match) && (!plain.has(match) || !meant.has(match.original)),
  );
  return kept.map((match) => (confirmed.has(match) ? asIntroduced(match) : match));
}
