// A page that is set in columns is read column by column: row by row, a name that wraps is torn in two.
import { bottomOf, boundingBoxOfBoxes, centreYOf, rightOf } from './box-math.ts';
import type { Rect } from './boxes.ts';

export interface PositionedText {
  text: string;
  rect: Rect;
}

// Lengths are in line heights.
const MIN_GUTTER = 0.7;
const MAX_BLANK = 4;
const SAME_ROW = 0.6;
const MIN_LINE_IDEOGRAPHS = 8;
const MIN_LINE_LETTERS = 30;
/** The columns of a page are about equally wide; those of a table seldom are. */
const MIN_WIDTH_RATIO = 0.7;
const MIN_TABLE_CELLS = 3;
const MAX_LEADING = 0.8;
/** Long enough to have filled its cell, and breaking off in the middle of the words. */
const UNFINISHED = /.{5}[\u3400-\u9FFF]$/;
const SENTENCE_MARK = /[，。；]|[a-z][,.] /;

/** The pieces of a row that no gutter parts. */
interface Run<T> extends PositionedText {
  pieces: T[];
  isLong: boolean;
}

function runOf<T extends PositionedText>(pieces: T[]): Run<T> {
  const text = pieces.map((piece) => piece.text).join('');
  const count = (letters: RegExp) => text.match(letters)?.length ?? 0;
  const isLong = count(/[\u3400-\u9FFF]/g) >= MIN_LINE_IDEOGRAPHS || count(/[A-Za-z]/g) >= MIN_LINE_LETTERS;
  return { pieces, text, isLong, rect: boundingBoxOfBoxes(pieces.map(({ rect }) => rect)) };
}

function rowsOfRuns<T extends PositionedText>(pieces: readonly T[]): Run<T>[][] {
  const rows: T[][] = [];
  for (const piece of pieces.toSorted((a, b) => centreYOf(a.rect) - centreYOf(b.rect))) {
    const first = rows.at(-1)?.[0].rect;
    const { rect } = piece;
    if (first && centreYOf(rect) - centreYOf(first) <= SAME_ROW * Math.min(first.height, rect.height)) {
      rows[rows.length - 1].push(piece);
    } else rows.push([piece]);
  }
  return rows.map((row) => {
    const runs: T[][] = [];
    let edge = Number.NEGATIVE_INFINITY;
    for (const piece of row.sort((a, b) => a.rect.x - b.rect.x)) {
      if (runs.length > 0 && piece.rect.x - edge < MIN_GUTTER * piece.rect.height) {
        runs[runs.length - 1].push(piece);
      } else runs.push([piece]);
      edge = Math.max(edge, rightOf(piece.rect));
    }
    return runs.map(runOf);
  });
}

function isTableRow<T>(row: Run<T>[]): boolean {
  const values = row.filter(({ isLong, text }) => !isLong && !SENTENCE_MARK.test(text));
  return row.length >= MIN_TABLE_CELLS && values.length >= 2;
}

/** The rows around `seed` that leave the gutter at `x` free, as [first, end). */
function bandAround<T>(rows: Run<T>[][], seed: number, x: number, floor: number): [number, number] {
  const isFree = (row: Run<T>[]) =>
    !row.some(({ rect }) => rect.x < x && rightOf(rect) > x) && !isTableRow(row);
  const adjoin = ([{ rect: upper }]: Run<T>[], [{ rect: lower }]: Run<T>[]) =>
    lower.y - bottomOf(upper) <= MAX_BLANK * upper.height;
  let [first, end] = [seed, seed + 1];
  while (first > floor && isFree(rows[first - 1]) && adjoin(rows[first - 1], rows[first])) first--;
  while (end < rows.length && isFree(rows[end]) && adjoin(rows[end - 1], rows[end])) end++;
  // Lines above the columns that end the text or the table before them must stay with it.
  const endsEarlierText = ([run, ...others]: Run<T>[], above: Run<T>[] = []) =>
    others.length === 0 && (!run.isLong || (isTableRow(above) && above.some((cell) => goesOnIn(cell, run))));
  while (first < seed && endsEarlierText(rows[first], rows[first - 1])) first++;
  return [first, end];
}

