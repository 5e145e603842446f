// Rows of a page, rebuilt from the positions of its text pieces.
import {
  areaOf,
  bottomOf,
  boundingBoxOfBoxes,
  centreYOf,
  holdsCentre,
  rightOf,
} from '#shared/geometry/box-math.ts';
import type { Rect } from '#shared/geometry/boxes.ts';
import { areTwoNumbers, completesNumber, type PositionedText } from '#shared/geometry/text-columns.ts';
import { type SpeltText, type UprightText, uprightColumns } from '#shared/geometry/upright-text.ts';
import { groupBy } from '#shared/group-by.ts';
import type { PdfTextBlock, VectorTableCell } from '#shared/pdf/source-page.ts';
import { displayWeight } from '#shared/pdf/span-location.ts';
import { areTwoWords, isBetweenWords, REST_OF_ORGANISATION } from '../text-normalisation.ts';

export interface ArrangedText<T> {
  item: T;
  /** Stands between the previous piece and this one. */
  separator: string;
}

interface TextRow {
  members: PositionedText[];
  centre: number;
  height: number;
}

const MIN_ROW_TOLERANCE = 3;
const ROW_TOLERANCE = 0.65;
const MIN_GAP = 3;
const GAP = 0.25;
const TABLE_SPAN = 6;
// The pieces of a number, such as 1,000 and .50, or the digits of an amount that have a cell each.
const FIGURE = /^[0-9,，.]*$/;

const centreOf = ({ rect }: PositionedText): number => rect.y + rect.height / 2;
const gapBetween = (left: Rect, right: Rect): number => right.x - (left.x + left.width);

interface PageText extends SpeltText {
  cell?: VectorTableCell;
  startsCell?: boolean;
}

interface Piece<T> extends UprightText<T> {
  /** Where the place alone doesn't tell what stands before it. */
  separator?: string;
}

interface ReadRow<T> {
  /** In reading order. */
  members: Piece<T>[];
  isTableLike: boolean;
}

/** What a cell holds: its own texts, and tables that stand in it. */
type Content<T> = T | Table<T>;

/** A table has its place among the lines of the page, or of a cell, as if it were a tall one without text. */
interface Table<T> extends PositionedText {
  rows: Content<T>[][][];
}

const isNested = <T extends PageText>(item: Content<T>): item is Table<T> => 'rows' in item;

/** The pieces of one page in reading order: column by column, and row by row within each. */
export function* arrangeTextRows<T extends PageText>(items: readonly T[]): Generator<ArrangedText<T>> {
  const tables = tablesOf(items.filter(({ cell }) => cell));
  const texts = items.filter(({ cell }) => !cell);
  let previous: Piece<T> | undefined;
  for (const { members, isTableLike } of readingRows([...texts, ...tables])) {
    for (const [index, piece] of members.entries()) {
      const isOneText = !previous || completesNumber(previous, piece);
      const besides = () => (piece.item.startsCell ? ' ' : separatorBetween(previous!, piece, isTableLike));
      const separator = () => piece.separator ?? (index === 0 ? '\n' : besides());
      yield { item: piece.item, separator: isOneText ? '' : separator() };
      previous = piece;
    }
  }
}

function tablesOf<T extends PageText>(items: readonly T[]): Table<T>[] {
  const groups = (texts: readonly T[], name: 'tableId' | 'rowIndex' | 'colIndex') =>
    [...groupBy(texts, ({ cell }) => cell![name])].sort(([a], [b]) => a - b).map(([, group]) => group);
  const tables = groups(items, 'tableId').map((table) => ({
    text: '',
    rect: boundingBoxOfBoxes(table.map(({ rect }) => rect)),
    drawn: table[0].cell!.tableBBox,
    rows: groups(table, 'rowIndex').map((row) => groups(row, 'colIndex')),
  }));
  if (tables.length < 2) return tables;
  const bySize = tables.toSorted((a, b) => areaOf(a.drawn ?? a.rect) - areaOf(b.drawn ?? b.rect));
  const nested = bySize.filter((table, at) => {
    const holder = bySize.slice(at + 1).find(({ drawn }) => drawn && holdsCentre(drawn, table.rect));
    if (holder) putIntoCell(table, holder);
    return holder;
  });
  return tables.filter((table) => !nested.includes(table));
}

