import { maskOrgNameStarContext } from './org-mask.ts';

/** A market (华联超市) would name the place itself. */
const ADDRESS_PROVINCE = /^[\u4e00-\u9fa5]{2,4}(?:省|(?<![超夜早门集菜闹])市|自治区|特别行政区)/; // 广东省深圳市
const ADDRESS_CITY = /(?:省|自治区|特别行政区)([\u4e00-\u9fa5]{2,4}(?:市|州|盟|地区))/; // 广东省深圳市
const PLATE_HEAD = /^[\u4e00-\u9fa5][A-Z]/; // 粤B12345

const HIDDEN = '****';

function maskName(text: string): string {
  const characters = [...text];
  if (characters.length <= 1) return '*';
  return characters[0] + '*'.repeat(characters.length - 1);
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

/** Of mail.firm.com.cn what everybody can have. */
const PUBLIC_DOMAIN = /(?:\.(?:com|net|org|gov|edu|ac))?\.[^.]+$/i;

function maskEmail(text: string): string {
  const [local, domain] = text.split('@');
  if (!local || !domain) return HIDDEN;
  const maskedLocal = local.length <= 2 ? '*'.repeat(local.length) : `${local.slice(0, 2)}***`;
  const ending = PUBLIC_DOMAIN.exec(domain)?.[0] ?? '';
  const initial = domain.length - ending.length > 1 ? domain[0] : '';
  return `${maskedLocal}@${initial}***${ending}`;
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
    maskOrgNameStarContext,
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
