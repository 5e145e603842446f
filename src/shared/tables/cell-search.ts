// What a cell shows, in marked and unmarked pieces, and the search in it.
import { groupBy } from '../group-by.ts';
import { UNSEEN } from '../unseen.ts';
import { containsExcelCell, tableCellKey } from './cell-address.ts';
import { anyRangeContainsCell } from './cell-ranges.ts';
import {
  excelRedactedCellText,
  maskedSpans,
  selectedExcelEntities,
  type TableEntity,
} from './table-entities.ts';
import type { TableScope } from './table-queries.ts';
import type { CellAddress, SheetCell, TableSheet } from './workbook.ts';
import { writtenDateOf } from './written-date.ts';

const PATTERN_SIGNS = /[\\^$.*+?()[\]{}|]/g;
const ALL_UNSEEN = new RegExp(`[${UNSEEN}]`, 'g');

export interface CellSegment {
  text: string;
  marked: boolean;
  entityId?: string;
  entityType?: string;
}

/** Its offsets are those in the text that the cell shows. */
export interface ExcelSearchHit extends CellAddress {
  start: number;
  end: number;
  text: string;
  insideHighlight: boolean;
  /** The length of the cell's stored text, where the cell shows another. */
  storedLength?: number;
}

/** A workbook, or one block of its cells. */
export interface SearchedBook {
  sheets: readonly Pick<TableSheet, 'id' | 'name' | 'cells'>[];
}

/** `entities` are those of this cell. `raw`: the cell gives its stored text, unless that is the number of a date. */
export function cellTextSegments(
  cell: SheetCell,
  entities: readonly TableEntity[],
  preview = false,
  raw = false,
): CellSegment[] {
  if (preview) {
    try {
      return [{ text: excelRedactedCellText(cell, entities), marked: false }];
    } catch {
      // The export will refuse this cell; until then it stands out.
      return [{ text: cell.text, marked: true }];
    }
  }
  const own = cell.formula ? entities : entities.filter(({ target }) => target === 'value');
  const marks = maskedSpans(cell, own).sort((a, b) => a.start - b.start);
  const isStored = raw && writtenDateOf(cell) === undefined;
  if (marks.length === 0) return [{ text: isStored ? cell.text : cell.display, marked: false }];
  const [first] = marks;
  // Whoever marks a whole date or sum goes on seeing it as before.
  if (!isStored && first.start === 0 && first.end === cell.text.length)
    return [{ text: cell.display, marked: true, entityId: first.id, entityType: first.type }];
  const segments: CellSegment[] = [];
  let done = 0;
  for (const { start, end, id, type } of marks) {
    if (start < done) continue;
    segments.push(
      { text: cell.text.slice(done, start), marked: false },
      { text: cell.text.slice(start, end), marked: true, entityId: id, entityType: type },
    );
    done = end;
  }
  return [...segments, { text: cell.text.slice(done), marked: false }];
}

export function* cellsInScope(book: SearchedBook, { sheetId, ranges }: TableScope = {}) {
  for (const sheet of book.sheets) {
    if (sheetId && sheet.id !== sheetId) continue;
    for (const cell of sheet.cells) {
      if (!ranges || anyRangeContainsCell(ranges, cell.row, cell.col)) yield { sheet, cell };
    }
  }
}

/** By `tableCellKey`. */
export function liveEntitiesByCell(entities: readonly TableEntity[]): Map<string, TableEntity[]> {
  return groupBy(selectedExcelEntities(entities), ({ sheetId, cellRef }) => tableCellKey(sheetId, cellRef));
}

/** Indexes the entities once, for a workbook that is searched block by block. */
export function excelSearcher(
  entities: readonly TableEntity[],
  query: string,
  preview = false,
  scope?: TableScope,
): (book: SearchedBook) => ExcelSearchHit[] {
  const characters = [...query.replace(ALL_UNSEEN, '').trim()];
  if (characters.length === 0) return () => [];
  const signs = characters.map((character) => character.replace(PATTERN_SIGNS, '\\$&'));
  const pattern = new RegExp(signs.join(`[${UNSEEN}]*`), 'gi');
  const byCell = liveEntitiesByCell(entities);
  const covers = groupBy(
    selectedExcelEntities(entities).filter(({ target }) => preview && target === 'image'),
    ({ sheetId }) => sheetId,
  );
  const segmentsOf = (sheetId: string, cell: SheetCell): CellSegment[] => {
    const cover = covers
      .get(sheetId)
      ?.find(({ range }) => range && containsExcelCell(range, cell.row, cell.col));
    if (cover) return [{ text: cover.cellRef === cell.ref ? cover.replacement : '', marked: false }];
    return cellTextSegments(cell, byCell.get(tableCellKey(sheetId, cell.ref)) ?? [], preview);
  };
  return (book) => {
    const hits: ExcelSearchHit[] = [];
    for (const { sheet, cell } of cellsInScope(book, scope)) {
      const segments = segmentsOf(sheet.id, cell);
      const shown = segments.map(({ text }) => text).join('');
      for (const { 0: text, index: start } of shown.matchAll(pattern)) {
        const end = start + text.length;
        const insideHighlight = isAllMarked(segments, start, end);
        const stored = !preview && shown !== cell.text && { storedLength: cell.text.length };
        hits.push({ sheetId: sheet.id, cellRef: cell.ref, start, end, text, insideHighlight, ...stored });
      }
    }
    return hits;
  };
}

function isAllMarked(segments: readonly CellSegment[], start: number, end: number): boolean {
  let from = 0;
  for (const { text, marked } of segments) {
    if (text && !marked && from < end && start < from + text.length) return false;
    from += text.length;
  }
  return true;
}

/** For a hit that was found without the marks. `entities` are those of its cell; what is in doubt counts as readable. */
export function isHitMarked(
  { start, end, text, storedLength }: ExcelSearchHit,
  entities: readonly TableEntity[] = [],
): boolean {
  const live = selectedExcelEntities(entities);
  const values = live.filter(({ target }) => target === 'value').sort((a, b) => a.start - b.start);
  let [from, to] = storedLength === undefined ? [start, end] : [0, storedLength];
  for (const mark of values) if (mark.start <= from) from = Math.max(from, mark.end);
  return from >= to || live.some((mark) => mark.target === 'formula' && mark.text === text);
}

export function collectExcelSearchMatches(
  book: SearchedBook,
  entities: readonly TableEntity[],
  query: string,
  preview = false,
  scope?: TableScope,
): ExcelSearchHit[] {
  return excelSearcher(entities, query, preview, scope)(book);
}
