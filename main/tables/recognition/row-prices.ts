// 对接机 | 上料机 | 感应器 above 600 | 550 | 10 | ←单价: such a row tells what a piece costs, and the rows below it how many were taken.
import type { SheetCell, SheetRegion } from '#shared/tables/workbook.ts';
import { fieldOfColumn, headsOfColumns, NOTHING } from './header-fields.ts';
import { isMeasured } from './measured-columns.ts';
import { isNumber } from './related-sums.ts';

const LONGEST_LABEL = 10;
const PRICE = /^\s*(?:(←|<[-—]+)\s*)?(?:单|售|进|批发|零售|出厂)价\s*(→|[-—]+>)?\s*[=＝：:]?\s*$/;
/** With an arrow a single one will do. */
const FEWEST = 2;
/** More than so many pieces of a thing may be what was paid for it. */
export const MOST_PIECES = 1000;
const WIDEST = 40;

interface RowPrices {
  prices: readonly SheetCell[];
  /** It stands behind them, and so names no row of a form. */
  isBehind: boolean;
}

/** The numbers up to the next word on one side of a cell. */
function numbersBeside(cells: readonly SheetCell[], from: number, step: 1 | -1): SheetCell[] {
  const numbers: SheetCell[] = [];
  for (let at = from + step; cells[at]?.row === cells[from].row; at += step) {
    if (isNumber(cells[at])) numbers.push(cells[at]);
    else if (cells[at].text.trim()) break;
  }
  return numbers;
}

function* rowsOfPrices(cells: readonly SheetCell[]): Generator<RowPrices> {
  for (const [index, { text }] of cells.entries()) {
    if (text.length > LONGEST_LABEL || !text.includes('价')) continue;
    const [label, back, on] = PRICE.exec(text) ?? [];
    if (!label) continue;
    const [before, behind] = ([-1, 1] as const).map((step) => numbersBeside(cells, index, step));
    // 数量 | 5 | 单价 | 600 belongs to a form.
    if (back || (!on && behind.length === 0 && before.length >= FEWEST))
      yield { prices: before, isBehind: true };
    else if (on || (before.length === 0 && behind.length >= FEWEST))
      yield { prices: behind, isBehind: false };
  }
}

const CORNER =
  /^\s*(?:成本|费用|收费|价格|[报定]价)(?:费用|价格|标准)?\s*(?:[（(](?:单位[：:])?元[）)])?\s*$/;

/** 成本费用 | 论文 | 软著 above  | 120 | 600: nothing stands below the corner, so that it speaks of the numbers. */
function pricesBelowCorner(cells: readonly SheetCell[], corner: number): SheetCell[] {
  const { row, col, text } = cells[corner];
  if (text.length > LONGEST_LABEL || cells[corner - 1]?.row === row || !CORNER.test(text)) return [];
  const filled = cells.slice(corner + 1, corner + 1 + WIDEST).filter((cell) => cell.text.trim());
  const kinds = filled.filter((cell) => cell.row === row);
  const prices = filled.filter((cell) => cell.row === row + 1);
  const areKinds =
    2 * kinds.filter((kind) => fieldOfColumn(kind.text) === undefined).length >= kinds.length &&
    !kinds.some((kind) => isNumber(kind) || isMeasured(kind.text));
  const arePrices = prices.every(
    (price) => price.col > col && isNumber(price) && kinds.some((kind) => kind.col === price.col),
  );
  return prices.length >= FEWEST && arePrices && areKinds ? prices : [];
}

/** `cells` come row by row. */
export const pricesInRows = (cells: readonly SheetCell[]): SheetCell[] => [
  ...[...rowsOfPrices(cells)].flatMap(({ prices }) => prices),
  ...cells.flatMap((_, index) => pricesBelowCorner(cells, index)),
];

/**
 * Takes the field of sums from the columns that count what was priced so. What costs 1 is counted in money. `rows` lie below the
 * header.
 */
export function settlePricedColumns(region: SheetRegion, rows: readonly (readonly SheetCell[])[]): void {
  const { fields } = region;
  for (const [index, cells] of rows.entries())
    for (const { prices, isBehind } of rowsOfPrices(cells)) {
      if (!isBehind) continue;
      const goods = headsOfColumns(region).filter(({ header }) => fieldOfColumn(header) !== '金额');
      const below = rows.slice(index + 1).flat();
      const areCounts = (col: number) =>
        below.every((cell) => {
          const count = cell.col === col && isNumber(cell) ? Number(cell.text.replaceAll(',', '')) : 0;
          return Number.isInteger(count) && Math.abs(count) < MOST_PIECES;
        });
      for (const { col, text } of prices) {
        if (!goods.some((good) => good.col === col)) continue;
        if (Number(text) === 1) fields[col] = '金额';
        else if ((!fields[col] || fields[col] === '金额') && areCounts(col)) fields[col] = NOTHING;
      }
    }
}
