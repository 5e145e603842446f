// 桂岭雅苑漏水, where 海桐路27弄桂岭雅苑三期 is an address: estates are called by any words, and alone the name model passes over some.

import { isDictionaryWord } from '#main/entities/dictionary.ts';
import { findPatternMatches } from '#main/entities/literal-finder.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { maskAddressByRegion } from '#shared/entities/type-masks.ts';
import { orgMatch } from '../named-by-text/named-organisations.ts';
import { shortFormOf } from '../named-by-text/org-short-forms.ts';
import { isInsideWord } from './road-words.ts';
import { withWholeFindings } from './whole-findings.ts';

/** Neither 学生公寓 nor 住宅小区 is a name. */
const BEHIND_NUMBER =
  /\d[弄号](?<name>(?!(?:学生|教师|职工|员工|人才|青年|单身|老年|家属|安置|居民|住宅|商品房|商住|封闭式?|高层|高[档级]|普通|商务|酒店式?|服务式|联排|独[栋立]|叠[拼加]|双拼|花园式?)(?:公寓|小区|新村|别墅))[\u4e00-\u9fa5]{2,8}?(?:小区|花园|家园|公寓|新村|华庭|豪庭|雅居|[苑邸墅郡轩]))(?![\u4e00-\u9fa5]{0,2}[路街巷]|[内里外旁])/;
const NAMED_BUILDING =
  '(?<name>(?!(?:人民|市民|中[心央]|城市|生活|美食|门诊|住院|住宅|文化|火?车站|政府|行政|办公|综合|教学|商业|商务|购物|体育|音乐|休闲|科技|时代|新?世纪|国际|创[业新]|金融|财富|电子|信息)(?:广场|大厦))(?:(?![省市区县镇乡村路街道号的])[\\u4e00-\\u9fa5]){2,6}?(?:广场|大厦|商厦))(?![\\u4e00-\\u9fa5]{0,2}[路街巷]|[内里外旁舞])';
/** 青禾区的桂岭广场, 海桐路3号桂岭大厦, but not 人民广场 */
const BUILDING = new RegExp(`(?:[市区县镇]的?|\\d号)${NAMED_BUILDING}`);
/** The address may end before it: 青禾区 + 的桂岭广场, but not 的大型广场 */
const BUILDING_OF_PLACE = new RegExp(
  `^的(?!大型|高[档端层]|[著知]名|标志|地标|新建|[最某各]|[一几][座栋处个家幢])${NAMED_BUILDING}`,
);
/** 海桐路3号203室 + (桂岭办公楼), but neither (原办公楼) nor (3号楼) */
const BUILDING_BEHIND =
  /^\s?[（(](?<name>(?!(?:原|[新老旧主副东南西北中裙]|第?[\dA-Z一二三四五六七八九十]+[号栋幢]?|办公|行政|教学|科研|综合|宿舍|公寓|住宅|居民|商[务业住铺]|写字|厂房|门诊|住院|服务|研发|人民|市民|购物|家属|学生|职工|政府|机关|临街|[高多]层)+(?:[大小]?楼|大厦|广场|小区))[\u4e00-\u9fa5A-Za-z]{2,8}(?:办公楼|写字楼|商务楼|大楼|大厦|广场|小区|花园))[）)]/;
/** 桂岭110kV变电站 of 桂岭110kV变电站站区, which the name of the project holds as well */
const PLANT =
  /^(?<name>(?![新扩改]建|[本该原现]|城[市区镇乡]|县城|乡镇|农村|[工农]业|生活|项目|工程|[甲乙]方|业主)[\u4e00-\u9fa5]{2,10}(?:\d{2,4} ?(?:kV|千伏))?(?:变电站|换流站|开关站|升压站|水电站|光伏电站|风电场|泵站|水厂|污水处理厂|发?电厂|水库))(?:[站厂场库]区|[站厂场库]?内|(?:施工)?现场)$/i;
/** 沙溪河 of 云岭县青河村沙溪河水面, but neither 人工湖 nor 养鱼塘 */
const WATER =
  /[村镇乡](?<name>(?![东西南北上下内外旁]|人工|景观|生态|集体|养[鱼殖]|[蓄污排]水|氧化|沉淀|灌溉|护城)[\u4e00-\u9fa5]{2}[河湖溪塘])(?=水[面域]|[段约\d]|$)/;
/** 海桐路 of 云岭区海桐路27号, also in 海桐路校区 */
const ROAD =
  /[市区县镇](?<name>(?!步行|商业|美食|[新老]街)(?:(?![省市区县镇乡村号])[\u4e00-\u9fa5]){2,4}(?<![公铁道马])(?:大道|大街|[路街]))\d+[号弄]/;
/** 海桐路3号(原办公楼) + 或云岭县粮站大院三楼: a second address under the same label, but neither 合同履行地人民法院 nor 身份证号 */
const OTHER_ADDRESS =
  /^(?:\s?[（(][^（）()\n]{2,20})?[）)]?[* ]{0,3}或者?[* ]{0,3}(?<name>(?:(?!指定|约定|其[他它]|附近|[的方])[\u4e00-\u9fa5\dA-Za-z]){4,30}(?:[楼层室]|[\d一二三四五六七八九十]号|(?:[东西南北大小]|家属|宿舍|四合)院|大厦|广场))(?=[\s，。；,;|]|$)/;
