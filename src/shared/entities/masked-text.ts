/** The first suffix in this order that a name ends with counts, even where a later one is longer. */
const ORG_SUFFIXES: readonly string[] = (
  '股份有限公司、有限责任公司、有限合伙企业、集团有限公司、有限公司、股份公司、分公司、支公司、集团公司、合伙企业、' +
  '公司、集团、商业银行、农村商业银行、村镇银行、证券公司、保险公司、基金公司、银行、支行、分行、信用社、' +
  '律师事务所、会计师事务所、税务师事务所、资产评估事务所、事务所、工作室、研究中心、技术中心、研发中心、研究院、' +
  '医学院、大学、学院、中学、小学、学校、高级人民法院、中级人民法院、基层人民法院、人民法院、人民检察院、公安局、' +
  '派出所、看守所、拘留所、法院、检察院、人民医院、中医院、医院、诊所、卫生院、卫生所、基金会、协会、商会、联合会、' +
  '促进会、中心'
).split('、');

/** Places at the start of an organisation's name; the first that fits counts. */
export const LOCATION_PATTERNS: readonly RegExp[] = [
  /^(?:北京|上海|天津|重庆)市?/, // 上海市某某公司
  /^[\u4e00-\u9fa5]{2,4}(?:省|市|自治区|特别行政区)/, // 广东省某某公司
  /^[\u4e00-\u9fa5]{2,6}(?:市|地区|盟|州)/, // 呼伦贝尔市某某公司
  /^[\u4e00-\u9fa5]{2,6}[区县旗]/, // 南山区某某公司
  /^(?:中国|中华人民共和国)/, // 中国某某公司
];

/** Openings of names that are recognised without a place; the first in this order counts. */
const COMMON_PREFIXES: readonly string[] = (
  '中国、中华、中华人民共和国、国家、中央、全国、中车、中铁、中建、中交、中冶、中航、中船、中石油、中石化、中海油、' +
  '中化、中粮、中煤、国家电网、南方电网、中国电信、中国移动、中国联通、北京市、上海市、天津市、重庆市、北京、上海、' +
  '天津、重庆、河北、山西、辽宁、吉林、黑龙江、江苏、浙江、安徽、福建、江西、山东、河南、湖北、湖南、广东、海南、' +
  '四川、贵州、云南、陕西、甘肃、青海、台湾、内蒙古、广西、西藏、宁夏、新疆、深圳市、广州市、杭州市、南京市、武汉市、' +
  '成都市、西安市、苏州市、郑州市、长沙市、沈阳市、青岛市、大连市、厦门市、宁波市'
).split('、');

const ADDRESS_PROVINCE = /^[\u4e00-\u9fa5]{2,4}(?:省|市|自治区|特别行政区)/; // 广东省深圳市
const ADDRESS_CITY = /(?:省|自治区|特别行政区)([\u4e00-\u9fa5]{2,4}(?:市|州|盟|地区))/; // 广东省深圳市
const PLATE_HEAD = /^[\u4e00-\u9fa5][A-Z]/; // 粤B12345

const HIDDEN = '****';

function maskName(text: string): string {
  const characters = [...text];
  if (characters.length === 0) return '*';
  return characters[0] + '*'.repeat(Math.max(1, characters.length - 1));
}

function orgPrefix(text: string, suffix: string): string {
  for (const pattern of LOCATION_PATTERNS) {
    const place = pattern.exec(text);
    if (place) return place[0];
  }
  const common = COMMON_PREFIXES.find((prefix) => text.startsWith(prefix));
  if (common) return common;
  return suffix && text.length > suffix.length + 2 ? text.slice(0, 2) : '';
}

function maskOrganisation(text: string): string {
  if (text.length < 2) return '**';
  const suffix = ORG_SUFFIXES.find((ending) => text.endsWith(ending)) ?? '';
  return `${orgPrefix(text, suffix)}**${suffix}`;
}

/** Keeps the province and the city of an address and hides the rest. */
export function maskAddressByRegion(text: string): string {
  const province = ADDRESS_PROVINCE.exec(text)?.[0];
  if (!province) return HIDDEN;
  return province + (ADDRESS_CITY.exec(text)?.[1] ?? '') + HIDDEN;
}

function maskOther(text: string): string {
  return '*'.repeat(Math.max(1, text.length));
}

function maskIdCard(text: string): string {
  return text.length === 18 ? '*'.repeat(14) + text.slice(-4) : HIDDEN;
}

