import { groupBy } from '#shared/group-by.ts';
import type { CsvDelimiter } from '#shared/tables/workbook.ts';
import { CSV_DELIMITERS } from '#shared/workspace/drafts.ts';

const MAX_LINES = 100;
const CLOSE_SCORE = 100;
/** A quoted stretch, also one that the head cuts off. */
const QUOTED = /"[^"]*"?/g;
/** Payment services put a tab behind the number of an order, so that a spreadsheet program leaves it as it is. */
const PADDING = /\t(?=[,;])|\t$(?<=\t[,;].*\t)/gm;

/** The delimiters that divide the first lines about equally evenly, in their usual order, and the best of them. */
export function likelyDelimiters(
  head: string,
  isWhole: boolean,
): { close: CsvDelimiter[]; best: CsvDelimiter } {
  const lines = head
    .replace(QUOTED, '')
    .replace(PADDING, '')
    .split(/[\r\n]/);
  if (!isWhole && lines.length > 1) lines.pop();
  const counted = lines
    .map((line) => CSV_DELIMITERS.map((delimiter) => line.split(delimiter).length - 1))
    .filter((counts) => counts.some(Boolean))
    .slice(0, MAX_LINES);
  const scores = CSV_DELIMITERS.map((_, index) => {
    const byCount = [...groupBy(counted, (counts) => counts[index])].filter(([count]) => count > 0);
    return Math.max(
      0,
      ...byCount.map(([count, same]) => (same.length / counted.length) * 1000 + Math.min(count, 100) / 100),
    );
  });
  const top = Math.max(...scores);
  return {
    close: CSV_DELIMITERS.filter((_, index) => scores[index] > 0 && scores[index] >= top - CLOSE_SCORE),
    best: CSV_DELIMITERS[scores.indexOf(top)],
  };
}
