import type { MaskStyle } from '#shared/profiles/desensitization-profile.ts';
import { EXPORT_MODE_LABELS } from '../review-labels.ts';

export const PSEUDONYM_UI_TEXTS = {
  mergeButtonTip: '仅统一假名，不删除原条目',
  auditMagnifierTip: '检查全文档实体遗漏情况',
  auditJumpTip: '点击跳转到该文档审查遗漏情况',
  mergeTokenRequired: '请选择或输入保留的假名',
  addEntityExists: '该敏感信息已存在',
  tokenUpdatedFeedback: '假名已更新',
  tokenUpdatedSyncFeedback: (members: number) => `假名已更新，已同步 ${members} 个成员`,
  batchDeletedFeedback: (items: number, mappings: number) => `已删除 ${items} 项（${mappings} 条映射）`,
  auditFixedFeedback: (fileName: string, count: number) => `已在「${fileName}」补录 ${count} 处高亮`,
  auditFixedAllFeedback: (count: number) => `已补录全部遗漏（${count} 处高亮）`,
} as const;

export const missedCountLabel = (count: number): string => `遗漏${count}处`;

export const MASK_RULES_TEXTS = {
  batchDeletedFeedback: (count: number) => `已删除 ${count} 项`,
  emptyList: '暂无可自定义的实体',
  textModeSectionTitle: '脱敏方式',
  maskSectionTitle: '遮罩颜色',
  pseudonymSectionTitle: '假名化',
} as const;

export const TEXT_MODE_OPTIONS = [
  { value: 'partial-star', label: EXPORT_MODE_LABELS.default_star },
  { value: 'full-star', label: EXPORT_MODE_LABELS.full_star },
  { value: 'custom-pseudo', label: EXPORT_MODE_LABELS.custom_pseudonym },
  { value: 'selective-pseudo', label: EXPORT_MODE_LABELS.selective_pseudonym },
] as const;

export const MASK_STYLE_OPTIONS: readonly { value: MaskStyle; label: string; swatch: string }[] = [
  { value: 'black', label: '黑色', swatch: '#111827' },
  { value: 'white', label: '白色', swatch: '#ffffff' },
  { value: 'purple', label: '紫色', swatch: '#6f43d6' },
  { value: 'lightGray', label: '浅灰', swatch: '#d1d5db' },
];

export const PSEUDONYM_STYLE_OPTIONS = [
  { value: 'custom-pseudo', label: '自定假名' },
  { value: 'selective-pseudo', label: '混合脱敏' },
] as const;

/** The mixed mode has stars, too. */
export const choosableOf = <Option extends { value: string }>(
  options: readonly Option[],
  starsBlockedBy = '',
) =>
  options.map((option) => ({
    ...option,
    disabled: starsBlockedBy !== '' && option.value !== 'custom-pseudo',
  }));
