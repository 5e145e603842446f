// 联系了航远的同事, 从航远那边借用: the name model finds the short name of a partner at one place of a report and isn't sure of it.
// Where the text speaks of his people, he is one, and his name is hidden everywhere.

import { isDictionaryWord } from '#main/entities/dictionary.ts';
import { findPatternMatches } from '#main/entities/literal-finder.ts';
import { isPlausibleShortName } from '#main/entities/people/surnames.ts';
import { words } from '#main/entities/word-matching.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { isModelMatch } from '../named-by-text/model-match.ts';
import { orgMatch } from '../named-by-text/named-organisations.ts';
import { shortFormOf } from '../named-by-text/org-short-forms.ts';
import { placesOf, SpanIndex } from '../text/span-index.ts';
import { brandOf, isWholeWord } from './firm-short-names.ts';

const SHORT_NAME = /^[\u4e00-\u9fa5]{2,4}$/;
/** Not 质检人员 nor 测试工程师, whose work is meant. */
const STAFF_BEHIND = /^(?:的(?:同事|工程师|客服|售后)|那边)/;
/** Their products stand in every text, so that only a place that speaks of the firm itself counts. */
const LARGE_FIRM = new RegExp(
  `(?:${words(`
    阿里巴巴 阿里 腾讯 华为 中兴 联想 百度 京东 美团 网易 字节跳动 拼多多 小米 滴滴 大疆 海尔 海信 格力 美的 长虹 国美 苏宁 万科 恒大 碧桂园 万达 顺丰 平安 富士康 比亚迪 吉利 蔚来
    微软 谷歌 苹果 亚马逊 甲骨文 戴尔 惠普 英特尔 高通 三星 索尼 松下 西门子 施耐德 博世
  `).join('|')})`,
  'g',
);
const ALSO_WORDS: ReadonlySet<string> = new Set(words('联想 苹果 小米 平安 三星 滴滴 美的 吉利 长虹'));
/** 催促海尔客服, 长虹人员到场, 海信企业BU, 格力华东大区经理 */
const OF_LARGE_FIRM =
  /^(?:的?(?:客服|同事|工程师|售[前后]|人员|员工|销售(?:经理|代表)|负责人|商务(?:部|经理))|[\u4e00-\u9fa5]{0,4}(?:地区|大区|区域|片区)(?:负责人|经理|总监|总裁)|(?:消费者|运营商|企业|终端|[A-Z]{1,2})?B[GU](?![A-Za-z])|事业[部群])/;
/** 海信电视, 海信M4500: what a party makes says nothing of it. */
const GOODS_BEHIND =
  /^(?:\s?[A-Za-z-]*\d|牌|手机|电脑|笔记本|平板|电视|空调|冰箱|洗衣机|相机|显示器|打印机|服务器|路由器|交换机|汽车|轿车|地图|商店|应用|一下|搜索|百科|网盘|文库|云)/;
const EMPLOYED_BY = /(?:曾任|任职于?|就职于?|供职于?|入职|受雇于)$/;
const REACH = 12;
const FEWEST_PLACES = 2;
const CONFIDENCE = 0.88;

export function findFirmsByStaff(text: string, matches: readonly PIIMatch[]): PIIMatch[] {
  const guesses = matches.filter(
    (match) => match.type === 'org_name' && isModelMatch(match) && SHORT_NAME.test(match.original),
  );
  const names = new Set(guesses.map(({ original }) => original));
  const speaksOfStaff = ({ end }: TextSpan) => STAFF_BEHIND.test(text.slice(end, end + 6));
  const taken = placesOf(matches);
  return [...findPatternMatches(text, [...names])].flatMap(([name, places]) => {
    if (isDictionaryWord(name) || isPlausibleShortName(name)) return [];
    const isWhole = (place: TextSpan) => isWholeWord(text, place);
    if (places.filter(speaksOfStaff).filter(isWhole).length < FEWEST_PLACES) return [];
    return places
      .filter((place) => !taken.overlaps(place) && isWhole(place))
      .map((place) => orgMatch(text, place, CONFIDENCE, { source: 'org_short_form' }));
  });
}

/** The places at which a text speaks of the people or the divisions of a large firm, or of one that it also names in full. */
export function findLargeFirms(text: string, matches: readonly PIIMatch[]): PIIMatch[] {
  const taken = new SpanIndex();
  const inFull = new Set<string>();
  for (const { type, original, position } of matches) {
    taken.add(position, position);
    const brand = type === 'org_name' ? brandOf(original) : undefined;
    if (brand && !ALSO_WORDS.has(brand)) inFull.add(brand);
  }
  return [...text.matchAll(LARGE_FIRM)].flatMap(({ index, 0: name }) => {
    const place = { start: index, end: index + name.length };
    const behind = text.slice(place.end, place.end + REACH);
    const isMeant =
      (inFull.has(name) && !GOODS_BEHIND.test(behind)) ||
      OF_LARGE_FIRM.test(behind) ||
      EMPLOYED_BY.test(text.slice(Math.max(0, index - 4), index));
    if (!isMeant || taken.overlaps(place) || !isWholeWord(text, place)) return [];
    return [orgMatch(text, place, CONFIDENCE, shortFormOf(name))];
  });
}
