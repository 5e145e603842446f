// 林晓舟(linx88)主讲, and later 由linx88提供: a text that names somebody with his log-in calls him by it from then on.

import { isDictionaryWord } from '#main/entities/dictionary.ts';
import { findPatternMatches } from '#main/entities/literal-finder.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { placesOf } from '../text/span-index.ts';
import { textAround } from '../text/text-windows.ts';
import { isProgram } from '../validators/org-noise.ts';

/** One word in small letters */
const LOG_IN = /\s?[（(]\s?@?(?<name>[a-z][a-z\d]{3,15}(?:[_.-][a-z\d]{1,15}){0,2})(?=\s?[)）])/y;
/** What somebody does, plays, speaks or writes programs in, where he stands on a picture, or how he takes part */
const NO_LOG_IN =
  /^(?:wife|husband|mother|father|daughter|brother|sister|(?:boy|girl)friend|single|nurse|doctor|lawyer|driver|accountant|treasurer|guitar|bass|drums?|vocals?|piano|violin|goalkeeper|forward|defender|lecture|keynote|poster|panel|workshop|vegetarian|vegan|english|japanese|chinese|french|german|korean|rust|swift|kotlin|scala|flutter|spring|beijing|shanghai|guangzhou|shenzhen|hangzhou|left|right|middle|center|front|back|first|second|third|last|male|female|chair(?:man)?|host|guest|speaker|author|editor|leader|member|captain|coach|mentor|owner|tester|developer|designer?|manager|director|engineer|teacher|student|intern|staff|admin|user|founder|advis[eo]r|reviewer|volunteer|assistant|secretary|frontend|backend|mobile|test(?:ing)?|product|project|sales|market(?:ing)?|finance|legal|remote|online|offline|absent|leave|done|todo|unknown|former|wechat|email|phone|team|plaintiff|defendant|witness|buyer|seller|tenant|landlord|cousin|uncle|friend|classmate|colleague|neighbou?r|foreman|cashier|carpenter|singer|dancer|actor|actress|painter|plumber|chef|waiter|waitress|pilot|farmer|worker|journalist|photographer|translator|interpreter|overseas|tensor|matrix|vector)$/;
/** Approved, ongoing, but not wangming */
const LIKE_ENGLISH =
  /(?:ly|ed|tion|ment|able|ful|[aeogkrsvwcfhz]ing)$|^(?:pending|urgent|busy|sick|sponsor|waiting)$/;
/** 方差(variance) and 张量(tensor) look alike, and the model isn't sure of them. */
const LIKELY_PERSON = 0.87;
const IS_NO_WORD = /[\d_]/;
/** 由linx提供, linx回答说: here a word can only be somebody; 状态为pending is none. */
const NAMES_HIM =
  /[由跟找问@] ?⟦|⟧ ?[也都已会]?(?:提[供到出]|解[答释]|回[复答]|说(?!明)|表示|介绍|分享|认为|建议|引入|演示)/;
const REACH = 4;
/** With the lower one, no other place is masked. */
const CONFIDENCE = { everywhere: 0.88, here: 0.78 };

export function findLogIns(text: string, matches: readonly PIIMatch[]): PIIMatch[] {
  const taken = placesOf(matches);
  const found = matches.flatMap(({ type, original, position: { end }, confidence }) => {
    if (type !== 'name_cn' || confidence < LIKELY_PERSON || !/[\u4e00-\u9fa5]$/.test(original)) return [];
    LOG_IN.lastIndex = end;
    const name = LOG_IN.exec(text)?.groups?.name;
    if (!name || NO_LOG_IN.test(name) || isProgram(name) || isDictionaryWord(original)) return [];
    const position = { start: LOG_IN.lastIndex - name.length, end: LOG_IN.lastIndex };
    return taken.overlaps(position) ? [] : { name, position };
  });
  if (found.length === 0) return [];
  const places = findPatternMatches(
    text,
    found.map(({ name }) => name),
  );
  const namesHim = ({ start, end }: TextSpan) =>
    NAMES_HIM.test(`${text.slice(Math.max(0, start - REACH), start)}⟦⟧${text.slice(end, end + REACH)}`);
  // Asked once of each: a chat has his log-in over every message.
  const known = new Set(
    [...places].flatMap(([name, spans]) => (IS_NO_WORD.test(name) || spans.some(namesHim) ? name : [])),
  );
  return found.flatMap(({ name, position }): PIIMatch[] | PIIMatch => {
    const isKnown = known.has(name);
    if (!isKnown && LIKE_ENGLISH.test(name)) return [];
    return {
      type: 'wechat_id',
      original: name,
      masked: '****',
      position,
      confidence: isKnown ? CONFIDENCE.everywhere : CONFIDENCE.here,
      context: textAround(text, position.start, position.end, 20),
      meta: { source: 'nickname' },
    };
  });
}
