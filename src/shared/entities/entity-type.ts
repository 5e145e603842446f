/** The kinds of data that a text detector reports and a user can choose. */
export type TextEntityType =
  | 'name_cn'
  | 'org_name'
  | 'contract_amount'
  | 'address'
  | 'id_card'
  | 'phone'
  | 'bank_card'
  | 'email'
  | 'website_url'
  | 'uscc'
  | 'wechat_id'
  | 'plate_cn'
  | 'securities_account'
  | 'case_number'
  | 'cert_no'
  | 'patent_no'
  | 'filing_no'
  | 'other';

/** The kinds of marks that are found in page images only. */
type VisualEntityType = 'seal' | 'signature' | 'face' | 'qr_code';

export type EntityType = TextEntityType | VisualEntityType;

export interface EntityTypeOption {
  value: TextEntityType;
  label: string;
}

/** The order is the order in which every list of types is shown. */
export const ENTITY_TYPE_OPTIONS: readonly EntityTypeOption[] = [
  { value: 'name_cn', label: '姓名' },
  { value: 'org_name', label: '公司/机构' },
  { value: 'contract_amount', label: '金额' },
  { value: 'address', label: '地址' },
  { value: 'id_card', label: '身份证号' },
  { value: 'phone', label: '手机号/座机' },
  { value: 'bank_card', label: '银行卡/账号' },
  { value: 'email', label: '邮箱' },
  { value: 'website_url', label: '网址' },
  { value: 'uscc', label: '统一社会信用代码' },
  { value: 'wechat_id', label: '微信号' },
  { value: 'plate_cn', label: '车牌号' },
  { value: 'securities_account', label: '证券/资金账户号' },
  { value: 'case_number', label: '案号/文件号' },
  { value: 'cert_no', label: '证照/许可证号' },
  { value: 'patent_no', label: '专利号' },
  { value: 'filing_no', label: '备案号' },
  { value: 'other', label: '其他' },
];

const TYPE_OF_VALUE: ReadonlyMap<string, EntityType> = new Map<string, EntityType>([
  ['name', 'name_cn'],
  ['id_card', 'id_card'],
  ['passport', 'id_card'],
  ['phone', 'phone'],
  ['mobile', 'phone'],
  ['landline', 'phone'],
  ['hotline_400_800', 'phone'],
  ['bank_card', 'bank_card'],
  ['bank_account', 'bank_card'],
  ['address', 'address'],
  ['email', 'email'],
  ['website_url', 'website_url'],
  ['url', 'website_url'],
  ['uscc', 'uscc'],
  ['uscc_old', 'uscc'],
  ['ein', 'uscc'],
  ['wechat_id', 'wechat_id'],
  ['plate_cn', 'plate_cn'],
  ['securities_account', 'securities_account'],
  ['case_number', 'case_number'],
  ['cert_no', 'cert_no'],
  ['patent_no', 'patent_no'],
  ['filing_no', 'filing_no'],
  ['contract_amount', 'contract_amount'],
  ['seal', 'seal'],
  ['signature_seal', 'seal'],
  ['signature', 'signature'],
  ['handwriting', 'signature'],
  ['handwritten_signature', 'signature'],
  ['face', 'face'],
  ['portrait', 'face'],
  ['qr_code', 'qr_code'],
  ['qrcode', 'qr_code'],
  ['qr', 'qr_code'],
]);

const TYPE_OF_PREFIX: readonly (readonly [string, EntityType])[] = [
  ['name_', 'name_cn'],
  ['org_', 'org_name'],
  ['id_card_', 'id_card'],
  ['address_', 'address'],
  ['contract_amount:', 'contract_amount'],
];

/** Folds a detector's finer subtype back to the type that the catalogue knows. */
export function normalizeEntityType(type?: string | null): EntityType {
  const value = (type ?? '').trim();
  const exact = TYPE_OF_VALUE.get(value);
  if (exact) return exact;
  return TYPE_OF_PREFIX.find(([prefix]) => value.startsWith(prefix))?.[1] ?? 'other';
}
