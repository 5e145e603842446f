// Brings what the name model found and the people whom the text introduces together. Where the model is unsure, it may cut
// a name short, take a word along with it, or call it an organisation; where the text itself shows the whole name, that counts.

import { isDictionaryWord } from '#main/entities/dictionary.ts';
import { findPatternMatches } from '#main/entities/literal-finder.ts';
import { isForcedFinding, isSureFinding } from '#main/entities/matches/sure-finding.ts';
import { isPetName } from '#main/entities/people/non-person-name-words.ts';
import { meaningAt } from '#main/entities/people/person-places.ts';
import { isPlausibleShortName, matchSurname } from '#main/entities/people/surnames.ts';
import { endsInsideWord, namePlaceTest, tellsOfPerson } from '#main/entities/people/word-names.ts';
import { endsWithAny, words } from '#main/entities/word-matching.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import type { LongWork } from '#shared/long-work.ts';
import { placesOf, SpanIndex, spanContains } from '../text/span-index.ts';
import { beginsNextLine, hiddenNameEnd, isFunctionWord, personNameEnd } from '../validators/name-span.ts';
import { maskNameAfterFirst } from '../validators/person-name.ts';
import { isFamiliarName } from './given-names.ts';
import { isModelMatch } from './model-match.ts';
import { orgMatch } from './named-organisations.ts';
import { asIntroduced, findShorterNames, SENTENCE_SURNAMES } from './named-people.ts';
import { ROLES, TITLES } from './person-roles.ts';

const ORG_ENDINGS = words(`
  公司 集团 银行 支行 分行 法院 检察院 公安局 派出所 学校 大学 学院 医院 事务所 委员会 中心 研究院 研究所 协会 厂 局 厅 院 所 社 店 行 部
  馆 队 科技 商贸 集团 餐厅 酒店 园
`);
/** From here on a model's name also stands for its other places. */
const SURE = 0.9;
/** Below this the model is wrong about as often as it is right. */
const DOUBTFUL = 0.6;
/** 江山, 丛林: a word that begins with a surname is seldom taken for a name where it is none. */
const DOUBTFUL_WORD = 0.6;
/** The least for a name of two characters whose surname is a verb or an adverb as well. */
const LIKELY_VERB = 0.75;
/** What two places leave at which the model is likely right. */
const MOST_DOUBT = (1 - LIKELY_VERB) ** 2;
/** What a name gets whose surname and length agree with the words around it, however unsure the model was. */
const CONFIRMED = 0.87;
/** From here on the text shows where the name ends. */
const SHOWN = 0.95;
/** More than this beside a known name is a text of its own. */
const MOST_EXTRA = 3;

interface KnownName extends TextSpan {
  confidence: number;
}

