// What to look for in the recognised lines when a finding can't be placed by its offsets alone.
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { withoutSpace } from '#shared/without-space.ts';
import { normalizeForMatching, normalizeNumericConfusables } from './ocr-confusables.ts';

const words = (list: string) => list.split(' ');
const anyOf = (list: string) => `(?:${words(list).join('|')})`;

const ADDRESS_TYPES = new Set(words('address address_inline address_region address_street'));
const DIGIT_TYPES = new Set(words('bank_account securities_account bank_card phone mobile landline'));
const ID_CARD_TYPES = new Set(words('id_card id_card_label_loose'));
const NUMBER_TYPES = new Set([...DIGIT_TYPES, ...ID_CARD_TYPES, ...words('uscc email website_url')]);

export const isNameLike = (type: string): boolean =>
  type.startsWith('name') || type === 'legal_representative';
const isAddressType = (type: string): boolean => ADDRESS_TYPES.has(type);
export const isNumberType = (type: string): boolean => NUMBER_TYPES.has(type);
/** Their boxes must be wide enough for their text. */
export const isCheckedType = (type: string): boolean =>
  isAddressType(type) || isNameLike(type) || type === 'org_name' || type === 'plate_cn';

const COURT_ROLES =
  '再审申请人 被申请人 被上诉人 原审被告 原审原告 法定代表人 被告人 原告人 上诉人 辩护人 代理人 申请人 当事人 委托人 原告 被告 第三人';
const PERSON_ROLE = anyOf(`${COURT_ROLES} 负责人`);
const PARTY_ROLE = anyOf(`${COURT_ROLES} 出借人 借款人 收款人 付款人 受托人 甲方 乙方 丙方 丁方`);
const ADDRESS_LABEL = anyOf('户籍所在地 经常居住地 户籍地址 户籍住址 住址 地址 居住地 户籍地 住所');
const EMAIL_LABEL = anyOf('电子邮箱 邮箱 Email E-mail');
const USCC_LABEL = anyOf('统一社会信用代码 社会信用代码 税号 纳税人识别号 营业执照注册号');
const ORG_SUFFIXES = words(
  '股份有限公司 有限责任公司 有限公司 律师事务所 会计师事务所 人民法院 银行 支行 分行 分公司 总公司 集团 公司 企业 单位 中心 研究院 研究中心 事务所 法院',
);

/** 原告：张三. Only after a label or a sign: the end of a longer name is not the name. */
const LABELLED_NAME = new RegExp(`(?:${PERSON_ROLE}[，,、]?|[：:])([\\u4e00-\\u9fa5]{2,4})$`);
/** 住址： */
const ADDRESS_LEAD = new RegExp(`^${ADDRESS_LABEL}[：:,，、|｜\\s]*`);
/** 邮箱：a@b.cn */
const LABELLED_EMAIL = new RegExp(`${EMAIL_LABEL}[：:，,、\\s]*([^\\s，,；;。]+@[^\\s，,；;。]+)`, 'i');
/** 税号：91110000MA01ABCD2X */
const LABELLED_USCC = new RegExp(`${USCC_LABEL}[：:]*([0-9A-Z]{8,24})`);
/** 甲方（出租人）：, 名称：, 为了 */
const ORG_LEADS = [
  new RegExp(`^${PARTY_ROLE}(?:（[^）]{0,12}）)?[：:，,、]?`),
  /^(?:单位|机构|公司名称|名称)[：:，,、]?/,
  new RegExp(`^${anyOf('为保障 为了保障 为了 为保 为 和 与 及 并 就 在 于 关于 本 此 该')}+`),
];
const ORG_WORD = /公司|银行|支行|分行|法院|事务所|中心|集团|医院|学校/;
/** 张三委托 */
const ORG_MANDATE = /^[\u4e00-\u9fa5]{1,5}(?:委托|委派|聘请|聘任|指定|指派|代理|经办|通过)/;
/** 壹万元整 */
const AMOUNT_IN_WORDS = /[壹贰叁肆伍陆柒捌玖零拾百佰千仟万萬亿億]{2,}元[整正]?/;
const BRACKETED = /（[^）]*）|\([^)]*\)/g;
/** A label that its colon shows to be one: 被告： */
const SURE_LABEL = new RegExp(
  `^(?:${PERSON_ROLE}|${PARTY_ROLE}|${ADDRESS_LABEL}|${EMAIL_LABEL}|${USCC_LABEL}|单位|机构|公司名称|名称)\\s*[：:]\\s*(?=\\S)`,
  'i',
);

export const toSearchForm = (text: string): string => normalizeForMatching(text).toUpperCase();

/** How many characters at the start of a finding are a label that may stay readable. */
export function labelLength(original: string): number {
  return SURE_LABEL.exec(original)?.[0].length ?? 0;
}

export function entitySearchKey({ type, original }: Pick<PIIMatch, 'type' | 'original'>): string {
  return toSearchForm(valueText(type, original));
}

function valueText(type: string, original: string): string {
  const compact = withoutSpace(original);
  const [firstLine] = original.split(/\r?\n/);
  if (isNameLike(type)) return LABELLED_NAME.exec(compact)?.[1] ?? original;
  if (isAddressType(type)) return firstLine.replace(ADDRESS_LEAD, '');
  if (DIGIT_TYPES.has(type)) return normalizeNumericConfusables(original).replace(/\D/g, '');
  if (ID_CARD_TYPES.has(type)) return normalizeNumericConfusables(original).replace(/[^\dXx]/g, '');
  if (type === 'email') return LABELLED_EMAIL.exec(firstLine)?.[1] ?? firstLine;
  if (type === 'org_name') return orgValue(compact);
  if (type === 'contract_amount') return AMOUNT_IN_WORDS.exec(compact)?.[0] ?? compact.replace(BRACKETED, '');
  if (type !== 'uscc') return original;
  const code = compact.toUpperCase();
  return (LABELLED_USCC.exec(code)?.[1] ?? code).replace(/[^0-9A-Z]/g, '');
}

function orgValue(compact: string): string {
  let name = ORG_LEADS.reduce((rest, lead) => rest.replace(lead, ''), compact);
  const value = name.slice(valueStartAfterColon(name) ?? 0);
  if (ORG_WORD.test(value)) name = value;
  return name.slice(0, lastOrgSuffixEnd(name, 0)).replace(ORG_MANDATE, '');
}

/** Exclusive. */
function lastOrgSuffixEnd(text: string, from: number): number | undefined {
  const ends = ORG_SUFFIXES.flatMap((suffix) => {
    const at = text.indexOf(suffix, from);
    return at < 0 ? [] : at + suffix.length;
  });
  return ends.length > 0 ? Math.max(...ends) : undefined;
}

function valueStartAfterColon(text: string): number | undefined {
  const after = Math.max(text.lastIndexOf('：'), text.lastIndexOf(':')) + 1;
  const blanks = text.slice(after).search(/\S/);
  return after > 0 && blanks >= 0 ? after + blanks : undefined;
}
