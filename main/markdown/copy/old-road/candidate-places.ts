// Where a reviewed text stands in a Markdown text that was made of the reviewed one: by its page, its neighbours, its
// offset or its turn.

import type { TextSpan } from '#shared/entities/pii-match.ts';
import { groupBy } from '#shared/group-by.ts';
import { findPatternMatches } from '#shared/literal-finder.ts';
import type { MarkdownPageSpan } from '../records/render-candidate.ts';
import { type ReviewedOperation, sourceSpanOf } from '../review/reviewed-operations.ts';
import {
  type CharIndex,
  inputSpanOf,
  markdownCompactCharIndex,
  markdownCompactText,
  markdownContextText,
} from '../text-forms.ts';
import { linkDestinations } from './inline-links.ts';

const CONTEXT_LENGTH = 16;
/**
 * Counted in raw Markdown, and wider than the 16 characters compared, so that enough is left if
 * markdownContextText shortens the cut.
 */
const CONTEXT_WINDOW = 96;
/** ## 第 3 页 */
const PAGE_HEADING = /^## 第[ \t]*(\d+)[ \t]*页[ \t]*$/gm;

/**
 * The count is of the places left after the filters for link destinations and page. It is absent
 * where the original was empty and no search took place.
 */
export type CandidateChoice =
  { place: TextSpan; count: number } | { issue: 'missing' | 'ambiguous'; reason: string; count?: number };

/**
 * Given spans decide alone: a page that is absent or out of bounds there isn't looked up by its
 * heading. Without spans, a page runs from its heading to the next one, or to the end of the text.
 */
function candidatePageRange(
  markdown: string,
  pageNumber: number,
  pageSpans: readonly MarkdownPageSpan[] = [],
): TextSpan | undefined {
  if (pageSpans.length > 0) {
    const span = pageSpans.find((page) => page.pageNumber === pageNumber);
    const isValid = span && span.start >= 0 && span.end >= span.start && span.end <= markdown.length;
    return isValid ? { start: span.start, end: span.end } : undefined;
  }
  const headings = [...markdown.matchAll(PAGE_HEADING)];
  const own = headings.findIndex(([, number]) => Number(number) === pageNumber);
  return own < 0
    ? undefined
    : { start: headings[own].index, end: headings[own + 1]?.index ?? markdown.length };
}

/** Answers for each operation its place in the Markdown text. */
export function candidateChooser(
  markdown: string,
  operations: readonly ReviewedOperation[],
  sourceText: string,
  pageSpans: readonly MarkdownPageSpan[],
): (operation: ReviewedOperation) => CandidateChoice {
  const needles = [...new Set(operations.map(({ original }) => markdownCompactText(original)))];
  const destinations = linkDestinations(markdown);
  const isRead = ({ start, end }: TextSpan) =>
    !destinations.some((destination) => destination.start <= start && end <= destination.end);
  const inMarkdown = placeFinder(needles, () => markdownCompactCharIndex(markdown, { isEscaped: true }));
  const acrossCells = placeFinder(needles, () =>
    markdownCompactCharIndex(markdown, { isEscaped: true, skipsTableBars: true }),
  );
  const inSource = placeFinder(needles, () => markdownCompactCharIndex(sourceText));
  const byContext = contextChooser(markdown);
  // Sorted before grouping, so that the position in a group is the operation's turn among equal
  // texts of its page.
  const groups = groupBy(inSourceOrder(operations), groupKey);

  return (operation) => {
    const { original, pageNumber } = operation;
    const needle = markdownCompactText(original);
    if (!needle) return { issue: 'missing', reason: '原值规范化后为空' };
    let places = inMarkdown(needle).filter(isRead);
    // Only a second attempt, as skipping the bars lets the texts of neighbouring cells run
    // together.
    if (places.length === 0 && markdown.includes('|')) places = acrossCells(needle).filter(isRead);
    const page = pageNumber === undefined ? undefined : candidatePageRange(markdown, pageNumber, pageSpans);
    // With spans given, an unknown page ends the search. Without them, a page that has no heading
    // leaves the whole text open.
    if (pageNumber !== undefined && pageSpans.length > 0 && !page) {
      return { issue: 'missing', reason: `候选 Markdown 缺少第 ${pageNumber} 页的内部范围`, count: 0 };
    }
    if (page) places = places.filter(({ start, end }) => start >= page.start && end <= page.end);
    const count = places.length;
    if (count === 0) return { issue: 'missing', reason: '候选 Markdown 中未找到唯一原值', count };

    // The text's rank among its occurrences in the source is taken as its rank in the Markdown.
    // With a page range this can't hold, as places then has that page alone while the rank counts
    // from the start of the source. A rank of -1 or past the last place gives undefined.
    const byOffset = () => {
      const source = sourceSpanOf(operation);
      if (!source || page) return undefined;
      const rank = inSource(needle).findIndex(
        ({ start, end }) => start <= source.start && source.start <= end,
      );
      return places[rank];
    };
    // The first of a group takes the first place, the second the next: two 张三 in 张三和张三 get 0–2 and
    // 3–5. Unless the page is known or one place is left, the numbers must agree. Surplus
    // operations share the last place, and applyReviewedState settles the overlap. The operation
    // must be the very object given to candidateChooser, or indexOf doesn't find it.
    const byTurn = () => {
      const group = groups.get(groupKey(operation)) ?? [];
      if (count !== group.length && count !== 1 && !page) return undefined;
      return places[Math.min(group.indexOf(operation), count - 1)];
    };
    const place = byContext(places, operation) ?? byOffset() ?? byTurn();
    if (place) return { place, count };
    return { issue: 'ambiguous', reason: '多个候选位置无法按页码、offset、顺序或上下文唯一判定', count };
  };
}

