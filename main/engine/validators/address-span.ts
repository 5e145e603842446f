// Where an address really begins and ends, and what only looks like one.

import { isSalesRegion } from '#main/entities/fields/field-values.ts';
import { endsWithAny, includesAny, words } from '#main/entities/word-matching.ts';
import type { TextSpan } from '#shared/entities/pii-match.ts';
import { PROVINCE_NAMES } from '#shared/entities/region-names.ts';
import { settleAddressEnd } from './address-end.ts';

export interface AddressSpan extends TextSpan {
  text: string;
}

const REGION_ENDING = '(?:省|市|自治区|特别行政区)';
const PROVINCE = `(?:${PROVINCE_NAMES.join('|')})${REGION_ENDING}?`;

/** 住所地： and the other labels that an address follows. */
export const ADDRESS_FIELD_LABEL_PATTERN =
  /(?:住所地|住所|住址|注册地址|注册地|经营场所|经营地址|营业地址|办公地址|办公地点|送达地址|邮寄地址|通讯地址|通信地址|联系地址|居住地址|现居住地|现住址|现住所|户籍地址|户籍所在地|工程地点|工程地址|项目地址|项目地点|施工地点|收货地址|收件地址)[：:为是\s]{0,3}/g;

/** 阿拉善盟 and 二期, but neither 加盟店 nor 暑期 */
const UNIT = `(?:(?<![加联同])盟|(?<!暑)期|(?<!团)队|${words(`
  省 自治区 特别行政区 市 自治州 州 地区 区 县 旗 街道 镇 乡 村 社区 小区 新村 路 街 大道 大街 巷 弄 条 道 里 号 栋 幢 座 单元 楼 层
  室 房 门 段 组 花园 公寓 大厦 大楼 中心 广场 苑 城 阁 府 湾 港 园区 开发区 工业区 高新区 科技园 产业园 自贸区 保税区 经济区
  实验园区
`).join('|')})`;

// （“标的企业”或“甲方”） and （收件人张明，电话…） go on with the sentence.
const NO_DEFINITION = '(?![“"「]|以下|下称|简称|收[件货]|联系|电话|手机)';

const ADDRESS_PIECES = [
  // 南山区, 深南大道, but not 兴工北街的一套公房, 青藏公路由北向南行驶至加油站路口 or 502室是甲方的住宅小区
  `(?:(?!的|是|主要|房屋|由[东南西北]|行驶)[\\u4e00-\\u9fa5A-Za-z0-9·]){1,30}?\\s{0,2}${UNIT}`,
  '[0-9A-Za-z\\-－、]{1,18}\\s{0,2}(?:号|室|栋|幢|座|单元|楼|层|房|门|期|段|区)', // 12-3号
  '(?:号|室|栋|幢|座|单元|楼|层|房(?!屋)|门|期|段|组|队)\\s{0,2}[0-9A-Za-z]{0,6}', // 栋A2
  '[之附][0-9A-Za-z]{1,6}', // 之3
  `（${NO_DEFINITION}[^）]{0,40}）|\\(${NO_DEFINITION}[^)]{0,40}\\)`, // （东门旁）
  '、',
];

// Nothing that must match follows the repeated pieces, so the pattern never has to go back over them.
/** An address at the start of the text that it is applied to: 广东省深圳市南山区某路1号 */
const ADDRESS_GRAMMAR_PATTERN = new RegExp(
  `^(?:(?:中国)?(?:[（(][\\u4e00-\\u9fa5]{2,5}[）)])?(?:自由贸易试验区|自由贸易港|自贸试验区))?` +
    `(?:${PROVINCE})?(?:${ADDRESS_PIECES.join('|')})+[0-9]{0,5}`,
);

/** What follows an address in a company profile, often without a separator. */
const ADDRESS_STOP_LABELS = words(`
  通讯地址 通信地址 邮寄地址 主要办公地点 办公地点 办公地址 主要经营场所 经营场所 经营范围 法定代表人 执行事务合伙人 成立日期 成立时间
  注册资本 营业期限 统一社会信用代码 联系方式 联系号码 联系电话 户籍所在地 户籍地址 邮政编码 邮编 拟上市 证券交易所 公司类型 企业名称
  中文名称 英文名称
`);

const PROVINCE_BEFORE = new RegExp(`${PROVINCE}$`);
const PROVINCE_REACH = 5;
const EXTENSION_REACH = 180;
const LEADING_CLUTTER = /^[、，,。；;：:\s（）()·\-－—]+/;
const TRAILING_CLUTTER = new Set('、，,。；;：:·-－—');

const LARGE_PLACE = /省|市|自治区|特别行政区|区|县|旗/;
const SMALL_PLACE =
  /路|街|大道|大街|巷|弄|村|社区|小区|号|栋|幢|座|单元|楼|层|室|房|园区|开发区|大厦|中心|广场|花园|公寓/;

