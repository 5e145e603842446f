import {
  cutLastLineAt,
  cutToRoadDoorNumber,
  locateAddress,
  PROVINCE,
  PROVINCE_SUFFIX,
} from './address-parts.ts';
import { refineAddressCandidate } from './address-refinement.ts';
import { anyOf, CJK, HAN } from './characters.ts';
import { debugData } from './debug-data.ts';
import type { MustRedactRule } from './findings.ts';
import { LinearPattern } from './linear-pattern.ts';

// ---- The pattern

const DISTRICT_FORM = [
  `(?:中国[(（]${HAN}+[)）])?`, // 中国（上海）
  '(?:自由贸易试验区|自贸试验区|自贸区)?',
  `(?:[(（]${HAN}+[)）])?`,
  `(?:${PROVINCE}${PROVINCE_SUFFIX})?`, // 广东省
  `(?:${HAN}{2,8}(?:市|地区|州|盟))?`, // 深圳市
  `${HAN}{2,8}[市区县旗]`, // 南山区
  `(?:${HAN}{2,15}(?:街道|镇|乡|地区))?`, // 粤海街道
  `(?:${HAN}{2,15}(?:社区|村))?`,
  `(?:[${CJK}\\d]{2,50}${anyOf('路、街、道、巷、里、弄、村、庄、胡同、大道、中路、工业区、开发区、产业园')})?`, // 科技路
  `[${CJK}\\d\\s-]{0,80}?`,
  '(?:\\d+(?:[、,，]\\d+(?:[-－]\\d+)?)?(?:-\\d+)?(?:号[的内]?|[栋幢座弄])|[一二三四五六七八九十百千]+号)', // 8号
  `(?!\\s*${anyOf('邮政编码、邮编、电话、传真、联系方式')})`,
  `(?:(?:(?!见证人|不动产|权利人|义务人|房屋|主要)(?:[${CJK}\\w. \\t-]|\\([^)\\r\\n]{1,15}\\)))*` +
    '(?:室|房|层|楼|栋|单元|组|座|[A-Z]座|中心|广场|大厦|城|物流港|办公楼|\\d+(?:[-－]\\d+)?)' +
    '(?![室房层楼栋单元组座\\d]))?', // 3栋501室
].join('');
const ESTATE_FORM = [
  `(?:${PROVINCE}${PROVINCE_SUFFIX})?`,
  `(?:${HAN}{2,8}市)?`,
  `${HAN}{2,8}[区县]`,
  `(?:${HAN}{2,15}(?:街道|镇|乡))?`,
  `[${CJK}\\d]{2,30}(?:小区|公寓|花园|苑)`, // 深圳市南山区阳光花园
].join('');
const UNLABELED_ADDRESS = new LinearPattern(`${DISTRICT_FORM}|${ESTATE_FORM}`, {
  landmark: /[市区县旗]/,
  reach: 40,
});

// ---- What the pattern takes along in front of and behind the address

