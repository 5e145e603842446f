import { knownEntityType } from '../entities/entity-type.ts';

/** Folds subtypes like the catalogue does, but leaves a type that it doesn't know as the user's rule has it. */
export function normalizeRuleEntityType(type: unknown): string {
  const value = String(type ?? '').trim();
  return knownEntityType(value) ?? value;
}
