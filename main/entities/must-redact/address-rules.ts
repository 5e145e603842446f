import { REGION_NAMES } from '#shared/entities/region-names.ts';
import { ESTATE_HEAD, locateAddress, NAME_CHARACTER, ROAD_DOOR, ROAD_HEAD } from './address-parts.ts';
import { refineAddressCandidate } from './address-refinement.ts';
import { anyOf, CJK, HAN } from './characters.ts';
import type { MustRedactRule } from './findings.ts';
import { LinearPattern } from './linear-pattern.ts';

// Rules for property locations and for addresses that a word in front of them gives away. The rules for
// labelled and for free-standing addresses stand in files of their own.

const SAME_SENTENCE = '[^\\r\\n，。；;]';
const LONGEST_PLACE = 140;

interface PropertyPattern {
  rule: string;
  confidence: number;
  pattern: LinearPattern;
  /** However short it is. */
  isEnough?: boolean;
}

const PROPERTY_PATTERNS: readonly PropertyPattern[] = [
  {
    rule: 'address_property',
    confidence: 0.98,
    pattern: new LinearPattern(
      `${ROAD_DOOR}(?:${SAME_SENTENCE}{0,8}?负一层)?${SAME_SENTENCE}{0,4}?(?:地下车库|车库)\\d+号(?:车位)?`, // 深南大道8号负一层地下车库12号车位
      { landmark: /车库/, reach: LONGEST_PLACE },
    ),
  },
  {
    rule: 'address_property_base',
    confidence: 0.97,
    pattern: new LinearPattern(
      `${ROAD_DOOR}(?=${SAME_SENTENCE}{0,24}(?:地下车库|车库|车位|负一层|典雅天城|依山郡|天城))`, // 深南大道8号
      { landmark: /车库|车位|负一层|依山郡|天城/, reach: LONGEST_PLACE },
    ),
    isEnough: true,
  },
  {
    rule: 'address_attached_door',
    confidence: 0.98,
    pattern: new LinearPattern(
      `${ROAD_HEAD}${SAME_SENTENCE}{0,20}?\\d+号附\\d+号`, // 人民路12号附3号
      { landmark: /号附/, reach: LONGEST_PLACE },
    ),
  },
];

const UNIT_RANGE: PropertyPattern = {
  rule: 'address_unit_range',
  confidence: 0.98,
  pattern: new LinearPattern(`${ESTATE_HEAD}\\d+号\\d+单元至\\d+单元`, {
    landmark: /单元至/, // 阳光花园3号1单元至4单元
    reach: LONGEST_PLACE,
  }),
};

function propertyRule(patterns: readonly PropertyPattern[]): MustRedactRule {
  return (text, findings) => {
    for (const { rule, confidence, pattern, isEnough } of patterns) {
      for (const match of pattern.matchAll(text)) {
        const refined =
          refineAddressCandidate(match.text) ?? (isEnough ? { text: match.text, offset: 0 } : undefined);
        if (!refined) continue;
        findings.add({
          rule,
          ruleId: 'address',
          type: 'address',
          original: refined.text,
          ...locateAddress(text, match.start + refined.offset, refined.text),
          confidence,
        });
      }
    }
  };
}

export const findPropertyAddresses = propertyRule(PROPERTY_PATTERNS);
export const findUnitRanges = propertyRule([UNIT_RANGE]);

// ---- Addresses after a word of place

const PLACE_WORD = anyOf('住在、住、在、位于、坐落于、坐落、地址、地点、租用、租赁、办公地点、工作地址');
const UNIT_SUFFIX = [
  '[A-Z]座\\d+[室层]', // A座501室
  '\\d+层',
  '\\d+室',
  '\\d+号楼\\d+室',
  '\\d+号楼\\d+单元\\d+号',
  '\\d+号楼',
  '\\d+楼\\d+单元\\d+号',
  '\\d+楼',
  '\\d+单元\\d+号',
  '\\d+单元',
  '\\d+院\\d+号楼\\d+室',
  '院\\d+号楼\\d+室',
].join('|');
const CONTEXTUAL_ADDRESS = new LinearPattern(
  `(?<head>${PLACE_WORD}[:：,，\\s-]*)` + // 位于北京市朝阳区国贸三期A座501室
    `(?<value>(?:(?:北京|天津|上海|重庆|${HAN}{2,8}[市区县旗])${NAME_CHARACTER}{0,24})?` +
    `(?:${NAME_CHARACTER}{2,40}${anyOf('酒店、宾馆、公寓、大厦、中心、广场、花园、新村、苑、郡、城、国贸三期、园、二区、三区')}|` +
    `${NAME_CHARACTER}{2,24}(?:路|街|大道|巷|弄)\\d+号|` +
    `${NAME_CHARACTER}{2,24}[区县]${NAME_CHARACTER}{2,20}(?:[A-Z]座)?\\d+层)` +
    `(?:${UNIT_SUFFIX})?)`,
  { landmark: new RegExp(PLACE_WORD), reach: 0 },
);

