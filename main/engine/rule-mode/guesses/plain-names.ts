// 我和李响商量过了: no role and no label says that this is a name, but a surname stands there with one or two characters that
// make no word, and words begin and end around them.

import { nameMatch } from '#main/engine/names/matches.ts';
import { personNameEnd } from '#main/engine/validators/name-span.ts';
import { wordsOf } from '#main/entities/dictionary.ts';
import { matchSurname } from '#main/entities/people/surnames.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import type { LongWork } from '#shared/long-work.ts';
import { isName } from './name-shapes.ts';

const CONFIDENCE = 0.86;
const WINDOW = 10;

/** Surnames that more often begin another word, or are one. */
const ALSO_WORDS =
  '税劳滑铁银盘锁鱼元时于和常花水云平费何方任余安章乐金华齐毕倪卜穆严汤伍康史俞薛纪段程成' +
  '向经应全能从有相关同须别单都空连通支管解公充随依降初原达补占种起但望居终暨明计伏成干左山车全班仰暴司印怀双长后红权益法福言付兰门智么种字家国文广东沙养年海镇晓阿刀衣青普木源万里高白';
const PLACE =
  /(?<=^|[\s，。；、：:“（(和请让叫跟找给由向对与把被到同替帮是人员长师友])(?=[\u4e00-\u9fa5]{2})/gm;

export function* findPlainNames(text: string): LongWork<PIIMatch[]> {
  const found: PIIMatch[] = [];
  for (const { index: start } of text.matchAll(PLACE)) {
    if (ALSO_WORDS.includes(text[start]) || !matchSurname(text[start], 'full')) continue;
    yield;
    const end = personNameEnd(text, start);
    // 代书人： is a label.
    if (end === undefined || end - start > 3 || /[：:]/.test(text.charAt(end))) continue;
    const parts = wordsOf(text.slice(start, start + WINDOW));
    const standsAlone = parts.slice(0, end - start).every(({ word }) => word.length === 1);
    if (standsAlone && isName(text.slice(start, end))) {
      found.push(nameMatch(text, { start, end }, CONFIDENCE, 'plain_name'));
    }
  }
  return found;
}
