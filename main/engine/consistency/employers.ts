// 我在智能星空工作已经三年了: who resigns or applies names his employer in passing, and many a firm is called by common words. So does who
// tells where he went to school: 在青溪读高中.

import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { orgMatch } from '../named-by-text/named-organisations.ts';
import { BEGINS_WITH_REGION } from '../named-by-text/org-name-start.ts';
import { shortFormOf } from '../named-by-text/org-short-forms.ts';
import { placesOf } from '../text/span-index.ts';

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

export function findEmployers(text: string, matches: readonly PIIMatch[]): PIIMatch[] {
  const named = [
    ...[...text.matchAll(WORKS_AT)].filter(({ 0: name }) => !NO_EMPLOYER.test(name)),
    ...[...text.matchAll(LEARNS_AT)].filter(({ 0: name }) => !NO_SCHOOL.test(name)),
  ].filter(({ 0: name }) => !POINTS_TO.test(name) && !BEGINS_WITH_REGION.test(name));
  if (named.length === 0) return [];
  const taken = placesOf(matches);
  return named.flatMap(({ 0: name, index }) => {
    const place = { start: index, end: index + name.length };
    return taken.overlaps(place) ? [] : orgMatch(text, place, CONFIDENCE, shortFormOf(name));
  });
}
