// Findings by category, and inside a category by identical text.
import { normalizeEntityType } from '#shared/entities/entity-type.ts';
import { groupBy } from '#shared/group-by.ts';

/** In the order that decides between categories of equal size. */
export const BULK_CLEANER_CATEGORIES = {
  website_url: '网址',
  id_card: '身份证号',
  org_name: '单位/机构',
  phone: '手机号/座机',
  name: '姓名',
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
  seal: '印章',
  contract_amount: '金额',
  unclassified: '未归类',
} as const;

/** 13800138000, 62345678, 01062345678. */
const PHONE_DIGITS = /^(?:1\d{10}|[1-9]\d{6,7}|0\d{9,11})$/;

export type BulkCleanerCategory = keyof typeof BULK_CLEANER_CATEGORIES;

export interface BulkCleanerEntity {
  id: string;
  type: string;
  text?: string;
  original?: string;
}

export interface TextGroup {
  groupId: string;
  category: BulkCleanerCategory;
  text: string;
  memberIds: string[];
}

function bulkCleanerCategoryOf(type: string, text: string): BulkCleanerCategory {
  const folded = normalizeEntityType(type.toLowerCase());
  if (folded === 'name_cn') return 'name';
  if (folded in BULK_CLEANER_CATEGORIES) return folded as BulkCleanerCategory;
  return PHONE_DIGITS.test(text.replace(/\D/g, '')) ? 'phone' : 'unclassified';
}

export function bulkCleanerGroups(entities: readonly BulkCleanerEntity[]): Map<string, TextGroup> {
  const groups = new Map<string, TextGroup>();
  for (const entity of entities) {
    const text = (entity.text || entity.original || '').trim();
    if (!text) continue;
    const category = bulkCleanerCategoryOf(entity.type, text);
    const groupId = `${category}::${text}`;
    const group = groups.get(groupId) ?? { groupId, category, text, memberIds: [] };
    groups.set(groupId, group);
    if (entity.id) group.memberIds.push(entity.id);
  }
  return groups;
}

/** The categories that have texts, the fullest first. */
export function listedCategories(
  groups: Iterable<TextGroup>,
): { category: BulkCleanerCategory; groups: TextGroup[] }[] {
  const byCategory = groupBy(groups, ({ category }) => category);
  return (Object.keys(BULK_CLEANER_CATEGORIES) as BulkCleanerCategory[])
    .map((category) => ({ category, groups: byCategory.get(category) ?? [] }))
    .filter((listed) => listed.groups.length > 0)
    .sort((a, b) => b.groups.length - a.groups.length);
}
