// The columns of a table without lines: between two of them runs a gutter that no text crosses.
import { fieldOfLabel } from '#main/entities/fields/labelled-fields.ts';
import { rightOf } from '#shared/geometry/box-math.ts';
import { median } from '#shared/numbers.ts';
import { weightedTextWidth } from './char-widths.ts';
import { type ColumnGroup, type GroupedLine, groupOf, piecesOf } from './column-groups.ts';
import type { LayoutToken } from './layout-tokens.ts';

export interface Column {
  left: number;
  right: number;
}

export interface GutteredBlock {
  lines: readonly GroupedLine[];
  columns: readonly Column[];
}

// Lengths are in heights of the text.
/** Boxes are a little wider than what they hold. */
const SLACK = 0.05;
/** Further apart than two words. */
const WIDE_GUTTER = 0.85;
/** 粤 and B12345 of a number plate are drawn in two fonts, without a gap. */
const MIN_GUTTER = 0.1;
const SAME_EDGE = 0.1;
/** So many lines leave no narrow gap at one place by chance. */
const FEWEST_LINES = 4;
const ALIGNED_SHARE = 0.6;
/** 期末余额 over two columns */
const MOST_SPANNING_LINES = 2;
/** Of a text or a column, whichever is narrower. */
const LEAST_WITHIN = 0.3;

const heightOf = (lines: readonly GroupedLine[]): number => median(lines.map(({ line }) => line.height)) || 1;

/** A single text may be a title, or the end of a cell. */
const isRow = ({ groups }: GroupedLine): boolean => groups.length > 1;

const isWithin = ({ left, right }: Column, token: LayoutToken): boolean => {
  const centre = (token.bbox.x + rightOf(token.bbox)) / 2;
  return left <= centre && centre <= right;
};

/** Nothing where the rows have no columns in common. */
function columnsOf(lines: readonly GroupedLine[]): Column[] | undefined {
  const rows = lines.filter(isRow);
  const height = heightOf(lines);
  const slack = SLACK * height;
  const stretches: Column[] = [];
  for (const bbox of rows.flatMap(piecesOf).sort((a, b) => a.x - b.x)) {
    const last = stretches.at(-1);
    if (last && bbox.x + slack < last.right - slack) last.right = Math.max(last.right, rightOf(bbox));
    else stretches.push({ left: bbox.x, right: rightOf(bbox) });
  }
  const columns: Column[] = [];
  for (const stretch of stretches) {
    const last = columns.at(-1);
    if (last && !isGutter(last, stretch, rows, height)) last.right = stretch.right;
    else columns.push({ ...stretch });
  }
  const isCrossed = ({ groups }: GroupedLine) =>
    groups.some((group, index) => {
      const before = groups[index - 1]?.tokens[0];
      return before && columns.some((own) => isWithin(own, before) && isWithin(own, group.tokens[0]));
    });
  return columns.length > 1 && !rows.some(isCrossed) ? withHeadings(columns, rows) : undefined;
}

/** 371 and 1,360,000.00, but not 2023 */
const IS_VALUE = /^(?!(?:19|20)\d\d$)[^\p{L}]*\d[^\p{L}]*$/u;

/**
 * 金额 begins on the left of its column, and the sums below it end on the right: they may have no place in common. Nor may 01120,
 * which was typed as a text, and 90388.
 */
function withHeadings(columns: readonly Column[], rows: readonly GroupedLine[]): Column[] {
  // 开票日期 | 2031-06-06 above the headings is no row of the list.
  const isOfList = ({ groups }: GroupedLine) => 3 * groups.length > columns.length;
  const firstValues = rows.findIndex(
    (row) => isOfList(row) && row.groups.some(({ text }) => IS_VALUE.test(text)),
  );
  // Payslips have their headings again for each person, and a page may begin between the two.
  const headsNext =
    firstValues === 0 && rows.length > 1 && !rows[1].groups.some(({ text }) => /\d/.test(text));
  const isHeading = (index: number) => index < firstValues || (headsNext && index === 1);
  const joined: { column: Column; filled: ReadonlySet<number> }[] = [];
  for (const column of columns) {
    const isFilled = (index: number) => rows[index].line.tokens.some((token) => isWithin(column, token));
    const filled = new Set([...rows.keys()].filter(isFilled));
    const isHeaded = (own: ReadonlySet<number>) => [...own].some(isHeading);
    const last = joined.at(-1);
    if (
      last &&
      isHeaded(last.filled) &&
      !isHeaded(filled) &&
      [...filled].every((index) => !last.filled.has(index))
    ) {
      last.column = { left: last.column.left, right: column.right };
      last.filled = new Set([...last.filled, ...filled]);
    } else joined.push({ column, filled });
  }
  return joined.map(({ column }) => column);
}

