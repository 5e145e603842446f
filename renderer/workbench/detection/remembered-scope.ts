// What the user has ticked for new documents. It outlives reviews and restarts, until another profile is chosen.
import { DEFAULT_OFF_ENTITY_TYPES } from '#renderer/review/policy/entity-selection.ts';
import { fieldsOf, isRecord } from '#shared/unknown-values.ts';
import { CHOICE_IDS, type ChoiceId } from '../documents/entity-choices.ts';

const STORAGE_KEY = 'pelno.desens.entity-selection.v1';

interface OwnScope {
  /** null: as the profile says. */
  types: readonly ChoiceId[] | null;
  tableAmounts: boolean | null;
}

export function rememberScope({ types, tableAmounts }: OwnScope): void {
  const enabled = Object.fromEntries(CHOICE_IDS.map((id) => [id, types?.includes(id)]));
  const savedAt = new Date().toISOString();
  try {
    localStorage.setItem(
      STORAGE_KEY,
      JSON.stringify({ overridden: types !== null, enabled, tableAmounts, savedAt }),
    );
  } catch {
    // Then the profile holds next time.
  }
}

export function forgetScope(): void {
  try {
    localStorage.removeItem(STORAGE_KEY);
  } catch {
    // It could not be kept either.
  }
}

/** With the time of the choice, since types may have been added later. */
export function rememberedScope(): OwnScope & { savedAt: number } {
  const { overridden, enabled, tableAmounts, savedAt } = storedFields();
  const isValid =
    overridden === true &&
    isRecord(enabled) &&
    CHOICE_IDS.every((id) => enabled[id] === undefined || typeof enabled[id] === 'boolean');
  return {
    types: isValid ? CHOICE_IDS.filter((id) => enabled[id] ?? !DEFAULT_OFF_ENTITY_TYPES.has(id)) : null,
    tableAmounts: typeof tableAmounts === 'boolean' ? tableAmounts : null,
    savedAt: typeof savedAt === 'number' ? savedAt : Date.parse(String(savedAt)),
  };
}

function storedFields() {
  try {
    return fieldsOf(JSON.parse(localStorage.getItem(STORAGE_KEY) ?? ''));
  } catch {
    return {};
  }
}
