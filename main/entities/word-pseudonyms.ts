// Pseudonyms that may be words, as 甲 and 出借人 are: earlier versions let them be typed without brackets. Where a copy
// returns with more of them than it left with, some stand in texts that others have added.

/** `left`: by token, how often such a pseudonym stood in the copy. */
export function addedWords(
  found: Iterable<string>,
  left: Readonly<Record<string, number>> = {},
): ReadonlySet<string> {
  const counts = new Map<string, number>();
  for (const token of found) if (Object.hasOwn(left, token)) counts.set(token, (counts.get(token) ?? 0) + 1);
  return new Set([...counts].flatMap(([token, count]) => (count > left[token] ? token : [])));
}
