/** The second schema carries project records unchecked, and an odd one must not keep a file from opening. */
export function pairsOf(list: unknown): [string, string][] {
  if (!Array.isArray(list)) return [];
  return list.filter(
    (pair) => Array.isArray(pair) && typeof pair[0] === 'string' && typeof pair[1] === 'string',
  );
}
