/*
 * Rebuilds a table as compact HTML in one pass over its cells, opening and closing rows and
 * sections as the row number changes; cells out of row order would split a row. The text of the
 * caption and of each cell is cut from the scanned text, patched and then escaped.
 */
import type { MarkdownTable, MarkdownTableCell, MarkdownTableText } from '#shared/markdown/source-sidecar.ts';
import { escapeHtml } from './markdown-escapes.ts';
import { applyPatches, type ReviewedDocument, replacementsInside } from './reviewed-document.ts';

const SECTION_TAGS: Readonly<Record<MarkdownTableCell['section'], string>> = {
  head: 'thead',
  body: 'tbody',
  foot: 'tfoot',
};

/** Writes a table anew from its reviewed texts; nothing else of its source is kept. */
export function writeHtmlTable(document: ReviewedDocument, { cells, caption }: MarkdownTable): string {
  // A tag within a line is read without what follows it.
  if (cells.length === 0 && !caption) return '';
  const parts = ['<table>'];
  if (caption) parts.push(`<caption>${reviewedHtml(document, caption)}</caption>`);
  let section: string | undefined;
  let row: number | undefined;
  // The cells come row by row.
  for (const cell of cells) {
    if (cell.rowIndex !== row) {
      if (row !== undefined) parts.push('</tr>');
      row = cell.rowIndex;
      // Checked only where a row begins, so its first cell settles the section for the whole row.
      if (SECTION_TAGS[cell.section] !== section) {
        if (section) parts.push(`</${section}>`);
        section = SECTION_TAGS[cell.section];
        parts.push(`<${section}>`);
      }
      parts.push('<tr>');
    }
    parts.push(writeCell(document, cell));
  }
  if (section) parts.push(`</tr></${section}>`);
  parts.push('</table>');
  return parts.join('');
}

function writeCell(document: ReviewedDocument, cell: MarkdownTableCell): string {
  const tag = cell.header ? 'th' : 'td';
  const rowSpan = cell.rowSpan > 1 ? ` rowspan="${cell.rowSpan}"` : '';
  const colSpan = cell.colSpan > 1 ? ` colspan="${cell.colSpan}"` : '';
  return `<${tag}${rowSpan}${colSpan}>${reviewedHtml(document, cell)}</${tag}>`;
}

function reviewedHtml(document: ReviewedDocument, part: MarkdownTableText): string {
  // With a negative start, slice would count from the end of the scanned text.
  if (part.scanStart < 0) return '';
  // Patches count from the start of the slice: in a part that starts at 40, a replacement at 43 to
  // 45 moves to 3 to 5.
  const edits = replacementsInside(document, part).map(({ scanStart, scanEnd, text }) => ({
    start: scanStart - part.scanStart,
    end: scanEnd - part.scanStart,
    text,
  }));
  // Escaping comes last, so it covers the replacements too and can't shift the offsets of the
  // edits.
  return escapeHtml(applyPatches(document.scanText.slice(part.scanStart, part.scanEnd), edits));
}
