import { isRecord } from '#shared/unknown-values.ts';

export interface DeletionSnapshot<T, Key = string> {
  key: Key;
  before: T;
  /** Absent when the deletion took the entity out of the list. */
  after?: T;
}

export function sortedJson(value: unknown): string {
  return JSON.stringify(value, (_key, field: unknown) =>
    isRecord(field) ? Object.fromEntries(Object.entries(field).sort(([a], [b]) => (a < b ? -1 : 1))) : field,
  );
}

function isSameReviewDeletion(a: unknown, b: unknown): boolean {
  return !!a && !!b && (a === b || sortedJson(a) === sortedJson(b));
}

/** Puts back only what nobody has changed since it was deleted. */
export function restoreReviewDeletedSnapshots<T, Key = string>(
  list: readonly T[],
  changes: readonly DeletionSnapshot<T, Key>[],
  keyOf: (entity: T, index: number) => Key,
  same: (current: T, after: T) => boolean = isSameReviewDeletion,
): { entities: T[]; restored: T[] } {
  const entities = [...list];
  const positions = new Map(list.map((entity, index) => [keyOf(entity, index), index]));
  const restored: T[] = [];
  for (const { key, before, after } of changes) {
    const at = positions.get(key);
    const isUnchanged = at === undefined ? !after : !!after && same(entities[at], after);
    if (!isUnchanged) continue;
    if (at === undefined) positions.set(key, entities.push(before) - 1);
    else entities[at] = before;
    restored.push(before);
  }
  return { entities, restored };
}
