// A document's Markdown from the places of its lines alone: aligned cells are a table, lines below one another a
// paragraph.

import { groupBy } from '#shared/group-by.ts';
import { clamp, median } from '#shared/numbers.ts';
import type { CanonicalDocumentSidecar } from '#shared/pdf/canonical-sidecar.ts';
import { gfmTable, tidyParagraphs } from '../layout/block-texts.ts';
import { measureLines, type PageMetrics } from '../layout/page-metrics.ts';
import { isClosed, reachesMargin } from '../layout/paragraph-lines.ts';
import { endsOpen, joinsWords } from '../layout/text-tests.ts';
import type { MarkdownRenderCandidate } from '../records/render-candidate.ts';
import { type LegacyRow, legacyRows, legacyRowText } from './rows.ts';
import { joinLegacyText, legacyRowMarkdown, startsLegacyBlock, startsLegacyBlockOrLabel } from './texts.ts';

type LegacyMarkdown = Pick<MarkdownRenderCandidate, 'markdown' | 'pageSpans' | 'nonBlankPageNumbers'>;
type LegacyPageMetrics = Omit<PageMetrics, 'width' | 'height' | 'lineEnd'>;

/**
 * The next row is measured against lastRow, while text already holds the whole paragraph.
 */
interface TextBlock {
  text: string;
  lastRow: LegacyRow;
}

interface TableBlock {
  rows: LegacyRow[];
}

/**
 * Single-cell rows of at least this many characters set the margins of a page, so that short
 * headings don't pull them in.
 */
const BODY_TEXT_LENGTH = 12;
/**
 * A line this long may go on in the next row even if it ends short of the margin.
 */
const LONG_LINE = 28;

/**
 * Renders page by page and notes where each page's text stands in the result. Without any placed
 * row the plain text is used instead.
 */
export function renderLegacyLayout(
  document: CanonicalDocumentSidecar | undefined,
  fallbackText: string,
): LegacyMarkdown {
  const rows = document ? legacyRows(document) : [];
  if (rows.length === 0) return plainText(document?.text || fallbackText);
  const result: LegacyMarkdown = { markdown: '', pageSpans: [], nonBlankPageNumbers: [] };
  let previous: LegacyRow[] | undefined;
  for (const [pageNumber, page] of groupBy(rows, (row) => row.pageNumber)) {
    const markdown = pageMarkdown(page);
    // A blank page gets no span and doesn't become previous, so the pages around it can still be
    // joined.
    if (!markdown) continue;
    // Added before start is taken, so the joint lies between the spans and belongs to neither
    // page.
    if (previous) result.markdown += jointBetween(previous, page);
    const start = result.markdown.length;
    result.markdown += markdown;
    result.pageSpans.push({ pageNumber, start, end: result.markdown.length });
    result.nonBlankPageNumbers.push(pageNumber);
    previous = page;
  }
  return result;
}

/**
 * All text counts as page 1. An empty text has neither span nor page number.
 */
function plainText(text: string): LegacyMarkdown {
  const markdown = tidyParagraphs(text);
  const nonBlankPageNumbers = markdown ? [1] : [];
  const pageSpans = nonBlankPageNumbers.map((pageNumber) => ({ pageNumber, start: 0, end: markdown.length }));
  return { markdown, pageSpans, nonBlankPageNumbers };
}