const NOT_AN_ADDRESS: readonly RegExp[] = [
  /(?:医院|医学|卫生|军|武警|解放军|部队).*(?:中心|医院|医疗)$/,
  /(?:政府|政务)令第\d+号/,
  /^北京市北京市/,
  /公积金管理/,
  /^(?:住房|房)公积金/,
  /^报(?:国家|有关)/,
  new RegExp(`^入驻${NAME_CHARACTER}{3,20}(?:园|区|楼|中心)$`),
  /婚姻存续期间/,
  /^案证据/,
  /^\d{1,3}(?:个月|[日天])[内起后]/, // 3个月内向某某区起诉
  new RegExp(`^日${HAN}`),
  /^(?:所地|为空港|地址更改为|我[司们])/,
  /涉案房屋从事/,
  /住房和城$/,
  /(?:房地产管理局|住房和城乡建设局|资金管理中心)$/,
  /^房保障/,
  /^(?:那里|这里|市区|路上|车上).*(?:下车|转了|进酒店|打电话|很久)/,
  /(?:下车进|转了很久|进去|进酒店|打电话)$/,
  // 服务器备份以保护中心, 总部机房与中心: words that join clauses or bodies stand in no name of a place.
  /^(?!.*[路街道巷\d]).*(?:[且或与了]|(?:中心|广场|大厦)和|设有|线城市|之城$|以(?![东南西北内外上下]))/,
];

/** 在被告云岭幼儿园就读, 地点为云岭族自治县 */
const LEAD = new RegExp(`^(?:(?:被告|原告|第三人)(?=${HAN}{3})|为(?=${HAN}{2,8}(?:自治[州县旗]|[省市县])))`);

export const findContextualAddresses: MustRedactRule = function* (text, findings) {
  for (const match of yield* CONTEXTUAL_ADDRESS.matchWork(text)) {
    const { head = '', value = '' } = match.groups;
    const refined = refineAddressCandidate(value);
    if (!refined || refined.text.length < 7) continue;
    if (NOT_AN_ADDRESS.some((pattern) => pattern.test(refined.text))) continue;
    const lead = LEAD.exec(refined.text)?.[0].length ?? 0;
    const address = refined.text.slice(lead);
    findings.add({
      rule: 'address_contextual',
      ruleId: 'address',
      type: 'address',
      original: address,
      ...locateAddress(text, match.start + head.length + refined.offset + lead, address),
      confidence: 0.97,
    });
  }
};

// ---- Forms whose blanks hold an address

// __上海__市__杨浦__区____路__20__号: the lines of a form part its pieces
const FILLED_BLANKS = new RegExp(
  `(?<=_)(?=${HAN}{2})(?:_{0,20}[${CJK}\\dA-Za-z-]{1,15}(?:\\r?\\n${HAN}{1,6})?_{1,20}` +
    `${anyOf('省、市、区、县、镇、乡、街道、社区、村、小区、路、街、巷、弄、栋、幢、座、号楼、楼、单元、层、号、室')}){3,}`,
  'g',
);

export const findFilledBlanks: MustRedactRule = (text, findings) => {
  for (const { 0: original, index: start } of text.matchAll(FILLED_BLANKS)) {
    findings.add({
      rule: 'address_filled_blanks',
      ruleId: 'address',
      type: 'address',
      original,
      start,
      confidence: 0.9,
    });
  }
};

// ---- Addresses that begin with a known region

// 带到呼和浩特市赛罕区昭乌达路巨海宾馆: whatever word leads to it, region, district and street make an address.
// One with a door number is the other rules'.
/** 杭州市公安局西湖区分局沿文三路 is a sentence. */
const OF_PLACE = `(?![市区县旗局院司厅部厂店的在与沿从到由至])${HAN}`;
const STREET = `(?:${OF_PLACE}){1,8}?(?:大道|大街|路|街(?!道)|巷|弄|胡同)(?:[东西南北中]段)?`;
const REGIONAL_ADDRESS = new RegExp(
  `(?:${REGION_NAMES.join('|')})(?:[省市州盟]|地区)(?:${HAN}{2,5}[市州盟])?(?:${OF_PLACE}){1,5}[市区县旗](?:(?:${OF_PLACE}){2,6}(?:街道|镇|乡))?${STREET}` +
    `(?:(?:${OF_PLACE}){2,8}?(?:宾馆|酒店|饭店|大厦|广场|公寓|花园|小区|商场|市场|大楼))?(?!\\d)`,
  'g',
);