export function isPlausibleAddress(text: string): boolean {
  return text.length >= 6 && LARGE_PLACE.test(text) && SMALL_PLACE.test(text);
}

/**
 * Widens a span to the whole address that begins there. An empty span right behind an address label gives the
 * address that follows the label.
 */
export function extendAddressSpan(text: string, start: number, end: number): AddressSpan {
  const province = PROVINCE_BEFORE.exec(text.slice(Math.max(0, start - PROVINCE_REACH), start));
  const from = start - (province?.[0].length ?? 0);
  const address = ADDRESS_GRAMMAR_PATTERN.exec(text.slice(from, end + EXTENSION_REACH))?.[0];
  if (!address || address.length < end - from) return { start, end, text: text.slice(start, end) };
  const stops = ADDRESS_STOP_LABELS.map((label) => address.indexOf(label, 2)).filter((place) => place >= 0);
  const kept = address.slice(0, Math.min(address.length, ...stops));
  const lead = LEADING_CLUTTER.exec(kept)?.[0].length ?? 0;
  let length = kept.length;
  while (length > lead && (TRAILING_CLUTTER.has(kept[length - 1]) || /\s/.test(kept[length - 1])))
    length -= 1;
  const span = { start: from + lead, end: from + length };
  if (length > lead) span.end = Math.max(end, settleAddressEnd(text, span));
  return { ...span, text: text.slice(span.start, span.end) };
}

// ---- noise ----

const PHONE_CHARACTERS = /^[\d\-\s+（）()]+$/; // 010-12345678
const BARE_REGION = /^[\u4e00-\u9fa5]{2}[省市]$/; // 广东省
export const ADDRESS_NOISE_TEXTS: ReadonlySet<string> = new Set(
  words(
    '上海 深圳 北京 香港 地址 住所 住所地 注册地 注册地址 通讯地址 联系地址 办公地址 居住地 所在地 线上会议 网络会议 视频会议',
  ),
);
const REPORT_TITLES = words('法律意见书 律师工作报告 尽职调查报告 审计报告 评估报告 招股说明书');
const INSTITUTION_ENDINGS = words(`
  有限责任公司 股份有限公司 集团有限公司 集团公司 有限公司 律师事务所 会计师事务所 事务所 证券交易所 人民法院 人民检察院
`);
const ADDRESS_LINE =
  /省|市|自治区|特别行政区|区|县|旗|乡|镇|村|社区|街道|路|街|巷|弄|胡同|大道|号|室|楼|栋|座/;
const ADDRESS_IN_TITLE = /省|市|自治区|特别行政区|区|县|街道|路|街|大道|号/;
const ENGLISH_PLACE =
  /street|road|avenue|ave|boulevard|blvd|lane|drive|court|square|plaza|highway|parkway|room|suite|floor|block|tower|unit|no\.|#/i;

/** A letterhead: a title or an institution on one line, its address on the next. */
function isLetterhead(text: string): boolean {
  const lines = text
    .split('\n')
    .map((line) => line.trim())
    .filter((line) => line !== '');
  const isHead = (line: string) => includesAny(line, REPORT_TITLES) || endsWithAny(line, INSTITUTION_ENDINGS);
  return lines.slice(0, -1).some(isHead) && lines.slice(1).some((line) => ADDRESS_LINE.test(line));
}

function isEnglishNoise(text: string): boolean {
  if (/^(?:Regards|Best|Sincerely|Yours|Dear)\b/.test(text)) return true;
  if (!/^[\x20-\x7e]*$/.test(text) || !/[a-z]/.test(text) || /[A-Z]/.test(text)) return false;
  if (ENGLISH_PLACE.test(text)) return false;
  return /\S\s+\S/.test(text) || text.length >= 20;
}

/** March 3, 2025 below a letter */
const ENGLISH_DATE =
  /^(?:Jan|Feb|Mar|Apr|May|Jun|Jul|Aug|Sep|Oct|Nov|Dec)[a-z]{0,6}\.? \d{1,2}(?:st|nd|rd|th)?,? (?:19|20)\d\d$/;

export function isAddressNoise(text: string): boolean {
  const address = text.trim();
  return (
    ENGLISH_DATE.test(address) ||
    (PHONE_CHARACTERS.test(address) && /\d{4}/.test(address.replace(/[-\s]/g, ''))) ||
    ADDRESS_NOISE_TEXTS.has(address) ||
    BARE_REGION.test(address) ||
    isSalesRegion(address) ||
    isLetterhead(address) ||
    (address.length >= 20 && includesAny(address, REPORT_TITLES) && ADDRESS_IN_TITLE.test(address)) ||
    isEnglishNoise(address)
  );
}
