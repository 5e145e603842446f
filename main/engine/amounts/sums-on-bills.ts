// What a bill shows without any currency: its lines calculate, and its headings say which of their numbers is the price.

import type { Sum } from './sums-in-sentences.ts';

const SPEAKS_OF_PRICE = /单价|金额|[小合总]计|总价/;
const SPEAKS_OF_MONEY = /单价|金额|总价/;

/** 24 1360.25 32646.00: so many, what one costs, and both together */
const PRODUCT =
  /(?<![\d.,-])(?=(?<count>\d{1,6}(?:\.\d{1,4})?)\s{1,3}(?<price>\d{1,9}(?:\.\d{1,14})?)\s{1,3}(?<sum>\d{1,12}\.\d{2})(?![\d.%]))\d/dg;
const HALF_CENT = 0.006;

/** 318.584070796 under 单价, which a price without its tax may come to */
const PRICE_WITHOUT_TAX = /(?<![\d.,-])\d{1,7}\.\d{6,14}(?![\d.%])/g;
/** 2318.406%: a sum and the rate of its tax, between which recognition has lost the gap */
const BESIDE_RATE = /(?<![\d.,-])\d{3,9}\.\d{2}(?=(?:1[0-7]|[13569])%)/g;
/** *住宿服务*房费 -45.13 3% -1.35: on an invoice, the kind of the goods stands between stars */
const GOODS = /\*[\u3400-\u9fff、]{1,20}\*(?=[^\n*]{0,120}(?:\d%|免税|不征税))[^\n*]{1,120}/g;
/** 1 45.13 3%, and 145.13262145.133%, where recognition has joined the price, the sum and the rate */
const BEHIND_GOODS =
  /-?\d{1,9}\.\d{1,14}?(?=\d{1,9}\.\d{2}(?:1[0-7]|[13569])%)|-?\d{1,9}\.\d{2}(?=(?:1[0-7]|[13569])%)|(?<![A-Za-z\d.,-])-?\d[\d,]{0,12}\.\d{1,14}(?=\s|$|免税|不征税|[合小]计|价税)/g;

/** 名称⏎数量⏎金额 on a receipt, whose lines recognition gives one by one */
const RECEIPT = /(?:数量|单价)[ \t]*\n(?:[^\n\d]{0,6}\n){0,2}(?:金额|小计|价格)[ \t]*\n/g;
/** 4.20, 3.00 2.豆腐 */
const ALONE = /^[ \t]*(?<sum>\d{1,6}\.\d{2})(?=[ \t]*$|[ \t]+\d{1,3}[.、])/dgm;
/** 1.0⏎3.7 */
const BELOW_COUNT = /(?:^|[ \t])\.?\d{1,3}\.0[ \t]*\n[ \t]*(?<sum>\d{1,6}\.\d{1,2})(?=[ \t]*$)/dgm;
const LONGEST_RECEIPT = 3000;

const sumAt = (text: string, [start, end]: readonly [number, number]): Sum => {
  const sum = text.slice(start, end);
  return { text: sum, start, whole: sum };
};

export function* sumsOnBills(text: string): Iterable<Sum> {
  for (const { 0: goods, index: start } of text.includes('*') ? text.matchAll(GOODS) : [])
    for (const { 0: sum, index } of goods.matchAll(BEHIND_GOODS))
      yield sumAt(text, [start + index, start + index + sum.length]);
  if (!SPEAKS_OF_PRICE.test(text)) return;
  // 长 宽 面积 calculate, too.
  for (const { groups, indices } of SPEAKS_OF_MONEY.test(text) ? text.matchAll(PRODUCT) : []) {
    const { count, price, sum } = groups!;
    if (Math.abs(Number(count) * Number(price) - Number(sum)) > HALF_CENT) continue;
    yield sumAt(text, indices!.groups!.price!);
    yield sumAt(text, indices!.groups!.sum!);
  }
  if (text.includes('税率'))
    for (const pattern of [PRICE_WITHOUT_TAX, BESIDE_RATE])
      for (const { 0: sum, index } of text.matchAll(pattern)) yield sumAt(text, [index, index + sum.length]);
  const receipts = [...text.matchAll(RECEIPT)];
  for (const [at, { 0: heading, index }] of receipts.entries()) {
    const start = index + heading.length;
    const lines = text.slice(
      start,
      Math.min(start + LONGEST_RECEIPT, receipts[at + 1]?.index ?? text.length),
    );
    for (const pattern of [ALONE, BELOW_COUNT])
      for (const { indices } of lines.matchAll(pattern)) {
        const [from, to] = indices!.groups!.sum!;
        yield sumAt(text, [start + from, start + to]);
      }
  }
}
