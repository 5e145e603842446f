// Tables are the one kind of HTML that a Markdown copy may carry. They pass only when whoever reads the copy next
// finds the same cells in them.
import { readHtmlBlock } from '#main/markdown/html-tables.ts';
import type { UnplacedTable } from '#main/markdown/markdown-tables.ts';
import { type HtmlTable, inReadingOrder, serializeHtmlTable } from './html-table.ts';

const LONGEST_CELL = 5010;
const MOST_SPANNED = 1000;
/** The line that opens a fenced code block. */
const FENCE = /^[ \t]*(`{3,}|~{3,})/gm;
/** In "\<table>", a document only speaks of one. */
const TABLE_START = /(?<!\\)<table(?!\w)/gi;
const TABLE_END = '</table>';

/** Fails at the first table that isn't sound. */
export function checkDocxHtmlTables(markdown: string): void {
  // Only A to Z are lowered, because lowering other letters can change the length of the text, and
  // offsets found here are used to cut the original.
  const lowerCase = markdown.replace(/[A-Z]/g, (letter) => letter.toLowerCase());
  const fences = fencedStretches(markdown);
  for (const { index: start } of markdown.matchAll(TABLE_START)) {
    // A table inside a code block is text, so even an unclosed one passes.
    if (fences.some((fence) => start >= fence.start && start < fence.end)) continue;
    const endTag = lowerCase.indexOf(TABLE_END, start);
    if (endTag < 0) throw gateError('unclosed-table');
    const end = endTag + TABLE_END.length;
    // The stretch ends at the first closing tag, so a nested table shows as two openings within it
    // and is refused as "2/1".
    const opened = lowerCase.slice(start, end).split('<table').length - 1;
    if (opened !== 1) throw gateError(`unbalanced-table:${opened}/1`);
    checkTable(markdown.slice(start, end), start);
  }
}

function gateError(problem: string): Error {
  return new Error(`docx_html_table_gate_failed:${problem}`);
}

function fencedStretches(markdown: string): { start: number; end: number }[] {
  const stretches: { start: number; end: number }[] = [];
  let end = 0;
  for (const { 0: opening, 1: fence, index: start } of markdown.matchAll(FENCE)) {
    // Skips fence lines inside the stretch found last, its own closing line included, which would
    // otherwise open a new one.
    if (start < end) continue;
    // A fence closes only with the same sign, at least as many times: "~~~" doesn't close "~~~~".
    const closing = new RegExp(`^[ \\t]*${fence[0]}{${fence.length},}[ \\t]*$`, 'gm');
    // The search starts behind the opening, or the opening line could match as its own end.
    closing.lastIndex = start + opening.length;
    // An unclosed fence runs to the end of the text.
    end = closing.exec(markdown) ? closing.lastIndex : markdown.length;
    stretches.push({ start, end });
  }
  return stretches;
}

/**
 * Reads the table, checks its cells, writes it anew and reads that again. Equal signatures show
 * that position, spans, header, section and text of the cells survive the round trip.
 */
function checkTable(html: string, sourceStart: number): void {
  const tables = readHtmlBlock(html, sourceStart, 0, { tablesOnly: true })?.tables ?? [];
  if (tables.length !== 1) throw gateError(`parse:${tables.length}`);
  const table = toHtmlTable(tables[0]);
  const problem = problemOf(table);
  if (problem) throw gateError(problem);
  const rewritten = readHtmlBlock(serializeHtmlTable(table), 0, 0, { tablesOnly: true })?.tables ?? [];
  if (rewritten.length !== 1) throw gateError('roundtrip-parse');
  if (signatureOf(toHtmlTable(rewritten[0])) !== signatureOf(table)) throw gateError('roundtrip-signature');
}

/**
 * The size is derived from the cells alone: a cell in row 1 with a row span of 2 makes three rows,
 * while trailing rows without cells don't count.
 */
function toHtmlTable({ cells }: UnplacedTable): HtmlTable {
  return {
    rowCount: cells.reduce((count, { rowIndex, rowSpan }) => Math.max(count, rowIndex + rowSpan), 0),
    colCount: cells.reduce((count, { colIndex, colSpan }) => Math.max(count, colIndex + colSpan), 0),
    cells: cells.map(({ rowIndex, colIndex, rowSpan, colSpan, header, section, segments }) => ({
      ...{ rowIndex, colIndex, rowSpan, colSpan, header, section },
      text: segments.map(({ value }) => value).join(''),
    })),
  };
}

/**
 * Returns the first problem found, which ends up in the error message. An empty table is caught
 * first, because the loop would let it pass.
 */
function problemOf({ cells }: HtmlTable): string | undefined {
  if (cells.length === 0) return 'empty-table';
  for (const { rowIndex, colIndex, rowSpan, colSpan, text } of cells) {
    if (!isWithin(rowIndex, 0)) return 'bad-row-index';
    if (!isWithin(colIndex, 0)) return 'bad-col-index';
    if (!isWithin(rowSpan, 1, MOST_SPANNED)) return 'bad-rowspan';
    if (!isWithin(colSpan, 1, MOST_SPANNED)) return 'bad-colspan';
    if (text.length > LONGEST_CELL) return 'cell-text-over-limit';
    // The text is tested after parsing, so a tag that was written with entities is found here,
    // though the search for opening tags didn't see it.
    if (/<\/?table/i.test(text)) return 'nested-table-in-cell';
  }
  return undefined;
}

function isWithin(value: number, least: number, most = Number.MAX_SAFE_INTEGER): boolean {
  // The integer test also turns away NaN and infinite values.
  return Number.isInteger(value) && value >= least && value <= most;
}

/**
 * Sorted first, so that the order in which cells were read makes no difference. A single header
 * cell 甲 in the head gives "1x1|0:0:1x1:1:head:甲".
 */
function signatureOf({ rowCount, colCount, cells }: HtmlTable): string {
  const parts = inReadingOrder(cells).map((cell) =>
    [
      ...[cell.rowIndex, cell.colIndex, `${cell.rowSpan}x${cell.colSpan}`],
      ...[cell.header ? 1 : 0, cell.section, cell.text],
    ].join(':'),
  );
  return `${rowCount}x${colCount}|${parts.join('||')}`;
}
