// A mask is longer or shorter than what it takes the place of, and so is a restored name. The columns of a drawn table
// stay below each other all the same: a converter would cut the texts where a column begins.

import { applyPatches, type TextPatch, withoutNested } from '../reviewed-document.ts';
import { DASHED_COLUMNS, DASHED_EDGE, findDrawnTables, GRID_BORDER } from './find-tables.ts';
import {
  barsIn,
  columnsAt,
  cutAtColumns,
  type Line,
  linesOf,
  MEASURES,
  type Measure,
  signsOf,
  widthOf,
} from './text-columns.ts';

/** Of one column in one line, its bar included. */
interface Piece {
  /**
   * As it stands in the source, up to where the next column begins.
   */
  written: string;
  /** With its patches. */
  changed: string;
}

interface Layout {
  isGrid: boolean;
  /**
   * The one way of counting widths by which all lines of the table keep to their columns.
   */
  measure: Measure;
  /** By line. */
  isText: boolean[];
  /** By line, where its columns begin. */
  cuts: number[][];
}

/** Nearly all documents have no such table, and are left at once. */
const MAY_DRAW = /^ *(?:[+┌╔][-=:─═]|--+ +--)/m;

const isBorder = ({ text }: Line): boolean =>
  [GRID_BORDER, DASHED_COLUMNS, DASHED_EDGE].some((pattern) => pattern.test(text));

/** What the patches make of drawn tables takes their place. They come in their order. */
export function fitColumns(source: string, planned: readonly TextPatch[]): readonly TextPatch[] {
  // Without a patch or a drawn table the list goes back as it came, nested patches included.
  if (planned.length === 0 || !MAY_DRAW.test(source)) return planned;
  const patches = withoutNested(planned);
  const lines = linesOf(source);
  const fitted: TextPatch[] = [];
  let next = 0;
  for (const { firstLine, endLine } of findDrawnTables(lines, false)) {
    const own = lines.slice(firstLine, endLine);
    const [{ start }, { end }] = [own[0], own[own.length - 1]];
    // Behind the last patch the comparison is with undefined and thus false, which ends both
    // loops.
    while (patches[next]?.end <= start) fitted.push(patches[next++]);
    const first = next;
    while (patches[next]?.start < end) next++;
    const changes = patches.slice(first, next);
    // A redrawn table becomes one patch over all its lines, so it has to bring its own line ends.
    // Where it can't be redrawn, its patches are applied as planned.
    const text = changes.length > 0 ? redrawn(own, changes, source[end] === '\r' ? '\r\n' : '\n') : undefined;
    for (const change of text === undefined ? changes : [{ start, end, text }]) fitted.push(change);
  }
  return [...fitted, ...patches.slice(next)];
}

/** Nothing where the lines don't keep to columns. */
function layoutOf(lines: readonly Line[]): Layout | undefined {
  const isGrid = GRID_BORDER.test(lines[0].text);
  const rule = lines.find(({ text }) => DASHED_COLUMNS.test(text))?.text;
  if (!isGrid && rule === undefined) return undefined;
  const isText = lines.map((line) => !isBorder(line));
  for (const measure of MEASURES) {
    // In a grid the closing sign counts as a start, too. It makes a last column that holds nothing
    // but the bar.
    const starts = isGrid ? signsOf(lines[0].text) : Array.from(rule!.matchAll(/-+/g), ({ index }) => index);
    const cuts = lines.map((line, index) => {
      // A blank line has no columns, but must not rule out the measure.
      if (!line.text.trim()) return [];
      if (!isGrid) return isText[index] ? cutAtColumns(line.text, starts, measure) : starts;
      const bars = isText[index] ? barsIn(line.text, lines[0].text) : signsOf(line.text);
      const columns = columnsAt(line.text, bars, measure);
      // Bars are compared by the column they are seen in, but returned as offsets into the text,
      // since the pieces are sliced by these.
      const isInPlace = bars.length === starts.length && columns.every((own, index) => own === starts[index]);
      return isInPlace ? bars : undefined;
    });
    if (cuts.every((own) => own !== undefined)) return { isGrid, measure, isText, cuts };
  }
  return undefined;
}

