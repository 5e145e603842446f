// The recognition text in pieces of whole rows. A piece is what the engine reads at once, and what a checkpoint keeps.
import { partOfMatch } from '#main/entities/matches/part-of-match.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { groupBy } from '#shared/group-by.ts';
import { excelPosition } from '#shared/tables/cell-address.ts';
import type { RecognitionRange } from '#shared/tables/recognition-progress.ts';
import {
  buildSheetRecognitionText,
  type RecognisedSheet,
  type RecognitionSpan,
  type RecognitionText,
  SPAN_SEPARATOR,
} from './recognition-text.ts';

/**
 * The same shape as the text of a whole sheet, but its offsets count from the first character of
 * the piece.
 */
export type RecognitionChunk = RecognitionText;

export interface ChunkLimits {
  maxChunkCharacters?: number;
  maxChunkCells?: number;
}

/**
 * A cell may have several spans, for its value and for the strings of its formula, so its address
 * is counted once.
 */
const cellCountOf = (spans: readonly RecognitionSpan[]) => new Set(spans.map(({ cellRef }) => cellRef)).size;

export function buildExcelRecognitionChunks(
  book: { sheets: readonly RecognisedSheet[] },
  { maxChunkCharacters = 24_000, maxChunkCells = 400 }: ChunkLimits = {},
): RecognitionChunk[] {
  // Limits from outside are held within bounds: 10 characters become 256, and 100000 become 64000.
  const maxLength = Math.min(64_000, Math.max(256, maxChunkCharacters));
  const maxCells = Math.min(1000, Math.max(1, maxChunkCells));
  return book.sheets.flatMap((sheet) => {
    const whole = buildSheetRecognitionText(sheet);
    const groups: { rows: RecognitionSpan[][]; length: number; cells: number }[] = [];
    for (const row of groupBy(whole.spans, ({ cellRef }) => excelPosition(cellRef).row).values()) {
      // From the label of the first cell to the end of the last value. The separator behind it is
      // added with the row below.
      const length = row[row.length - 1].end - row[0].contextStart;
      const cells = cellCountOf(row);
      let group = groups.at(-1);
      // Rows are not divided, so one that exceeds a limit by itself still makes a group of its
      // own. With three cells a row, 133 rows fill 399 of 400 places, and the next row begins a
      // new group.
      if (!group || group.length + length > maxLength || group.cells + cells > maxCells) {
        group = { rows: [], length: 0, cells: 0 };
        groups.push(group);
      }
      group.rows.push(row);
      group.length += length + SPAN_SEPARATOR.length;
      group.cells += cells;
    }
    // A sheet without any text has no groups, and so gives no pieces.
    return groups.map(({ rows }) => cutOut(whole, rows.flat()));
  });
}

function cutOut({ sheetId, text, columns }: RecognitionText, spans: RecognitionSpan[]): RecognitionChunk {
  const from = spans[0].contextStart;
  return {
    sheetId,
    // A sheet may hold thousands of small tables.
    columns: Object.fromEntries(spans.flatMap(({ column }) => (column ? [[column, columns[column]]] : []))),
    text: text.slice(from, spans[spans.length - 1].end),
    spans: spans.map((span) => ({
      ...span,
      contextStart: span.contextStart - from,
      start: span.start - from,
      end: span.end - from,
    })),
  };
}

export function recognitionRangeOf({ sheetId, spans }: RecognitionChunk): RecognitionRange {
  const cells = spans.map(({ cellRef }) => excelPosition(cellRef));
  // The spans come row by row, so the first and the last tell the rows, while the columns have to
  // be compared one by one. There must be at least one span.
  const range = { r1: cells[0].row, r2: cells[cells.length - 1].row, c1: cells[0].col, c2: cells[0].col };
  for (const { col } of cells) {
    range.c1 = Math.min(range.c1, col);
    range.c2 = Math.max(range.c2, col);
  }
  return { sheetId, range, cellCount: cellCountOf(spans), status: 'pending' };
}

/** The one of these ascending spans that holds the whole place. */
export function spanAround<Span extends TextSpan>(
  spans: readonly Span[],
  { start, end }: TextSpan,
): Span | undefined {
  // The search takes starts below its offset, so one more lets a span count that begins exactly
  // here: of spans at 0 and 10, a place at 10 gets the second.
  const span = spans[lastStartingBefore(spans, start + 1)];
  return span && end <= span.end ? span : undefined;
}

/** -1 when none does. */
function lastStartingBefore(spans: readonly TextSpan[], offset: number): number {
  // Before `low` all spans start below the offset, and from `high` on none does.
  let low = 0;
  let high = spans.length;
  while (low < high) {
    const middle = (low + high) >>> 1;
    if (spans[middle].start < offset) low = middle + 1;
    else high = middle;
  }
  return low - 1;
}

/**
 * A finding with the span that holds it. The engine reads several cells as one text: of a finding that runs over their
 * borders, or into a label, each value keeps its part.
 */
export function partsInSpans<Span extends TextSpan>(
  match: PIIMatch,
  text: string,
  spans: readonly Span[],
): { match: PIIMatch; span: Span }[] {
  const around = spanAround(spans, match.position);
  if (around) return [{ match, span: around }];
  const parts: { match: PIIMatch; span: Span }[] = [];
  // Goes backwards from the last span that begins before the finding ends, so the parts come out
  // last first.
  for (let at = lastStartingBefore(spans, match.position.end); at >= 0; at--) {
    const span = spans[at];
    // In ascending spans those further back end earlier still, so nothing more can be touched.
    if (span.end <= match.position.start) break;
    const part = partOfMatch(match, text, span, 'table_part_of_cells');
    if (part) parts.push({ match: part, span });
  }
  return parts;
}

/** 12 of B12 */
export const rowOf = (cellRef: string): string => cellRef.replace(/^[A-Z]+/, '');
