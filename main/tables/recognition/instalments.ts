// 借支 | 来源 | 还款方法 above 24000 | 银行 | three days, below which stands what was paid back on each. And 天猫 | 京东 beside goods,
// below which stands what each shop wants for them: no word over these sums is one for money.
import { isDate as isDateText } from '#main/entities/fields/field-values.ts';
import type { SheetCell, SheetRegion } from '#shared/tables/workbook.ts';
import { headsOfColumns } from './header-fields.ts';
import { isDate, isNumber } from './related-sums.ts';

const LOAN = /^(?:借[款支贷]|贷款)(?:金额|本金|总额)?$/;
const FEWEST_DAYS = 2;
/** 725.5 in a line above a remark, 940.5+31 */
const WITH_MORE = /^\s*\d+(?:\.\d{1,2})?\s*[\n+＋]/;

const GOODS = /^(?:(?:商品|产品|货品|材料|物品|设备)?名称|品名|商品|产品|货品|材料|物品|型号|规格)$/;
const SHOP = /(?:天猫|淘宝|京东|拼多多|苏宁|商城|旗舰店|专卖店)$/;
const FEWEST_PRICES = 3;
/** Up to here it may be how much buyers like a thing: 4.8 */
const HIGHEST_MARK = 10;

/** Gives the columns of what was paid back on a loan the field of sums. `rows` lie below the header. */
export function addInstalments(
  { headers, fields }: SheetRegion,
  rows: readonly (readonly SheetCell[])[],
): void {
  const heads = headsOfColumns({ headers });
  if (!heads.some(({ col, header }) => fields[col] === '金额' && LOAN.test(header))) return;
  let days = heads.filter(({ header }) => isDateText(header)).map(({ col }) => col);
  for (const cells of rows) {
    const paid = cells.filter(
      (cell) =>
        days.includes(cell.col) &&
        (isNumber(cell) || WITH_MORE.test(cell.text)) &&
        !isDateText(cell.text.trim()),
    );
    if (days.length >= FEWEST_DAYS) for (const { col } of paid) fields[col] ??= '金额';
    days = cells.filter((cell) => isDate(cell) || isDateText(cell.text.trim())).map(({ col }) => col);
  }
}

/** Gives the columns of what goods cost in several shops that field. */
export function addPricesOfShops(
  { headers, fields }: SheetRegion,
  rows: readonly (readonly SheetCell[])[],
): void {
  const columns = Object.entries(headers).map(([col, texts]) => ({
    col: Number(col),
    text: texts.at(-1) ?? '',
  }));
  const shops = columns.filter(({ col, text }) => SHOP.test(text.trim()) && !fields[col]);
  if (shops.length === 0 || !columns.some(({ text }) => GOODS.test(text.trim()))) return;
  const numbersOf = (col: number) =>
    rows.flatMap((cells) => cells.filter((cell) => cell.col === col && isNumber(cell)));
  const numbers = shops.flatMap(({ col }) => numbersOf(col));
  const withCents = numbers.filter(({ text }) => /\.\d/.test(text) && Number(text) > HIGHEST_MARK);
  if (withCents.length < FEWEST_PRICES || 2 * withCents.length < numbers.length) return;
  for (const { col } of shops) fields[col] = '金额';
}