/** For addresses that begin with their region. */
export function regionalRule(rule: string, ...patterns: readonly RegExp[]): MustRedactRule {
  return (text, findings) => {
    for (const pattern of patterns)
      for (const { 0: original, index: start } of text.matchAll(pattern)) {
        if (findings.overlapping({ start, end: start + original.length }).length > 0) continue;
        findings.add({ rule, ruleId: 'address', type: 'address', original, start, confidence: 0.9 });
      }
  };
}

/** 到某家海桐中街12号3楼: a street and its number need no town, but neither 线路3号 nor 海桐路2号线 */
const STREET_AND_NUMBER = new RegExp(
  `(?<=^|[^\\u4e00-\\u9fa5]|[家到在至往住])(?![我你他她本该其这那每]|${HAN}{2,4}家${HAN}{2})(?:${OF_PLACE}){2,7}?(?:大道|(?<![铁电线网道管思水气回]|高速公)路|街|巷|弄|胡同)\\d{1,5}号` +
    '(?![线桥口文标井机]|隧道|公[告路]|高速|台风)(?:[A-Z]?\\d{1,5}(?:-\\d{1,5})?(?:号楼|单元|[栋幢座层楼号室房])){0,4}',
  'gm',
);

export const findRegionalAddresses = regionalRule('address_regional', REGIONAL_ADDRESS, STREET_AND_NUMBER);

// ---- Estates and buildings by their bare name

/** 单身公寓, 市民广场, 购物中心 and 同一小区 say what it is, and not which. */
const NO_NAME_OF_BUILDING =
  '(?!(?:单身|员工|人才|青年|学生|教师|职工|干部|酒店式?|老式?|新建?|高[档层]|普通|封闭|拆迁|安置|回迁|周边|附近|对面|隔壁|居民|住宅|办公|综合|市民|城市|中心|休闲|文化|购物|商业|[一二三四五六七八九十\\d]+[个栋座层])?' +
  '(?:花园|家园|小区|公寓|大厦|广场|写字楼|新村))';
const OF_BUILDING = `(?![的了个这那该某本各每我你他她们是有去到在于至进和与及或院房宅同一])${HAN}`;
const NAMED_BUILDING = new RegExp(
  `(?<=(?:(?<![入留])住(?:在|于|进)?|搬(?:到|至|进|去)了?|位于|坐落[于在]|设在|开在))${NO_NAME_OF_BUILDING}` +
    `(?:(?:环球|世贸|财富)中心|(?:${OF_BUILDING}){2,8}?(?:花园|家园|小区|公寓|华庭|[名雅嘉]苑|豪庭|新村|大厦|广场|写字楼|(?:国际|金融|商务)中心))` +
    '(?:[A-Z\\d][A-Z\\d-]{0,8}(?:[号室房户层楼栋幢座]|单元)?){0,3}(?=$|[^\\u4e00-\\u9fa5]|[的里内楼附门旁和与上有])', // 住翠湖花园, 位于金茂大厦
  'g',
);

/** 智慧小区, 老旧小区, 现代产业园 */
const KIND_OF_BUILDING =
  '(?:智慧|平安|和谐|美丽|美好|幸福|文明|绿色|老旧|示范|生态|现代|大型|国家级?|省级)+(?:小区|家园|公寓|[\\u4e00-\\u9fa5]{2}园)';
// Alone in a bracket, a cell or a line: 翠湖花园, (云帆软件园)
const LONE_BUILDING = new RegExp(
  `(?<=^|[\\s|｜(（])${NO_NAME_OF_BUILDING}(?!${KIND_OF_BUILDING})` +
    `(?:${OF_BUILDING}){2,7}?(?:(?:软件|科技|产业|工业|创业|创意|物流)园|大厦|花园|小区|公寓|家园|新村|写字楼|[名雅嘉]苑|华庭|豪庭|云谷)` +
    '(?: ?[A-Z\\d][A-Z\\d-]{0,8}(?:[号室房户层楼栋幢座]|单元)){0,3}(?: ?[A-Z]?\\d[\\d-]{0,7}(?<!\\d{6}))?(?=$|[\\s|｜(（)）])',
  'gm',
);

