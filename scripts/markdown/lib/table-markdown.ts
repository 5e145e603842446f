import { isElement, type XmlElement } from '#main/base/xml/xml-tree.ts';
import { gfmTable } from '#main/markdown/copy/layout/block-texts.ts';
import { withLabel } from '#main/markdown/copy/layout/text-tests.ts';
import {
  type HtmlTableCell,
  serializeHtmlTable,
} from '#main/markdown/copy/renderers/converted/html-table.ts';
import { nearest } from '#main/markdown/copy/source-pages/word-elements.ts';
import { labelOf, linesOf, markdownText, plainText } from './inline-text.ts';

type Cell = HtmlTableCell & { element: XmlElement };

/** A table with merged cells as HTML, since the tables of Markdown know none. */
export function tableMarkdown(table: XmlElement): string {
  const rows = withoutEmptyRows(nearest(table, 'tr').map(readRow));
  const cells = rows.flat();
  if (cells.some(({ rowSpan, colSpan }) => rowSpan > 1 || colSpan > 1)) return serializeHtmlTable({ cells });
  const width = Math.max(...rows.map((row) => row.length));
  return gfmTable(
    rows.map((row) =>
      Array.from({ length: width }, (_, column) => (row[column] ? pipeCell(row[column]) : '')),
    ),
  );
}

function readRow(row: XmlElement, rowIndex: number): Cell[] {
  const section = row.parent?.name === 'thead' ? 'head' : 'body';
  return nearest(row, 'td', 'th').map((element, colIndex) => ({
    element,
    rowIndex,
    colIndex,
    rowSpan: Number(element.attributes.rowspan ?? 1),
    colSpan: Number(element.attributes.colspan ?? 1),
    header: element.name === 'th',
    section,
    text: cellLines(element, plainText).join('\n'),
  }));
}

/** A row whose cells all go on from the one above can't be written. The cells above it reach one row less far. */
function withoutEmptyRows(rows: readonly Cell[][]): Cell[][] {
  const kept = rows.filter((row) => row.length > 0);
  const isEmpty = rows.map((row) => row.length === 0);
  return kept.map((row, rowIndex) =>
    row.map((cell) => {
      const below = isEmpty.slice(cell.rowIndex, cell.rowIndex + cell.rowSpan);
      return { ...cell, rowIndex, rowSpan: cell.rowSpan - below.filter(Boolean).length };
    }),
  );
}

function pipeCell({ element }: Cell): string {
  return cellLines(element, markdownText).join('<br/>').replaceAll('|', '\\|');
}

/** Of a cell or a note. A table in it becomes one line for each of its rows. */
export function cellLines(element: XmlElement, write: typeof plainText): string[] {
  return element.children.filter(isElement).flatMap((child) => {
    if (child.name !== 'table') {
      const [first = '', ...others] = linesOf(child).map(write);
      const labelled = withLabel(labelOf(child), first);
      return labelled ? [labelled, ...others] : [];
    }
    return nearest(child, 'tr').map((row) =>
      nearest(row, 'td', 'th')
        .map((cell) => cellLines(cell, write).join(' '))
        .join(' '),
    );
  });
}