export function* settleNameBoundaries(
  text: string,
  found: readonly PIIMatch[],
  introduced: readonly PIIMatch[],
): LongWork<PIIMatch[]> {
  const isCutFromWord = (match: PIIMatch) =>
    match.type === 'name_cn' && isModelMatch(match) && endsInsideWord(text, match.position);
  const withoutOwnSex = withoutSex(text, [...found, ...introduced]);
  const people = introduced.map(withoutOwnSex);
  const matches = withoutPrepositions(
    text,
    found
      .filter((match) => !isCutFromWord(match))
      .map((match) => withoutOwnSex(withoutSentenceBehind(text, match))),
  );
  const certainty = new Map<string, number>();
  const seen = new Map<string, number>();
  for (const { original } of matches) seen.set(original, (seen.get(original) ?? 0) + 1);
  const recognised = matches.filter(
    ({ type, original, position, confidence }) =>
      type === 'name_cn' &&
      (original.length > 2 || seen.get(original)! > 1) &&
      confidence >= SURE &&
      isPlausibleShortName(original) &&
      personNameEnd(text, position.start) === position.end,
  );
  for (const { original, confidence } of people) {
    certainty.set(original, Math.max(confidence, certainty.get(original) ?? 0));
  }
  yield;
  const shorterNames = findShorterNames(
    text,
    matches
      .filter((match) => match.type === 'name_cn' && !isSureFinding(match))
      .map(({ original }) => original),
  );
  yield;
  for (const match of matches) {
    if (match.type === 'name_cn' && isSureFinding(match)) certainty.set(match.original, match.confidence);
  }
  for (const { original } of recognised) {
    const name = shorterNames.get(original) ?? original;
    certainty.set(name, certainty.get(name) ?? CONFIRMED);
  }
  // Of two names at one place the surer one counts, then the longer: 向阳 for 向阳辩.
  const names = [...certainty.keys()].sort(
    (a, b) => certainty.get(b)! - certainty.get(a)! || b.length - a.length,
  );
  // 浩然 is a word as well, but here it is what a family calls 宗政浩然.
  const givenNames = new Set(names.filter((name) => name.length > 2).map((name) => name.slice(-2)));
  const places = new SpanIndex<KnownName>();
  for (const [name, occurrences] of findPatternMatches(text, names)) {
    for (const { start, end } of occurrences) {
      places.add({ start, end }, { start, end, confidence: certainty.get(name)! });
    }
  }
  const nicknames = new Map(
    people.filter(({ meta }) => meta.source === 'nickname').map((person) => [person.position.start, person]),
  );
  const sureOrganisations = new Set(
    matches
      .filter((match) => match.type === 'org_name' && isSureFinding(match))
      .map(({ original }) => original),
  );
  const settled: PIIMatch[] = [];
  const believed = believedNames(text, matches);
  const surest = surestModelMatches(matches);
  for (const one of matches) {
    const match = withoutWordBehind(text, asOrganisation(text, one, surest), sureOrganisations);
    if (isSureFinding(match)) {
      settled.push(wholeName(text, match, places));
      continue;
    }
    // 昵称“勐海老茶客”, of which the model makes a company
    const nickname = nicknames.get(match.position.start);
    if (nickname?.original === match.original) {
      settled.push(nickname);
      continue;
    }
    const shorter = match.type === 'name_cn' ? shorterNames.get(match.original) : undefined;
    const { start } = match.position;
    const placed =
      shorter === undefined
        ? settle(text, match, places, givenNames, believed)
        : asName(text, match, { start, end: start + shorter.length }, CONFIRMED);
    if (placed) settled.push(placed);
    yield;
  }
  const taken = placesOf(settled);
  // The surest of several findings at one place
  for (const person of people.toSorted((a, b) => b.confidence - a.confidence)) {
    if (taken.overlaps(person.position)) continue;
    taken.add(person.position, person.position);
    settled.push(person);
  }
  return settled;
}

function surestModelMatches(matches: readonly PIIMatch[]): Map<string, PIIMatch> {
  const surest = new Map<string, PIIMatch>();
  for (const match of matches) {
    if (isModelMatch(match) && match.confidence > (surest.get(match.original)?.confidence ?? 0))
      surest.set(match.original, match);
  }
  return surest;
}

/** 由微软承担: nobody has the names of these firms; but somebody may be called 苏宁, 高通, 惠普 or 京东. */
const FIRMS: ReadonlySet<string> = new Set(
  words('微软 谷歌 亚马逊 甲骨文 英特尔 腾讯 阿里巴巴 百度 网易 拼多多 字节跳动 富士康 比亚迪'),
);

/** 阳光遂诉至法院: a person to the model, which is surer elsewhere that this is a company. */
function asOrganisation(text: string, match: PIIMatch, surest: ReadonlyMap<string, PIIMatch>): PIIMatch {
  const { type, original, position, confidence, meta } = match;
  const isCompany = FIRMS.has(original) || surest.get(original)?.type === 'org_name';
  if (type !== 'name_cn' || !isCompany || !isModelMatch(match) || isSureFinding(match)) return match;
  return orgMatch(text, position, confidence, { ...meta, ner: { ...meta.ner, type: 'org_name' } });
}

const HAN = /[\u4e00-\u9fa5]/;
const PREPOSITIONS = '向于从应经';

/**
 * 向婉秋 of 微信向婉秋转账, where 林婉秋 is somebody: the model is sure, but it would be another person with the same given
 * name. `settle` sees to what it isn't sure of. Who also stands in a list, between marks, or at the start of a sentence
 * like 于知礼与, really is called so.
 */