/** A table in a cell is read where its cell is, also when that has no text of its own. */
function putIntoCell<T extends PageText>(table: Table<T>, { rows }: Table<T>): void {
  const boxOf = ([first]: readonly Content<T>[]): Rect =>
    isNested(first) ? first.rect : (first.cell?.bbox ?? first.rect);
  const middle = centreOf(table);
  const isBeside = (cell: readonly Content<T>[]) =>
    boxOf(cell).y <= middle && bottomOf(boxOf(cell)) >= middle;
  const holder = rows.flat().find((cell) => holdsCentre(boxOf(cell), table.rect));
  const at = rows.findLastIndex((row) => row.some((cell) => boxOf(cell).y <= middle));
  if (holder) holder.push(table);
  else if (rows[at]?.some(isBeside)) {
    const next = rows[at].findIndex((cell) => boxOf(cell).x > table.rect.x);
    rows[at].splice(next < 0 ? rows[at].length : next, 0, [table]);
  } else rows.splice(at + 1, 0, [[table]]);
}

function* readingRows<T extends PageText>(contents: readonly Content<T>[]): Generator<ReadRow<T>> {
  for (const column of uprightColumns(contents)) {
    for (const row of groupIntoRows(column.sort((a, b) => centreOf(a) - centreOf(b)))) {
      const members: Piece<T>[] = [];
      for (const member of row.members as Piece<Content<T>>[]) {
        if (isNested(member.item)) for (const cells of member.item.rows) yield* rowsOfCells(cells);
        else members.push(member as Piece<T>);
      }
      // Only the way from left to right counts: digits and Chinese differ in height by their fonts.
      members.sort((a, b) => a.rect.x - b.rect.x);
      if (members.length > 0) yield { members, isTableLike: isTableLike(row) };
    }
  }
}

/** A row of a table is read on from cell to cell, unless there are several texts in one of them. */
function* rowsOfCells<T extends PageText>(cells: readonly Content<T>[][]): Generator<ReadRow<T>> {
  let open: Piece<T>[] = [];
  for (const cell of cells) {
    const texts = textsOfCell(cell);
    if (texts.length === 1) {
      const [first, ...others] = texts[0].members;
      // A voucher has a cell for each digit of its amount.
      const isNextFigure = /^\d$/.test(first.text) && /^\d$/.test(open.at(-1)?.text ?? '');
      open.push(open.length > 0 && !isNextFigure ? { ...first, separator: ' ' } : first, ...others);
      continue;
    }
    if (open.length > 0) yield { members: open, isTableLike: true };
    open = [];
    yield* texts;
  }
  if (open.length > 0) yield { members: open, isTableLike: true };
}

/** 李 above 少 and 恒, also where the cell has room for more beside them */
const isOneCharacter = <T>({ members }: ReadRow<T>): boolean =>
  members.length === 1 && /^\s*\p{Script=Han}\s*$/u.test(members[0].text);

/** The lines of a cell; those that one text fills are one, so that a name is whole wherever it is broken. */
function textsOfCell<T extends PageText>(cell: readonly Content<T>[]): ReadRow<T>[] {
  const texts: ReadRow<T>[] = [];
  const rows = [...readingRows(cell)];
  const isWrittenDownwards = rows.every(isOneCharacter);
  let above: Piece<T>[] | undefined;
  for (const row of rows) {
    const [first, ...others] = row.members;
    // Not one of a table that stands in the cell.
    const isOwn = cell.includes(first.item);
    const isWhole = above && isOwn && (isWrittenDownwards || isFull(above, first));
    if (above && isOwn && (isWhole || hasNoRoomForWord(above, first))) {
      const separator = !isWhole || isNumberInGroups(above.at(-1)!.text, first.text) ? ' ' : '';
      texts.at(-1)!.members.push({ ...first, separator }, ...others);
    } else texts.push({ ...row, members: [...row.members] });
    above = isOwn ? row.members : undefined;
  }
  return texts;
}

