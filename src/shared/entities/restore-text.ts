import { removeEntityTextSpaces } from './identity-text.ts';

/**
 * The one original that stands for an entity when several texts share its token: the longest, compact.
 * Equal lengths are decided by code units, so that every run of every part of the system agrees.
 */
export function longestEntityRestoreText(texts: readonly (string | null | undefined)[]): string | undefined {
  let longest: string | undefined;
  let length = 0;
  for (const text of texts) {
    const compact = removeEntityTextSpaces(text);
    const size = [...compact].length;
    if (size === 0 || size < length) continue;
    if (longest === undefined || size > length || compact < longest) {
      longest = compact;
      length = size;
    }
  }
  return longest;
}
