// 牙刷 | 12 | 4.5 | 54: a shopping list without a heading. What a count makes with the number beside it has cost that much.
import type { SheetCell, SheetRegion } from '#shared/tables/workbook.ts';
import { isProduct } from './priced-counts.ts';
import { type Amounts, amountsIn, isNumber } from './related-sums.ts';

const FEWEST_ROWS = 3;
/** In a row with 1 piece, price and sum are the same. */
const FEWEST_COUNTED = 2;
const SHARE = 0.8;
/** Three times ten lifts make thirty, in cents as all amounts here. */
const LARGE = 10_000;

/** Gives prices and sums that field. `rows` are those of a table without a heading. */
export function addPricedRows({ fields }: SheetRegion, rows: readonly (readonly SheetCell[])[]): void {
  const table = rows.filter(([first]) => first && !isNumber(first)).map(amountsIn);
  if (table.length < FEWEST_ROWS) return;
  for (const col of new Set(table.flatMap((amounts) => [...amounts.keys()]))) {
    const [one, other, sum] = [col, col + 1, col + 2];
    if (fields[one] || fields[other] || fields[sum]) continue;
    const filled = table.filter((amounts) => [one, other, sum].every((part) => amounts.get(part)));
    const fitting = filled.filter((amounts) =>
      isProduct(at(amounts, one), at(amounts, other) / 100, at(amounts, sum)),
    );
    if (fitting.length < FEWEST_ROWS || fitting.length < SHARE * filled.length) continue;
    const areWhole = (part: number) => fitting.every((amounts) => at(amounts, part) % 100 === 0);
    const total = (part: number) => fitting.reduce((all, amounts) => all + at(amounts, part), 0);
    // 3.2 | 4.1 | 13.12 is a room.
    if (!areWhole(one) && !areWhole(other)) continue;
    const isPriceFirst = areWhole(one) === areWhole(other) ? total(one) > total(other) : !areWhole(one);
    const [price, count] = isPriceFirst ? [one, other] : [other, one];
    const counted = fitting.filter((amounts) => at(amounts, count) !== 100).length;
    if (counted < FEWEST_COUNTED || !fitting.some((amounts) => at(amounts, sum) >= LARGE)) continue;
    fields[price] = fields[sum] = '金额';
  }
}

const MOBILE = /^\s*1[3-9]\d{9}\s*$/;
const FEWEST_ORDERS = 4;
/** Few goods have many buyers, whereas everybody's flat has a size of its own. */
const SHARE_DIFFERENT = 0.75;
/** Beside people and telephones 36.5 may be how warm somebody is. */
const isTemperature = (cents: number): boolean => 3500 <= cents && cents <= 4200;

/** 青柚1箱, which heads a column of an order list */
const PORTION = /\d\s?(?:[箱盒包袋瓶罐颗斤磅克]|kg|ml)/i;
export const isPortion = (text: string): boolean => PORTION.test(text);

/** 林晓舟 | 13857284160 | 苕溪路12号 | 青柚5斤 | 26.8: a list of orders without a heading. Gives the prices behind the goods that field. */
export function addPricesOfOrders({ fields }: SheetRegion, rows: readonly (readonly SheetCell[])[]): void {
  const orders = rows.filter((cells) => cells.some(({ text }) => MOBILE.test(text)));
  if (orders.length < FEWEST_ORDERS || orders.length < SHARE * rows.length) return;
  const priced = orders.flatMap((cells) => {
    const price = cells[cells.length - 1];
    const goods = cells.findLast((cell) => !isNumber(cell));
    // How many were ordered may stand between them.
    return goods && goods.col < price.col && price.col <= goods.col + 2 ? [{ goods, price }] : [];
  });
  const col = priced[0]?.price.col ?? -1;
  const own = priced.filter(({ price }) => price.col === col);
  if (fields[col] || own.length < SHARE * orders.length) return;
  const prices = own.map(({ price }) => Math.round(Number(price.text.replaceAll(',', '')) * 100));
  const different = (values: readonly unknown[]) => new Set(values).size <= SHARE_DIFFERENT * own.length;
  if (
    prices.every((cents) => cents > 0) &&
    !prices.every(isTemperature) &&
    2 * prices.filter((cents) => cents % 100 !== 0).length >= prices.length &&
    different(prices) &&
    different(own.map(({ goods }) => goods.text.trim()))
  ) {
    fields[col] = '金额';
    // Other words may be those who have sold something: only a column of goods hides no names.
    if (own.every(({ goods }) => isPortion(goods.text))) fields[own[0].goods.col] = '产品名称';
  }
}

const at = (amounts: Amounts, col: number): number => amounts.get(col) ?? 0;
