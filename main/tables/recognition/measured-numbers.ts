// 重量（kg) over 20836.4 and 门厅4120*2350 | 9.682: what was weighed or measured is no money, though no word beside it is known for
// a heading and its numbers add up as sums do.
import { isListedLabel } from '#main/entities/fields/field-vocabulary.ts';
import { isPlausibleShortName } from '#main/entities/people/surnames.ts';
import type { SheetCell, SheetRegion } from '#shared/tables/workbook.ts';
import { NOTHING } from './header-fields.ts';
import { isMeasured } from './measured-columns.ts';
import { isNumber } from './related-sums.ts';

const FEWEST = 2;
/** In millimetres */
const SIZE = /(?<!\d)(\d{3,5})\s?[*×xX]\s?(\d{3,5})(?!\d)/;
const SQUARE_METRE = 1_000_000;
const ROUNDED = 0.01;

/** Under 王志高 stands what he has paid. */
const isMeasure = ({ text }: SheetCell): boolean =>
  text.trim().length > 1 &&
  isMeasured(text) &&
  (isListedLabel(text.trim()) || !isPlausibleShortName(text.trim()));

function isArea({ text, col }: SheetCell, before: SheetCell | undefined): boolean {
  const [, width, height] = (before?.col === col - 1 && SIZE.exec(before.text)) || [];
  return width !== undefined && Math.abs((+width * +height) / SQUARE_METRE - +text) < ROUNDED;
}

interface Column {
  texts: SheetCell[];
  numbers: number;
  measured: number;
  areas: number[];
  largest: number;
}

/** Takes the field of sums from their columns. `rows` are those of a table without a header. */
export function dropMeasuredNumbers({ fields }: SheetRegion, rows: readonly (readonly SheetCell[])[]): void {
  const columns = new Map<number, Column>();
  for (const cells of rows)
    for (const [index, cell] of cells.entries()) {
      const column = columns.get(cell.col) ?? { texts: [], numbers: 0, measured: 0, areas: [], largest: 0 };
      columns.set(cell.col, column);
      if (!isNumber(cell)) column.texts.push(cell);
      else {
        column.numbers += 1;
        if (column.texts.length > 0) column.measured += 1;
        if (isArea(cell, cells[index - 1])) column.areas.push(+cell.text);
        column.largest = Math.max(column.largest, +cell.text);
      }
    }
  for (const [col, { texts, numbers, measured, areas, largest }] of columns) {
    // 青禾库存 beside the numbers of each day names a client.
    if (numbers < FEWEST * Math.max(1, texts.length)) continue;
    const isUnderMeasure = measured === numbers && texts.every(isMeasure);
    // Below the areas may stand their total, but 定做费 | 5800 is a sum.
    const total = areas.reduce((sum, area) => sum + area, 0);
    const areAreas = areas.length >= FEWEST && 2 * areas.length >= numbers && largest < total + ROUNDED;
    if (isUnderMeasure || areAreas) fields[col] = NOTHING;
  }
}
