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

const TEXT_TYPE_LABELS: Readonly<Record<TextEntityType, string>> = {
  name_cn: '姓名',
  org_name: '单位/机构',
  contract_amount: '金额',
  address: '地址',
  id_card: '身份证号',
  phone: '手机号/座机',
  bank_card: '银行卡/账号',
  email: '邮箱',
  website_url: '网址',
  uscc: '统一社会信用代码',
  wechat_id: '微信号',
  plate_cn: '车牌号',
  securities_account: '证券/资金账户号',
  case_number: '案号/文件号',
  cert_no: '证照/许可证号',
  patent_no: '专利号',
  filing_no: '备案号',
  other: '其他',
};

/** What the user calls the types, on every screen and in every file that he gets. */
const LABELS: Readonly<Record<EntityType, string>> = {
  ...TEXT_TYPE_LABELS,
  seal: '印章',
  signature: '手写签名',
  face: '人脸',
  qr_code: '二维码',
};

export interface EntityTypeOption {
  value: TextEntityType;
  label: string;
}

/** The order is the order in which every list of types is shown. */
export const ENTITY_TYPE_OPTIONS: readonly EntityTypeOption[] = (
  Object.keys(TEXT_TYPE_LABELS) as TextEntityType[]
).map((value) => ({ value, label: TEXT_TYPE_LABELS[value] }));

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

export function entityTypeLabel(type?: string | null): string {
  return LABELS[normalizeEntityType(type)];
}