function pageMarkdown(rows: readonly LegacyRow[]): string {
  const parts = blocksOf(rows).map((block) =>
    'rows' in block ? legacyTableMarkdown(block.rows) : legacyRowMarkdown(block.text),
  );
  return parts
    .filter((part) => part !== '')
    .join('\n\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim();
}

/**
 * Rows are gathered greedily: as long as the next has the same columns, it joins the table. A row
 * left alone is text even if it has several cells, and either continues the open paragraph or
 * starts a new one. A table in between closes the paragraph, since only the last block is open.
 */
function blocksOf(rows: readonly LegacyRow[]): (TextBlock | TableBlock)[] {
  const metrics = legacyPageMetrics(rows);
  const blocks: (TextBlock | TableBlock)[] = [];
  for (let position = 0; position < rows.length; position++) {
    const row = rows[position];
    const table = [row];
    while (sameLegacyColumns(rows[position], rows[position + 1])) table.push(rows[++position]);
    const open = blocks.at(-1);
    if (table.length > 1) {
      blocks.push({ rows: table });
    } else if (open && 'text' in open && continuesLegacyRow(open.lastRow, row, metrics)) {
      open.text = joinLegacyText(open.text, legacyRowText(row));
      open.lastRow = row;
    } else {
      blocks.push({ text: legacyRowText(row), lastRow: row });
    }
  }
  return blocks;
}

const leftEdgeOf = ({ cells }: LegacyRow) => Math.min(...cells.map(({ x }) => x));
const rightEdgeOf = ({ cells }: LegacyRow) => Math.max(...cells.map(({ x, width }) => x + width));

/**
 * Rows with several cells are left out, as their edges say little about the margins of running
 * text.
 */
function legacyPageMetrics(rows: readonly LegacyRow[]): LegacyPageMetrics {
  const single = rows.filter(({ cells }) => cells.length === 1);
  const long = single.filter((row) => legacyRowText(row).length >= BODY_TEXT_LENGTH);
  const body = long.length > 0 ? long : single;
  return {
    ...measureLines(single),
    bodyLeft: median(body.map(leftEdgeOf)),
    bodyRight: median(body.map(rightEdgeOf)),
  };
}

/**
 * Text that is closed or starts a block is ruled out first, then distance and left edge are
 * checked, and last whether the upper line looks unfinished. With a text height of 12, the gap may
 * run from -3 to 21.6, or further where the page's usual gap is wide.
 */
function continuesLegacyRow(previous: LegacyRow, row: LegacyRow, metrics: LegacyPageMetrics): boolean {
  const [above, below] = [legacyRowText(previous), legacyRowText(row)];
  if (!above || !below || isClosed(above) || startsLegacyBlock(above) || startsLegacyBlock(below))
    return false;
  const { typicalTextHeight, typicalVerticalGap, bodyLeft } = metrics;
  const gap = row.y - previous.y - previous.height;
  if (gap < -0.25 * typicalTextHeight) return false;
  if (gap > Math.max(2.2 * typicalVerticalGap, 1.8 * typicalTextHeight)) return false;
  const left = leftEdgeOf(row);
  // At that height, the row may start up to 43.2 from the previous one or 27.6 from the body's
  // left edge, which leaves room for a first-line indent.
  const isAligned =
    Math.abs(left - leftEdgeOf(previous)) <= 3.6 * typicalTextHeight ||
    Math.abs(left - bodyLeft) <= 2.3 * typicalTextHeight;
  if (!isAligned) return false;
  // A line filled to the margin goes on even if the next looks like a label. A shorter one needs
  // an open end or LONG_LINE characters, and no label below.
  if (reachesMargin({ right: rightEdgeOf(previous) }, metrics)) return true;
  return !startsLegacyBlockOrLabel(below) && (endsOpen(above) || above.length >= LONG_LINE);
}

/**
 * Stricter than within a page, as y starts anew and no gap can be measured. The last line must
 * reach the margin of its own page, and the first must stand near the body's left edge of the
 * next.
 */
function continuesAcrossLegacyPages(previousPage: readonly LegacyRow[], page: readonly LegacyRow[]): boolean {
  const [last, first] = [previousPage.at(-1), page[0]];
  const [above, below] = [last, first].map((row) => (row ? legacyRowText(row) : ''));
  if (!last || !first || !above || !below || isClosed(above)) return false;
  if (startsLegacyBlock(above) || startsLegacyBlockOrLabel(below)) return false;
  const { bodyLeft, typicalTextHeight } = legacyPageMetrics(page);
  return (
    reachesMargin({ right: rightEdgeOf(last) }, legacyPageMetrics(previousPage)) &&
    Math.abs(leftEdgeOf(first) - bodyLeft) <= 2.3 * typicalTextHeight
  );
}

function jointBetween(previousPage: readonly LegacyRow[], page: readonly LegacyRow[]): string {
  if (!continuesAcrossLegacyPages(previousPage, page)) return '\n\n';
  // The last row exists here, as continuesAcrossLegacyPages is false without one.
  return joinsWords(legacyRowText(previousPage.at(-1)!), legacyRowText(page[0])) ? ' ' : '';
}

function sameLegacyColumns(row: LegacyRow, next: LegacyRow | undefined): boolean {
  if (row.cells.length < 2 || row.cells.length !== next?.cells.length) return false;
  // With rows 12 high, columns may differ by 21.6. Very low or high rows are held to 12 and 28.
  const tolerance = clamp(1.8 * Math.max(row.height, next.height), 12, 28);
  return row.cells.every(({ x }, column) => Math.abs(x - next.cells[column].x) <= tolerance);
}

function legacyTableMarkdown(rows: readonly LegacyRow[]): string {
  const columnCount = Math.max(...rows.map(({ cells }) => cells.length));
  return gfmTable(
    rows.map(({ cells }) =>
      Array.from({ length: columnCount }, (_, column) => cellText(cells[column]?.text)),
    ),
  );
}

/**
 * A bare bar would open another cell and a line break would end the row: 2|3 becomes 2\|3.
 */
const cellText = (text = '') => text.replaceAll('|', '\\|').replaceAll('\n', '<br/>').trim();
