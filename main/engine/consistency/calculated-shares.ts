// 61.30/5 = 12.26 above the 12.26 that each has to pay: whoever shares a bill writes down how, and the whole of it is money.

import { listedSum } from '#main/engine/amounts/contract-amounts.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { SpanIndex } from '../text/span-index.ts';

const NUMBER = '\\d{1,9}(?:\\.\\d{1,2})?';
/** 面积 30*20 = 600 */
const MEASURED = '(?:面积|体积|容积|功率|密度|比例|长度|重量|数量|周长|距离)[：: ]{0,2}';
const CALCULATION = new RegExp(
  `(?<!${MEASURED})(?<![\\dA-Za-z.,:/*×=-] ?)${NUMBER}(?: ?[-+*×/÷] ?${NUMBER}){1,6} ?= ?(?<result>${NUMBER})(?![\\d.]*\\d|[A-Za-z]|\\s?[%％㎡°米克斤吨升人个件套台天年月日号])`,
  'g',
);
/** 40 may count anything. */
const IS_TELLING = /\.\d|\d{3}/;
/** Also the result of a calculation that was found */
const LAST_FIGURES = /\d[\d,]*(?:\.\d+)?(?=\D*$)/;
const CONFIDENCE = 0.85;

const amountOf = (figures: string): number => Number(figures.replaceAll(',', ''));

export function findCalculatedShares(text: string, matches: readonly PIIMatch[]): PIIMatch[] {
  const calculations = [...text.matchAll(CALCULATION)].filter(({ groups }) =>
    IS_TELLING.test(groups!.result!),
  );
  if (calculations.length === 0) return [];
  const sums = new Set<number>();
  const taken = new SpanIndex();
  for (const { type, original, position } of matches) {
    taken.add(position, position);
    const figures = type === 'contract_amount' && LAST_FIGURES.exec(original)?.[0];
    if (figures) sums.add(amountOf(figures));
  }
  return calculations.flatMap(({ 0: original, index: start, groups }) => {
    const position = { start, end: start + original.length };
    if (!sums.has(amountOf(groups!.result!)) || taken.overlaps(position)) return [];
    return listedSum(text, position, CONFIDENCE);
  });
}
