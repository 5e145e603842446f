// What the profile manager offers, in the order in which it is shown.
import type { ChoiceOption } from '#renderer/design/control-types.ts';
import {
  EXPORT_MODE_LABELS,
  MASK_ONLY_EXPORT_MODE_LABELS,
} from '#renderer/review/components/review-labels.ts';
import { ENTITY_TYPE_CHOICES } from '#renderer/workbench/documents/entity-choices.ts';
import { type EntityType, normalizeEntityType } from '#shared/entities/entity-type.ts';
import type { ExportMode, VisualExportMode } from '#shared/profiles/desensitization-profile.ts';

/**
 * Options appear in the order in which the labels are written. `{ remove: '移除', keep: '保留' }`
 * gives 'remove' first, then 'keep', and the value type is the union of both keys.
 */
function optionsOf<const Value extends string>(labels: Record<Value, string>): ChoiceOption<Value>[] {
  return (Object.keys(labels) as Value[]).map((value) => ({ value, label: labels[value] }));
}

/** The same list as on the import screen. */
export const TYPE_OPTIONS: ChoiceOption<EntityType>[] = ENTITY_TYPE_CHOICES.map(({ id, label }) => ({
  value: normalizeEntityType(id),
  label,
}));

/**
 * The modes are listed here by hand, so their order doesn't depend on the label table.
 */
export const TEXT_MODE_OPTIONS: ChoiceOption<ExportMode>[] = (
  ['default_star', 'full_star', 'custom_pseudonym', 'selective_pseudonym'] as const
).map((value) => ({ value, label: EXPORT_MODE_LABELS[value] }));

/**
 * Without 'full_star', which the text modes have. A mode that the label table lacks would get an
 * empty label.
 */
export const VISUAL_MODE_OPTIONS: ChoiceOption<VisualExportMode>[] = (
  ['default_star', 'custom_pseudonym', 'selective_pseudonym'] as const
).map((value) => ({ value, label: MASK_ONLY_EXPORT_MODE_LABELS[value] ?? '' }));

export const COMMENT_OPTIONS = optionsOf({ remove: '移除', keep: '保留' });
/**
 * The keys are the stored values; rewording a label is harmless, renaming a key is not.
 */
export const SHEET_FORMAT_OPTIONS = optionsOf({
  xlsx: '原格式（XLSX / CSV）',
  md: '仅 Markdown 内容',
  both: '原格式和 Markdown',
  values: '仅值 XLSX（CSV 使用原格式）',
});

export const TYPE_ACTION_OPTIONS = optionsOf({
  mask: '仅遮罩',
  pseudonym: '假名化',
  partial_star: '半 * 号',
  full_star: '全 * 号',
});
/**
 * Exported beside the options so that a label can also be looked up by its value; both share one
 * wording.
 */
export const AMOUNT_TIER_LABELS = { full_star: '完全遮蔽', amount_range: '区间化', amount_fuzz: '保量级' };
export const AMOUNT_TIER_OPTIONS = optionsOf(AMOUNT_TIER_LABELS);

/**
 * 'auto' is not a stored style: `setNameStyle` turns it into the absence of one.
 */
export const NAME_STYLE_OPTIONS = optionsOf({
  auto: '按文书类型默认（保姓：袁桂琴 → 袁某）',
  role_token: '代号（被告张三 → 被告甲）',
  de_surname: '去姓（委托人张三 → 委托人某某）',
  keep_surname: '保姓（委托人张三 → 委托人张某）',
});

export const EXEMPTION_OPTIONS = optionsOf({
  judicial: '司法机关（法院、检察院等）',
  government: '政府机关（局委、基层组织等）',
  financial: '金融机构（银行等）',
  institution: '事业单位（学校、医院等）',
});