function redrawn(lines: readonly Line[], patches: readonly TextPatch[], lineEnd: string): string | undefined {
  const layout = layoutOf(lines);
  if (!layout) return undefined;
  let next = 0;
  const pieces = lines.map(({ text, start }, line) =>
    layout.cuts[line].map((from, column, cuts): Piece => {
      const written = text.slice(from, cuts[column + 1] ?? text.length);
      const [first, last] = [start + from, start + from + written.length];
      const own: TextPatch[] = [];
      // Patches and pieces both run from left to right, so one pass is enough. A patch that
      // doesn't fit into a single piece is never passed, and the count below then gives up the
      // whole table.
      for (; patches[next]?.start >= first && patches[next].end <= last; next++) {
        const { start, end, text } = patches[next];
        own.push({ start: start - first, end: end - first, text });
      }
      return { written, changed: applyPatches(written, own) };
    }),
  );
  // One goes over several columns, or parts a line.
  if (next < patches.length || patches.some(({ text }) => text.includes('\n'))) return undefined;
  // The first line is never blank, so it knows all columns. Blank lines have no piece in any of
  // them.
  const columns = layout.cuts[0].map((_, column) =>
    fittedColumn(
      pieces.map((own) => own[column]),
      layout,
      column === layout.cuts[0].length - 1,
    ),
  );
  const drawn = lines.flatMap((line, index) => {
    // The indentation. For a blank line the end is undefined, which keeps the line whole.
    const before = line.text.slice(0, layout.cuts[index][0]);
    const now = before + columns.map((own) => own[index]).join('');
    // The lines below a mask are empty.
    const isEmptied = !/[^\s|│║]/.test(now) && /[^\s|│║]/.test(line.text);
    if (isEmptied) return [];
    // Padding must not leave blanks at the end of a line that had none.
    return /\s$/.test(line.text) ? now : now.trimEnd();
  });
  return drawn.join(lineEnd);
}

/** By line, what the column has there now. */
function fittedColumn(
  pieces: readonly (Piece | undefined)[],
  { isGrid, measure, isText }: Layout,
  isLast: boolean,
): string[] {
  const width = (text: string) => widthOf(text, measure);
  const read = (piece: string) => {
    const bar = isGrid ? piece[0] : '';
    const rest = piece.slice(bar.length);
    const lead = width(rest) - width(rest.trimStart());
    const text = rest.trim();
    return { bar, lead, text, end: bar.length + lead + width(text) };
  };
  const filled = pieces.flatMap((piece, index) => (piece && isText[index] ? read(piece.written) : []));
  const withText = filled.filter(({ text }) => text);
  // In the unmasked texts, 欠款, 1.50 and 12.00 all end at 6 but begin at 2, 2 and 1: set to the
  // right. Names of equal length that also begin alike count as set to the left.
  const isRight = areAlike(withText.map(({ end }) => end)) && !areAlike(withText.map(({ lead }) => lead));
  const least = withText.reduce((found, { lead }) => Math.min(found, lead), Number.POSITIVE_INFINITY);
  const whole = largest(pieces.map((piece) => width(piece?.written ?? '')));
  // Blanks to keep behind a text: those the column had if it is set to the right, otherwise one,
  // so that it doesn't touch the next column.
  const behind = isRight ? whole - withText[0].end : isLast ? 0 : 1;
  const added = largest(
    pieces.map((piece) => {
      if (!piece || piece.changed === piece.written) return 0;
      const { bar, text } = read(piece.changed);
      // For the mask in a grid column 10 wide, bar included: 1 + 1 + 11 + 1 - 10 = 4 more. An
      // unchanged piece asks for nothing.
      return bar.length + least + width(text) + behind - whole;
    }),
  );
  return pieces.map((piece, index) => {
    if (!piece) return '';
    const { written, changed } = piece;
    const blanks = ' '.repeat(added);
    // Only the first sign is repeated, so corners and the gap between dashes stay as they are.
    if (!isText[index]) return written.replace(/[-=─═]/, (sign) => sign.repeat(added + 1));
    // Lines without a patch have to grow by the same number, before the text or behind it, or
    // their next column would be out of place.
    if (changed === written) return isRight ? written.replace(/(?=[^\s|│║])/, blanks) : written + blanks;
    const { bar, lead, text } = read(changed);
    // What is left in front of the text. A text set to the left gives up some of its indent if
    // this is less.
    const room = whole + added - bar.length - width(text) - behind;
    const before = bar + ' '.repeat(isRight ? room : Math.min(lead, room)) + text;
    // Fills up to the full width, which is also what restores the blanks when a long mask gives
    // way to a short name.
    return before + ' '.repeat(Math.max(0, whole + added - width(before)));
  });
}

/**
 * False for an empty list, so a column without texts is not set to the right.
 */
const areAlike = (numbers: readonly number[]): boolean => new Set(numbers).size === 1;
/**
 * Never below 0: a column can grow, but a shorter text doesn't make it narrower.
 */
const largest = (numbers: readonly number[]): number => numbers.reduce((a, b) => Math.max(a, b), 0);
