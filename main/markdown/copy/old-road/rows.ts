// The lines of a document with their cells, rebuilt from nothing but the places of its texts.
import { canonicalUnitPageNumber } from '#main/canonical/sidecar/canonical-pages.ts';
import { isValidRect, rightOf } from '#shared/geometry/box-math.ts';
import type { Rect } from '#shared/geometry/boxes.ts';
import { clamp, median } from '#shared/numbers.ts';
import type { CanonicalDocumentSidecar, CanonicalSidecarUnit } from '#shared/pdf/canonical-sidecar.ts';
import { collapseBlanks, withPlainBreaks } from '../layout/block-texts.ts';
import { normalizeCjkSpacing } from './texts.ts';

interface LegacyCell {
  text: string;
  x: number;
  width: number;
}

/**
 * The y is the upper edge, averaged over the items of the line, and height is that of its tallest
 * item.
 */
export interface LegacyRow {
  pageNumber: number;
  y: number;
  height: number;
  cells: LegacyCell[];
}

interface LegacyItem extends Rect {
  pageNumber: number;
  text: string;
}

interface Line {
  pageNumber: number;
  y: number;
  height: number;
  items: LegacyItem[];
}

const SAME_HEIGHT = 2;
const DEFAULT_TOLERANCE = 10;
const DEFAULT_HEIGHT = 12;
/**
 * Takes the blanks around a bar with it, and knows the full-width bar too.
 */
const BARS = /\s*[|｜]\s*/;
/** Cells that only a bar divides have no place of their own. */
const BAR_CELL_DISTANCE = 100;

/**
 * Sorts the placed texts, gathers them into lines and cuts these into cells. The median height
 * sets the tolerances, so a single large heading hardly shifts them.
 */
export function legacyRows({ units }: Pick<CanonicalDocumentSidecar, 'units'>): LegacyRow[] {
  const items = units.flatMap(itemOf).sort(inReadingOrder);
  const usualHeight = median(items.map(({ height }) => height));
  return linesOf(items, usualHeight).map((line) => ({
    pageNumber: line.pageNumber,
    y: line.y,
    height: line.height,
    cells: cellsOf(line, usualHeight || line.height || DEFAULT_HEIGHT),
  }));
}

export function legacyRowText({ cells }: LegacyRow): string {
  return collapseBlanks(normalizeCjkSpacing(cells.map(({ text }) => text).join(' ')));
}

/**
 * Gives one item or none. Text without a valid rectangle is dropped, and of several rectangles
 * only the first counts.
 */
function itemOf(unit: CanonicalSidecarUnit): LegacyItem[] {
  const text = withPlainBreaks(unit.text).replace(/\s+/g, ' ').trim();
  const rect = unit.anchors.find(({ rects }) => rects?.length)?.rects?.[0];
  if (!text || !isValidRect(rect)) return [];
  const { x, y, width, height } = rect;
  return [{ pageNumber: canonicalUnitPageNumber(unit), text, x, y, width, height }];
}

/**
 * Heights up to 2 apart count as equal: an item at y 101 and x 50 comes before one at y 100 and x
 * 200.
 */
function inReadingOrder(a: LegacyItem, b: LegacyItem): number {
  const below = a.y - b.y;
  return a.pageNumber - b.pageNumber || (Math.abs(below) > SAME_HEIGHT ? below : a.x - b.x);
}

/**
 * Compares with the last line only, so the items must come in reading order. With a usual height
 * of 12 they may lie 7.8 apart.
 */
function linesOf(items: readonly LegacyItem[], usualHeight: number): Line[] {
  const tolerance = usualHeight > 0 ? clamp(0.65 * usualHeight, 6, 18) : DEFAULT_TOLERANCE;
  const lines: Line[] = [];
  for (const item of items) {
    const line = lines.at(-1);
    if (line?.pageNumber === item.pageNumber && Math.abs(line.y - item.y) <= tolerance) {
      line.items.push(item);
      // The line's height on the page drifts with its items: 100 and then 104 give 102, and the
      // next item is measured from there.
      line.y = (line.y + item.y) / 2;
      line.height = Math.max(line.height, item.height);
    } else {
      lines.push({ pageNumber: item.pageNumber, y: item.y, height: item.height, items: [item] });
    }
  }
  return lines;
}

/**
 * With a text height of 12, a gap over 13.2 starts a new cell.
 */
function cellsOf({ items }: Line, textHeight: number): LegacyCell[] {
  if (items.length === 1) return barCellsOf(items[0]);
  const widestGap = clamp(1.1 * textHeight, 10, 32);
  const cells: LegacyCell[] = [];
  let end = Number.NEGATIVE_INFINITY;
  // Sorted again, because items of one line may differ in y by more than SAME_HEIGHT and then came
  // in order of y.
  for (const item of items.sort((a, b) => a.x - b.x)) {
    const cell = cells.at(-1);
    if (cell && item.x - end <= widestGap) {
      cell.text = `${cell.text} ${item.text}`;
      cell.width = rightOf(item) - cell.x;
    } else {
      cells.push({ text: item.text, x: item.x, width: item.width });
    }
    end = rightOf(item);
  }
  return cells;
}

/** OCR reads the rule between two cells as a bar: "姓名 | 张三". */
function barCellsOf({ text, x, width }: LegacyItem): LegacyCell[] {
  // Bars at the edges leave empty parts, which aren't cells: "| 姓名 | 张三 |" has two.
  const parts = text.split(BARS).filter((part) => part !== '');
  if (parts.length < 2) return [{ text, x, width }];
  // With fixed steps of 100, rows that start at the same x get the same columns however long their
  // texts are, and sameLegacyColumns can make a table of them.
  return parts.map((part, index) => ({
    text: part,
    x: x + BAR_CELL_DISTANCE * index,
    width: Math.max(1, width / parts.length),
  }));
}
