// A workbook as one text with a line for each cell, and the way back.
import { countBefore } from '../count-before.ts';
import type { TextSpan } from '../entities/pii-match.ts';
import { tableCellKey } from './cell-address.ts';
import { cellsInScope, type SearchedBook } from './cell-search.ts';
import type { TableScope } from './table-queries.ts';
import type { CellAddress, SheetCell, TableSheet } from './workbook.ts';
import { writtenDateOf } from './written-date.ts';

export interface CellOccurrence {
  start: number;
  end: number;
  /** Found only once blanks and full-width forms were set aside. */
  normalized: boolean;
}

export interface CellHit extends CellOccurrence, CellAddress {
  id: string;
  sheetName: string;
  target: 'value' | 'formula';
  text: string;
  /** For the user: "名单!B2". */
  location: string;
}

/** With a sign that no search passes over: 宋 | 知礼 are two cells, and no name. */
const BETWEEN_CELLS = '\n；\n';

type SheetOfCell = Pick<TableSheet, 'id' | 'name'>;

interface Piece extends TextSpan {
  sheet: SheetOfCell;
  cell: SheetCell;
  target: CellHit['target'];
  /** Not the text that the cell keeps: nothing of it can be marked alone. */
  isShown: boolean;
}

export interface TableText {
  text: string;
  cellAt(span: TextSpan): SheetCell;
  /** Nothing for what stands in no single cell. */
  hitAt(span: TextSpan): CellHit | undefined;
}

export function cellHit(
  sheet: SheetOfCell,
  cell: SheetCell,
  target: CellHit['target'],
  occurrence: CellOccurrence & { text: string },
): CellHit {
  return {
    ...occurrence,
    id: `${tableCellKey(sheet.id, cell.ref)}:${target}:${occurrence.start}:${occurrence.end}`,
    sheetId: sheet.id,
    sheetName: sheet.name,
    cellRef: cell.ref,
    target,
    location: `${sheet.name}!${cell.ref}${target === 'formula' ? ' · 公式文字' : ''}`,
  };
}

/** Of a date as the cell shows it, since nobody reads the digits in which it is kept. */
export function wholeCell(cell: SheetCell): TextSpan & { text: string } {
  return { start: 0, end: cell.text.length, text: writtenDateOf(cell) ?? cell.text };
}

/** Whether it keeps another text than it shows: 2024-03-18, or 88,888 for 88888. */
export const showsOther = ({ text, display }: SheetCell): boolean => text !== '' && display !== text;

export function tableTextOf(book: SearchedBook, scope?: TableScope): TableText {
  const lines: string[] = [];
  const pieces: Piece[] = [];
  let length = 0;
  for (const { sheet, cell } of cellsInScope(book, scope)) {
    const add = (text: string, target: Piece['target'], isShown = false) => {
      if (!text) return;
      pieces.push({ sheet, cell, target, isShown, start: length, end: length + text.length });
      lines.push(text);
      length += text.length + BETWEEN_CELLS.length;
    };
    if (writtenDateOf(cell) === undefined) add(cell.text, 'value');
    if (showsOther(cell)) add(cell.display, 'value', true);
    for (const { text } of cell.literals) add(text, 'formula');
  }
  const text = lines.join(BETWEEN_CELLS);
  const pieceAt = ({ start }: TextSpan) => pieces[countBefore(pieces, start + 1, (piece) => piece.start) - 1];
  return {
    text,
    cellAt: (span) => pieceAt(span).cell,
    hitAt(span) {
      const { sheet, cell, target, isShown, start, end } = pieceAt(span);
      if (span.end > end) return undefined;
      const found = text.slice(span.start, span.end);
      if (isShown && text.slice(start, end).trim() !== found) return undefined;
      const place = isShown
        ? wholeCell(cell)
        : { start: span.start - start, end: span.end - start, text: found };
      return cellHit(sheet, cell, target, { ...place, normalized: true });
    },
  };
}
