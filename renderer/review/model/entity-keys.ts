// Two findings stand for the same thing exactly when their keys are equal. The forms are the back end's own.
import { type EntityType, normalizeEntityType } from '#shared/entities/entity-type.ts';
import {
  foldFullWidth,
  identityTextOfType,
  normalizeEntityIdentityKey,
  normalizeEntityIdentityText,
} from '#shared/entities/identity-text.ts';

export const normalizeText = normalizeEntityIdentityText;
export const normalizeEntityText = identityTextOfType;
export const normalizeEntityKey = normalizeEntityIdentityKey;

const OUTER_BLANKS = /^[\s\u200b-\u200d\u2060]+|[\s\u200b-\u200d\u2060]+$/g;
const EAST_ASIAN = /[\u4e00-\u9fff\u3400-\u4dbf\u3040-\u30ff\uac00-\ud7af\u3001-\u303f]/;

export const ENTITY_TYPE_LABELS: Readonly<Record<EntityType, string>> = {
  website_url: '网址',
  name_cn: '姓名',
  org_name: '机构',
  id_card: '身份证',
  phone: '手机号/座机',
  bank_card: '银行卡/账号',
  address: '地址',
  email: '邮箱',
  uscc: '统一社会信用代码',
  wechat_id: '微信号',
  plate_cn: '车牌号',
  securities_account: '证券/资金账户号',
  case_number: '案号/文件号',
  cert_no: '证照/许可证号',
  patent_no: '专利号',
  filing_no: '备案号',
  contract_amount: '金额',
  seal: '印章',
  signature: '手写签名',
  face: '人脸',
  qr_code: '二维码',
  other: '其他',
};

export function entityTypeLabel(type: string): string | undefined {
  return Object.hasOwn(ENTITY_TYPE_LABELS, type) ? ENTITY_TYPE_LABELS[type as EntityType] : undefined;
}

/** Like the key form, but a name in Latin script keeps its inner blanks. */
export function normalizeComparableText(text?: string | null): string {
  const trimmed = (text ?? '').replace(OUTER_BLANKS, '');
  return EAST_ASIAN.test(trimmed) ? normalizeText(trimmed) : foldFullWidth(trimmed);
}

export function makePseudonymKey(type: string, text: string): string {
  return `${normalizeEntityType(type)}:${normalizeEntityText(type, text)}`;
}

/** Empty for a finding without text. */
export function entityPseudonymKey(entity: { type: string; text?: string; original?: string }): string {
  const text = normalizeEntityText(entity.type, entity.text || entity.original);
  return text && normalizeEntityKey(`${normalizeEntityType(entity.type)}:${text}`);
}

/** What follows the type and its colon. */
export function textOfKey(key: string): string {
  return key.slice(key.indexOf(':') + 1);
}
