import { REGION_NAMES } from '#shared/entities/region-names.ts';
import {
  dropTrailing,
  dropTrailingMarks,
  locateAddress,
  NAMED_BUILDING,
  NOTE,
  PROVINCE,
  PROVINCE_SUFFIX,
} from './address-parts.ts';
import { refineAddressCandidate } from './address-refinement.ts';
import { regionalRule } from './address-rules.ts';
import { anyOf, CJK, HAN } from './characters.ts';
import { debugData } from './debug-data.ts';
import type { Findings, MustRedactRule } from './findings.ts';
import { LinearPattern } from './linear-pattern.ts';

const DOOR_NUMBER = /\d(?:号|室|层|楼|栋|单元|组)/; // 8号

// ---- Addresses after a label, down to the door

const LABEL = anyOf(
  '家庭住址、居住地址、联络地址、住址、住所、住所地、地址、单位地址、居住地、户籍地、户籍地址、户籍所在地、户籍住址、经常居住地、家住、暂住、现住、系住、联系地址、通讯地址、邮寄地址、送达地址、办公地址、注册地址、工作地址、实际经营地址、实际办公地址、活动地点、会议地点、举办地点、集合地点、举行地点',
);
const ESTATE_WORD = anyOf('小区、公寓、花园、苑、城、园、庄、居、里、新村、大厦、中心、广场');
const CONTACT_WORD = anyOf('邮政编码、邮编、电话、传真、联系方式');
const LABELED_ADDRESS = new LinearPattern(
  `(?<head>${LABEL}[:：,，、|｜\\s_]*)(?!\\s{0,20}地)` + // 住址：广东省深圳市南山区科技路8号3栋501室
    `(?<value>(?:${PROVINCE}${PROVINCE_SUFFIX}?\\s*)?[${CJK}()（）\\d\\s-]{2,120}?(?:` +
    `(?:号|室|房|层|楼|栋|单元|组)(?!\\s*${CONTACT_WORD})` +
    `(?:(?!见证人|不动产|权利人|义务人|身份|身分)[${CJK}\\w. -])*|` +
    `[A-Z]区[内的]?${HAN}{2,20}${ESTATE_WORD}))`, // 住址：某某新城B区阳光花园
  { landmark: new RegExp(LABEL), reach: 0 },
);

/** 安然, on a line above 上海市…: an address begins with its province, so this is whom it is for. */
const ADDRESSEE_LINE = new RegExp(`^${HAN}{2,4}[ \\t]*[\\r\\n]\\s*(?=${PROVINCE}${PROVINCE_SUFFIX})`);
/** 数量, a heading that recognition reads between 送货地址： and the address below it */
const HEADING_LINES = /^(?:(?:数量|单价|金额|单位|规格|备注|日期|合计)[ \t]*[\r\n]\s*)+/;
const NEXT_LINE = new RegExp(
  anyOf(
    '联系方式、联系电话、法定代表、代表人、委托代理、负责人、电话、传真、邮编、姓名、男方、女方、甲方、乙方、见证人、以上',
  ),
);
const NEXT_WORD = new RegExp(
  `\\s${anyOf('姓名、男方、女方、甲方、乙方、联系方式、联系电话、电话、传真、见证人、以上、双方、身份证、董事会、项目负责、邮编、邮政编码')}`,
);
const NEXT_AFTER_DOOR = new RegExp(
  `(?<=[号室房层楼栋单元组座])${anyOf('姓名、男方、女方、甲方、乙方、见证人、以上、双方、身份证、联系、董事会、项目负责、邮编、邮政编码')}`,
);
const NEXT_LABEL = new RegExp(
  `${anyOf('通讯地址、联系地址、邮寄地址、送达地址、办公地址、注册地址、工作地址、住址、住所、住所地、地址、居住地、户籍地、户籍地址、户籍所在地、户籍住址、经常居住地、实际经营地址、实际办公地址、项目服务、现住、现住址、现住地、单位地址、单位住址、单位所在地、单位座机、单位电话、联系电话、联系方式、邮编、邮政编码')}$`,
);
const LETTERED_ZONE = new RegExp(
  `[A-Z]区[内的]?${HAN}{2,15}${anyOf('小区、公寓、花园、苑、城、园、庄、居、里、新村')}`, // B区阳光花园
);