/** 柳溪动漫产业园建 + ⏎设项目一期3.4期C12幢5层6、8号: so a full line goes on, and its 3. begins no clause. */
const NEXT_LINE =
  /^\r?\n[\u4e00-\u9fa5]{0,10}(?:[一二三四五六七八九十]|\d{1,2}(?:\.\d{1,2})?)期(?:\d{1,2}(?:\.\d{1,2})?期)?(?:[A-Z]?\d{1,4}(?:号楼|单元|[栋幢座层楼号室])){1,4}(?:\d{1,4}(?:、\d{1,4}){0,6}[号室])?/;
const FULL_LINE = /[^\n]{24}$/;
/** 青禾镇沐岚湾、桂岭及青河 of 青州县青禾镇沐岚湾、桂岭及青河, which a title names without its county */
const VILLAGES =
  /[市区县](?<name>[\u4e00-\u9fa5]{1,4}[镇乡][\u4e00-\u9fa5]{2,6}(?:[、和及与][\u4e00-\u9fa5]{2,6}){1,8})$/;
/** 沐岚湾、桂岭及⟧青河, where the model stops before the last of them */
const LAST_VILLAGE = /^[\u4e00-\u9fa5]{2,5}(?![\u4e00-\u9fa5])/;
/** 桂岭沐岚业主 */
const HAS_OWNERS = /^(?:的?全体)?(?:业主|购房者)/;
const ESTATE = /^[\u4e00-\u9fa5]{2,12}(?<short>[\u4e00-\u9fa5]{2})$/;
const KIND_OF_ESTATE = /[期区栋幢号楼盘苑园城府庭村镇县市省路街]$/;
const CONFIDENCE = 0.88;

export const addressAt = (original: string, start: number): PIIMatch => ({
  type: 'address',
  original,
  masked: maskAddressByRegion(original),
  position: { start, end: start + original.length },
  confidence: CONFIDENCE,
  meta: { source: 'unlabeled_place' },
});

/** 沐岚业主停贷, where 桂岭沐岚业主 tells of what they are the owners */
function shortNamesBeforeOwners(text: string, matches: readonly PIIMatch[]): PIIMatch[] {
  const hasOwners = ({ end }: TextSpan) => HAS_OWNERS.test(text.slice(end, end + 6));
  const estateOf = new Map<string, PIIMatch>();
  for (const match of matches) {
    const isPlace = match.type === 'org_name' || match.type === 'address';
    const short = isPlace && hasOwners(match.position) && ESTATE.exec(match.original)?.groups?.short;
    if (short && !KIND_OF_ESTATE.test(short) && !isDictionaryWord(short)) estateOf.set(short, match);
  }
  if (estateOf.size === 0) return [];
  return [...findPatternMatches(text, [...estateOf.keys()])].flatMap(([short, places]) => {
    const { type, original } = estateOf.get(short)!;
    return places
      .filter(hasOwners)
      .map((place) =>
        type === 'address'
          ? addressAt(short, place.start)
          : orgMatch(text, place, CONFIDENCE, shortFormOf(original)),
      );
  });
}

/** The phase and the doors that stand on the line below an address; by themselves, so that the end of the line outlives masking. */
const wrappedAddresses = (text: string, matches: readonly PIIMatch[]): PIIMatch[] =>
  matches.flatMap(({ type, position: { end } }) => {
    if (type !== 'address' || !/[\r\n]/.test(text.charAt(end))) return [];
    const rest = FULL_LINE.test(text.slice(Math.max(0, end - 24), end))
      ? NEXT_LINE.exec(text.slice(end, end + 60))?.[0]
      : undefined;
    return rest ? addressAt(rest.trimStart(), end + rest.length - rest.trimStart().length) : [];
  });
/** The whole address, and what a title says of it */
function villagesOf(text: string, { original, position: { end } }: PIIMatch): string[] {
  const isCut = /[镇乡].*[、和及与]$/.test(original);
  const whole = original + ((isCut && LAST_VILLAGE.exec(text.slice(end, end + 6))?.[0]) || '');
  const name = VILLAGES.exec(whole)?.groups?.name;
  return name ? [whole, name] : [];
}

/** With the estates and buildings of the addresses that were found, wherever the text names them. */
export function withEstates(text: string, matches: readonly PIIMatch[]): PIIMatch[] {
  const villages = matches.flatMap((match) => (match.type === 'address' ? villagesOf(text, match) : []));
  const names = matches.flatMap(({ type, original, position: { end } }) =>
    type === 'address'
      ? [
          ...[BEHIND_NUMBER, BUILDING, PLANT, WATER, ROAD].map((named) => named.exec(original)),
          OTHER_ADDRESS.exec(text.slice(end, end + 64)),
          /[市区县镇]$/.test(original) ? BUILDING_OF_PLACE.exec(text.slice(end, end + 16)) : null,
          /[\d号室层楼栋幢座]$/.test(original) ? BUILDING_BEHIND.exec(text.slice(end, end + 24)) : null,
        ].flatMap((found) => found?.groups?.name ?? [])
      : [],
  );
  const found = [...findPatternMatches(text, [...new Set([...villages, ...names])]).values()]
    .flat()
    .filter((place) => !isInsideWord(text, place))
    .map(({ pattern, start }) => addressAt(pattern, start));
  return withWholeFindings(matches, [
    ...wrappedAddresses(text, matches),
    ...found,
    ...shortNamesBeforeOwners(text, matches),
  ]);
}
