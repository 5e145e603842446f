import type { ConfirmDetail } from '#renderer/shell/confirm-store.ts';
import { ENTITY_TYPE_OPTIONS, entityTypeLabel, normalizeEntityType } from '#shared/entities/entity-type.ts';
import { entityTypeColor } from '../components/entity-colors.ts';
import { typeOptionsForText } from '../model/type-guess.ts';
import type { TypedText } from './view-contract.ts';

/** The first rows of a question about all occurrences of a text. */
export function typedTextDetails({ text, type }: TypedText): ConfirmDetail[] {
  const folded = normalizeEntityType(type);
  return [
    { label: '选中实体', value: text },
    {
      label: '实体类型',
      value: entityTypeLabel(folded),
      kind: 'entityType',
      color: entityTypeColor(folded),
    },
  ];
}

export function getManualTextAddTypeOptions(text: string) {
  return typeOptionsForText(text, ENTITY_TYPE_OPTIONS);
}
