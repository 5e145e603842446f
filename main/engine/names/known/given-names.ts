// 闽生 for 陈闽生: friends and families leave the surname out. A given name that is also a word of the language stays, or
// every 建国 and 文明 of a text would be hidden.

import { SpanIndex } from '#main/engine/text/span-index.ts';
import { isFunctionWord } from '#main/engine/validators/name-span.ts';
import { isDictionaryWord } from '#main/entities/dictionary.ts';
import { isSureFinding } from '#main/entities/matches/sure-finding.ts';
import { matchSurname, type SurnameMode } from '#main/entities/people/surnames.ts';
import { isWholeWord, namePlaceTest, repeatedNameTest } from '#main/entities/people/word-names.ts';
import { words } from '#main/entities/word-matching.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { findPatternMatches } from '#shared/literal-finder.ts';
import type { LongWork } from '#shared/long-work.ts';
import { isModelMatch, nameMatch } from '../matches.ts';
import { TITLES } from '../roles.ts';

const LEAST_CONFIDENCE = 0.9;
/** Enough where the given name can be nothing else. */
const LEAST_FOR_RARE = 0.87;
const CONFIDENCE = 0.86;
/** Too little to hide the word wherever else the text holds it. */
const CALLED_CONFIDENCE = 0.84;

const NOT_FAMILIAR: ReadonlySet<string> = new Set(
  words(`
    小时 小区 小米 小麦 小康 小花 小路 小包 小满 小雪 小寒 小暑 小计 小于 小都 小全 小广 小原 小水 小云 小双 小平 老师 老年 老成 老家 老公 老大 老乡 老路 老房 老实 刚刚 常常 明明 天天 好好 多多 星星 人人 家家 年年 点点 往往 渐渐 仅仅
  `),
);

export function givenNameOf({ type, original, confidence }: PIIMatch): string | undefined {
  if (type !== 'name_cn' || !/^[\u4e00-\u9fa5]{3,4}$/.test(original)) return undefined;
  const surname = matchSurname(original, 'full')?.length ?? 1;
  const given = original.slice(surname);
  // 黎园长
  if (TITLES.includes(given)) return undefined;
  const least = isOnlyName(given) ? LEAST_FOR_RARE : LEAST_CONFIDENCE;
  // 任收取: the model took a verb along.
  return given.length === 2 && confidence >= least && !isFunctionWord(given, 0) ? given : undefined;
}

/** 老刘, 小王; with all surnames 小巢 too, where something else says that somebody is named. */
export function isFamiliarName(text: string, surnames: SurnameMode = 'conservative'): boolean {
  return /^[老小].$/.test(text) && matchSurname(text[1], surnames) !== undefined && !NOT_FAMILIAR.has(text);
}

/** 小梅 is a word of the dictionary, and nothing but a name. */
function isOnlyName(given: string): boolean {
  return (
    !isDictionaryWord(given) ||
    isFamiliarName(given) ||
    (/^[小阿]|^(.)\1$/.test(given) && !NOT_FAMILIAR.has(given))
  );
}

// 建国叔, 知礼先生, 东风当面点的钱: only a person is called or acts like this.
const CALLED =
  /^(?:先生|女士|[叔哥姐嫂伯婶爷姨](?![\u4e00-\u9fa5]?[妹弟])|兄(?!弟)|家[里中]|说(?![明法服])|问(?!题)|答应|当面|当场|亲自|是[我你他她](?:老乡|同|朋友|邻居|亲|[哥弟姐妹叔舅])|告诉|拿出|拿着|给我|让我|叫我|找我|他[哥弟姐妹爸妈]|的?(?:老婆|媳妇|老公|妻子|丈夫|电话|手机|微信))/;

/** 老白 for 白二虎 */
export function familiarNamesOf({ type, original, confidence }: PIIMatch): string[] {
  if (type !== 'name_cn' || confidence < LEAST_CONFIDENCE || !/^[\u4e00-\u9fa5]{2,3}$/.test(original))
    return [];
  return ['老', '小'].map((form) => form + original[0]).filter((name) => !NOT_FAMILIAR.has(name));
}

/** Of somebody whom the model only guesses no other form is looked for. */
const isSeed = (match: PIIMatch): boolean =>
  !isModelMatch(match) || isSureFinding(match) || match.meta.ner?.introduced === true;

export function* findGivenNames(text: string, matches: readonly PIIMatch[]): LongWork<PIIMatch[]> {
  const given = [
    ...new Set(
      matches.filter(isSeed).flatMap((match) => [givenNameOf(match) ?? [], familiarNamesOf(match)].flat()),
    ),
  ];
  if (given.length === 0) return [];
  const taken = new SpanIndex();
  const fullNames = new Set<string>();
  for (const { type, original, position } of matches) {
    taken.add(position, position);
    if (type === 'name_cn') fullNames.add(original);
  }
  const found: PIIMatch[] = [];
  const isCalledAt = (end: number) => CALLED.test(text.slice(end, end + 4));
  for (const [name, places] of findPatternMatches(text, given)) {
    yield;
    const isUsed = !isOnlyName(name) && places.some(({ end }) => isCalledAt(end));
    const isNamePlace = namePlaceTest(name);
    const meansPerson = repeatedNameTest(name, text, places);
    for (const { pattern, start: givenStart, end } of places) {
      // 茲委託黃偉文律師: hiding 偉文 alone would leave the surname readable.
      const surname = [2, 1].find((length) =>
        fullNames.has(text.slice(Math.max(0, givenStart - length), end)),
      );
      const start = givenStart - (surname ?? 0);
      const isCalled = isCalledAt(end);
      // 茂森 is a word to the dictionary, but the model saw somebody of that name.
      const isPerson = () =>
        (fullNames.has(pattern) && meansPerson(text, { start, end })) ||
        // 请与知礼联系, where 知礼先生 is written as well
        (isUsed && isNamePlace(text, { start, end }));
      if (taken.overlaps({ start, end }) || !(isCalled || isOnlyName(pattern) || isPerson())) continue;
      if (!isCalled && !isWordOfItsOwn(text, start, end)) continue;
      found.push(
        nameMatch(text, { start, end }, isOnlyName(pattern) ? CONFIDENCE : CALLED_CONFIDENCE, 'given_name'),
      );
    }
  }
  return found;
}

/** 大家和我们 holds 家和, but no word begins or ends there. */
export function isWordOfItsOwn(text: string, start: number, end: number): boolean {
  // 答：正华在外地
  if (!/[\u4e00-\u9fa5]/.test(text.charAt(start - 1)) && isFunctionWord(text, end)) return true;
  return isWholeWord(text, { start, end });
}
