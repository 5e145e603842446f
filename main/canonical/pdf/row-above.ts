// A table row that a page end cuts. What the next page has of it is taken for no table where it stands alone, or for one
// whose columns are as narrow as its texts. So it gets the columns of the row above.
import { boundingBoxOfBoxes, centreYOf, rightOf } from '#shared/geometry/box-math.ts';
import { isWholeNumber } from '#shared/geometry/text-columns.ts';
import { groupBy } from '#shared/group-by.ts';
import type { PdfSourcePage, PdfTextBlock, VectorTableCell } from '#shared/pdf/source-page.ts';
import { withoutSpace } from '#shared/without-space.ts';
import { type CellFinder, placeInCells } from './table-cells.ts';
import { areOneMailAddress, goesOnBelow } from './text-rows.ts';
import { levelsOf, PLACE } from './unruled-tables.ts';

/** Above it may stand what the pages carry for themselves. */
const MAX_TITLES = 4;
const MAX_LINES = 6;
/** In heights of the text. What stands closer below a line is in the middle of the same row. */
const MIN_LEADING = 0.9;
const MAX_LEADING = 2;
/** Of a text, within its column. */
const MIN_SHARE = 0.8;
const VALUE_AT_END = /[\w.%+@-]+$/;
/** 路5号, 3幢201室 and 单元, but neither the number of the page nor its title */
const REST_OF_ADDRESS =
  /^(?!\d+$)[\p{Script=Han}A-Za-z\d()（）#-]*(?:[\d号弄室幢栋楼层座户组村路街巷区院园苑城厦场寓店]|单元)$/u;

/** The texts of a row by their columns. */
type Row = Map<number, PdfTextBlock[]>;

/** Each text with what it is in the cells. */
type Line = Map<PdfTextBlock, PdfTextBlock[]>;

const rowOf = (blocks: Iterable<PdfTextBlock>): Row =>
  groupBy(blocks, ({ vectorTableCell }) => vectorTableCell!.colIndex);

/** Only a number, a mail address or an address that the page end cuts is a sure sign that a row goes on. */
export function placeInRowAbove(
  blocks: readonly PdfTextBlock[],
  { textBlocks }: Pick<PdfSourcePage, 'textBlocks'>,
): PdfTextBlock[] {
  const table = lowestTable(textBlocks);
  const lastRow = table.at(-1)?.vectorTableCell?.rowIndex;
  const above = rowOf(table.filter(({ vectorTableCell: cell }) => cell!.rowIndex === lastRow));
  if (![...above.values()].some(mayBeCut)) return [...blocks];
  // Of several cells in a column, the lowest: a heading may stand above several columns.
  const columns = [...new Map(table.map(({ vectorTableCell: cell }) => [cell!.colIndex, cell!])).values()];
  const cellOf: CellFinder = ({ x, width }) =>
    columns.find(
      ({ bbox }) => Math.min(x + width, rightOf(bbox!)) - Math.max(x, bbox!.x) >= MIN_SHARE * width,
    );
  const lines = topLinesOf(blocks);
  for (let first = 0; first <= MAX_TITLES && first < lines.length; first++) {
    const rest = restOfRow(lines.slice(first, first + MAX_LINES), above, cellOf);
    if (rest) return withCells(blocks, rest);
  }
  return [...blocks];
}

/** From its first row to its last. */
function lowestTable(blocks: readonly PdfTextBlock[]): PdfTextBlock[] {
  const placed = blocks.filter(({ vectorTableCell }) => vectorTableCell?.bbox);
  if (placed.length === 0) return [];
  const lowest = placed.reduce((low, block) => (centreYOf(block) > centreYOf(low) ? block : low));
  return placed
    .filter(({ vectorTableCell: cell }) => cell!.tableId === lowest.vectorTableCell!.tableId)
    .sort((a, b) => a.vectorTableCell!.rowIndex - b.vectorTableCell!.rowIndex);
}

const textOf = (blocks: readonly PdfTextBlock[]): string =>
  withoutSpace(blocks.map(({ text }) => text).join(''));

const valueAtEnd = (blocks: readonly PdfTextBlock[]): string => VALUE_AT_END.exec(textOf(blocks))?.[0] ?? '';

function mayBeCut(cell: readonly PdfTextBlock[]): boolean {
  const value = valueAtEnd(cell);
  return (value !== '' && !isWholeNumber(value)) || PLACE.test(textOf(cell));
}

/** But for those of a table with several rows, whose cells are known. */
function topLinesOf(blocks: readonly PdfTextBlock[]): PdfTextBlock[][] {
  const texts = blocks.filter(({ text }) => text.trim() !== '');
  const lines = levelsOf(texts, new Set()).slice(0, MAX_TITLES + MAX_LINES);
  const isKnown = ({ vectorTableCell: cell }: PdfTextBlock) => cell && cell.rowCount !== 1;
  const end = lines.findIndex((line) => line.blocks.some(isKnown));
  return lines.slice(0, end < 0 ? lines.length : end).map((line) => line.blocks);
}

/** The lines that go on with the row above, unless there is no sure sign. */
function restOfRow(lines: readonly PdfTextBlock[][], above: Row, cellOf: CellFinder): Line | undefined {
  const rest: Line = new Map();
  /** The last line in each column. */
  const last: Row = new Map();
  let centre = Number.NEGATIVE_INFINITY;
  for (const line of lines) {
    const placed: Line = new Map(
      line.map((block) => [block, placeInCells([{ ...block, vectorTableCell: undefined }], cellOf)]),
    );
    const texts = [...placed.values()].flat();
    if (!texts.every(({ vectorTableCell }) => vectorTableCell)) break;
    const row = rowOf(texts);
    const leading = (centreYOf(line[0]) - centre) / line[0].height;
    centre = centreYOf(line[0]);
    const below = [...row].filter(([column]) => last.has(column));
    // Another row would begin in the first column, or fill others.
    const isSameRow = below.length === row.size && !row.has(0) && leading <= MAX_LEADING;
    const isNext = below.length > 0 || leading < MIN_LEADING;
    const goOn = () => below.every(([column, cell]) => goesOnBelow(last.get(column)!, cell));
    if (last.size > 0 && !isSameRow && !(isNext && goOn())) break;
    for (const [block, parts] of placed) rest.set(block, parts);
    for (const [column, cell] of row) last.set(column, cell);
  }
  const isCut = [...rowOf([...rest.values()].flat())].some(([column, cell]) =>
    endsValue(above.get(column), cell),
  );
  return isCut ? rest : undefined;
}

function endsValue(upper: readonly PdfTextBlock[] | undefined, lower: readonly PdfTextBlock[]): boolean {
  if (!upper || !mayBeCut(upper) || !goesOnBelow(upper, lower)) return false;
  const rest = textOf(lower);
  if (PLACE.test(textOf(upper)) && REST_OF_ADDRESS.test(rest)) return true;
  let value = valueAtEnd(upper);
  if (areOneMailAddress(value, rest)) return true;
  return lower.some(({ text }) => {
    value += withoutSpace(text);
    return isWholeNumber(value);
  });
}

function withCells(blocks: readonly PdfTextBlock[], rest: Line): PdfTextBlock[] {
  const texts = [...rest.values()].flat();
  const tableBBox = boundingBoxOfBoxes(texts);
  const { y, height } = tableBBox;
  const tableId = 1 + Math.max(...blocks.map(({ vectorTableCell: cell }) => cell?.tableId ?? -1));
  const cells = new Map<number, VectorTableCell>();
  for (const { vectorTableCell: cell } of texts) {
    const { colIndex, bbox } = cell!;
    const place = { tableId, rowIndex: 0, rowSpan: 1, rowCount: 1, tableBBox, bbox: { ...bbox!, y, height } };
    cells.set(colIndex, { ...cell!, ...place });
  }
  return blocks.flatMap((block) => {
    const parts = rest.get(block);
    if (!parts) return [block];
    return parts.map((part) => ({ ...part, vectorTableCell: cells.get(part.vectorTableCell!.colIndex) }));
  });
}
