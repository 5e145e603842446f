// Signs that a Markdown text took the look of its source for its structure.
import { endsSentence } from '../layout/text-tests.ts';

export interface ScoredMarkdown {
  /** Lines of the Markdown. */
  lines: readonly string[];
  /** Texts of headings that the document doesn't have. */
  unexpectedHeadings: readonly string[];
}

interface Penalty {
  name: string;
  count: (markdown: ScoredMarkdown) => number;
  change: number;
  /** More of them cost nothing more. */
  most?: number;
}

const PAGE_HEADING = /^## 第\s*\d+\s*页\s*$/;
const PAGE_NUMBER = /^\s*\d{1,4}\s*$/;
/** "1.2 甲方的义务", "（三）付款": a clause, no heading */
const CLAUSE_NUMBER = /^(?:\d+(?:\.\d+)+|[（(][一二三四五六七八九十\d]+[)）])/;
const MARKED_LINE = /^(?:[#|>]|[-*+]\s)/;
const TABLE_ROW = /^\|.*\|$/;
/** "第三条" */
const ARTICLE = /第[一二三四五六七八九十百千万零〇\d]+[条章节篇部分]/;

const countLines = (matches: (line: string) => boolean) => (markdown: ScoredMarkdown) =>
  markdown.lines.filter(matches).length;

const PENALTIES: readonly Penalty[] = [
  { name: 'visible-page-headings', count: countLines((line) => PAGE_HEADING.test(line)), change: -6 },
  {
    name: 'false-clause-headings',
    count: ({ unexpectedHeadings }) => unexpectedHeadings.filter((text) => CLAUSE_NUMBER.test(text)).length,
    change: -8,
  },
  { name: 'hard-wrap-pairs', count: countHardWraps, change: -1.5, most: 20 },
  {
    name: 'standalone-page-number-like-lines',
    count: countLines((line) => PAGE_NUMBER.test(line)),
    change: -2,
  },
  {
    name: 'table-heading-spill',
    count: countLines((line) => TABLE_ROW.test(line) && ARTICLE.test(line)),
    change: -10,
  },
];

export function penaltiesOf(markdown: ScoredMarkdown): { penalties: string[]; change: number } {
  const found = PENALTIES.map((penalty) => ({ ...penalty, count: penalty.count(markdown) })).filter(
    ({ count }) => count > 0,
  );
  return {
    penalties: found.map(({ name, count }) => `${name}:${count}`),
    change: found.reduce((sum, { change, count, most = count }) => sum + change * Math.min(count, most), 0),
  };
}

/** Lines that end where the page ended, not the sentence. */
function countHardWraps({ lines }: ScoredMarkdown): number {
  const trimmed = lines.map((line) => line.trim());
  const isText = (line: string | undefined) => Boolean(line) && !MARKED_LINE.test(line!);
  return trimmed.filter((line, index) => isText(line) && isText(trimmed[index + 1]) && !endsSentence(line))
    .length;
}
