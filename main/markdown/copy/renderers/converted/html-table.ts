// Tables as HTML, for those with merged cells.
import type { MarkdownTableCell } from '#shared/markdown/source-sidecar.ts';

export type HtmlTableCell = Pick<
  MarkdownTableCell,
  'rowIndex' | 'colIndex' | 'rowSpan' | 'colSpan' | 'header' | 'section' | 'text'
>;

export interface HtmlTable {
  rowCount: number;
  colCount: number;
  cells: HtmlTableCell[];
}

/**
 * Replaced in a single pass, so the "&" of an inserted entity isn't escaped again. Turning line
 * breaks into tags keeps the written table on one line.
 */
const ESCAPES: Readonly<Record<string, string>> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  '|': '&#124;',
  '\n': '<br>',
};

/**
 * Sorts a copy, so the caller's array keeps its order.
 */
export function inReadingOrder(cells: readonly HtmlTableCell[]): HtmlTableCell[] {
  return [...cells].sort((a, b) => a.rowIndex - b.rowIndex || a.colIndex - b.colIndex);
}

/**
 * Rows exist only where a cell starts, so cells in rows 0 and 2 are written as two adjacent rows.
 */
export function serializeHtmlTable({ cells }: Pick<HtmlTable, 'cells'>): string {
  const rows = new Map<number, HtmlTableCell[]>();
  for (const cell of inReadingOrder(cells)) {
    const row = rows.get(cell.rowIndex);
    if (row) row.push(cell);
    else rows.set(cell.rowIndex, [cell]);
  }
  const all = [...rows.values()];
  // The head is the unbroken run of leading rows whose first cell belongs to the head and whose
  // cells are all headers. If no row ends that run, -1 is returned and all rows go into the head;
  // with no rows, both sections are left out.
  const firstBodyRow = all.findIndex((row) => row[0].section !== 'head' || row.some(({ header }) => !header));
  const headCount = firstBodyRow < 0 ? all.length : firstBodyRow;
  const section = (tag: string, part: HtmlTableCell[][]) =>
    part.length > 0 ? `<${tag}>${part.map(writeRow).join('')}</${tag}>` : '';
  return `<table>${section('thead', all.slice(0, headCount))}${section('tbody', all.slice(headCount))}</table>`;
}

function writeRow(cells: readonly HtmlTableCell[]): string {
  return `<tr>${cells.map(writeCell).join('')}</tr>`;
}

function writeCell({ header, colSpan, rowSpan, text }: HtmlTableCell): string {
  const tag = header ? 'th' : 'td';
  const columns = colSpan > 1 ? ` colspan="${colSpan}"` : '';
  const rows = rowSpan > 1 ? ` rowspan="${rowSpan}"` : '';
  return `<${tag}${columns}${rows}>${text.replace(/[&<>"|\n]/g, (sign) => ESCAPES[sign])}</${tag}>`;
}
