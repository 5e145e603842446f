import type { TableSource } from '../table-source.ts';
import { textFinder } from './text-finder.ts';

/** In the cells without a formula. Every token is in the answer; where two could match, the longer counts. */
export async function countTableTokens(
  source: TableSource,
  tokens: readonly string[],
): Promise<Record<string, number>> {
  const counts = new Map(tokens.map((token) => [token, 0]));
  const find = textFinder(tokens);
  for await (const { cells } of source.iterate()) {
    for (const cell of cells) {
      if (cell.formula !== undefined) continue;
      for (const { text } of find(cell.text)) counts.set(text, (counts.get(text) ?? 0) + 1);
    }
  }
  return Object.fromEntries(counts);
}