function withoutPrepositions(text: string, matches: readonly PIIMatch[]): PIIMatch[] {
  const mayBegin = (name: string) => PREPOSITIONS.includes(name[0]);
  const people = matches.filter(({ type, original }) => type === 'name_cn' && original.length === 3);
  const givenNames = new Set(
    people.filter(({ original }) => !mayBegin(original)).map(({ original }) => original.slice(1)),
  );
  const isNamed = ({ position: { start, end } }: PIIMatch) =>
    text[start - 1] === '、' ||
    (!HAN.test(text.charAt(start - 1)) && (!HAN.test(text.charAt(end)) || isFunctionWord(text, end)));
  const named = new Set(people.filter(isNamed).map(({ original }) => original));
  return matches.map((match) => {
    const { type, original, position } = match;
    const isPreposition =
      type === 'name_cn' &&
      isModelMatch(match) &&
      isSureFinding(match) &&
      original.length === 3 &&
      mayBegin(original) &&
      givenNames.has(original.slice(1)) &&
      !named.has(original);
    return isPreposition ? asName(text, match, { ...position, start: position.start + 1 }) : match;
  });
}

/** 林浩男 41岁, 沈立女，汉族 */
const AGE_OR_PEOPLE =
  /^[，,、\s]{0,3}(?:\d{1,3}\s?周?岁|(?:19|20)\d\d\s?年[\d\s]{1,4}月[\d\s]{0,4}日?[出生]|[\u4e00-\u9fa5]{1,3}族|\d{17}[\dXx])/;

/** 林浩男 41岁, where 林浩 stands elsewhere: the head of a letter has run his sex together with his name. */
function withoutSex(text: string, matches: readonly PIIMatch[]): (match: PIIMatch) => PIIMatch {
  const endsInSex = ({ original, position: { end } }: PIIMatch) =>
    /^[\u4e00-\u9fa5]{2,3}[男女]$/.test(original) && AGE_OR_PEOPLE.test(text.slice(end, end + 20));
  const names = new Set<string>();
  for (const match of matches) if (match.type === 'name_cn' && !endsInSex(match)) names.add(match.original);
  return (match) => {
    const { type, original, position } = match;
    const isRunOn = !names.has(original) && names.has(original.slice(0, -1));
    return type === 'name_cn' && isRunOn && endsInSex(match)
      ? asName(text, match, { ...position, end: position.end - 1 })
      : match;
  };
}

const LATIN_NAME = /^[A-Z][A-Za-z.'’-]+(?: [A-Z][A-Za-z.'’-]*)*(?= ?[\u4e00-\u9fa5])/;

/** Michael of "Michael 明天飞", but Amy 陈 and Jason 王小明 as they are. */
function withoutSentenceBehind(text: string, match: PIIMatch): PIIMatch {
  const { type, original, position } = match;
  const nameEnd =
    hiddenNameEnd(text, position.start, position.end) ??
    (beginsNextLine(text, position.end - 1) ? position.end - 1 : undefined);
  if (type === 'name_cn' && original.length > 2 && nameEnd && !isForcedFinding(match))
    return asName(text, match, { start: position.start, end: nameEnd });
  const name = type === 'name_cn' && isModelMatch(match) ? LATIN_NAME.exec(original)?.[0] : undefined;
  if (!name) return match;
  const end = position.start + name.length;
  const behind = text.slice(end, position.end + 1).trimStart();
  return isDictionaryWord(behind.slice(0, 2)) ? asName(text, match, { start: position.start, end }) : match;
}

/** 远东供应钢材: the model went on behind a company whose name it is sure of elsewhere. */
function withoutWordBehind(text: string, match: PIIMatch, names: ReadonlySet<string>): PIIMatch {
  const { type, original, position } = match;
  if (type !== 'org_name' || !isModelMatch(match) || isSureFinding(match)) return match;
  if (endsWithAny(original, ORG_ENDINGS)) return match;
  for (let length = original.length - 1; length > 1; length -= 1) {
    if (!names.has(original.slice(0, length))) continue;
    return orgMatch(
      text,
      { start: position.start, end: position.start + length },
      match.confidence,
      match.meta,
    );
  }
  return match;
}

// 母其 before 弥雅: the surname, where the model knows the given name alone; but not 2009年 before 义成
const SURNAME_BEFORE = /(?<![\u4e00-\u9fa5\d])[\u4e00-\u9fa5]{1,2}$/;