const LEADING_VERB = new RegExp(
  `^(?:${[
    `${HAN}?(?:位于|坐落于?)`,
    `${HAN}{0,6}(?:(?:地点|地址|场所|位置)[为是在]|[送运寄迁][至到往给])`, // 合同履行地点为深圳市
    `${HAN}{2,6}(?:名下|所有|持有)?(?:位于|坐落于?|位置|地址|在|的)`, // 被告名下位于深圳市
    '地址[:：]?',
    anyOf('购买、出售、出租、租用、购置、转让、过户、寄到、邮寄至、租住在'),
    '暂住地?|户籍所在地|所在地[:：]?|在?迁址至|法定地址\\s*',
  ].join('|')})`,
);
/** 青禾商贸有限公司⏎送货地址⏎数量⏎海宁市…: the head of a form or a letter above the address, which may begin with a town as well */
const LINES_ABOVE = new RegExp(
  `^[^区县旗镇乡村路街巷号]*(?:(?:公司|数量|单价|金额|单位|备注)[ \\t:：]*[\\r\\n]|[地住]址[ \\t:：\\r\\n])\\s*(?=${HAN}{2,8}[省市区县旗])`,
);
const CERTIFICATE_NOTE = /[(（](?:[^)）\r\n]{0,20}?(?:产权证号|不动产权第)|鲁\()/; // （不动产权证号为…
const RESIDENCE_LABEL = new RegExp(
  `^(?:户籍所在地|户籍地|住所地|所地|经常居住地|现住址|现住|居住于|居住地|居住|住址|住)\\s*(?:[:：]\\s*)?` +
    `(?=${HAN}{2,8}${anyOf('省、市、自治区、特别行政区、区、县、旗')})`,
);
const LEADING_PREPOSITION = new RegExp(`^${HAN}{1,2}在(?=${PROVINCE})`); // 他在广东省

function stripSurroundings(candidate: string): string {
  return cutLastLineAt(candidate.replace(LINES_ABOVE, '').replace(LEADING_VERB, ''), CERTIFICATE_NOTE)
    .trim()
    .replace(RESIDENCE_LABEL, '')
    .replace(LEADING_PREPOSITION, '');
}

// ---- Pieces that belong to the address but stand behind its last door

const ESTATE_NAME = /(?:典雅天城|依山郡|天城)$/;
const ASKED_WHETHER = /是否就\s*$/;
const GARAGE_SPACE = /^\s*((?:负一层)?(?:地下车库|车库)\d+号(?:车位)?)/; // 负一层地下车库12号车位
const DOOR_END = /[号室房层楼栋幢单元]$/;
const ROOM_RUN = /^[A-Za-z\d][A-Za-z\d－-]*(?:[号室房户层楼栋](?![A-Za-z\d]))?/; // 501室
const GARAGE_DOOR = /^.*(?:路|街|大道|巷|弄)\d+号车库\d+号$/s; // 深南大道8号车库12号

interface Extended {
  address: string;
  /** How far behind the refined address the last appended piece reaches. */
  reach: number;
}

function extend(refined: string, before: string, after: string): Extended {
  let address = refined;
  let reach = 0;
  const append = (piece: RegExpExecArray | null) => {
    if (!piece) return;
    address += piece[1];
    reach = piece[0].length;
  };
  const cutTo = (shorter: string) => {
    reach = Math.max(0, reach - (address.length - shorter.length));
    address = shorter;
  };
  const cutToRoadDoor = () => cutTo(cutToRoadDoorNumber(address) ?? address);
  const isAskedAbout = ASKED_WHETHER.test(before);

  if (address.endsWith('号')) append(/^\s*(附\d+号)/.exec(after));
  if (ESTATE_NAME.test(address) && /^\s*(?:地下车库|车库|车位)/.test(after)) {
    address = address.replace(ESTATE_NAME, '');
  }
  if (address.endsWith('号') && !isAskedAbout) append(GARAGE_SPACE.exec(after));
  if (address.endsWith('负一层')) append(/^\s*(车库\d+号(?:车位)?)/.exec(after));
  if (address.endsWith('负一层') && isAskedAbout) address = address.slice(0, -3);
  if (address.endsWith('负一层') && /^\s*车库中的一部分/.test(after)) cutToRoadDoor();
  if (isAskedAbout) cutToRoadDoor();
  if (/车库\d+号车位$/.test(address)) cutTo(address.slice(0, -2));
  if (GARAGE_DOOR.test(address)) cutToRoadDoor();
  if (DOOR_END.test(address) && !/附|负一层|车库/.test(after.slice(0, 3))) {
    const run = ROOM_RUN.exec(after)?.[0] ?? '';
    if (run.length <= 15) {
      address += run;
      reach = Math.max(reach, run.length);
    }
  }
  return { address, reach };
}

// ---- What looks like an address and is none

const NOT_AN_ADDRESS: readonly RegExp[] = [
  /人民政府令?第\d+号/,
  /^北京市北京市/,
  new RegExp(`^${HAN}{2,4}系本小区`),
  /从事(?:酒店|经营|办公)$/,
  /^(?:包括本小区|司将原|地址更改为)/,
  /小区(?:网络|间|切换|重选|基站|覆盖|边缘|半径)(?!.*\d)/, // the cell of a radio network
  /第\d{7,}号/, // 公安局作出第130903120230000817号道路…
  new RegExp(`^日${HAN}`),
];
const NOT_ONE_ADDRESS: readonly RegExp[] = [
  /(?<!\d)(\d+号)\1/, // 8号8号
  /不动产权第[\dA-Za-z一二三四五六七八九十百千〇○零()（）-]+号/,
  /建筑面积\s*\d/,
];
const SHORTEST = 10;

const SITE_WORD = anyOf('承接、位于、设在、坐落于、在、的工程地点、施工地点');
const COMPANY = '(?:公司|企业|单位)';
const RESIDENCE_NEARBY = /住址|住所|居住地|户籍|经常居住/;
const SITE_BEFORE = new RegExp(`${COMPANY}(?:[:：]\\s*(?:因|鉴于|查明|经|位于)?|${SITE_WORD})$`); // 某某公司位于
const SITE_WITHIN = new RegExp(`^${HAN}{2,20}${COMPANY}${SITE_WORD}`);
const COMPANY_NEARBY = /公司|企业|单位|机构|银行|注册地|营业执照|法定代表|经营范围/;
const DISPUTE_WORD = new RegExp(
  anyOf(
    '上诉、申诉、诉讼、诉求、主张、答辩、抗辩、异议、复议、股价、股权、股份、分红、收盘价、开盘价、市场价、基准日、基准价、每股、转让价、交易价、评估价、净资产',
  ),
);
const COURT_SENTENCE = /于\d{4}年|于\d{1,2}[月日]|就以下|就下列/;
const INTEREST_RATE = /市场报价|报价利率|LPR|执行利率|年利率|月利率/;
const ESTATE_END = /(?:花园|新村|苑|郡|城)$/;
const BUILDING_PROJECT = /^(?:实施|房屋收购|新建|建设|综合体|项目|开发)/;
const REGION_WORD = new RegExp(`北京|天津|上海|重庆|${HAN}{2,8}(?:省|市|自治区|特别行政区|县|旗)`);
const STREET_WORD = /街道|镇|乡|路|街|道|巷|里|弄|胡同|号|栋|幢|座|室|房|层|楼|单元|\d/;
const NARRATIVE_WORD =
  /为使|正常生活|不受影响|维护安定|生活秩序|一直无偿|多次与|上述事宜|有关内容|报告|说明|问题/;
const BUSINESS_AREA = /经济开发区|高新区|高新技术|科技园区|国际中心|世贸中心|金融中心|商务中心|商业广场/;
const INDUSTRIAL_AREA = /工业区|工业园区|产业园/;
const UNIT_NUMBER = /\d(?:室|房|楼|层|栋|号|单元)/;
const OFFICE_BUILDING = /大厦|写字楼|中心/;
const ROOM_NUMBER = /\d[室房]|自编[A-Z\d-]+[室房]/;
const FLOOR_NUMBER = /\d[层楼]/;

function isOutOfContext(address: string, text: string, start: number, end: number): boolean {
  const nearBefore = text.slice(Math.max(0, start - 10), start);
  const nearAfter = text.slice(end, end + 10);
  const wideBefore = text.slice(Math.max(0, start - 15), start);
  const around = [nearBefore, nearAfter];
  const mayNameCompany =
    RESIDENCE_NEARBY.test(wideBefore) || SITE_BEFORE.test(nearBefore) || SITE_WITHIN.test(address);
  return (
    (!mayNameCompany && around.some((part) => COMPANY_NEARBY.test(part))) ||
    [...around, address].some((part) => DISPUTE_WORD.test(part)) ||
    (address.includes('人民法院') && COURT_SENTENCE.test(address)) ||
    INTEREST_RATE.test(address) ||
    (ESTATE_END.test(address) && BUILDING_PROJECT.test(nearAfter.trim())) ||
    (NARRATIVE_WORD.test(address) && !REGION_WORD.test(address) && !STREET_WORD.test(address)) ||
    BUSINESS_AREA.test(address) ||
    (INDUSTRIAL_AREA.test(address) && !UNIT_NUMBER.test(address)) ||
    (OFFICE_BUILDING.test(address) &&
      !ROOM_NUMBER.test(address) &&
      !FLOOR_NUMBER.test(address) &&
      address.length < 25)
  );
}

export const findUnlabeledAddresses: MustRedactRule = function* (text, findings) {
  for (const match of yield* UNLABELED_ADDRESS.matchWork(text)) {
    const candidate = stripSurroundings(match.text);
    const refined = refineAddressCandidate(candidate);
    if (!refined || NOT_AN_ADDRESS.some((pattern) => pattern.test(refined.text))) continue;
    const from = match.start + match.text.indexOf(candidate) + refined.offset;
    const core = locateAddress(text, from, refined.text);
    const { address, reach } = extend(
      refined.text,
      text.slice(Math.max(0, core.start - 6), core.start),
      text.slice(core.end, core.end + 24),
    );
    if (address.length < SHORTEST || NOT_ONE_ADDRESS.some((pattern) => pattern.test(address))) continue;
    const end = reach > 0 ? core.end + reach : locateAddress(text, core.start, address).end;
    if (isOutOfContext(address, text, core.start, end)) continue;
    findings.add({
      rule: 'address_unlabeled',
      ruleId: 'address',
      type: 'address',
      original: address,
      start: core.start,
      end,
      confidence: 0.98,
      meta: debugData(UNLABELED_ADDRESS.source.slice(0, 100), () => [
        'Baseline address detection (unlabeled)',
        'Confidence: 0.98 (lower due to no label)',
      ]),
    });
  }
};
