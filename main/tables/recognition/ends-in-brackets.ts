// 凤仪酒店(澄江大道店) and 苕岚路205号(青禾大学对面): the engine stops before the bracket, which tells the place as well, and
// before the branch in 凤仪酒店-东门店. Behind
// 学院路3号楼6层青禾出版社 it no longer sees where the firm begins.
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { GOODS } from './header-fields.ts';
import { type RecognitionChunk, spanAround } from './recognition-chunks.ts';
import type { RecognitionSpan } from './recognition-text.ts';
import { isPersonsName } from './sheet-structure.ts';
import { tableMatch } from './table-match.ts';

/** (西桥店), (澄江大道), but not (已注销) */
const BRANCH = /^\s*[（(][^（）()]{1,24}(?:[店路街巷道站城口园院楼区港]|大厦|中心|广场|[商市]场)[）)]/u;
/** 凤仪酒店-东门店, 三公里-直营店 */
const BRANCH_BEHIND_DASH = /^\s*[-－–—_]\s*[\p{Script=Han}\d]{1,10}店(?=\s*$|[\s，。,；;、（(])/u;
/** (近青禾广场), (青禾大学南门对面), (青禾小区旁,云舟饭店旁), (原青禾村部) */
const NEARBY =
  /^\s*[（(](?:[近靠临邻][^（）()]{2,40}|[^（）()]{2,40}(?:[旁侧内后前]边?|对面|隔壁|附近|楼[上下]|[店厦场城园苑村路街巷口站院校门楼心堤桥]|国道|[省县]道)|原(?![因价])[^（）()]{2,30}[部厂址院楼处所校])[）)]/u;
const OPENS = /[（(]$/;
/** 云舟小店（ of 云舟小店（青禾超市） */
const REST_IN_BRACKETS = /^[^（）()]{1,24}[）)]/;
const IN_BRACKETS = /[（(][^（）()]+$/;
const CLOSES = /^[）)]/;
/** 悦居512: a house by its number; 青禾2024 says when. */
const NUMBER_OF_HOUSE = /^(?!(?:19|20)\d\d)\d{2,4}\s*$/;
/** 禾云禾（东门店） is a shop, though somebody may be called 禾云禾. */
const SHOP_BEHIND = /^\s*[（(][^（）()]{2,24}店[）)]\s*$/;
const IN_HAN = /^\p{Script=Han}{2,6}$/u;
const FIRM_BEHIND =
  /^\p{Script=Han}{2,20}(?:公司|集团|中心|事务所|出版社|工作室|商[行场店]|[店厂社馆])(?=$|[\s，。,；;、])/u;

const BEHIND: Readonly<Record<string, readonly RegExp[]>> = {
  org_name: [BRANCH, BRANCH_BEHIND_DASH],
  address: [NEARBY],
  name_cn: [],
};

export function withEndsInBrackets(
  { text, spans }: RecognitionChunk,
  findings: readonly PIIMatch[],
): PIIMatch[] {
  return findings.flatMap((match) => {
    const { start, end } = match.position;
    const behind = match.type in BEHIND ? spanAround(spans, match.position) : undefined;
    if (behind?.target !== 'value' || end >= behind.end) return match;
    // Of 苕岚路(云岭大堤) the engine may have taken the bracket along.
    const from = match.type === 'address' && OPENS.test(match.original) ? end - 1 : end;
    const rest = text.slice(from, behind.end);
    const more = Math.max(
      ...BEHIND[match.type].map((pattern) => pattern.exec(rest)?.[0].length ?? 0),
      match.type === 'org_name' && OPENS.test(match.original)
        ? (REST_IN_BRACKETS.exec(rest)?.[0].length ?? 0)
        : 0,
      match.type === 'address' && IN_BRACKETS.test(match.original) && CLOSES.test(rest) ? 1 : 0,
      isHouse(behind, match) ? (NUMBER_OF_HOUSE.exec(rest)?.[0].trimEnd().length ?? 0) : 0,
    );
    if (more > 0)
      return { ...match, original: text.slice(start, from + more), position: { start, end: from + more } };
    if (isShop(behind, match, rest)) {
      const whole = { start, end: end + rest.trimEnd().length };
      // Whoever looks for people alone still finds 林晓舟 in it.
      return [tableMatch('org_name', text.slice(whole.start, whole.end), whole), match];
    }
    const original = match.type === 'address' && FIRM_BEHIND.exec(rest)?.[0];
    if (!original) return match;
    const position = { start: end, end: end + original.length };
    return [match, tableMatch('org_name', original, position)];
  });
}

/** Where nothing else stands in the cell, and neither a series of goods nor somebody is meant */
const isHouse = (span: RecognitionSpan, { type, original, position }: PIIMatch): boolean =>
  (type === 'org_name' || (type === 'name_cn' && !isPersonsName(original))) &&
  span.isUnderHeader &&
  !span.isGoods &&
  span.field !== GOODS &&
  span.field !== '产品名称' &&
  position.start === span.start &&
  IN_HAN.test(original);

const PEOPLE: readonly (string | undefined)[] = ['姓名', '当事人'];

const isShop = (span: RecognitionSpan, { type, position }: PIIMatch, rest: string): boolean =>
  type === 'name_cn' &&
  span.isUnderHeader &&
  !PEOPLE.includes(span.field) &&
  position.start === span.start &&
  SHOP_BEHIND.test(rest);