/** 开发“翠湖名苑”、“翠湖佳苑”两项目, 分得翠湖花园一套住房: an estate that is built, sold or shared out */
const DEALT_BUILDING = new RegExp(
  `(?<=(?:开发(?:建设)?|承建|预售|出售|销售|购[买得置入]|认购|买受|分[得到]|抵押|[动回拆]迁[至到]|名下[还另]?有)了?的?[“"「]?|[”"」][、和及与][“"「])${NO_NAME_OF_BUILDING}(?!${KIND_OF_BUILDING}|商[住品业]|经济适用|多层|房地产)` +
    `(?:${OF_BUILDING}){2,7}?(?:花园|家园|小区|公寓|华庭|豪庭|新村|大厦|[名雅嘉佳丽馨怡景]苑|雅居|公馆)` +
    '(?=$|[^\\u4e00-\\u9fa5]|的|项目|小区|楼盘|[一二三四五两]|[房住商]|工程)',
  'g',
);

/** 分得一户住宅楼，翠湖花园小区，存款若干: an item of a list */
const LISTED_BUILDING = new RegExp(
  `(?<=[，,；;、])${NO_NAME_OF_BUILDING}(?!${KIND_OF_BUILDING}|涉案|案涉|争议|诉争|所[在住]|居住|相邻|[开封]|商[住品业])` +
    `(?:${OF_BUILDING}){2,7}?(?:花园|小区|公寓|华庭|豪庭|[名雅嘉佳丽]苑)(?=[，,；;、。)）])`,
  'g',
);

/** 翠湖花园B2、B5商铺, 翠湖花园商业街, 桂香苑西南侧: a part of an estate, or what lies beside it */
const PART_OF_ESTATE = new RegExp(
  // First of all it begins with a character: what rules out other words would count through a long number at each digit.
  `(?=[\\u4e00-\\u9fff]{2})(?<=^|[^\\u4e00-\\u9fa5]|位于|坐落[于在]|地处|靠近|[路街道区镇乡村])${NO_NAME_OF_BUILDING}(?!${KIND_OF_BUILDING})` +
    `(?:${OF_BUILDING}){2,7}?(?:花[园城]|家园|小区|公寓|华庭|豪庭|新村|大厦|苑|名[城都])` +
    '(?:(?:[A-Z\\d一二三四五六七八九十]{1,3}[区期座栋幢])?(?:[A-Z]\\d{0,3}(?:、[A-Z]?\\d{1,3}){0,9})?(?:商[铺业](?:街|裙楼)?|裙楼|底商|会所|售楼[部处])|[东西南北]{1,2}[侧门])',
  'gm',
);

/** 翠湖广场办公楼, 金桂大厦门禁卡, but not 办理大厦门禁卡 */
const BUILDING_OF_OFFICES = new RegExp(
  `(?=[\\u4e00-\\u9fff]{2})(?<=^|[^\\u4e00-\\u9fa5])${NO_NAME_OF_BUILDING}(?!请?(?:申[请领]|办理|领取|联系|通知|进[入出]|出入|[退归交]还|使用|携?带|凭|刷))` +
    `(?:${OF_BUILDING}){2,7}?(?:大厦|广场|(?:国际|金融|商务)中心)(?=办公楼|写字楼|门禁)`,
  'gm',
);

/** 桂岭·沐岚里（二期）监理, 桂岭·沐岚里3#地块: an estate in the name of a project */
const PHASE_OF_ESTATE = new RegExp(
  `(?<=^|[^\\u4e00-\\u9fa5]|[省市区县镇])(?:${OF_BUILDING}){2,5}[·•](?:${OF_BUILDING}){2,6}?(?=[（(]?[一二三四五六七八九十\\d]{1,2}期[）)]?\\p{L}{0,10}(?:项目|工程|监理|施工|设计|景观|绿化|物业|充电|地块|住宅|[楼幢栋])|[一二三四五六七八九十]期(?=[\\s，,。；;]|$)|\\d{1,2}(?:#|号)地块)`,
  'gmu',
);

export const findNamedBuildings = regionalRule(
  'address_named_building',
  PHASE_OF_ESTATE,
  BUILDING_OF_OFFICES,
  PART_OF_ESTATE,
  NAMED_BUILDING,
  LONE_BUILDING,
  DEALT_BUILDING,
  LISTED_BUILDING,
);
