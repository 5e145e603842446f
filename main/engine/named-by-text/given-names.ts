// 闽生 for 陈闽生: friends and families leave the surname out. A given name that is also a word of the language stays, or
// every 建国 and 文明 of a text would be hidden.
import type { PIIMatch } from '../../../src/shared/entities/pii-match.ts';
import { findPatternMatches } from '../../entities/literal-finder.ts';
import { COMPOUND_SURNAMES } from '../../entities/surnames.ts';
import { words } from '../../entities/word-matching.ts';
import type { LongWork } from '../../shell/base/long-work.ts';
import { isDictionaryWord, wordStarts } from '../dictionary.ts';
import { SpanIndex } from '../span-index.ts';
import { nameMatch } from './named-people.ts';

const LEAST_CONFIDENCE = 0.9;
const CONFIDENCE = 0.86;
const REACH = 6;

const NOT_FAMILIAR: ReadonlySet<string> = new Set(
  words(`
    小时 小区 小米 小麦 小康 小花 小路 小包 小满 小雪 小寒 小暑 小计 小于 小都 小全 小广 小原 小水 小云 小双 小平 老师 老年 老成 老家 老公 老大 老乡 老路 老房 老实
  `),
);

function givenNameOf({ type, original, confidence }: PIIMatch): string | undefined {
  if (type !== 'name_cn' || confidence < LEAST_CONFIDENCE || !/^[\u4e00-\u9fa5]{3,4}$/.test(original))
    return undefined;
  const surname = COMPOUND_SURNAMES.includes(original.slice(0, 2)) ? 2 : 1;
  const given = original.slice(surname);
  return given.length === 2 && !isDictionaryWord(given) ? given : undefined;
}

/** 老白 for 白二虎 */
function familiarNamesOf({ type, original, confidence }: PIIMatch): string[] {
  if (type !== 'name_cn' || confidence < LEAST_CONFIDENCE || !/^[\u4e00-\u9fa5]{2,3}$/.test(original))
    return [];
  return ['老', '小'].map((form) => form + original[0]).filter((name) => !NOT_FAMILIAR.has(name));
}

export function* findGivenNames(text: string, matches: readonly PIIMatch[]): LongWork<PIIMatch[]> {
  const given = [
    ...new Set(matches.flatMap((match) => [givenNameOf(match) ?? [], familiarNamesOf(match)].flat())),
  ];
  if (given.length === 0) return [];
  const taken = new SpanIndex();
  for (const { position } of matches) taken.add(position, position);
  const found: PIIMatch[] = [];
  for (const places of findPatternMatches(text, given).values()) {
    yield;
    for (const { start, end } of places) {
      if (taken.overlaps({ start, end }) || !isWordOfItsOwn(text, start, end)) continue;
      found.push(nameMatch(text, { start, end }, CONFIDENCE, 'given_name'));
    }
  }
  return found;
}

/** 大家和我们 holds 家和, but no word begins or ends there. */
function isWordOfItsOwn(text: string, start: number, end: number): boolean {
  const from = Math.max(0, start - REACH);
  const starts = wordStarts(text.slice(from, end + REACH));
  return starts.has(start - from) && starts.has(end - from);
}