/** Between a text and the line of its cell: in points, or in heights of the text where that is more, as in a picture. */
const MAX_PADDING = { points: 6, heights: 0.45 };
/** What a line can't be broken in: a word or a character, with the marks behind it. */
const UNBROKEN = /^(?:[!-~]+|.)[，。、；：！？）》”’]*/;
/** A number that is longer than its cell is broken anywhere. */
const UNBROKEN_IN_NUMBER = /^.[，。、；：！？）》”’,.;:]*/;
/** The ends of a recognised line are rough. */
const ROUGHNESS = 1.2;

/** In font heights. */
const LATIN_WIDTH = 0.6;
/** Office programs set 1203 室 with a quarter of a character between them. */
const GAP_BEHIND_DIGITS = 0.26;
const WIDE = /[@MWXmw\u0100-\uffff]/;

/** +86 139 1234 and 5678, which are broken at a blank */
const TELEPHONE_IN_GROUPS = /^(?:\+?86[ -]?)?1[3-9]\d(?: \d{4}\n|\n\d{4} )\d{4}$/;

/** 6228 4808 2462 8194 and 824; cards have 16 or 19 digits. */
const CARD_IN_GROUPS =
  /^(?=(?:\D*\d){16}(?:(?:\D*\d){3})?\D*$)\d{4}(?: \d{4}){1,3}\n\d{1,4}(?: \d{1,4}){0,2}$/;

const isNumberInGroups = (upper: string, lower: string): boolean =>
  [TELEPHONE_IN_GROUPS, CARD_IN_GROUPS].some((form) => form.test(`${upper.trim()}\n${lower.trim()}`));

/** Shenzhe⏎n, but neither Passport⏎No. nor lin_yue⏎88: only a word that is longer than its cell is cut. */
const CUT_WORD = /^[A-Za-z]+\n[a-z]+(?![\w@.])/;

/** What a line leaves free of its cell. */
function roomIn<T extends PageText>(line: readonly Piece<T>[], next: Piece<T>, cell: Rect): number {
  // The cell, too, is where it lies on a page that lies askew.
  const before = line[0].item.rect.x - cell.x;
  const after = rightOf(cell) - rightOf(line[line.length - 1].item.rect);
  // A wider blank belongs to a centred text.
  const padding = Math.max(MAX_PADDING.points, MAX_PADDING.heights * next.rect.height);
  return before + after - 2 * Math.min(padding, before, after);
}

/** Maria⏎Gonzalez and 04 Apr⏎2026 in a narrow cell */
function hasNoRoomForWord<T extends PageText>(line: readonly Piece<T>[], next: Piece<T>): boolean {
  const { cell } = next.item;
  if (!cell?.bbox || !areTwoWords(line[line.length - 1].text, next.text)) return false;
  const [word] = next.text.trim().split(' ');
  return roomIn(line, next, cell.bbox) < (1 + word.length) * LATIN_WIDTH * next.rect.height;
}

/** Whether a line of a cell has no room for what begins the next one. */
export function isFull<T extends PageText>(line: readonly Piece<T>[], next: Piece<T>): boolean {
  const { cell, characters } = next.item;
  if (!cell?.bbox) return false;
  const last = line[line.length - 1];
  const room = roomIn(line, next, cell.bbox);
  if (isNumberInGroups(last.text, next.text)) return true;
  let [unbroken] = UNBROKEN.exec(next.text) ?? [''];
  if (/^[!-~]/.test(unbroken) && CODE_END.test(last.text)) {
    // Between two words was a blank.
    const isNumber = /\d$/.test(last.text) && !areStacked(last.text, next.text);
    const isWord = line.length === 1 && CUT_WORD.test(`${last.text}\n${next.text}`);
    if (!isNumber && !isWord && !areOneMailAddress(last.text, next.text)) return false;
    [unbroken] = UNBROKEN_IN_NUMBER.exec(next.text) ?? [''];
  }
  let width = 0;
  for (const character of unbroken) width += WIDE.test(character) ? 1 : LATIN_WIDTH;
  if (/\d$/.test(last.text) && /^\p{Script=Han}/u.test(next.text)) width += GAP_BEHIND_DIGITS;
  // Recognition draws its boxes higher than the text.
  const size = Math.min(next.rect.height, (2 * next.rect.width) / displayWeight(next.text));
  return room < width * size * (characters ? ROUGHNESS : 1);
}