function surnameLength(text: string, { original, position: { start } }: PIIMatch): number {
  const before = SURNAME_BEFORE.exec(text.slice(Math.max(0, start - 3), start))?.[0] ?? '';
  const isSurname =
    original.length === 2 &&
    !matchSurname(original, 'full') &&
    !isFamiliarName(original, 'full') && // 代老宋垫付
    matchSurname(before, 'full') &&
    !SENTENCE_SURNAMES.includes(before[0]) &&
    !isFunctionWord(before, 0) &&
    !(before.length > 1 && (isFunctionWord(before, 1) || isDictionaryWord(before)));
  return isSurname ? before.length : 0;
}

function shownWhole({ start, end }: TextSpan, names: SpanIndex<KnownName>): KnownName | undefined {
  return names.firstContaining(
    { start, end },
    (span) => span.confidence >= SHOWN && span.end - span.start > end - start,
  );
}

/** 费孝 for 费孝先, where a signature shows the whole name. */
function wholeName(text: string, match: PIIMatch, names: SpanIndex<KnownName>): PIIMatch {
  const { type, position } = match;
  if (type !== 'name_cn') return match;
  const whole = shownWhole(position, names);
  if (whole) return asName(text, match, whole);
  const surname = surnameLength(text, match);
  return surname ? asName(text, match, { start: position.start - surname, end: position.end }) : match;
}

// 从屋里拿出
const PLACE_IN_SENTENCE = /^(?:[屋家手村店厂城]里|[门路]口|[楼地]下|[楼身]上)/;

/**
 * 泰山 and 朝阳 are places as well, but the model is sure at one place, has seen a person of that name at several, or sees
 * one where only people stand: 建国家的老二. Of the others the rest of the text tells.
 */
function believedNames(text: string, matches: readonly PIIMatch[]): ReadonlySet<string> {
  const doubts = new Map<string, number>();
  const companies = new Map<string, number>();
  for (const { type, original, position, confidence } of matches) {
    if (type === 'org_name') companies.set(original, Math.max(confidence, companies.get(original) ?? 0));
    if (type !== 'name_cn') continue;
    const isSeen = confidence >= SURE || (confidence >= CONFIRMED && meaningAt(text, position) === 'person');
    doubts.set(original, isSeen ? 0 : (doubts.get(original) ?? 1) * (1 - confidence));
  }
  const believed = new Set([...doubts].filter(([, doubt]) => doubt <= MOST_DOUBT).map(([name]) => name));
  // 六指, of which an unsure model makes a company
  const unsure = [...companies].flatMap(([name, surest]) => (name.length === 2 && surest < SURE ? name : []));
  const others = [...doubts.keys(), ...unsure].filter(
    (name) => !believed.has(name) && isDictionaryWord(name),
  );
  for (const [name, places] of findPatternMatches(text, others)) {
    if (tellsOfPerson(text, places)) believed.add(name);
  }
  return believed;
}

/** 传真, 核桃: the model alone calls it a name. */
function isCommonWord({ type, original }: PIIMatch, believed: ReadonlySet<string>): boolean {
  if (believed.has(original)) return false;
  return type === 'name_cn' && matchSurname(original, 'full') === undefined && isDictionaryWord(original);
}

/** 信科, of which the model makes a company, where the text says 信科长 */
function titledEnd(text: string, { type, original, position: { start, end } }: PIIMatch): number | undefined {
  const isTitled =
    type === 'org_name' && original.length < 4 && TITLES.includes(text.slice(start + 1, end + 1));
  return isTitled && matchSurname(original, 'full')?.length === 1 ? end + 1 : undefined;
}

// 经营者英雄, of which the model makes a company
const PERSON_ROLE =
  /(?:经营者|负责人|代表人|联系人|经办人|证人|介绍人|司机|驾驶[员人]|会计|出纳|经理|老板娘?|[店厂站队组班]长|[丈姐妹]夫|妻子|老[公婆]|[儿孙]子|[女孙]儿|[父母]亲|哥哥|弟弟|姐姐|妹妹|同事|员工|工人|师傅|医[生师]|护士|老师|律师|民警|邻居|朋友|房东|保姆)$/;

function isPersonBehindRole(text: string, { type, original, position: { start, end } }: PIIMatch): boolean {
  return (
    type === 'org_name' &&
    /^[\u4e00-\u9fa5]{2,3}$/.test(original) &&
    PERSON_ROLE.test(text.slice(Math.max(0, start - 4), start)) &&
    (!/[\u4e00-\u9fa5]/.test(text.charAt(end)) || isFunctionWord(text, end))
  );
}

