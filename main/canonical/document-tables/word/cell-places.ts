// Where the cells of a Word file stand in its running text. A cell there is a stretch of whole lines: its text knows
// neither the line breaks nor the ends of its paragraphs.

import { countBefore } from '#shared/count-before.ts';
import type { TextSpan } from '#shared/entities/pii-match.ts';
import { indexTextPlaces } from '../cells/text-places.ts';
import { compactCellText } from '../table-grid.ts';
import { type TableCell, tableCellKey } from './docx-tables.ts';

/** A document's text that can be searched as if it had no white space. */
interface SpacelessText {
  /** The first place of a text that has no white space itself, at or after `from`. */
  find(text: string, from: number, isWanted?: (span: TextSpan) => boolean): TextSpan | undefined;
}

/** Short texts such as 1 stand inside many others; their cell is never far. */
const MOST_TRIES = 500;
/** The compatibility reader sets cells apart with tabs. */
const CELL_END = /[\n\t]/;

function indexWithoutSpace(body: string): SpacelessText {
  const origins: number[] = [];
  let compact = '';
  for (const { 0: stretch, index } of body.matchAll(/\S+/g)) {
    compact += stretch;
    for (let offset = 0; offset < stretch.length; offset++) origins.push(index + offset);
  }
  const places = indexTextPlaces(compact);
  return {
    find(text, from, isWanted = () => true) {
      let at = countBefore(origins, from, (origin) => origin);
      for (let tries = 0; tries < MOST_TRIES; tries++, at++) {
        at = places.first(text, at);
        if (at < 0) return undefined;
        const span = { start: origins[at], end: origins[at + text.length - 1] + 1 };
        if (isWanted(span)) return span;
      }
      return undefined;
    },
  };
}

interface CellPlaces {
  body: string;
  spaceless: SpacelessText;
  /** By `tableCellKey`; a cell that the text doesn't hold is missing. */
  spans: ReadonlyMap<string, TextSpan>;
}

const knownPlaces = new WeakMap<readonly TableCell[], CellPlaces>();

/** Several passes ask about the same cells and text. */
export function placeCells(cells: readonly TableCell[], body: string): CellPlaces {
  let places = knownPlaces.get(cells);
  if (places?.body !== body) {
    const spaceless = indexWithoutSpace(body);
    places = { body, spaceless, spans: findCells(cells, body, spaceless) };
    knownPlaces.set(cells, places);
  }
  return places;
}

/** Each cell is looked for behind the one before it. */
function findCells(
  cells: readonly TableCell[],
  body: string,
  spaceless: SpacelessText,
): ReadonlyMap<string, TextSpan> {
  const isWholeLines = ({ start, end }: TextSpan) => isEdge(body, start, -1) && isEdge(body, end, 1);
  const spans = new Map<string, TextSpan>();
  let cursor = 0;
  const inOrder = cells
    .filter((cell) => !cell.isMergedContinuation)
    .sort((a, b) => a.tableId - b.tableId || a.rowIndex - b.rowIndex || a.colIndex - b.colIndex);
  for (const cell of inOrder) {
    if (cell.position) {
      spans.set(tableCellKey(cell), cell.position);
      continue;
    }
    const text = compactCellText(cell.text);
    if (!text) continue;
    const next = spaceless.find(text, cursor, isWholeLines);
    // A table in a cell is numbered behind the one around it, and stands before that one's end.
    const span = next ?? spaceless.find(text, 0, isWholeLines);
    if (next) cursor = next.end;
    if (span) spans.set(tableCellKey(cell), span);
  }
  return spans;
}

/** Whether only blanks stand between a place and the end of its line, or the line's beginning. */
function isEdge(body: string, place: number, step: 1 | -1): boolean {
  let at = step > 0 ? place : place - 1;
  while (at >= 0 && at < body.length && !CELL_END.test(body[at])) {
    if (body[at].trim() !== '') return false;
    at += step;
  }
  return true;
}
