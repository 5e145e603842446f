// Recognition reads a printed table column by column: below 单价 stand the prices of all goods, each on its own line.

import type { Sum } from './sums-in-sentences.ts';

/** 38.20000, and 163. 5, which recognition has torn */
const NUMBER = '[+-]?\\d[\\d,]{0,12}(?:\\. ?\\d{1,14})?';
const COLUMN = new RegExp(
  `(?<label>(?:单价|金额|税额)[：: ]{0,2}\\n?)?(?<=^|\\k<label>)(?<![\\d.])${NUMBER}(?:[ |]{0,2}\\n${NUMBER}(?=[ |]{0,2}(?:\\n|$)))+`,
  'gm',
);
const HAS_CENTS = /\.\d{2}/;
const IS_TORN = /\. \d/;

export function* sumsInColumns(text: string): Iterable<Sum> {
  for (const { 0: column, index, groups } of text.matchAll(COLUMN)) {
    const head = groups!.label?.length ?? 0;
    const numbers = [...column.slice(head).matchAll(/[^\s|][^\n|]*/g)];
    const sums = numbers.filter(([number]) => HAS_CENTS.test(number)).length;
    // What stands among sums is one.
    const isOfSums = 2 * sums >= numbers.length;
    for (const { 0: number, index: at } of numbers) {
      const isSum = isOfSums && (IS_TORN.test(number) || (head > 0 && /\.|\d{3}/.test(number)));
      if (isSum) yield { text: number.trimEnd(), start: index + head + at, whole: number };
    }
  }
}
