import { ENTITY_TYPES } from './catalogue.ts';
import { ENTITY_TYPE_OPTIONS, normalizeEntityType, type TextEntityType } from './entity-type.ts';

export type PseudonymType = TextEntityType;

/** The labels are all distinct, so a counter per type is also a counter per label. */
export const PSEUDONYM_TYPE_LABELS = Object.fromEntries(
  ENTITY_TYPE_OPTIONS.map(({ value }) => [value, ENTITY_TYPES[value].pseudonym]),
) as Readonly<Record<PseudonymType, string>>;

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
