import {
  cutLastLineAt,
  dropTrailingMarks,
  NAME_CHARACTER,
  NAMED_BUILDING,
  NOTE,
  PROVINCE,
  PROVINCE_SUFFIX,
} from './address-parts.ts';
import { anyOf, HAN } from './characters.ts';

export interface RefinedAddress {
  text: string;
  /** Where the address starts inside the candidate. */
  offset: number;
}

// ---- What stands before the address

const ENTRUSTED_PARTY = new RegExp(`^委托${NAME_CHARACTER}{2,20}对`); // 委托某某律师对
const OWNER_AND_VERB = new RegExp(
  `^${NAME_CHARACTER}{2,40}(?:公司|企业|单位)${anyOf('位于、设在、坐落于、坐落、住所地、住所、注册地址、注册地、在')}` +
    `(?=${HAN}{2,8}[省市区县旗])`, // 某某公司位于深圳市
);
const PLACE_VERB = new RegExp(
  `^${anyOf('住所为、注册地为、注册地址为、办公地为、办公地址为、经营场所为、场所为、所为、位于、地处于、地处、座落于、座落、坐落于、坐落、址为、地为、为、在、的')}` +
    `(?=${HAN}{2,6}${anyOf('省、市、区、县、镇、街道、路、大道')})`, // 位于深圳市
);
const TRADE_VERB = new RegExp(
  `^${HAN}{0,6}${anyOf('购买、出售、出租、租用、购置、转让、过户')}(?=${HAN}{2,8}[市区县旗])`, // 被告购买深圳市
);
const BEGINS_WITH_PLACE = new RegExp(
  `^(?:${PROVINCE}|${HAN}{2,8}${anyOf('市、区、县、旗、镇、乡、村、街道、社区')}|中国[(（]${HAN}{2,6}[)）])`,
);
const PLACE_ANCHORS: readonly RegExp[] = [
  new RegExp(`${PROVINCE}${PROVINCE_SUFFIX}?`), // 广东省
  new RegExp(`${HAN}{2,10}[区县旗]`), // 南山区
  new RegExp(`${NAME_CHARACTER}{2,30}${anyOf('新村、花园、苑、郡、城')}\\d+号`), // 阳光花园3号
  new RegExp(
    `${NAME_CHARACTER}{2,30}${anyOf('路、街道、街、道、镇、乡、村、大道、巷、弄、社区、小区、花园、新村、公寓、大厦、广场、城、苑、郡、庭、阁、湾、府、酒店、宾馆')}`, // 建国路
  ),
];
const ANCHOR_LIMIT = 24;
/** Long enough for every anchor that starts within the limit. */
const ANCHOR_WINDOW = 120;
const STRAY_BRACKET = new RegExp(`^(${HAN}{2,4})[)）]`); // 深圳）南山区

function anchorIndex(text: string): number {
  if (BEGINS_WITH_PLACE.test(text)) return 0;
  const head = text.slice(0, ANCHOR_WINDOW);
  for (const anchor of PLACE_ANCHORS) {
    const index = head.search(anchor);
    if (index >= 1 && index <= ANCHOR_LIMIT) return index;
  }
  return 0;
}

// ---- What stands behind it

const NEXT_FIELD = new RegExp(
  anyOf(
    '现住、单位地址、单位住址、单位所在地、单位座机、单位电话、联系电话、联系方式、电话、传真、邮编、邮政编码、身份证号、不动产权第、建筑面积',
  ),
);
const POSSESSION = new RegExp(`的${anyOf('房产、房屋、住宅、商铺、车位、车库、不动产权证')}`); // 8号的房产
const SENTENCE_REST = /(?:现|的房|的车|的住)$/;

// ---- The door

const NUMERAL = '一二三四五六七八九十〇○零0-9';
const DOOR_RANGE = `(?:至[A-Za-z${NUMERAL}]+(?:单元|[号室层楼栋座幢门]))?`; // 至5层
const DOOR = new RegExp(
  `(?:${[
    '附\\d+号', // 附3号
    '(?:[A-Za-z]|(?<!\\d))\\d+(?:号附\\d+号|号楼|号|室|房|层|楼|栋|单元|组|座|幢|门|车位|车库|[Ff]\\d*)', // A301室
    `(?<![${NUMERAL}])[${NUMERAL}]+(?:层|栋|单元|号|座|幢|[Ff]\\d*)`, // 十二层
    anyOf(
      '酒店、宾馆、公寓、大厦、中心、广场、花园、新村、苑、郡、城、会议室、会议中心、会议厅、报告厅、多功能厅',
    ),
  ].join('|')})${DOOR_RANGE}`,
  'g',
);

/** What may follow the last door directly and still belongs to the address, in this order. */
const DOOR_EXTENSIONS: readonly RegExp[] = [
  /[A-Za-z0-9][A-Za-z0-9-]*(?:[号室房户层楼栋](?![A-Za-z0-9]))?/y, // 301室
  /[-－][A-Za-z0-9]{1,10}/y, // -2
  new RegExp(
    `(?:地下室|地下层|院|区|村|平房|一楼|二楼|首层(?:之\\d+)?|[一二三四五六]期|对面路段)(?!${HAN}|[，。；;\\r\\n])`, // 二期
    'y',
  ),
  new RegExp(NOTE, 'y'),
  new RegExp(NAMED_BUILDING, 'y'),
];
/** A longer run of letters and digits is a number of its own. */
const LONGEST_RUN = 15;

function cutAfterDoor(text: string): string {
  let end = -1;
  for (const door of text.matchAll(DOOR)) end = door.index + door[0].length;
  if (end < 0 || end === text.length) return text;
  for (const [index, extension] of DOOR_EXTENSIONS.entries()) {
    extension.lastIndex = end;
    const length = extension.exec(text)?.[0].length ?? 0;
    if (index > 0 || length <= LONGEST_RUN) end += length;
  }
  return dropTrailingMarks(text.slice(0, end));
}

/** Cuts a raw candidate down to the address proper; nothing when too little of it is left. */
export function refineAddressCandidate(candidate: string): RefinedAddress | undefined {
  let text = candidate.trim();
  let offset = Math.max(0, candidate.indexOf(text));
  const dropHead = (length: number) => {
    text = text.slice(length);
    offset += length;
  };
  dropHead(ENTRUSTED_PARTY.exec(text)?.[0].length ?? 0);
  dropHead(OWNER_AND_VERB.exec(text)?.[0].length ?? 0);
  dropHead(PLACE_VERB.exec(text)?.[0].length ?? 0);
  dropHead(anchorIndex(text));
  text = text.replace(STRAY_BRACKET, '$1');
  dropHead(TRADE_VERB.exec(text)?.[0].length ?? 0);

  text = cutLastLineAt(text, NEXT_FIELD);
  text = cutLastLineAt(text, POSSESSION);
  text = SENTENCE_REST.test(text) ? text.replace(SENTENCE_REST, '') : dropTrailingMarks(text);
  text = cutAfterDoor(text);
  return text.length < 6 ? undefined : { text, offset };
}
