// A page that is set in columns is read column by column: row by row, a name that wraps is torn in two.
import { bottomOf, boundingBoxOfBoxes, centreYOf, rightOf } from './box-math.ts';
import type { Rect } from './boxes.ts';

export interface PositionedText {
  text: string;
  rect: Rect;
}

// Lengths are in line heights.
const MIN_GUTTER = 0.7;
/** A mark at the end of a line may hang over the gutter, and is blank but for its first part. */
const HANGING_MARK = /[，。、；：]$/;
const HANGING_BLANK = 0.6;
/** Between a name and a long number. A label in running text stands closer to its number. */
const MIN_NUMBER_GUTTER = 0.5;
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
/** A mobile, identity, bank card or credit code number. */
const WHOLE_NUMBER = /^(?:1[3-9]\d{9}|\d{17}[\dXx]|62\d{14,17}|[0-9A-Z]{18})$/;
/** Of nine digits each, and not the halves of an identity, card or credit code number. */
const TWO_NUMBERS = /^(?!\d{6}(?:19|20)\d\d[01]\d[0-3]|62|9[1-3])\d{18}$/;
const LONG_NUMBER = 8;
/** Less stands between the pieces of one number. */
const MIN_NUMBER_GAP = 0.25;
const CODE_AT_END = /[0-9A-Za-z]+$/;
const IDEOGRAPH_AT_END = /[\u3400-\u9FFF]$/;
const CODE_AT_START = /^[0-9A-Za-z]+/;
const LONG_CODE = /^(?=.*\d)[0-9A-Za-z][0-9A-Za-z -]{5,}$/;
const SENTENCE_MARK = /[，。；]|[a-z][,.] /;

const FIGURE_AT_END = /[\d,，.]*\d$/;
const FIGURE_AT_START = /^\d[\d,，.]*/;
/** 1,200.50, 0.0385 or a part of such a number. An amount with thousands has no third decimal. */
const FIGURE = /^(?:\d+(?:\.\d*)?|\d{0,3}(?:[,，]\d{3})*[,，]\d{0,3}(?:\.\d{0,2})?)$/;

/** 15,200.00 beside 1,800.00: joined, they would be masked from the middle of the one to that of the other. */
function areTwoFigures(left: string, right: string, gap: number, height: number): boolean {
  const [first] = FIGURE_AT_END.exec(left) ?? [''];
  const [second] = FIGURE_AT_START.exec(right) ?? [''];
  // A voucher has a cell for each digit of its amount.
  if (first === '' || second === '' || first.length + second.length === 2) return false;
  const isAmount = /[,，.]/.test(first + second);
  return gap > (isAmount ? MIN_NUMBER_GAP : MIN_NUMBER_GUTTER) * height || !FIGURE.test(first + second);
}

/** 13766554433 beside 6222021234567894 in narrow cells: joined, they are a number that no rule knows. */
export function areTwoNumbers(left: string, right: string, gap: number, height: number): boolean {
  if (areTwoFigures(left, right, gap, height)) return true;
  if (gap <= MIN_NUMBER_GAP * height) return false;
  const [first] = CODE_AT_END.exec(left) ?? [''];
  const [second] = CODE_AT_START.exec(right) ?? [''];
  if (first === '' || second === '') return false;
  const areLong = Math.min(first.length, second.length) >= LONG_NUMBER;
  return areLong || WHOLE_NUMBER.test(first) || WHOLE_NUMBER.test(second);
}

/** Whether two pieces on one line stand in different cells or columns. */
function standInCells(left: PositionedText, right: PositionedText, gap: number): boolean {
  const { height } = right.rect;
  const [number] = CODE_AT_START.exec(right.text) ?? [''];
  const isBesideName = IDEOGRAPH_AT_END.test(left.text) && number.length >= LONG_NUMBER;
  const areLines = HANGING_MARK.test(left.text) && isLine(left.text) && isLine(right.text);
  const blank = gap + (areLines ? HANGING_BLANK * height : 0);
  return (
    blank >= (isBesideName ? MIN_NUMBER_GUTTER : MIN_GUTTER) * height ||
    areTwoNumbers(left.text, right.text, gap, height)
  );
}

/** The pieces of a row that no gutter parts. */
interface Run<T> extends PositionedText {
  pieces: T[];
  isLong: boolean;
}

