// The text of each page as its layout shows it: lines joined to paragraphs, tables read row by row.

import { readMarkdown } from '#main/markdown/copy/checks/verification-text.ts';
import { layoutItemsFromUnits } from '#main/markdown/copy/layout/layout-items.ts';
import { groupLayoutRows } from '#main/markdown/copy/layout/layout-rows.ts';
import { classifyPageBlocks, type PageBlock } from '#main/markdown/copy/layout/page-blocks.ts';
import { buildSensitiveBoundaryIndex } from '#main/markdown/copy/layout/sensitive-boundary.ts';
import { groupBy } from '#shared/group-by.ts';
import type { CanonicalDocumentSidecar } from '#shared/pdf/canonical-sidecar.ts';

const MANY_BREAKS = /\n{3,}/g;

export function visualPageTexts(document: CanonicalDocumentSidecar): Map<number, string> {
  // The index is built from no originals, so the layout is read without regard to them.
  // `choosePageTexts` compares the outcome with the reviewed text later.
  const index = buildSensitiveBoundaryIndex([]);
  const items = layoutItemsFromUnits(document);
  const itemsOf = groupBy(items, ({ pageNumber }) => pageNumber);
  const rowsOf = groupBy(groupLayoutRows(items, index), ({ pageNumber }) => pageNumber);
  return new Map(
    [...rowsOf].map(([pageNumber, rows]) => {
      const blocks = classifyPageBlocks(document, pageNumber, rows, itemsOf.get(pageNumber)!, index);
      // Blank blocks go before the join, or they would leave wider gaps between the others.
      const texts = blocks.map(plainTextOf).filter((text) => text.trim() !== '');
      return [pageNumber, texts.join('\n\n').replace(MANY_BREAKS, '\n\n').trim()];
    }),
  );
}

/** Tables come as Markdown. */
export function plainTextOf({ kind, text }: Pick<PageBlock, 'kind' | 'text'>): string {
  // Only the first table of the block is read. A table block in which none is found keeps its text
  // as it is.
  const [table] = kind === 'table' ? readMarkdown({ markdown: text }).parsed.sidecar.tables : [];
  if (!table) return text;
  const rows = groupBy(table.cells, ({ rowIndex }) => rowIndex);
  // A row with the cells 甲 and 乙 becomes "甲 | 乙". Breaks inside a cell turn into blanks, so that
  // each row stays on one line.
  return [...rows.values()]
    .map((cells) => cells.map((cell) => cell.text.replaceAll('\n', ' ')).join(' | '))
    .join('\n');
}