function isGutter(left: Column, right: Column, rows: readonly GroupedLine[], height: number): boolean {
  const gap = right.left - left.right;
  if (gap >= WIDE_GUTTER * height) return true;
  if (gap < MIN_GUTTER * height) return false;
  const ends: number[] = [];
  const starts: number[] = [];
  let both = 0;
  for (const { line } of rows) {
    const before = line.tokens.filter((token) => isWithin(left, token)).at(-1);
    const behind = line.tokens.find((token) => isWithin(right, token));
    if (before) ends.push(rightOf(before.bbox));
    if (behind) starts.push(behind.bbox.x);
    if (!before || !behind) continue;
    // No text crosses the gap, and here are two cells.
    if (behind.bbox.x - rightOf(before.bbox) >= WIDE_GUTTER * height) return true;
    both += 1;
  }
  return both >= FEWEST_LINES || [ends, starts].some((edges) => areAligned(edges, height));
}

function areAligned(edges: readonly number[], height: number): boolean {
  const middle = median(edges);
  const same = edges.filter((edge) => Math.abs(edge - middle) <= SAME_EDGE * height).length;
  return same >= 2 && same >= ALIGNED_SHARE * edges.length;
}

/** How many lines, from the first on, have columns in common. */
function longestPart(block: readonly GroupedLine[]): number {
  let [end, least] = [0, block.length];
  while (least - end > 1) {
    const middle = Math.floor((end + least) / 2);
    if (columnsOf(block.slice(0, middle))) end = middle;
    else least = middle;
  }
  return end;
}

/** The tables of a block, one below the other; nothing where its lines are set too loosely. */
export function findGutters(block: readonly GroupedLine[]): GutteredBlock[] | undefined {
  const whole = columnsOf(block);
  if (whole) return [{ lines: block, columns: whole }];
  // The head of a form may stand above the headings of a list.
  const end = longestPart(block);
  const [above, below] = [columnsOf(block.slice(0, end)), columnsOf(block.slice(end))];
  if (end > MOST_SPANNING_LINES && above && below)
    return [
      { lines: block.slice(0, end), columns: above },
      { lines: block.slice(end), columns: below },
    ];
  for (let first = 1; first <= MOST_SPANNING_LINES && first < block.length - 1; first++) {
    const columns = columnsOf(block.slice(first));
    if (columns) return [{ lines: block, columns }];
  }
  return undefined;
}

/** 期末欠款账期（天）: headings that fill their columns touch each other and are read as one. None where they are one. */
function headingsIn(token: LayoutToken, [own, next, ...others]: readonly Column[]): LayoutToken[] {
  const { text, bbox } = token;
  if (!next) return fieldOfLabel(text) ? [token] : [];
  for (let at = 1; at < text.length; at++) {
    const width = (bbox.width * weightedTextWidth(text.slice(0, at))) / weightedTextWidth(text);
    const x = bbox.x + width;
    if (x < own.right || x > next.left || !fieldOfLabel(text.slice(0, at))) continue;
    const rest = { ...token, text: text.slice(at), bbox: { ...bbox, x, width: bbox.width - width } };
    const headings = headingsIn(rest, [next, ...others]);
    if (headings.length > 0)
      return [{ ...token, text: text.slice(0, at), bbox: { ...bbox, width } }, ...headings];
  }
  return [];
}

/** The texts of a line by column. What runs over several stands in the first of them. */
export function placeInColumns(
  { line }: GroupedLine,
  columns: readonly Column[],
): (ColumnGroup & { column: number; span: number })[] {
  const placed = new Map<number, { tokens: LayoutToken[]; span: number }>();
  const touchedBy = ({ bbox: { x, width } }: LayoutToken) =>
    [...columns.keys()].filter((index) => {
      const { left, right } = columns[index];
      return Math.min(right, x + width) - Math.max(left, x) > LEAST_WITHIN * Math.min(width, right - left);
    });
  const tokens = line.tokens.flatMap((token) => {
    const touched = touchedBy(token).map((index) => columns[index]);
    const headings = touched.length > 1 ? headingsIn(token, touched) : [];
    return headings.length > 0 ? headings : [token];
  });
  for (const token of tokens) {
    const { x, width } = token.bbox;
    const touched = touchedBy(token);
    // A heading may end before the sums of its column begin.
    const next = columns.findIndex(({ right }) => right >= x + width);
    const column = touched[0] ?? (next < 0 ? columns.length - 1 : next);
    const own = placed.get(column);
    const span = Math.max(own?.span ?? 1, touched.length);
    placed.set(column, { tokens: [...(own?.tokens ?? []), token], span });
  }
  return [...placed].flatMap(([column, { tokens, span }]) => {
    const group = groupOf(tokens);
    return group.text ? { ...group, column, span } : [];
  });
}