/** Long enough for a line of a column. */
function isLine(text: string): boolean {
  const count = (letters: RegExp) => text.match(letters)?.length ?? 0;
  return count(/[\u3400-\u9FFF]/g) >= MIN_LINE_IDEOGRAPHS || count(/[A-Za-z]/g) >= MIN_LINE_LETTERS;
}

function runOf<T extends PositionedText>(pieces: T[]): Run<T> {
  const text = pieces.map((piece) => piece.text).join('');
  return { pieces, text, isLong: isLine(text), rect: boundingBoxOfBoxes(pieces.map(({ rect }) => rect)) };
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
      const run = runs.at(-1);
      if (!run || standInCells(run[run.length - 1], piece, piece.rect.x - edge)) runs.push([piece]);
      else run.push(piece);
      edge = Math.max(edge, rightOf(piece.rect));
    }
    return runs.map(runOf);
  });
}

function isTableRow<T>(row: Run<T>[]): boolean {
  const values = row.filter(({ isLong, text }) => !isLong && !SENTENCE_MARK.test(text));
  return row.length >= MIN_TABLE_CELLS && values.length >= 2;
}

/** Between the lines on its left and those on its right. */
interface Gutter {
  left: number;
  right: number;
}

/** What a row leaves of the gutter: the lines next to it may have been short, or indented. */
function narrowedBy<T>(row: Run<T>[], { left, right }: Gutter): Gutter | undefined {
  const free = { left, right };
  for (const { rect } of row) {
    const end = rightOf(rect);
    if (end <= left || rect.x >= right) continue;
    if (rect.x < left && end < right) free.left = Math.max(free.left, end);
    else if (rect.x > left && end > right) free.right = Math.min(free.right, rect.x);
    else return undefined;
  }
  return free.left < free.right ? free : undefined;
}

interface Band extends Gutter {
  first: number;
  end: number;
}

/** The rows around `seed` that leave a gutter free. */
function bandAround<T>(rows: Run<T>[][], seed: number, gutter: Gutter, floor: number): Band {
  let free = gutter;
  const takeIn = (row: Run<T>[]) => {
    const narrowed = isTableRow(row) ? undefined : narrowedBy(row, free);
    free = narrowed ?? free;
    return narrowed !== undefined;
  };
  const adjoin = ([{ rect: upper }]: Run<T>[], [{ rect: lower }]: Run<T>[]) =>
    lower.y - bottomOf(upper) <= MAX_BLANK * upper.height;
  let [first, end] = [seed, seed + 1];
  while (first > floor && adjoin(rows[first - 1], rows[first]) && takeIn(rows[first - 1])) first--;
  while (end < rows.length && adjoin(rows[end - 1], rows[end]) && takeIn(rows[end])) end++;
  // Lines above the columns that end the text or the table before them must stay with it.
  const endsEarlierText = ([run, ...others]: Run<T>[], above: Run<T>[] = []) =>
    others.length === 0 && (!run.isLong || (isTableRow(above) && above.some((cell) => goesOnIn(cell, run))));
  while (first < seed && endsEarlierText(rows[first], rows[first - 1])) first++;
  return { ...free, first, end };
}

function areColumns<T>(left: Run<T>[], right: Run<T>[]): boolean {
  const sides = [left, right].map((side) => side.filter(({ isLong }) => isLong));
  const widths = sides.map((side) => side.reduce((widest, { rect }) => Math.max(widest, rect.width), 0));
  return (
    Math.min(...widths) >= MIN_WIDTH_RATIO * Math.max(...widths) &&
    sides.every((side) => side.some(({ text }) => SENTENCE_MARK.test(text)))
  );
}

/** Before a long run that has another to its left, in its own row or, out of step, in the next to it. */
function gutterAt<T>(rows: Run<T>[][], index: number): Gutter | undefined {
  const near = rows.slice(Math.max(0, index - 1), index + 2).flat();
  const right = rows[index].find(
    ({ isLong, rect }) => isLong && near.some((run) => run.isLong && rightOf(run.rect) < rect.x),
  );
  if (!right) return undefined;
  const left = Math.max(...near.map(({ rect }) => rightOf(rect)).filter((edge) => edge < right.rect.x));
  return { left, right: Math.min(...near.map(({ rect }) => rect.x).filter((start) => start > left)) };
}

