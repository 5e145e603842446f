import type { ConfirmDetail } from '#renderer/shell/confirm-store.ts';
import { ENTITY_TYPE_OPTIONS, type EntityType, normalizeEntityType } from '#shared/entities/entity-type.ts';
import { entityTypeColor } from '../components/entity-colors.ts';
import { ENTITY_TYPE_LABELS } from '../model/entity-keys.ts';
import { typeOptionsForText } from '../model/type-guess.ts';
import type { TypedText } from './view-contract.ts';

/** The dialogs of this view word some types differently from the sidebar. */
const LABELS: Record<EntityType, string> = {
  ...ENTITY_TYPE_LABELS,
  org_name: '单位/机构',
  id_card: '身份证号',
  phone: '手机号',
  bank_card: '银行卡号',
  face: '人像',
};

const SUBTYPE_LABELS = new Map([
  ['uscc_old', '营业执照代码'],
  ['passport', '护照'],
  ['dob', '出生日期(已废弃)'],
  ['gender', '性别(已废弃)'],
  ['ethnicity', '民族(已废弃)'],
  ['postal_code', '邮编(已废弃)'],
]);

export function getTypeLabel(type: string): string {
  return SUBTYPE_LABELS.get(type) ?? LABELS[normalizeEntityType(type)];
}

/** The first rows of a question about all occurrences of a text. */
export function typedTextDetails({ text, type }: TypedText): ConfirmDetail[] {
  const folded = normalizeEntityType(type);
  return [
    { label: '选中实体', value: text },
    {
      label: '实体类型',
      value: ENTITY_TYPE_LABELS[folded],
      kind: 'entityType',
      color: entityTypeColor(folded),
    },
  ];
}

export function getManualTextAddTypeOptions(text: string) {
  return typeOptionsForText(text, ENTITY_TYPE_OPTIONS);
}
