// A text may be confirmed in one piece and stand elsewhere over the end of a paragraph or a cell. The program that masks
// and the review pages must agree on which of these places are masked.
import { removeEntityTextSpaces } from '../entities/identity-text.ts';

/** Two paragraphs never make up such a text by chance, wherever they cut it. */
const LEAST_CERTAIN = 8;

const visibleLength = (text: string): number => removeEntityTextSpaces(text).length;

export const isCertainOverBreaks = (search: string): boolean => visibleLength(search) >= LEAST_CERTAIN;

/**
 * Of a short text a paragraph may end only where the finding itself has white space: a name is never put together from
 * the end of one paragraph and the beginning of the next.
 * @param pieces What the paragraphs hold of the text.
 */
export function isMaskedOverBreaks(pieces: readonly string[], search: string): boolean {
  if (isCertainOverBreaks(search)) return true;
  const spaces = new Set(
    [...search.matchAll(/\s+/g)].map(({ index }) => visibleLength(search.slice(0, index))),
  );
  return pieces.slice(1).every((_, index) => spaces.has(visibleLength(pieces.slice(0, index + 1).join(''))));
}
