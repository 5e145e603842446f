// Brings what the name model found and the people whom the text introduces together. The model often cuts a rare name
// short, takes a word along with it, or calls it an organisation; where the text itself shows the whole name, that counts.

import type { LongWork } from '#main/base/long-work.ts';
import { findPatternMatches } from '#main/entities/literal-finder.ts';
import { isPlausibleShortName, matchSurname } from '#main/entities/people/surnames.ts';
import { isTransliteratedName, soundsAfter } from '#main/entities/people/transliterated-names.ts';
import { BlacklistManager } from '#main/entities/word-lists.ts';
import { endsWithAny, words } from '#main/entities/word-matching.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { isDictionaryWord } from '../text/dictionary.ts';
import { SpanIndex, spanContains } from '../text/span-index.ts';
import { isFunctionWord, personNameEnd } from '../validators/name-span.ts';
import { maskNameAfterFirst } from '../validators/person-name.ts';
import { isModelMatch } from './model-match.ts';
import { findShorterNames, SENTENCE_SURNAMES } from './named-people.ts';
import { leadingRoleLength, mayBeginName, ROLES } from './person-roles.ts';

const ORG_ENDINGS = words(`
  公司 集团 银行 支行 分行 法院 检察院 公安局 派出所 学校 大学 学院 医院 事务所 委员会 中心 研究院 研究所 协会 厂 局 厅 院 所 社 店 行 部
  馆 队 科技 商贸 集团 餐厅 酒店 园
`);
/** From here on a model's name also stands for its other places. */
const SURE = 0.9;
const MOST_SOUNDS = 3;
/** What a name gets whose surname and length agree with the words around it, however unsure the model was. */
const CONFIRMED = 0.87;
/** More than this beside a known name is a text of its own. */
const MOST_EXTRA = 3;

interface KnownName extends TextSpan {
  confidence: number;
}

export function* settleNameBoundaries(
  text: string,
  matches: readonly PIIMatch[],
  people: readonly PIIMatch[],
): LongWork<PIIMatch[]> {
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
    matches.filter(({ type }) => type === 'name_cn').map(({ original }) => original),
  );
  yield;
  for (const { original } of recognised) {
    const name = shorterNames.get(original) ?? original;
    certainty.set(name, certainty.get(name) ?? CONFIRMED);
  }
  // Of two names at one place the surer one counts, then the longer: 向阳 for 向阳辩.
  const names = [...certainty.keys()].sort(
    (a, b) => certainty.get(b)! - certainty.get(a)! || b.length - a.length,
  );
  const places = new SpanIndex<KnownName>();
  for (const [name, occurrences] of findPatternMatches(text, names)) {
    for (const { start, end } of occurrences) {
      places.add({ start, end }, { start, end, confidence: certainty.get(name)! });
    }
  }
  const settled: PIIMatch[] = [];
  for (const match of matches) {
    const shorter = match.type === 'name_cn' ? shorterNames.get(match.original) : undefined;
    const { start } = match.position;
    const placed =
      shorter === undefined
        ? settle(text, match, places)
        : asName(text, match, { start, end: start + shorter.length }, CONFIRMED);
    if (placed) settled.push(placed);
    yield;
  }
  const taken = new SpanIndex();
  for (const { position } of settled) taken.add(position, position);
  // The surest of several findings at one place
  for (const person of people.toSorted((a, b) => b.confidence - a.confidence)) {
    if (taken.overlaps(person.position)) continue;
    taken.add(person.position, person.position);
    settled.push(person);
  }
  return settled;
}

// 从屋里拿出
const PLACE_IN_SENTENCE = /^(?:[屋家手村店厂城]里|[门路]口|[楼地]下|[楼身]上)/;

/** 传真, 核桃: the model alone calls it a name. */
function isCommonWord({ type, original }: PIIMatch): boolean {
  return type === 'name_cn' && matchSurname(original, 'full') === undefined && isDictionaryWord(original);
}

