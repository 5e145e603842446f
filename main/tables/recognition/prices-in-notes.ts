// 面霜：100，唇膏：380 beside 480: a remark that says what a sum is made of gives it away again. And some words before or behind a number
// tell of money by themselves: 官网9499, 官网价8499-13.6寸, 改签费（20）, 代金券-200, 200里拉
import { groupBy } from '#shared/group-by.ts';
import { centsOf, sumsByRow } from './calculated-sums.ts';
import { type RecognitionChunk, rowOf, spanAround } from './recognition-chunks.ts';

const FIGURE = '\\d{1,7}(?:\\.\\d{1,2})?';
const PRICES = new RegExp(
  `(?=\\d)(?:(?<=官网价?\\s?)(?!20\\d\\d(?!\\d))\\d{3,6}(?=[\\s，。；、,;）)]|$|-(?:[A-Za-z]|[\\d.]+\\s?(?:英?寸|核|[GT]B?(?![A-Za-z]))))|(?<=费\\s?[（(])${FIGURE}(?=\\s?[）)])|(?<=(?:代金|优惠|消费|抵用|购物)券\\s?[-－])${FIGURE}(?=[\\s，。；、,;）)]|$)|(?<![\\d.])${FIGURE}(?=\\s?(?:里拉|卢布|泰铢|法郎|比索|卢比|林吉特|迪拉姆|越南盾)))`,
  'gu',
);

const LONGEST = 80;
const MAY_NAME_PARTS = /\p{Script=Han}[：:\s]?\d[\d,.]*(?:[*×xX]\d+)?(?!\d)[^\d]+\d/u;
const GROUPED = '\\d{1,3}(?:,\\d{3})+(?:\\.\\d{1,2})?';
/** 灯30x4 too */
const NAMED_PART = new RegExp(
  `(?<=\\p{Script=Han}[：:\\s]?)(?:${GROUPED}|${FIGURE})(?:[*×xX]\\d{1,3})?(?=\\s*(?:元|块|[，。；、,;+＋\\s）)]|$))`,
  'gu',
);
const TOTAL_BEFORE = /(?:[合总小共]计|总共|一共)[：:\s]*$/;
/** 男700，女500，合计1200 */
const COUNTS_PEOPLE = /[男女][生性]?[：:\s]?\d/;
const FEWEST = 2;
/** In cents: less may be chance. */
const SMALLEST = 10_000;
const MAY_MULTIPLY = /\d[^\d,，]{0,3}[*×xX]/;
/** 150x38人, 4人*85 */
const PRODUCT =
  /(?<![\d.A-Za-z*×-])(\d{1,6}(?:\.\d{1,2})?)(\p{Script=Han}?)\s?[*×xX]\s?(\d{1,6}(?:\.\d{1,2})?)(?![\d.]|\s?[*×xX])/u;

/** 202401:12.35, 2024-02：9.5, 3月:120 */
const OF_MONTH =
  /(?<!\d)(?:20\d\d[-/.年]?(?:0?[1-9]|1[0-2])月?|(?:0?[1-9]|1[0-2])月份?)\s?[：:]\s?(\d{1,7}(?:\.\d{1,4})?)(?![\d：:%％]|\s?[个件箱斤台套人次吨度天])/gu;
/** But not 评价, 性价比, 免费, 缴费人数 or 付费用户; 电费户号 and 缴费人 stand beside sums. */
const SPEAKS_OF_MONEY =
  /(?<!评)价(?!比)|(?<!免)费(?!\p{Script=Han}?[人户次][数次]|(?<=[付缴]费)用户(?!号))|[款薪]|[租押佣]金|工资|成本/u;

export interface Found {
  sum: string;
  start: number;
  /** However small it is. */
  isSure?: true;
}

const factorsOf = (part: string): number[] =>
  part
    .replaceAll(',', '')
    .split(/[*×xX]/)
    .map(Number);