export const isWholeNumber = (text: string): boolean => WHOLE_NUMBER.test(text);

/** A narrow cell cuts a number, and its last digits stand below the others. */
export function completesNumber(upper: PositionedText, lower: PositionedText): boolean {
  const [begun] = CODE_AT_END.exec(upper.text) ?? [''];
  const isBegun = begun.length >= LONG_NUMBER && !WHOLE_NUMBER.test(begun);
  return isBegun && WHOLE_NUMBER.test(begun + lower.text) && standsBelow(upper, lower);
}

function goesOnIn(upper: PositionedText, lower: PositionedText): boolean {
  return UNFINISHED.test(upper.text) && standsBelow(upper, lower);
}

/** 医院：市一医院　医保卡号：⏎A01234567: the number belongs to the label that ends the line, not to the text above it. */
export function beginsWithValueOf(
  line: readonly { text: string }[],
  next: readonly { text: string }[],
): boolean {
  return /[:：]$/.test(line[line.length - 1].text) && LONG_CODE.test(next[0].text);
}

function standsBelow(upper: PositionedText, { rect }: PositionedText): boolean {
  const { x, height } = upper.rect;
  return (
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
    let cutsNumbers = false;
    while (index + 1 < rows.length) {
      const next = rows[index + 1];
      if (beginsWithValueOf(rows[index], next)) break;
      const ownerBy = (test: (upper: Run<T>, lower: Run<T>) => boolean) => (run: Run<T>) =>
        cells.find((cell) => test(cell[cell.length - 1], run));
      // Where a cell cuts a number, most of those beside it end above.
      const isRow = 2 * next.length > cells.length;
      const endsNumber = next.some((run) => {
        const upper = ownerBy(completesNumber)(run)?.at(-1);
        return (
          upper &&
          !(isRow && upper.text.length === run.text.length && TWO_NUMBERS.test(upper.text + run.text))
        );
      });
      if (!endsNumber && next.length >= cells.length) break;
      // Cells so narrow that they cut numbers cut names as well, after any character.
      cutsNumbers ||= endsNumber;
      const isCut = endsNumber || (cutsNumbers && next.length === 1);
      const owners = next.map(ownerBy(isCut ? standsBelow : goesOnIn));
      if (owners.includes(undefined)) break;
      for (const [at, run] of next.entries()) owners[at]?.push(run);
      index++;
    }
    if (index > first) parts.push(...cells, []);
    else parts[parts.length - 1].push(...rows[index]);
  }
  return parts.filter((part) => part.length > 0);
}

/** The same without a look at the cells of tables: a table stays in one part. */
export function splitIntoPageColumns<T extends PositionedText>(pieces: readonly T[]): T[][] {
  return splitIntoColumns(pieces, { partsCells: false });
}

/**
 * The parts of a page in reading order, each to be read row by row. Plain text is one part, and so is a table unless
 * its cells are to be parted where they wrap.
 */
export function splitIntoColumns<T extends PositionedText>(
  pieces: readonly T[],
  { partsCells = true } = {},
): T[][] {
  const rows = rowsOfRuns(pieces);
  const piecesOf = (runs: Run<T>[]) => runs.flatMap((run) => run.pieces);
  const partsOf = (some: Run<T>[][]) =>
    (partsCells ? splitWrappedCells(some) : some.length > 0 ? [some.flat()] : []).map(piecesOf);
  const parts: T[][] = [];
  let done = 0;
  for (let seed = 0; seed < rows.length; seed++) {
    const gutter = gutterAt(rows, seed);
    if (!gutter) continue;
    const { first, end, right: start } = bandAround(rows, seed, gutter, done);
    const band = rows.slice(first, end).flat();
    const left = band.filter(({ rect }) => rect.x < start);
    const right = band.filter(({ rect }) => rect.x >= start);
    if (end - first < 2 || left.length === 0 || right.length === 0 || !areColumns(left, right)) continue;
    parts.push(...partsOf(rows.slice(done, first)));
    for (const side of [left, right]) parts.push(...splitIntoColumns(piecesOf(side), { partsCells }));
    done = end;
    seed = end - 1;
  }
  return [...parts, ...partsOf(rows.slice(done))];
}
