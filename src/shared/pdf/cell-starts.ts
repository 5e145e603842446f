// The library reads what stands close together as one text, though it may be drawn in two cells of a table. Where the
// pen was set anew, the rows above and below tell whether a cell begins.
import { isWholeNumber } from '../geometry/text-columns.ts';
import { groupBy } from '../group-by.ts';
import { compactText } from './compact-text.ts';
import { applyTransform, type PdfMatrix } from './page-geometry.ts';
import type { TextRun } from './text-runs.ts';

/** Where its text stands in that of the page. */
export interface PlacedRun {
  run: TextRun;
  start: number;
  end: number;
}

/** What the library reads as one text, and the operators that draw it. */
export interface DrawnText<Source = unknown> {
  source: Source & { str: string; transform?: ArrayLike<number> };
  start: number;
  end: number;
  drawnBy: PlacedRun[];
  startsCell?: boolean;
}

/** What is drawn in one go. */
interface Piece {
  of: DrawnText;
  /** In the text of the page. */
  start: number;
  end: number;
  text: string;
  isBehindBlank: boolean;
  left: number;
  right: number;
  baseline: number;
  fontHeight: number;
}

interface Join {
  before: Piece;
  piece: Piece;
  row: number;
}

const LEVEL = 0.01;
// In font heights.
const SAME_ROW = 0.35;
const SAME_START = 0.1;
/** The library leaves apart what stands further off than this. */
const FREE_GAP = 0.6;
/** What stands further off than this is nowhere taken for one text. */
const MAX_GAP = 1.2;
/** Less is no blank between two words. */
const MIN_BLANK = 0.1;
/** Brackets and quotation marks may take the blank half of one another. */
const MIN_OVERLAP = 0.6;