function areColumns<T>(left: Run<T>[], right: Run<T>[]): boolean {
  const sides = [left, right].map((side) => side.filter(({ isLong }) => isLong));
  const widths = sides.map((side) => side.reduce((widest, { rect }) => Math.max(widest, rect.width), 0));
  return (
    Math.min(...widths) >= MIN_WIDTH_RATIO * Math.max(...widths) &&
    sides.every((side) => side.some(({ text }) => SENTENCE_MARK.test(text)))
  );
}

/** Just before a long run that has another to its left, in its own row or, out of step, in the next to it. */
function gutterAt<T>(rows: Run<T>[][], index: number): number | undefined {
  const near = rows.slice(Math.max(0, index - 1), index + 2).flat();
  const right = rows[index].find(
    ({ isLong, rect }) => isLong && near.some((run) => run.isLong && rightOf(run.rect) < rect.x),
  );
  if (!right) return undefined;
  const edges = near.map(({ rect }) => rightOf(rect)).filter((edge) => edge < right.rect.x);
  // The line may be indented, so the gutter is where the lines on the left end.
  const edge = Math.max(...edges);
  const starts = near.map(({ rect }) => rect.x).filter((start) => start > edge);
  return Math.max((edge + Math.min(...starts)) / 2, right.rect.x - 2.5 * right.rect.height);
}

function goesOnIn(upper: PositionedText, { rect }: PositionedText): boolean {
  const { x, height } = upper.rect;
  return (
    UNFINISHED.test(upper.text) &&
    rect.y - bottomOf(upper.rect) <= MAX_LEADING * height &&
    rect.x >= x - 2.5 * height &&
    rightOf(rect) <= rightOf(upper.rect) + height
  );
}

/** Rows stay together, but one in which some cells go on below the others is read cell by cell. */
function splitWrappedCells<T>(rows: Run<T>[][]): Run<T>[][] {
  const parts: Run<T>[][] = [[]];
  for (let index = 0; index < rows.length; index++) {
    const cells = rows[index].map((run) => [run]);
    const first = index;
    while (index + 1 < rows.length && rows[index + 1].length < cells.length) {
      const next = rows[index + 1];
      const owners = next.map((run) => cells.find((cell) => goesOnIn(cell[cell.length - 1], run)));
      if (owners.includes(undefined)) break;
      for (const [at, run] of next.entries()) owners[at]?.push(run);
      index++;
    }
    if (index > first) parts.push(...cells, []);
    else parts[parts.length - 1].push(...rows[index]);
  }
  return parts.filter((part) => part.length > 0);
}

/** The parts of a page in reading order, each to be read row by row. Plain text is one part. */
export function splitIntoColumns<T extends PositionedText>(pieces: readonly T[]): T[][] {
  const rows = rowsOfRuns(pieces);
  const piecesOf = (runs: Run<T>[]) => runs.flatMap((run) => run.pieces);
  const parts: T[][] = [];
  let done = 0;
  for (let seed = 0; seed < rows.length; seed++) {
    const x = gutterAt(rows, seed);
    if (x === undefined) continue;
    const [first, end] = bandAround(rows, seed, x, done);
    const band = rows.slice(first, end).flat();
    const [left, right] = [band.filter(({ rect }) => rect.x < x), band.filter(({ rect }) => rect.x >= x)];
    if (end - first < 2 || left.length === 0 || right.length === 0 || !areColumns(left, right)) continue;
    parts.push(...splitWrappedCells(rows.slice(done, first)).map(piecesOf));
    parts.push(...splitIntoColumns(piecesOf(left)), ...splitIntoColumns(piecesOf(right)));
    done = end;
    seed = end - 1;
  }
  return [...parts, ...splitWrappedCells(rows.slice(done)).map(piecesOf)];
}