/** Shorter lines may be the parts of one number. */
const MIN_STACKED = 10;
/** An amount, a mobile number or an identity number. Some of the latter begin like a mobile number. */
const COMPLETE = /(?:\.\d\d|\b\d{17}[\dXx]|\b1[3-9]\d{9}(?!\n\d{6}[\dXx]\b))\n/;

/** Whether the lines of a narrow cell are two numbers, such as the telephones of two people, and not one that wraps. */
function areStacked(upper: string, lower: string): boolean {
  const areAlike = upper.length >= MIN_STACKED && upper.length === lower.length && /^[!-~]+$/.test(lower);
  return areAlike || COMPLETE.test(`${upper}\n${lower}`);
}

const MAIL_ADDRESS = /@(?:[\w-]+\.)+[a-z]{2,}$/i;
/** .cn, mple.com, and the m of .com */
const REST_OF_DOMAIN = /^(?:[a-z-]*(?:\.[a-z]{2,})+|[a-z]{1,2})$/i;
/** A telephone number or a date */
const NUMBER = /^[\d-]{7,}$/;

/** lin.yue@ex and ample.cn, but not an address and what else is in its cell. */
export function areOneMailAddress(upper: string, lower: string): boolean {
  if (NUMBER.test(upper) || NUMBER.test(lower)) return false;
  const mayGoOn = !MAIL_ADDRESS.test(upper) || REST_OF_DOMAIN.test(lower);
  return mayGoOn && /^[\w.%+-]*@[\w.-]*$/.test(upper + lower);
}

/** A text that goes on below, also on the next page, has filled its last line above. In the next row begins another one. */
export function goesOnBelow(upper: readonly PdfTextBlock[], lower: readonly PdfTextBlock[]): boolean {
  const lowest = upper.reduce((low, block) => (centreYOf(block) > centreYOf(low) ? block : low));
  const lastLine = upper.filter((block) => centreYOf(lowest) - centreYOf(block) < lowest.height / 2);
  const highest = lower.reduce((high, block) => (centreYOf(block) < centreYOf(high) ? block : high));
  return isFull(lastLine.toSorted((a, b) => a.x - b.x).map(pieceOf), pieceOf(highest));
}

function pieceOf(block: PdfTextBlock) {
  const { text, vectorTableCell: cell, sourceCharBoxes } = block;
  const own = { text, rect: block };
  return { ...own, item: { ...own, cell, characters: sourceCharBoxes?.map(({ bbox }) => bbox) } };
}

/** Joins blocks into the page text, and writes into each block where it stands in that text. */
export function groupPdfTextRows(blocks: readonly PdfTextBlock[]): {
  text: string;
  ranges: { block: PdfTextBlock; start: number; end: number }[];
} {
  const pieces = blocks
    .filter((block) => block.text)
    .map((block) => ({
      text: block.text,
      rect: block,
      cell: block.vectorTableCell,
      startsCell: block.startsCell,
      characters: block.sourceCharBoxes?.map(({ bbox }) => bbox),
    }));
  let text = '';
  const ranges = Array.from(arrangeTextRows(pieces), ({ item: { rect: block }, separator }) => {
    text += separator + block.text;
    block.textStart = text.length - block.text.length;
    block.textEnd = text.length;
    return { block, start: block.textStart, end: block.textEnd };
  });
  return { text, ranges };
}

function groupIntoRows(sorted: readonly PositionedText[]): TextRow[] {
  const rows: TextRow[] = [];
  for (const item of sorted) {
    const centre = centreOf(item);
    const { height } = item.rect;
    const row = rows.find(
      (candidate) =>
        Math.abs(candidate.centre - centre) <=
        Math.max(MIN_ROW_TOLERANCE, ROW_TOLERANCE * Math.min(candidate.height, height)),
    );
    if (row) {
      row.members.push(item);
      row.centre += (centre - row.centre) / row.members.length;
      row.height += (height - row.height) / row.members.length;
    } else rows.push({ members: [item], centre, height });
  }
  return rows;
}