const NEAR_ROWS = 4;
const MIN_ROWS = 2;
/** A row that stands alone on its page speaks for itself. */
const MIN_CELLS = 3;
/** Cut off by its cell, a text ends where the next one begins. Shorter ones are parts of a word. */
const MIN_CUT_TEXT = 8;
/** A number, a date or a sum, and no part of an address. */
const isLong = (text: string): boolean => /^\d(?:[\d,./-]{7,}|[\d,]*\.\d\d)$/.test(text);
/** Of a bank card. */
const MAX_DIGITS = 19;
const IDEOGRAPH = /\p{Script=Han}/u;
/** 第一章 ........ 5, 电话： 138, and the ￥ of ￥ 4800 */
const BEFORE_VALUE = /[._…·]{3}$|:$|^[^\p{L}\p{N}]+$/u;
/** 138，中山路, 138（微信同号）: no cell begins with these, though numbers of one length end below each other. */
const BEHIND_TEXT = /^(?:[\p{Pc}\p{Pe}\p{Po}]|\((?!\d))/u;

/** A page that is drawn letter by letter has thousands of pieces, of which none is compared with all others. */
export function partAtCellStarts<Source>(
  texts: DrawnText<Source>[],
  toViewport: Readonly<PdfMatrix>,
): DrawnText<Source>[] {
  const pieces = texts.flatMap((text) => piecesOf(text, toViewport));
  const rows = rowsOf(pieces);
  const joins = rows.flatMap((pieces, row) =>
    pieces.flatMap((piece, at) => (mayPart(pieces, at) ? [{ before: pieces[at - 1], piece, row }] : [])),
  );
  const cellCounts = rows.map((row) => row.filter((_, at) => standsFree(row, at)).length);
  const judged = groupBy(joins, (join) => startsCell(join, rows, cellCounts[join.row]));
  const [starts, others] = [judged.get(true) ?? [], judged.get(false) ?? []];
  // Where words are drawn one by one, some of them stand below each other by chance.
  if (others.filter(isBetweenWords).length >= starts.length) return texts;
  const startsOf = groupBy(starts, ({ piece }) => piece.of);
  return texts.flatMap((text) => {
    const own = startsOf.get(text);
    return own
      ? partsOf(
          text,
          own.map(({ piece }) => piece.start).sort((a, b) => a - b),
        )
      : [text];
  });
}

function piecesOf(of: DrawnText, toViewport: Readonly<PdfMatrix>): Piece[] {
  const pieces: Piece[] = [];
  const scale = Math.hypot(toViewport[0], toViewport[1]);
  for (const { run, start: runStart, end: runEnd } of of.drawnBy) {
    const [start, end] = [Math.max(of.start, runStart), Math.min(of.end, runEnd)];
    if (run.role !== 'body' || run.places.length !== run.text.length) return [];
    const [left, baseline] = applyTransform(toViewport, ...run.places[start - runStart][0]);
    const [right, bottom] = applyTransform(toViewport, ...run.places[end - 1 - runStart][1]);
    if (Math.abs(bottom - baseline) > LEVEL * (right - left)) return [];
    const text = run.text.slice(start - runStart, end - runStart);
    const last = pieces.at(-1);
    if (last && !run.isPlaced) Object.assign(last, { end, right, text: last.text + text });
    else {
      const { isBehindBlank } = run;
      const fontHeight = scale * run.fontHeight;
      pieces.push({ of, start, end, text, isBehindBlank, left, right, baseline, fontHeight });
    }
  }
  return pieces;
}

const gapBetween = (before: Piece, { left, fontHeight }: Piece): number => (left - before.right) / fontHeight;

/** Whether this piece and the one before it could be two texts. */
function mayPart(row: readonly Piece[], at: number): boolean {
  const [before, piece] = [row[at - 1], row[at]];
  if (!before || piece.isBehindBlank) return false;
  if (BEFORE_VALUE.test(before.text) || BEHIND_TEXT.test(piece.text)) return false;
  const gap = gapBetween(before, piece);
  if (gap > MAX_GAP) return false;
  // A text that is longer than its cell is hidden by the next one. In place of a bold font, one may be drawn twice.
  if (gap < -MIN_OVERLAP) return piece.text !== before.text;
  if (gap >= MIN_BLANK) return before.text.length + piece.text.length > 2;
  // Office programs draw the scripts of a text one by one.
  let first = at - 1;
  let { length } = before.text;
  while (length < MIN_CUT_TEXT && !standsFree(row, first) && changesScript(row[first - 1], row[first]))
    length += row[--first].text.length;
  return length >= MIN_CUT_TEXT && piece.text.length > 1;
}

const changesScript = (before: Piece, piece: Piece): boolean =>
  IDEOGRAPH.test(before.text.at(-1)!) !== IDEOGRAPH.test(piece.text[0]);

function rowsOf(pieces: readonly Piece[]): Piece[][] {
  const rows: Piece[][] = [];
  for (const piece of pieces.toSorted((a, b) => a.baseline - b.baseline)) {
    const first = rows.at(-1)?.[0];
    if (first && piece.baseline - first.baseline <= SAME_ROW * piece.fontHeight)
      rows[rows.length - 1].push(piece);
    else rows.push([piece]);
  }
  for (const row of rows) row.sort((a, b) => a.left - b.left);
  return rows;
}

const isBetweenWords = ({ before, piece }: Join): boolean =>
  gapBetween(before, piece) >= MIN_BLANK && !changesScript(before, piece);

/** The index of the last piece that begins at this place or before it; -1 when none does. */
function lastUpTo(row: readonly Piece[], place: number): number {
  let [from, end] = [0, row.length];
  while (from < end) {
    const middle = (from + end) >> 1;
    if (row[middle].left <= place) from = middle + 1;
    else end = middle;
  }
  return from - 1;
}

const standsFree = (row: readonly Piece[], at: number): boolean =>
  at === 0 || gapBetween(row[at - 1], row[at]) > FREE_GAP;

/** 电话：138 0013 8000: a number that is drawn group by group. */
function isInNumber({ before, piece }: Join, row: readonly Piece[]): boolean {
  const at = row.indexOf(piece);
  const textOf = (pieces: readonly Piece[]) => pieces.map(({ text }) => text).join('');
  const digitsAround = (left: string, right: string) => [/\d*$/.exec(left)![0], /^\d*/.exec(right)![0]];
  const groups = digitsAround(before.text, piece.text);
  const number = digitsAround(
    textOf(row.slice(Math.max(0, at - MAX_DIGITS), at)),
    textOf(row.slice(at, at + MAX_DIGITS)),
  );
  // Two pieces alone may be the numbers of two cells, and long or whole ones always are.
  const hasMore = number.join('') !== groups.join('');
  const areCells = groups.every(isLong) || groups.some(isWholeNumber);
  return number[0] !== '' && hasMore && !areCells && isWholeNumber(number.join(''));
}

/** @param cells In its row, as far as they stand apart. */
function startsCell(join: Join, rows: readonly Piece[][], cells: number): boolean {
  const { piece, row } = join;
  if (isInNumber(join, rows[row])) return false;
  const slack = SAME_START * piece.fontHeight;
  let free = 0;
  let crossed = 0;
  const alike: Join[] = [];
  for (let near = Math.max(0, row - NEAR_ROWS); near <= Math.min(rows.length - 1, row + NEAR_ROWS); near++) {
    const at = near === row ? -1 : lastUpTo(rows[near], piece.left + slack);
    if (at < 0) continue;
    const other = rows[near][at];
    if (other.left < piece.left - slack) crossed += Number(other.right > piece.left + slack);
    else if (standsFree(rows[near], at)) free++;
    else alike.push({ before: rows[near][at - 1], piece: other, row: near });
  }
  const support = free + alike.length;
  if (support + crossed === 0)
    return cells >= MIN_CELLS && (isBetweenWords(join) || isLong(join.before.text));
  if (support < MIN_ROWS + 2 * crossed) return false;
  if (!changesScript(join.before, piece)) return true;
  if (cells < 2) return false;
  // 12 个月, 中山路 79 号: office programs draw the scripts of a text one by one, always as far apart.
  const gap = gapBetween(join.before, piece);
  const isUneven = alike.some((other) => Math.abs(gapBetween(other.before, other.piece) - gap) > SAME_START);
  const hasLong = isLong(join.before.text) || isLong(piece.text);
  const varies = (side: 'before' | 'piece') => alike.some((other) => other[side].text !== join[side].text);
  return free >= MIN_ROWS || ((isUneven || hasLong) && varies('before') && varies('piece'));
}

/** @param starts In the text of the page. */
function partsOf<Source>(text: DrawnText<Source>, starts: readonly number[]): DrawnText<Source>[] {
  const { source, drawnBy } = text;
  const bounds = [text.start, ...starts.filter((start) => start > text.start), text.end];
  let rest = Array.from(source.str);
  return bounds.slice(1).map((end, index) => {
    const start = bounds[index];
    let length = 0;
    const count = rest.findIndex((character) => {
      const own = compactText(character).length;
      length += own;
      return own > 0 && length > end - start;
    });
    const own = count < 0 ? rest : rest.slice(0, count);
    rest = rest.slice(own.length);
    const runs = drawnBy.filter((run) => run.start < end && run.end > start);
    const [first, last] = [runs[0], runs[runs.length - 1]];
    const [x, y] = first.run.places[Math.max(0, start - first.start)][0];
    const [right, bottom] = last.run.places[Math.min(end, last.end) - 1 - last.start][1];
    const width = Math.hypot(right - x, bottom - y);
    const transform = [...Array.from(source.transform ?? []).slice(0, 4), x, y];
    return {
      source: { ...source, str: own.join('').trim(), width, ...(index > 0 && { transform }) },
      start,
      end,
      drawnBy: runs,
      ...(starts.includes(start) && { startsCell: true }),
    };
  });
}
