// 1,260,500.00 under 已完成工作量 and 35.80 under 支付宝 are sums, though no word over them says so: the way they are written does,
// and what stands beside them.
import { isDate as isDateText } from '#main/entities/fields/field-values.ts';
import { pushToMultimap } from '#shared/group-by.ts';
import type { SheetCell, SheetRegion } from '#shared/tables/workbook.ts';
import { isSilent } from './header-fields.ts';
import { isMeasure, isMeasured } from './measured-columns.ts';
import { isDate, isNumber } from './related-sums.ts';

const FEWEST = 3;
const SHARE = 0.8;
/** 1,260,500.00 */
const WITH_COMMAS_AND_CENTS = /^\s*-?\d{1,3}(?:,\d{3})+\.\d\d\s*$/;
const WITH_CENTS = /^\s*-?[\d,]+\.\d\d\s*$/;
/** -20815.37, and 7.8000000000000007 as workbooks store 7.8 */
const FRACTION_OR_DEBIT = /^-|\.\d/;
/** 微信 | 支付宝 | 现金: how much was paid each way, unless accounts stand below */
const WAY_OF_PAYING = /^(?:微信|支付宝|银行卡|信用卡|储蓄卡|花呗|零钱)(?:支付|付款|收款)?$/;
const LARGEST_UNSIGNED = 10_000;
const LARGE = 200;
const ROUNDED = 0.001;

const isDay = (cell: SheetCell) => isDate(cell) || isDateText(cell.text.trim());

/** The first cells tell nearly every column that holds something else. */
function areMost(cells: readonly SheetCell[], test: (cell: SheetCell) => boolean): boolean {
  let fitting = cells.length;
  return cells.length >= FEWEST && cells.every((cell) => test(cell) || --fitting >= SHARE * cells.length);
}

/** Gives the columns whose numbers are written as sums that field. `rows` lie below the header, if there is one. */
export function addWrittenSums(
  { headers, fields, headerRows }: SheetRegion,
  rows: readonly (readonly SheetCell[])[],
): void {
  const hasSums = Object.values(fields).some((field) => field.endsWith('金额'));
  // Asked of every piece of a long list, and most lists have a header and no sums.
  if (!hasSums && headerRows.length > 0) return;
  const columns = new Map<number, SheetCell[]>();
  for (const cells of rows) for (const cell of cells) pushToMultimap(columns, cell.col, cell);
  const isJournal = !hasSums && [...columns.values()].some((cells) => areMost(cells, isDay));
  if ((!hasSums && !isJournal) || (isJournal && areQuantities(rows, columns))) return;
  for (const [col, cells] of columns) {
    const header = headers[col]?.at(-1)?.replace(/\s/g, '') ?? '';
    const isWay = hasSums && WAY_OF_PAYING.test(header);
    const isOpen = !fields[col] || isSilent(fields[col]);
    if (!isWay && !isOpen) continue;
    const filled = cells.filter(({ text }) => !/^\s*-?0*(?:\.0+)?\s*$/.test(text));
    const isSums = () =>
      isJournal
        ? areMoved(filled)
        : !isMeasure(header) && (areWritten(filled) || (!fields[col] && areLarge(filled)));
    if ((isWay && areWaysOfPaying(filled)) || (isOpen && isSums())) fields[col] = '金额';
  }
}

const areWaysOfPaying = (cells: readonly SheetCell[]): boolean =>
  cells.length > 0 && cells.every((cell) => isNumber(cell) && Math.abs(Number(cell.text)) < LARGEST_UNSIGNED);

const areWritten = (cells: readonly SheetCell[]): boolean =>
  areMost(cells, ({ display }) => WITH_CENTS.test(display)) &&
  2 * cells.filter(({ display }) => WITH_COMMAS_AND_CENTS.test(display)).length >= cells.length;

/** 10318.4, 262.75 and 31907.62 beside prices: no count has such fractions, and hardly any measure is so large. */
const areLarge = (cells: readonly SheetCell[]): boolean =>
  areMost(cells, (cell) => isNumber(cell) && !isDay(cell)) &&
  2 * cells.filter(({ text }) => Math.abs(Number(text)) >= LARGE).length >= cells.length &&
  2 * cells.filter(({ text }) => /\.\d+\s*$/.test(text)).length >= cells.length;

/** 树脂 | 溶剂 | 投料数量 over a list without a header that is known: what makes up a quantity each day are quantities too. */
function areQuantities(
  rows: readonly (readonly SheetCell[])[],
  columns: ReadonlyMap<number, readonly SheetCell[]>,
): boolean {
  const isMadeUp = (total: SheetCell): boolean => {
    let [sum, parts] = [0, 0];
    const before = rows.find((cells) => cells.includes(total))?.filter(({ col }) => col < total.col) ?? [];
    return before.toReversed().some(({ text }) => {
      sum += Number(text);
      return ++parts > 1 && Math.abs(sum - Number(total.text)) < ROUNDED;
    });
  };
  const heads = rows[0]?.filter(({ text }) => isMeasured(text)) ?? [];
  return heads.some(({ col }) => areMost(columns.get(col)?.slice(1) ?? [], isMadeUp));
}

/** What came and went on each day of a list without a header. */
const areMoved = (cells: readonly SheetCell[]): boolean =>
  areMost(cells, (cell) => isNumber(cell) && !isDay(cell)) &&
  2 * cells.filter(({ text }) => FRACTION_OR_DEBIT.test(text.trim())).length >= cells.length;
