import { ENTITY_TYPES, type EntityTypeRecord } from './catalogue.ts';

export type EntityType = keyof typeof ENTITY_TYPES;

/** The types that a text detector reports and a user can choose. */
export type TextEntityType = {
  [Type in EntityType]: (typeof ENTITY_TYPES)[Type]['kind'] extends 'mark' ? never : Type;
}[EntityType];

const RECORDS: Readonly<Record<EntityType, EntityTypeRecord>> = ENTITY_TYPES;

export const ENTITY_TYPE_IDS = Object.keys(ENTITY_TYPES) as EntityType[];

const TYPE_OF_NAME: ReadonlyMap<string, EntityType> = new Map(
  ENTITY_TYPE_IDS.flatMap((type) =>
    [type, ...(RECORDS[type].otherNames ?? [])].map((name) => [name, type] as const),
  ),
);
const TYPE_OF_BEGINNING = [...TYPE_OF_NAME].filter(([name]) => /[_:]$/.test(name));

/** Folds a detector's finer type. undefined for one that only a user's rule knows. */
export function knownEntityType(type?: string | null): EntityType | undefined {
  const name = (type ?? '').trim();
  return TYPE_OF_NAME.get(name) ?? TYPE_OF_BEGINNING.find(([beginning]) => name.startsWith(beginning))?.[1];
}

export function normalizeEntityType(type?: string | null): EntityType {
  return knownEntityType(type) ?? 'other';
}

export function entityTypeRecord(type?: string | null): EntityTypeRecord {
  return RECORDS[normalizeEntityType(type)];
}

export function entityTypeLabel(type?: string | null): string {
  return entityTypeRecord(type).label;
}

const TEXT_TYPES: ReadonlySet<string> = new Set(
  ENTITY_TYPE_IDS.filter((type) => RECORDS[type].kind !== 'mark'),
);

/** false for a subtype too. */
export function isTextType(type: string): type is TextEntityType {
  return TEXT_TYPES.has(type);
}

/** All types, these first: a list with an order of its own forgets none either. */
export function typesStartingWith(...first: EntityType[]): EntityType[] {
  return [...new Set([...first, ...ENTITY_TYPE_IDS])];
}

/** The types that a choice of that time, or of an unknown one (NaN), wasn't made against. */
export function typesNewerThan(chosenAt: number): EntityType[] {
  return ENTITY_TYPE_IDS.filter((type) => {
    const { since } = RECORDS[type];
    return since !== null && !(chosenAt >= Date.parse(since));
  });
}

export interface EntityTypeOption {
  value: TextEntityType;
  label: string;
}

/** What the user can call a text. */
export const ENTITY_TYPE_OPTIONS: readonly EntityTypeOption[] = typesStartingWith(
  'name_cn',
  'org_name',
  'contract_amount',
  'address',
)
  .filter(isTextType)
  .map((value) => ({ value, label: entityTypeLabel(value) }));
