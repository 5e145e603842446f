import { isRecord } from '#shared/unknown-values.ts';

/** The second schema carries drafts and project records unchecked, and an odd one must not keep a file from opening. */
export function recordsOf<Item>(list: readonly Item[] | null | undefined): Item[] {
  return Array.isArray(list) ? (list.filter(isRecord) as Item[]) : [];
}

export function pairsOf(list: unknown): [string, string][] {
  if (!Array.isArray(list)) return [];
  return list.filter(
    (pair) => Array.isArray(pair) && typeof pair[0] === 'string' && typeof pair[1] === 'string',
  );
}