/** 麻醉师, 花岗岩, 屋里拿: no word around it makes a name of this. */
function isNoName({ type, original, confidence }: PIIMatch): boolean {
  if (type !== 'name_cn') return false;
  const isLongWord = original.length > 2 && confidence < SURE && isDictionaryWord(original);
  return isLongWord || ROLES.includes(original) || PLACE_IN_SENTENCE.test(original);
}

function settle(text: string, match: PIIMatch, names: SpanIndex<KnownName>): PIIMatch | undefined {
  const { type, original, position } = match;
  if (!isModelMatch(match) || (type !== 'name_cn' && type !== 'org_name')) return match;
  if (type === 'org_name' && endsWithAny(original, ORG_ENDINGS)) return match;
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
  if (known) return asName(text, match, known, known.confidence);
  if (isNoName(match)) return undefined;
  const span = refit(text, match);
  if (!span) return isCommonWord(match) ? undefined : match;
  // 花岗 + 岩, 戴眼 + 镜
  const name = text.slice(span.start, span.end);
  const isWord = name.length > 2 && match.confidence < SURE && isDictionaryWord(name);
  if (isWord || BlacklistManager.getInstance().isNameBlacklisted(name)) return undefined;
  const isFullName = span.end - span.start > 2 && isPlausibleShortName(name);
  return asName(text, match, span, isFullName ? CONFIRMED : 0);
}

/** The span that the words around a model's name give it: 金大力 for 司机金, 江河 for 江河也. */
function refit(text: string, { type, original, position }: PIIMatch): TextSpan | undefined {
  if (!/^[\u4e00-\u9fa5]{1,9}$/.test(original)) return undefined;
  if (
    (original.length > 1 && matchSurname(original, 'full') === undefined) ||
    isTransliteratedName(original)
  ) {
    const sounds = position.end + soundsAfter(text, position.end, MOST_SOUNDS);
    const span = { start: position.start, end: sounds };
    if (isTransliteratedName(text.slice(span.start, span.end))) return span;
  }
  if (original.length > 5) return undefined;
  const interjection = /[啊呀吧呢哦哎]$/.exec(original)?.[0].length ?? 0;
  if (interjection > 0 && original.length > 2)
    return { start: position.start, end: position.end - interjection };
  const tail = strayTail(text, original, position);
  if (tail > 0) return { start: position.start, end: position.end - tail };
  let start = position.start + (leadingRoleLength(original) || leadingPreposition(text, position));
  const isWithoutSurname =
    start === position.start &&
    original.length <= 2 &&
    start > 0 &&
    mayBeginName(text, start - 1) &&
    matchSurname(text[start - 1], 'full') &&
    personNameEnd(text, start - 1) === position.end;
  if (isWithoutSurname) start -= 1;
  const end = personNameEnd(text, start);
  if (end === undefined || end === start + 1) return undefined;
  // 沙玛曲比 is no 沙玛曲, but 刘姐那边 is 刘姐
  if (end < position.end && !isFunctionWord(text, end)) return undefined;
  // 税国强 as an organisation
  if (type === 'org_name') {
    const name = text.slice(start, end);
    const isRefused = isDictionaryWord(name) || BlacklistManager.getInstance().isNameBlacklisted(name);
    const isName = end === position.end && isPlausibleShortName(name) && !isRefused;
    return isName ? { start, end } : undefined;
  }
  return { start, end };
}

/** 牛耕多次, 田中禾家被盗: a word that the model took along. */
function strayTail(text: string, name: string, { end }: TextSpan): number {
  // 耿直会在周五
  if (name.length === 3 && /[会去没才就]$/.test(name)) return 1;
  if (name.length < 4 || matchSurname(name, 'full')?.length !== 1) return 0;
  if (isDictionaryWord(name.slice(-2))) return 2;
  return isFunctionWord(text, end - 1) ? 1 : 0;
}

/** 据余味反映 */
function leadingPreposition(text: string, { start, end }: TextSpan): number {
  const leads = /[据由向与和经被对给找]/.test(text.charAt(start)) && personNameEnd(text, start + 1) === end;
  return leads && end - start > 2 ? 1 : 0;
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
