import { doInTurns, turnTaker } from '#main/base/long-work.ts';
import { tableTokenCounts } from '#main/tables/token-counts.ts';
import type { AiArtifactFormat } from '#shared/aicollab/job-view.ts';
import { readDocxText } from './docx-text.ts';

export type TokenCounts = Record<string, number>;

/** Characters that are read before others get their turn. */
const STRETCH_LENGTH = 2 ** 16;

/** How often each token stands in a file. A PDF or a picture has no text in which to look. */
export async function countTokensIn(
  format: AiArtifactFormat,
  bytes: Uint8Array,
  tokens: readonly string[],
): Promise<TokenCounts> {
  if (format === 'xlsx' || format === 'csv') return tableTokenCounts(format, bytes, tokens);
  if (format === 'md') return countOccurrences(Buffer.from(bytes).toString('utf8'), tokens);
  return countOccurrences(format === 'docx' ? await doInTurns(readDocxText(bytes), () => {}) : '', tokens);
}

/**
 * Each token by itself: "客户1" counts in "客户12", too. The text is read once for all of them, because a search for
 * thousands of tokens in some megabytes that an assistant returned would stop the application for half a minute.
 */
export async function countOccurrences(text: string, tokens: readonly string[]): Promise<TokenCounts> {
  const found = new Map(tokens.map((token) => [token, { count: 0, end: 0 }]));
  const lengthsByFirst = new Map<number, Set<number>>();
  for (const token of found.keys()) {
    const first = token.charCodeAt(0);
    lengthsByFirst.set(first, (lengthsByFirst.get(first) ?? new Set()).add(token.length));
  }
  const letOthersIn = turnTaker();
  for (let start = 0; start < text.length; start++) {
    if (start % STRETCH_LENGTH === 0) await letOthersIn();
    for (const length of lengthsByFirst.get(text.charCodeAt(start)) ?? []) {
      const token = found.get(text.slice(start, start + length));
      if (!token || start < token.end) continue;
      token.count += 1;
      token.end = start + length;
    }
  }
  return Object.fromEntries([...found].map(([token, { count }]) => [token, count]));
}

export function sumOf(counts: TokenCounts): number {
  return Object.values(counts).reduce((sum, count) => sum + count, 0);
}

export function presentTokens(counts: TokenCounts): TokenCounts {
  return Object.fromEntries(Object.entries(counts).filter(([, count]) => count > 0));
}