function isTableLike(row: TextRow): boolean {
  if (row.members.length < 3) return false;
  const boxes = row.members.map((member) => member.rect).sort((a, b) => a.x - b.x);
  const heights = boxes.map((box) => box.height).sort((a, b) => a - b);
  const typical = heights[Math.floor(heights.length / 2)] || row.height || 1;
  const span = Math.max(...boxes.map((box) => box.x + box.width)) - boxes[0].x;
  const gaps = boxes.filter(
    (box, index) => index > 0 && gapBetween(boxes[index - 1], box) > Math.max(MIN_GAP, GAP * typical),
  );
  return span > TABLE_SPAN * typical && gaps.length >= 2;
}

// 91330212MA1XKT8J3N: a code may end in a letter.
const CODE_END = /[0-9A-Za-z]$/;
const CODE_START = /^[0-9A-Za-z]/;
const CELL_LENGTH = 4;
const CELL_GAP = 2;
/** Two wide blanks, where the height of the font is that of its box. */
const WORD_GAP = 1.5;
const WIDE_BLANKS = '\u3000\u3000';
/** One wide blank. No line is stretched so far between two words. */
const TYPED_BLANK = 0.9;

/**
 * Whether two pieces on one line belong to different columns, where joined they would be one number or one name that
 * no rule knows. A voucher has a cell for each digit of its amount; a phone number and the age beside it are two.
 */
export function standApart(left: string, right: string, gap: number, height: number): boolean {
  if (areTwoNumbers(left, right, gap, height)) return true;
  if (gap <= TYPED_BLANK * height) return false;
  if (CODE_END.test(left) && CODE_START.test(right)) return left.length + right.length > 2;
  // A label with its value, or a name that is spread over a line, is read on.
  const areWhole = Math.min(left.length, right.length) >= CELL_LENGTH && !/[:：]$/.test(left);
  return (areWhole && gap > CELL_GAP * height) || areWords(left, right, gap, height);
}

/** 姚远　　连战, 富裕　伊凤霞: joined, two names are one that nobody bears. */
export function areWords(left: string, right: string, gap: number, height: number): boolean {
  // 恒昌投资（有限合伙）　　海　洋: a bracket ends a word, too.
  const before = left
    .slice(-4)
    .replace(/[)）]+$/, '')
    .slice(-2);
  const behind = right.slice(0, 2);
  const isTyped =
    gap > TYPED_BLANK * height &&
    /[\u4e00-\u9fff]{2}$/.test(left) &&
    right.search(REST_OF_ORGANISATION) !== 0;
  return (
    (isTyped || gap > WORD_GAP * height) &&
    isBetweenWords(before + WIDE_BLANKS + behind, before.length, before.length + WIDE_BLANKS.length)
  );
}

/** Of the height of the text before it. */
const NOTE_MARK_HEIGHT = 0.8;

/** 13862175594¹: joined, the number and the mark of its footnote are one that no rule knows. */
function isNoteMark(previous: PositionedText, next: PositionedText): boolean {
  const isSmaller = next.rect.height <= NOTE_MARK_HEIGHT * previous.rect.height;
  return isSmaller && /[\dXx]$/.test(previous.text) && /^\d{1,3}(?!\d)/.test(next.text);
}

function separatorBetween(previous: PositionedText, next: PositionedText, isTableLike: boolean): string {
  const smaller = Math.min(previous.rect.height || 1, next.rect.height || 1);
  const gap = gapBetween(previous.rect, next.rect);
  if (isNoteMark(previous, next) || standApart(previous.text, next.text, gap, smaller)) return ' ';
  if (!isTableLike || (FIGURE.test(previous.text) && FIGURE.test(next.text))) return '';
  return gap > Math.max(MIN_GAP, GAP * smaller) ? ' ' : '';
}
