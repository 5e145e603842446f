// (23456.7×20×40%), （186500－150000）×70%: who calculates leaves 元 away. Where the text calls the same figures a sum elsewhere, they
// are one here too; short ones may count anything. So is 180.00 in each row of a bill, as soon as one row shows it.

import { maskAmount } from '#main/engine/amounts/contract-amounts.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { placesOf } from '../text/span-index.ts';

const FEWEST_DIGITS = 5;
const HAS_CENTS = /\d{2}\.\d{2}$/;
const NUMBER =
  /(?<![\dA-Za-z./]|\d[,:]|[A-Za-z]-)\d{1,9}(?:,\d{3}){0,4}(?:\.\d{1,2})?(?![\dA-Za-z]|[.,:]\d)/g;
const CALCULATES_BEFORE = /[×*÷+＋=＝－−]\s?$/;
const CALCULATES_BEHIND = /^\s?(?:[)）\]]?\s?[×*÷+＋=＝－−]|[-/]\s?[\d(（])/;
/** 编号12000-1 */
const NUMBERS_OTHER = /(?:[号码第期]|规格)[:：为是]?\s?$/;
/** 20.35亩 counts land, whatever sum has the same figures. */
const COUNTS_OTHER = /^\s?(?:[%％‰㎡°]|平方?米|[公千]?[米里克斤吨亩升人个件套台天年月日号])/;

const figuresOf = (sum: string): string => /\d[\d,，]*(?:\.\d+)?/.exec(sum)?.[0].replace(/[,，]/g, '') ?? '';
const isTelling = (figures: string): boolean =>
  HAS_CENTS.test(figures) || figures.replace('.', '').length >= FEWEST_DIGITS;

export function findBareSums(text: string, matches: readonly PIIMatch[]): PIIMatch[] {
  const known = new Map<string, PIIMatch>();
  for (const match of matches) {
    if (match.type !== 'contract_amount' || /[百千万亿]/.test(match.original)) continue;
    const figures = figuresOf(match.original);
    if (isTelling(figures)) known.set(figures, match);
  }
  if (known.size === 0) return [];
  const taken = placesOf(matches);
  return [...text.matchAll(NUMBER)].flatMap(({ 0: original, index: start }) => {
    const sum = known.get(figuresOf(original));
    const position = { start, end: start + original.length };
    if (!sum || taken.overlaps(position)) return [];
    const behind = text.slice(position.end, position.end + 4);
    const isOneOfRows = HAS_CENTS.test(original);
    const isCalculated =
      CALCULATES_BEHIND.test(behind) || CALCULATES_BEFORE.test(text.slice(Math.max(0, start - 2), start));
    if (
      !(isOneOfRows || isCalculated) ||
      COUNTS_OTHER.test(behind) ||
      NUMBERS_OTHER.test(text.slice(Math.max(0, start - 4), start))
    )
      return [];
    const { confidence, type, meta } = sum;
    return {
      type,
      original,
      masked: maskAmount(original),
      position,
      confidence,
      meta: { source: meta?.source },
    };
  });
}