/**
 * The separator keeps 张三1 without a page apart from 张三 on page 1.
 */
const groupKey = ({ original, pageNumber }: ReviewedOperation) =>
  `${markdownCompactText(original)}\0${pageNumber ?? ''}`;

function inSourceOrder(operations: readonly ReviewedOperation[]): ReviewedOperation[] {
  const startOf = ({ sourceStart = Number.MAX_SAFE_INTEGER }: ReviewedOperation) => sourceStart;
  return [...operations].sort((a, b) => startOf(a) - startOf(b) || a.occurrenceOrder - b.occurrenceOrder);
}

/** Reads the text once for all needles, when the first is asked for. */
function placeFinder(needles: readonly string[], indexOf: () => CharIndex): (needle: string) => TextSpan[] {
  let found: Map<string, TextSpan[]> | undefined;
  return (needle) => {
    if (!found) {
      const index = indexOf();
      const matches = findPatternMatches(index.text, needles);
      found = new Map([...matches].map(([own, places]) => [own, places.map((at) => inputSpanOf(index, at))]));
    }
    return found.get(needle) ?? [];
  };
}

type ContextChooser = (places: readonly TextSpan[], operation: ReviewedOperation) => TextSpan | undefined;

function contextChooser(markdown: string): ContextChooser {
  const windows = new Map<number, string>();
  const windowOf = (from: number, to: number) => {
    // The start is enough as a key because both callers ask for CONTEXT_WINDOW characters from it.
    // A negative start stays its own key, apart from the full window at 0.
    const known = windows.get(from) ?? markdownContextText(markdown.slice(Math.max(0, from), to));
    windows.set(from, known);
    return known;
  };
  return (places, { contextBefore = '', contextAfter = '' }) => {
    const before = markdownContextText(contextBefore).slice(-CONTEXT_LENGTH);
    const after = markdownContextText(contextAfter).slice(0, CONTEXT_LENGTH);
    if (!before && !after) return undefined;
    const scored = places.map((place) => {
      const isAfter = windowOf(place.start - CONTEXT_WINDOW, place.start).endsWith(before);
      const isBefore = windowOf(place.end, place.end + CONTEXT_WINDOW).startsWith(after);
      return { place, score: (isAfter ? before.length : 0) + (isBefore ? after.length : 0) };
    });
    // A tie or a score of 0 decides nothing and leaves the choice to offset and turn. In 甲张三乙张三丙
    // with 乙 before, the places score 0 and 1, so the second wins. There must be at least one
    // place, which the caller has checked.
    const [best, next] = scored.sort((a, b) => b.score - a.score);
    return best.score > (next?.score ?? 0) ? best.place : undefined;
  };
}
