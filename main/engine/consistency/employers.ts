// 我在智能星空工作已经三年了: who resigns or applies names his employer in passing, and many a firm is called by common words. So does who
// tells where he went to school: 在青溪读高中.

import { isDictionaryWord } from '#main/entities/dictionary.ts';
import { findPatternMatches } from '#main/entities/literal-finder.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { isProperName, orgMatch } from '../named-by-text/named-organisations.ts';
import { BEGINS_WITH_REGION } from '../named-by-text/org-name-start.ts';
import { shortFormOf } from '../named-by-text/org-short-forms.ts';
import { placesOf } from '../text/span-index.ts';
import { employersInResume } from './resume-employers.ts';

const WORKS_AT =
  /(?<=(?:我|本人)[^，。；\n]{0,4}在)(?<name>[\u4e00-\u9fa5A-Za-z]{3,8}?)(?=(?:工作|任职|上班|实习)(?:了|已|将?近|快|满|的?[这那两三四五六七八九十几\d]|期间|至今|以来))/g;
/** 贵公司, 一家外企, 不同岗位; 从事法务 */
const POINTS_TO =
  /^(?:[贵本该我你他她这那此其某各每几两一同]|不同|全[国球]|多[个家]|原|新|外[地面国]|国[内外]|[农乡]村|现在|目前|职|从事|负责|参加|参与|担任|办理)/;
/** 销售一线, 财务部, 外贸行业, 人力资源: where or in what one works; 家里 */
const NO_EMPLOYER =
  /(?:公司|单位|部门?|岗位?|行业|领域|系统|一线|基层|机关|政府|车间|工地|方面|管理|研发|营销|销售|设计|开发|资源|学校|医院|工厂|企业|城市|地方|老家|环境|团队|职位|期间|[里中上下内外边面旁处科室组班队线省市区县镇乡村])$/;
const LEARNS_AT =
  /(?<=(?<![正现还仍实存潜])在)(?<name>[\u4e00-\u9fa5]{2,10}?)(?=(?:就?读|念)(?:小学|初中|高中|中专|技校|大专|大学|本科))/g;
/** 在县城读高中, 在外婆家读小学, 在母亲的支持下读大学 */
const NO_SCHOOL =
  /[的了过]|^(?:一[起块边]|继续|努力|认真|刻苦|[国海境][内外]|外[地省市国]|异[地国乡]|[本当]地|老家|农村|乡下|城[里市]|重点|普通|寄宿|[私公]立|民办)|(?:学校|期间|身边|部队|[儿女孩]子|女儿|小孩|[哥弟姐妹]|婚生[子女])$|[家里上下外内后时前旁侧省市区县镇乡村城]$/;
const CONFIDENCE = 0.88;
/** 与同事在砺岚共事, 投入砺岚的建设, 为砺岚的发展添砖加瓦: so who resigns takes his leave of a firm that he never names in full. */
const TAKES_LEAVE = /辞职|离职/;
const SERVED =
  /(?<=(?:同[事仁]们?|领导|大家|伙伴们?)在|投[入身]到?|为)(?<name>[\u4e00-\u9fa5]{2,4}?)(?=(?:相遇|相识|共事)|的?(?:建设|发展|未来|明天)(?:[和中，。]|添砖|做|作|贡献|出一份力))/g;

/** 为敝司的发展, 投入党和国家的建设 */
const NOT_SERVED = /^[敝弊咱]|国家$/;

/** A name stands in several such places, and is no word: 为祖国的发展, 投入家乡的建设. */
function servedFirms(text: string): TextSpan[] {
  if (!TAKES_LEAVE.test(text)) return [];
  const names = [...text.matchAll(SERVED)].map(({ 0: name }) => name);
  const isFirm = (name: string) =>
    names.indexOf(name) !== names.lastIndexOf(name) &&
    !isDictionaryWord(name) &&
    isProperName(name) &&
    ![NO_EMPLOYER, POINTS_TO, NOT_SERVED, BEGINS_WITH_REGION].some((other) => other.test(name));
  return [...findPatternMatches(text, [...new Set(names)].filter(isFirm)).values()].flat();
}

export function findEmployers(text: string, matches: readonly PIIMatch[]): PIIMatch[] {
  const named = [
    ...[...text.matchAll(WORKS_AT)].filter(({ 0: name }) => !NO_EMPLOYER.test(name)),
    ...[...text.matchAll(LEARNS_AT)].filter(({ 0: name }) => !NO_SCHOOL.test(name)),
  ].filter(({ 0: name }) => !POINTS_TO.test(name) && !BEGINS_WITH_REGION.test(name));
  const places = [
    ...named.map(({ 0: name, index }) => ({ start: index, end: index + name.length })),
    ...servedFirms(text),
    ...employersInResume(text),
  ];
  if (places.length === 0) return [];
  const taken = placesOf(matches);
  return places.flatMap((place) =>
    taken.overlaps(place)
      ? []
      : orgMatch(text, place, CONFIDENCE, shortFormOf(text.slice(place.start, place.end))),
  );
}