function digitsOf(text: string): string {
  return text.replace(/\D/g, '');
}

function maskMobile(text: string): string {
  const digits = digitsOf(text);
  return digits.length === 11 ? digits.slice(0, 3) + HIDDEN + digits.slice(-4) : HIDDEN;
}

function maskAccount(text: string): string {
  const digits = digitsOf(text);
  return digits.length >= 12 ? digits.slice(0, 4) + HIDDEN + digits.slice(-4) : HIDDEN;
}

function maskCreditCode(text: string): string {
  return text.length === 18 ? text.slice(0, 6) + '*'.repeat(8) + text.slice(-4) : HIDDEN;
}

function maskEmail(text: string): string {
  const [local, domain] = text.split('@');
  if (!local || !domain) return HIDDEN;
  const maskedLocal = local.length <= 2 ? '*'.repeat(local.length) : `${local.slice(0, 2)}***`;
  return `${maskedLocal}@${domain.replace(/[^.]+/, (label) => `${label[0]}***`)}`;
}

function maskLandline(text: string): string {
  const digits = digitsOf(text);
  if (digits.length < 10) return HIDDEN;
  return `${digits.slice(0, digits.length === 12 ? 4 : 3)}-${HIDDEN}-${digits.slice(-4)}`;
}

function maskPlate(text: string): string {
  const head = PLATE_HEAD.exec(text);
  return head ? `${head[0]}*****` : HIDDEN;
}

function maskPostalCode(text: string): string {
  return text.length === 6 ? `${text.slice(0, 3)}***` : HIDDEN;
}

function maskPassport(text: string): string {
  return text.length >= 8 ? `*****${text.slice(-4)}` : HIDDEN;
}

type Mask = (text: string) => string;

/** A type that isn't listed here is hidden whole. */
const MASKS: readonly (readonly [mask: Mask, types: string])[] = [
  [
    maskName,
    'name_cn name_en name name_anchor_strict name_inline name_legal_rep name_procurator_role name_court_role ' +
      'name_label_inline name_intro name_loose name_sequence name_trailing_list name_kinship name_preposition ' +
      'name_judicial_role_list name_idcard_adjacent name_lawsuit_sued name_numbered_gender ' +
      'name_numbered_gender_relaxed name_complaint_reply name_signature name_joint_row',
  ],
  [
    maskOrganisation,
    'org_name org_name_en org_name_party org_brand_context org_brand_ownership org_brand_app org_brand_social',
  ],
  [
    maskAddressByRegion,
    'address address_en address_label address_inline address_inline2 address_inline_aggressive address_region ' +
      'address_street address_cityline',
  ],
  [maskOther, 'other'],
  [maskIdCard, 'id_card id_card_label_loose'],
  [maskMobile, 'phone mobile'],
  [maskAccount, 'bank_card bank_account securities_account'],
  [maskCreditCode, 'uscc'],
  [maskEmail, 'email'],
  [maskLandline, 'landline'],
  [maskPlate, 'plate_cn'],
  [() => '**', 'gender ethnicity'],
  [() => '***案号/文件号***', 'case_number'],
  [() => '***证照/许可证号***', 'cert_no'],
  [() => '***专利号***', 'patent_no'],
  [() => '***备案号***', 'filing_no'],
  [maskPostalCode, 'postal_code'],
  [maskPassport, 'passport'],
];

const MASK_OF_TYPE: ReadonlyMap<string, Mask> = new Map(
  MASKS.flatMap(([mask, types]) => types.split(' ').map((type): [string, Mask] => [type, mask])),
);

/** The mask that stands in for a text on the screen. The type is taken as it is, subtypes included. */
export function generateMaskedText(type: string, text: string): string {
  return MASK_OF_TYPE.get(type)?.(text) ?? HIDDEN;
}

const NAMED_NUMBER = /^(?:律师执业证号|专利号|备案号|证号)：(\*+)$/; // 专利号：****
const NUMBER_LABEL = /号码?[\s：:为是]{0,8}$/; // 专利号：
const LONGEST_LABEL_END = 10;

/** The mask of a number says what it was; where a label before the number says so already, the stars are enough. */
export function withoutRepeatedLabel(masked: string, text: string, start: number): string {
  const stars = NAMED_NUMBER.exec(masked)?.[1];
  if (!stars) return masked;
  return NUMBER_LABEL.test(text.slice(Math.max(0, start - LONGEST_LABEL_END), start)) ? stars : masked;
}
