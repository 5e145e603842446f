// 代理 | 团购价 | 零售价 and 一箱 | 十箱 | 零售价: some lists head a price with who gets it or for how many pieces. The numbers below rise
// and fall with the prices beside them.
import type { SheetCell, SheetRegion } from '#shared/tables/workbook.ts';
import { GOODS, headsOfColumns } from './header-fields.ts';
import { isMeasured } from './measured-columns.ts';
import { type Amounts, amountsIn } from './related-sums.ts';
import { countsOrMeasures } from './sums-by-rows.ts';

const PRICE = /价格?(?:[（(][^（）()]*[）)])?$/;
/** 二级 elsewhere is how good or how high something is. */
const OF_BUYERS = /^(?:[特一二三四五]级|[总省市县区]代)(?:代理商?|经销商?)?$/;
/** Beside the prices of shares stand all kinds of ratios. */
const OF_SHARES = /涨|[收开]盘|最新价|^市[盈净值]/;
const FEWEST_ROWS = 3;
const SHARE = 0.8;
/** Between the cheapest and the dearest of a list lies more than between two prices of the same thing. */
const DIFFERENT = 1.5;
const ALIKE = 1.5;
/** Less than a tenth of a price may count something. */
const FARTHEST = 10;

function riseWith(table: readonly Amounts[], col: number, price: number): boolean {
  const rows = table.flatMap((amounts) => {
    const [own, other] = [amounts.get(col) ?? 0, amounts.get(price) ?? 0];
    return own > 0 && other > 0 ? [{ other, ratio: own / other }] : [];
  });
  const prices = rows.map(({ other }) => other);
  if (rows.length < FEWEST_ROWS || Math.max(...prices) < DIFFERENT * Math.min(...prices)) return false;
  const ratios = rows.map(({ ratio }) => ratio).sort((a, b) => a - b);
  const usual = ratios[ratios.length >> 1];
  const alike = ratios.filter((ratio) => usual / ALIKE <= ratio && ratio <= usual * ALIKE);
  return 1 / FARTHEST < usual && usual < FARTHEST && alike.length >= SHARE * rows.length;
}

/** Gives such columns the field of sums. `rows` lie below the header. */
export function addPricesBesidePrices(region: SheetRegion, rows: readonly (readonly SheetCell[])[]): void {
  const { fields } = region;
  const heads = headsOfColumns(region);
  const price = heads.find(({ col, header }) => fields[col] === '金额' && PRICE.test(header));
  const areGoods = heads.some(
    ({ col, header }) => header === '名称' || fields[col] === GOODS || fields[col] === '产品名称',
  );
  if (!price || !areGoods || heads.some(({ header }) => OF_SHARES.test(header))) return;
  const unheaded = [price.col - 1, price.col + 1].filter(
    (col) => col <= region.range.c2 && !heads.some((head) => head.col === col),
  );
  const open = [...heads, ...unheaded.map((col) => ({ col, header: '' }))].filter(
    ({ col, header }) =>
      (!fields[col] || OF_BUYERS.test(header)) && !isMeasured(header) && !countsOrMeasures(header),
  );
  if (open.length === 0) return;
  const table = rows.map(amountsIn);
  for (const { col } of open) if (riseWith(table, col, price.col)) fields[col] = '金额';
}
