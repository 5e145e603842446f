import { normalizeForMatch } from '#main/entities/normalize-for-match.ts';

/**
 * The form in which the text of a Word file is scanned. Line by line: between Chinese characters the comparison
 * form drops line breaks too, and two names of a list would become one that stands nowhere in the document.
 */
export function normalizeDocxText(text: string): string {
  return text
    .split('\n')
    .map((line) => normalizeForMatch(line))
    .join('\n');
}