const STREET_AND_DOOR = /(?:路|街|大道|巷|弄|胡同)\d+号/; // 建国路88号

const TAKES_LATIN_NAME = /(?:层|楼|座|广场|中心|大厦|城|园|苑|里)$/;
const LATIN_NAME = /^[A-Za-z][A-Za-z\d .&'-]{2,24}/; // Tower B
const ROOMS_AFTER_NOTE = '(?:[A-Za-z\\d-]{0,20}?(?:\\d+(?:单元|[栋幢楼层室号])){1,3}|[A-Za-z\\d-]{0,20})'; // 12层3室
/** What may follow a labelled address and still belongs to it; the first that fits is taken. */
const CONTINUATIONS: readonly RegExp[] = [
  new RegExp(`^${NOTE}${ROOMS_AFTER_NOTE}`), // （东区）12层3室
  new RegExp(`^[-－][A-Za-z\\d]{1,10}${NOTE}${ROOMS_AFTER_NOTE}`), // -2（东区）
  /^[A-Za-z\d][A-Za-z\d－-]*(?:[号室房户层楼栋](?![A-Za-z\d]))?/, // 301室
  new RegExp(`^${NAMED_BUILDING}`), // 创新大厦
];

function cutAt(text: string, word: RegExp): string {
  const index = text.search(word);
  return index < 0 ? text : text.slice(0, index).trimEnd();
}

function joinLines(text: string): string {
  const lines = text.split(/[\r\n]/);
  const next = lines.findIndex((line, index) => index > 0 && NEXT_LINE.test(line));
  return (next < 0 ? lines : lines.slice(0, next)).join('').trim();
}

/** The label may be the last one above a table: the numbers of the first row then stand before the address. */
function lengthOfOtherCells(value: string, start: number, findings: Findings): number {
  const numbers = findings.overlapping({ start, end: start + value.length });
  const first = Math.min(...numbers.map(({ position }) => position.start - start));
  const behind = Math.max(...numbers.map(({ position }) => position.end - start));
  const isRow =
    numbers.length > 0 && !DOOR_NUMBER.test(value.slice(0, first)) && DOOR_NUMBER.test(value.slice(behind));
  return isRow ? behind : 0;
}

export const findLabeledAddresses: MustRedactRule = function* (text, findings) {
  for (const match of yield* LABELED_ADDRESS.matchWork(text)) {
    const { head = '', value = '' } = match.groups;
    const skipped =
      lengthOfOtherCells(value, match.start + head.length, findings) ||
      (ADDRESSEE_LINE.exec(value) ?? HEADING_LINES.exec(value))?.[0].length ||
      0;
    const joined = cutAt(cutAt(joinLines(value.slice(skipped)), NEXT_WORD), NEXT_AFTER_DOOR);
    const refined = refineAddressCandidate(joined.replace(NEXT_LABEL, '').trim());
    if (!refined) continue;
    let address = refined.text;
    let span = locateAddress(text, match.start + head.length + skipped + refined.offset, address);
    const append = (piece: string) => {
      address = (address + piece).trimEnd();
      span = { start: span.start, end: span.end + piece.trimEnd().length };
    };
    if (TAKES_LATIN_NAME.test(address)) {
      append(LATIN_NAME.exec(text.slice(span.end, span.end + 32))?.[0] ?? '');
    }
    const following = text.slice(span.end, span.end + 60);
    append(CONTINUATIONS.find((pattern) => pattern.test(following))?.exec(following)?.[0] ?? '');

    if (address.length < 10 && !STREET_AND_DOOR.test(address)) continue;
    if (!DOOR_NUMBER.test(address) && !LETTERED_ZONE.test(address)) continue;
    findings.add({
      rule: 'address_labeled',
      ruleId: 'address',
      type: 'address',
      original: address,
      ...span,
      confidence: 0.98,
      meta: debugData(LABELED_ADDRESS.source.slice(0, 100), () => [
        'Baseline address detection (labeled)',
        `Label: ${head.trim()}`,
        'Confidence: 0.98',
      ]),
    });
  }
};

// ---- Homes without a door number

const RESIDENCE = new RegExp(
  `${anyOf('住址、住所地、住所、居住地、户籍地址、户籍地、户籍所在地、户籍住址、经常居住地、家住、暂住、现住、系住')}` +
    '[:：,，、|｜\\s]*(?!\\s{0,20}地)([^\\n,，。;；]{6,100})', // 户籍地：湖南省某县某镇某村
  'g',
);
const NEXT_PARTY_FIELD = new RegExp(
  anyOf(
    '法定代表人、执行事务合伙人、委托代理人、代理人、负责人、联系人、联系电话、联系方式、电话、手机、传真、邮箱、邮政编码、邮编、成立日期、成立时间、注册资本、营业期限、经营范围、统一社会信用代码、身份证、开户行、开户银行、账号、账户、甲方、乙方、丙方、丁方、主送、抄送、签发人、鉴于、受托方、委托方',
  ),
  'g',
);
const FIELD_GAP = /[、，,。；;：:\s（）()·－—-]/;
const RESIDENCE_TESTS: readonly RegExp[] = [
  /省|市|自治区|特别行政区|区|县|旗|乡|镇|村|社区|街道|路|街|巷|里|弄|胡同/,
  new RegExp(`${PROVINCE}|${HAN}{2,6}(?:省|自治区|特别行政区)|${HAN}{2,6}[市县]${HAN}`),
  /镇|乡|村|社区|街道|路|街|巷|里|弄|胡同|大道/,
];
const NEXT_PERSON_WORD = new RegExp(
  `\\s${anyOf('姓名、男方、女方、甲方、乙方、电话、传真、邮编、身份证、双方、见证人、以上、联系方式')}`,
);
const NEXT_ADDRESS_LABEL = /(?:通讯地址|联系地址|办公地址|注册地址|工作地址|住址|地址)$/;
const SHORTEST_RESIDENCE = 8;

function readResidence(value: string): string | undefined {
  let address = value.trim();
  NEXT_PARTY_FIELD.lastIndex = 1;
  const next = NEXT_PARTY_FIELD.exec(address);
  if (next) address = dropTrailing(address.slice(0, next.index), FIELD_GAP);
  if (address.length < SHORTEST_RESIDENCE || !RESIDENCE_TESTS.every((test) => test.test(address)))
    return undefined;
  if (DOOR_NUMBER.test(address)) return undefined;
  address = cutAt(address, NEXT_PERSON_WORD).replace(NEXT_ADDRESS_LABEL, '').trim();
  return address.length < SHORTEST_RESIDENCE ? undefined : address;
}

export const findLabeledResidences: MustRedactRule = (text, findings) => {
  for (const match of text.matchAll(RESIDENCE)) {
    const value = match[1];
    const original = readResidence(value);
    if (!original) continue;
    findings.add({
      rule: 'address_labeled_nondoor',
      ruleId: 'address',
      type: 'address',
      original,
      start: match.index + match[0].length - value.trimStart().length,
      confidence: 0.95,
      meta: debugData(undefined, () => ['labeled personal address (no door number)', 'Confidence: 0.95']),
    });
  }
};

// ---- Homes of which only the district is given

const DISTRICT_HOME = new RegExp(
  `(?<=(?:住|住址|住所|住所地|居住地|户籍|户籍地|户籍地址|户籍所在地)[:：\\s]{0,3}[在于为]?)` +
    `(?:${REGION_NAMES.join('|')})(?:[省市州盟]|地区|自治区)(?:${HAN}{2,6}[市州盟])?${HAN}{1,7}[市区县旗]` +
    `(?:${HAN}{1,6}(?:街道|[镇乡]))?(?=[，。；、,;）)\\s]|$)`, // 住重庆市南岸区，
  'g',
);

/** 女，住云岭镇。: the people of one town know who is meant. */
const TOWN_HOME = new RegExp(
  `(?<=[，,；;、\\s][现家原]?住(?:所地?|址)?[:：]?\\s?在?)(?![同本该原某此附当])(?:(?![的市区县省])${HAN}){2,5}(?:街道|[镇乡村屯旗县])(?=[，,。；;]|$)`,
  'gm',
);

export const findDistrictHomes = regionalRule('address_district', DISTRICT_HOME, TOWN_HOME);

// ---- Venues

const VENUE = new RegExp(
  `(?:${anyOf('活动地点、会议地点、举办地点、集合地点、举行地点、开庭地点、比赛地点、活动场地、活动地址、场地地址、活动场所')}[:：,，\\s]+|` +
    // Without a colon, these head columns; before the next label, they are left open.
    `${anyOf('工程地点、项目地点、施工地点、参赛地点、报到地点、面试地点、考试地点')}[:：](?![ \\t]*${HAN}{2,8}[ \\t]*[:：])[ \\t]*)([^\\n]{3,80})`, // 会议地点：某某酒店三楼
  'g',
);
const NEXT_ITEM = /[;；]|(?<![零一二三四五六七八九十百])[一二三四五六七八九十百]+[、。]/; // 二、
const TIME_ONLY = /^[\d年月日时分秒:：\s-]+$/; // 2024年5月1日 14:00
const HEAD_COUNT = /^\d+[人名位个]$/; // 30人
/** 线上会议, 网络会议, 腾讯会议: nowhere on a map */
const ONLINE =
  /^(?:线上|网络|网上|在线|视频|远程|电话|云|腾讯|钉钉|飞书|(?:企业)?微信)(?:视频|电话|语音)?(?:会[议面谈]|开庭|直播|平台|方式|讨论|沟通|交流|进行|召开)?$/;
/** 工程地点：甲方指定地点, 面试地点：另行通知 */
const NOT_SAID = /^(?:详?见(?:附|合同|图)|同上|另行|待[定通]|以.{0,12}为准|由?[甲乙丙丁]方(?:指定|通知)|_+$)/;
/** 参会人员, below a place that nobody has filled in */
const NEXT_VENUE_LABEL =
  /^(?:参[会加与]|出席|列席|与会|缺席|主持|记录|会议|活动|主办|承办)(?:人员?|单位|者|时间|主题|议题|内容|纪要)/;
/** 三楼会议室 主持人 of two fields on one line */
const NEXT_FIELD =
  /\s+(?:(?:主持|记录)人?|(?:参会|与会|出席|列席|会议)(?:人员?|时间))(?![\u4e00-\u9fa5]).*$/s;
const SHORTEST_VENUE = 3;

function readVenue(value: string): string | undefined {
  let venue = dropTrailingMarks(value.trim().replace(NEXT_FIELD, ''));
  if (venue.length < SHORTEST_VENUE) return undefined;
  const next = venue.search(NEXT_ITEM);
  if (next >= 4) venue = dropTrailingMarks(venue.slice(0, next));
  if (
    venue.length < SHORTEST_VENUE ||
    [TIME_ONLY, HEAD_COUNT, ONLINE, NOT_SAID, NEXT_VENUE_LABEL].some((other) => other.test(venue))
  )
    return undefined;
  return venue;
}

export const findLabeledVenues: MustRedactRule = (text, findings) => {
  for (const match of text.matchAll(VENUE)) {
    const value = match[1];
    const original = readVenue(value);
    if (!original) continue;
    findings.add({
      rule: 'address_venue_label',
      ruleId: 'address',
      type: 'address',
      original,
      start: match.index + match[0].length - value.trimStart().length,
      confidence: 0.9,
      meta: debugData(undefined, () => [
        'venue/event label address (English or mixed name)',
        `VenueText: ${original}`,
        'Confidence: 0.9',
      ]),
    });
  }
};
