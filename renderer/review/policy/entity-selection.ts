// What a stored choice of entity types says about those that came later.
import {
  ENTITY_TYPE_IDS,
  type EntityType,
  entityTypeRecord,
  typesNewerThan,
} from '#shared/entities/entity-type.ts';

export const DEFAULT_OFF_ENTITY_TYPES: ReadonlySet<string> = new Set(
  ENTITY_TYPE_IDS.filter((type) => entityTypeRecord(type).isOffByDefault),
);

/** A choice that is older than a type, or of unknown age (NaN), wasn't made against that type. */
export function migrateEntitySelection(selection: { add(type: EntityType): unknown }, savedAt: number): void {
  for (const type of typesNewerThan(savedAt)) selection.add(type);
}
