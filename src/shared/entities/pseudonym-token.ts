import { normalizeEntityType } from './entity-type.ts';

/** The labels are all distinct, so a counter per type is also a counter per label. */
export const PSEUDONYM_TYPE_LABELS = {
  website_url: '网址',
  name_cn: '姓名',
  org_name: '机构',
  phone: '联系',
  id_card: '证件',
  bank_card: '账号',
  address: '地址',
  email: '邮箱',
  uscc: '代码',
  wechat_id: '微信',
  plate_cn: '车牌',
  securities_account: '证券',
  case_number: '案号',
  cert_no: '证照',
  patent_no: '专利',
  filing_no: '备案',
  contract_amount: '金额',
  other: '其他',
} as const;

export type PseudonymType = keyof typeof PSEUDONYM_TYPE_LABELS;

/** The readable placeholder of one entity: 【姓名001】 */
export type PseudonymToken = string;

export function isPseudonymType(type: string): type is PseudonymType {
  return Object.hasOwn(PSEUDONYM_TYPE_LABELS, type);
}

export function normalizePseudonymType(type?: string | null): PseudonymType {
  const folded = normalizeEntityType(type);
  return isPseudonymType(folded) ? folded : 'other';
}

export function numberedToken(label: string, number: number): PseudonymToken {
  return `【${label}${String(number).padStart(3, '0')}】`;
}

export function pseudonymLabelOf(type: string): string {
  return PSEUDONYM_TYPE_LABELS[normalizePseudonymType(type)];
}
