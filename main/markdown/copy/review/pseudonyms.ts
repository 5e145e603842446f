// A pseudonym may hold a reviewed text: 【被告张某】 stands for 张伟强 where a 张某 was reviewed too. That is no remainder
// of it, and the pseudonym has to stay whole to lead back to its original.
import type { ReviewedOperation } from './reviewed-operations.ts';

const IN_BRACKETS = /【[^【】]+】/g;

/** Blanks the pseudonyms in a text, which keeps its length. `formOf` is the form that the text has. */
export function pseudonymBlanker(
  operations: readonly ReviewedOperation[],
  formOf = (mask: string) => mask,
): (text: string) => string {
  const pseudonyms = new Set(
    operations.flatMap(({ masked }) => masked.match(IN_BRACKETS) ?? []).map((mask) => formOf(mask)),
  );
  return (text) =>
    text.replace(IN_BRACKETS, (found) => (pseudonyms.has(found) ? '\0'.repeat(found.length) : found));
}