const centsOfPart = (part: string): number =>
  Math.round(100 * factorsOf(part).reduce((product, factor) => product * factor));

/** The price in what makes a sum of its row: of 4人*85 the other one counts. */
function priceOfProduct(
  value: string,
  isOfRow: (cents: number) => boolean,
  isBeside: (cents: number) => boolean,
): Found | undefined {
  const found = PRODUCT.exec(value);
  if (!found) return undefined;
  const [whole, one, unit, other] = found;
  // The 50元 of 50元x30 is found as it is.
  if (/[元块]/.test(unit)) return undefined;
  const cents = Math.round(100 * Number(one) * Number(other));
  const isSum = cents >= SMALLEST ? isOfRow(cents) : whole === value.trim() && isBeside(cents);
  if (!isSum) return undefined;
  return unit
    ? { sum: other, start: found.index + whole.length - other.length }
    : { sum: one, start: found.index };
}

/** 进价202401:12.35/202402:13.05: how a price has changed, by its word or by the one that stands in the row. */
function* pricesOfMonths({ text, spans }: RecognitionChunk): Generator<Found> {
  const found = [...text.matchAll(OF_MONTH)].map(({ 0: whole, 1: sum, index }) => ({
    sum,
    start: index + whole.length - sum.length,
    isSure: true as const,
  }));
  if (found.length < FEWEST) return;
  const rows = sumsByRow(spans);
  const byCell = groupBy(found, ({ sum, start }) => spanAround(spans, { start, end: start + sum.length }));
  for (const [cell, prices] of byCell) {
    if (!cell || prices.length < FEWEST) continue;
    const ofRow = rows.get(rowOf(cell.cellRef));
    if (SPEAKS_OF_MONEY.test(cell.value) || prices.some(({ sum }) => ofRow?.has(centsOf(sum)))) yield* prices;
  }
}

export function* pricesInNotes(chunk: RecognitionChunk): Generator<Found> {
  for (const { 0: sum, index: start } of chunk.text.matchAll(PRICES)) yield { sum, start };
  yield* pricesOfMonths(chunk);
  let rows: ReturnType<typeof sumsByRow> | undefined;
  for (const [index, { cellRef, value, start }] of chunk.spans.entries()) {
    if (value.length > LONGEST) continue;
    const mayNameParts = MAY_NAME_PARTS.test(value);
    if (!mayNameParts && !MAY_MULTIPLY.test(value)) continue;
    rows ??= sumsByRow(chunk.spans);
    const isOfRow = (cents: number) => rows?.get(rowOf(cellRef))?.has(cents) === true;
    // 30*2 | 60
    const isBeside = (cents: number) => {
      const next = chunk.spans[index + 1];
      return (
        next?.field === '金额' && rowOf(next.cellRef) === rowOf(cellRef) && centsOf(next.value) === cents
      );
    };
    const price = priceOfProduct(value, isOfRow, isBeside);
    if (price) yield { sum: price.sum, start: start + price.start };
    const parts = mayNameParts ? [...value.matchAll(NAMED_PART)] : [];
    const all = parts.reduce((sum, [part]) => sum + centsOfPart(part), 0);
    // 硬装：3200，软装：1800，合计：5000 needs no other cell, but 灯总计30，挂钩45 may add up to one.
    const own = isOfRow(all) ? -1 : parts.findIndex(({ index }) => TOTAL_BEFORE.test(value.slice(0, index)));
    const named = parts.filter((_, at) => at !== own);
    const ofOwn = own < 0 ? 0 : centsOfPart(parts[own][0]);
    const total = all - ofOwn;
    const isTotal = isOfRow(total) || (ofOwn === total && !COUNTS_PEOPLE.test(value));
    if (named.length >= FEWEST && total >= SMALLEST && isTotal)
      for (const { 0: part, index } of parts)
        yield { sum: /^[\d.,]+/.exec(part)?.[0] ?? part, start: start + index };
  }
}
