// 安宁盖章, 由支持负责, 证人明白到庭: people who are called by an everyday word, which the name model passes over. Here only
// what nobody but a person does counts; where else in the document the word means them, its place there says.

import { isDictionaryWord } from '#main/entities/dictionary.ts';
import { isForcedFinding } from '#main/entities/matches/sure-finding.ts';
import { NON_PERSON_NAME_WORDS } from '#main/entities/people/non-person-name-words.ts';
import { isPlainWord, meaningAt } from '#main/entities/people/person-places.ts';
import { matchSurname } from '#main/entities/people/surnames.ts';
import { words } from '#main/entities/word-matching.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import type { LongWork } from '#shared/long-work.ts';
import { isPersonNameNoise } from '../validators/person-name.ts';
import { isModelMatch } from './model-match.ts';
import { CONFIDENCE, FIELD, INSTITUTION, isName, nameMatch } from './named-people.ts';
import { MANNERS, ROLES, TITLES } from './person-roles.ts';

const NAME = '(?<name>[\\u4e00-\\u9fa5]{2})';
const END = '(?=[，,。；;、：:！!？?）)\\s]|$)';
const ACT =
  '(?=(?:[也都均又就曾已]|没有?|不)?(?:[辩诉供]称|称[，,：:]|表示(?![法为成])|回[复答忆]|汇报|反映|陈述|供述|承认|否认|告诉|作证|[到出]庭|[到在]场|签[字名收]|盖章|经手|垫付|保管|复核|道歉|报警|去世|(?:给|跟|对|向)[我你他她])(?!的))';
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
/** 严格、白露、卢海燕 */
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
  return [...found.values()];
}

/** 成员：严格、白露、卢海燕: among people, lists of words that are no names don't count. */
function listedWords(text: string, from: number): TextSpan[] {
  const list = LIST.exec(text.slice(from, from + LONGEST_LIST))?.[0] ?? '';
  const items = [...list.matchAll(/[^、，,]+/g)].map(({ index, 0: item }) => ({ start: from + index, item }));
  if (!items.some(({ item }) => isName(item) && matchSurname(item) && !isDictionaryWord(item))) return [];
  return items
    .filter(({ item }) => item.length === 2 && mayBeCalled(item))
    .map(({ start }) => ({ start, end: start + 2 }));
}

function mayBeCalled(word: string): boolean {
  if (!matchSurname(word, 'full') || !isDictionaryWord(word)) return false;
  if (NON_PERSON_NAME_WORDS.has(word) || ROLES.includes(word) || TITLES.includes(word)) return false;
  return !GROUP.test(word) && !INSTITUTION.test(word) && !isPersonNameNoise(word) && !CLOSES.has(word);
}

/** Below this the model is wrong about as often as it is right. */
const LEAST_CONFIRMED = 0.6;

/** The places at which the model takes an everyday word for a name, read again by the words around them. */
export function* settleWordPeople(text: string, matches: readonly PIIMatch[]): LongWork<PIIMatch[]> {
  const people = matches.filter(({ type }) => type === 'name_cn');
  const names = new Set(people.map(({ original }) => original));
  const wordNames = new Set([...names].filter(isDictionaryWord));
  yield;
  const called = people.filter((match) => wordNames.has(match.original) && !isForcedFinding(match));
  const plain = new Set(called.filter(({ position }) => isPlainWord(text, position)));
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
  const kept = matches.filter((match) => !plain.has(match) || !meant.has(match.original));
  return kept.map((match) => (confirmed.has(match) ? asIntroduced(match) : match));
}

/** Lists of words that are no names say nothing against a person whom the text shows. */
function asIntroduced(match: PIIMatch): PIIMatch {
  const { confidence, meta } = match;
  const ner = { ...meta.ner, introduced: true };
  return { ...match, confidence: Math.max(confidence, CONFIDENCE.read), meta: { ...meta, ner } };
}