/** 麻醉师, 花岗岩, 屋里拿: no word around it makes a name of this. */
function isNoName({ type, original, confidence }: PIIMatch): boolean {
  if (type !== 'name_cn' || isFamiliarName(original)) return false;
  // 方可实施, 方才
  if (/^方[可才能]$/.test(original) && confidence < LIKELY_VERB) return true;
  // 尚差, 养鹅
  if (original.length === 2 && confidence < LIKELY_VERB && SENTENCE_SURNAMES.includes(original[0]))
    return true;
  const least = original.length > 2 ? SURE : isPlausibleShortName(original) ? DOUBTFUL_WORD : DOUBTFUL;
  const isWord = confidence < least && isDictionaryWord(original);
  return isWord || ROLES.includes(original) || PLACE_IN_SENTENCE.test(original);
}

function settle(
  text: string,
  match: PIIMatch,
  names: SpanIndex<KnownName>,
  givenNames: ReadonlySet<string>,
  believed: ReadonlySet<string>,
): PIIMatch | undefined {
  const { type, original, position } = match;
  if (!isModelMatch(match) || (type !== 'name_cn' && type !== 'org_name')) return match;
  if (type === 'org_name' && endsWithAny(original, ORG_ENDINGS)) return match;
  if (isPersonBehindRole(text, match)) return asName(text, match, position, CONFIRMED);
  if (original.startsWith('刀') && text[position.start - 1] === '主') return undefined; // 主刀医生
  const end = titledEnd(text, match);
  if (end) return asName(text, match, { start: position.start, end }, CONFIRMED);
  // 小鱼 of 水电小鱼, as he is called above his messages
  const whole = type === 'name_cn' ? shownWhole(position, names) : undefined;
  if (whole) return asName(text, match, whole, whole.confidence);
  // 交易未成功, where somebody is called 成功
  const isShown =
    (believed.has(original) && isDictionaryWord(original) && !ROLES.includes(original)) ||
    (type === 'name_cn' && isPetName(original));
  const isDoubtful =
    type === 'name_cn' && match.confidence < DOUBTFUL && !isFamiliarName(original) && !isShown;
  if (isDoubtful && !namePlaceTest(original)(text, position)) return undefined;
  const known = names.firstOverlapping(position, (span) => {
    if (spanContains(span, position)) return true;
    if (spanContains(position, span)) return original.length - (span.end - span.start) <= MOST_EXTRA;
    // 安方敬 for 方敬之
    return type === 'name_cn' && Math.min(span.end, position.end) - Math.max(span.start, position.start) > 1;
  });
  // 沙玛曲比: the words around a name tell less than the model where it goes on.
  const goesOn =
    known &&
    known.confidence < SURE &&
    type === 'name_cn' &&
    known.start === position.start &&
    known.end < position.end &&
    (position.end - known.end < 2 || !isDictionaryWord(text.slice(known.end, position.end))) &&
    (!/[\u4e00-\u9fa5]/.test(text.charAt(position.end)) || isFunctionWord(text, position.end));
  if (goesOn) return match;
  // 柴玉明, where friends also call him 玉明
  const isWithSurname =
    known &&
    type === 'name_cn' &&
    known.start > position.start &&
    known.end === position.end &&
    original.length > 2 &&
    isPlausibleShortName(original) &&
    !SENTENCE_SURNAMES.includes(original[0]);
  if (isWithSurname) return match;
  if (known) {
    const name = asName(text, match, known, known.confidence);
    // 客户naseri, typed in haste: no test of its shape would take it for a name.
    return /^[a-z]+$/.test(name.original) ? asIntroduced(name) : name;
  }
  if (type === 'name_cn' && match.confidence >= SURE && givenNames.has(original)) return match;
  if (isShown) return asIntroduced(asName(text, match, position, CONFIRMED));
  return isNoName(match) || isCommonWord(match, believed) ? undefined : match;
}

function asName(text: string, match: PIIMatch, { start, end }: TextSpan, confidence = 0): PIIMatch {
  const { original, meta } = match;
  const name = text.slice(start, end);
  return {
    ...match,
    type: 'name_cn',
    original: name,
    masked: maskNameAfterFirst(name),
    position: { start, end },
    confidence: Math.max(match.confidence, confidence),
    meta: name === original ? meta : { ...meta, boundaryNormalizedFrom: original },
  };
}
