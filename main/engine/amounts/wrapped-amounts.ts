// Sums that a line end cuts in two.

import { foldFullWidth } from '#shared/entities/identity-text.ts';
import {
  areHalvesOfFigure,
  CAPITAL_CENTS,
  COMPOUND_UNIT,
  CURRENCY,
  DIGIT_CENTS,
  isWrittenAmount,
  NUMERALS,
  WRITTEN_AMOUNT,
  YUAN,
} from './amount-forms.ts';

const LONGEST_HALF = 30;
const LETTER = `\\d０-９,.．两${NUMERALS}余多元圆圓块角分整正`;
/** A full-width comma parts figures or, between digits, their groups. */
const PART = `(?:[${LETTER}]|(?<=[\\d０-９])，(?=[\\d０-９]|\\s*$)){1,${LONGEST_HALF}}`;
/** 人民币386,5 and 柒拾叁万肆仟 */
const HEAD = new RegExp(`${CURRENCY}?[ \\t]*(?![,.．])${PART}$|${CURRENCY}[ \\t]*$`);
const TAIL = new RegExp(`^${PART}`);
const LINE_END = new RegExp(
  `(?<=[${LETTER}，币A-Z¥￥$€£])[ \\t\\u3000]*\\r?\\n[ \\t\\u3000]*(?=[${LETTER}])`,
  'g',
);

const NUMBER = '(?:\\d{1,3}(?:[,，]\\d{3})+|\\d+)(?:\\.\\d{1,6})?';
const UNIT = `(?:${COMPOUND_UNIT}?${YUAN}${DIGIT_CENTS}[整正]?|[万千百]?块)`;
/** The sum that a joined text begins with; behind it may follow more, such as a full stop. */
const SUM = new RegExp(
  `^(?:${CURRENCY}[ \\t]*${NUMBER}(?:${UNIT})?|${NUMBER}${UNIT}|(?:人民币)?(?:${WRITTEN_AMOUNT}|${CAPITAL_CENTS})|${NUMBER}[万亿](?![\\u4e00-\\u9fa5])|${NUMBER})(?![\\d.,]*\\d)`,
);
const MONEY_BEFORE =
  /(?:[币¥￥$€£]|金额|[价款费金息资额]|[付还借欠赔花]了?|共计|合计|[一总]共)[为是约：: \t]*$/;
/** 600*900⏎75元 in the rows of a table: the size of a thing, and behind it the price. A calculation says more on its line. */
const SIZE_BEFORE = /(?:^|\n)[ \t|]*\d{1,5}(?:\.\d+)?(?:\s?[*×xX]\s?\d{1,5}(?:\.\d+)?)?\s?[*×xX]\s?$/;
const YUAN_END = new RegExp(`${YUAN}|块`);
const HAS_CURRENCY = new RegExp(CURRENCY);
/** 2. and 3月 begin something else. */
const OTHER_BEHIND = /^(?:日(?!元)|[年月时条项号期、）)%-]|[.．](?!\d))/;

const ENDS_WITH_YUAN = new RegExp(`^${YUAN}`);

interface Wrapped {
  text: string;
  start: number;
  whole: string;
}

export function* wrappedAmounts(text: string): Iterable<Wrapped> {
  for (const { 0: lineEnd, index } of text.matchAll(LINE_END)) {
    const next = index + lineEnd.length;
    const before = text.slice(Math.max(0, index - LONGEST_HALF - 10), index);
    const head = HEAD.exec(before)?.[0];
    // 1级为最高，⏎2级
    if (!head) continue;
    const tail = TAIL.exec(text.slice(next, next + LONGEST_HALF))?.[0] ?? '';
    const sum = SUM.exec(foldFullWidth(head + tail))?.[0] ?? '';
    const end = next + sum.length - head.length;
    // Behind 300.50 a full stop ends the sentence.
    const behind = text.slice(end, end + 2).replace(/\.\d+$/.test(sum) ? /^\./ : '', '');
    if (end <= next || (/\d$/.test(sum) && OTHER_BEHIND.test(behind))) continue;
    const start = index - head.length;
    // 16：40⏎圆桌
    if (/[元圆圓]$/.test(sum) && !ENDS_WITH_YUAN.test(text.slice(end - 1, end + 2))) continue;
    const wrapped = { text: text.slice(start, end), start, whole: head + tail };
    if (/\d/.test(sum) ? isOneSum(head, tail, sum, before, text.slice(end, end + 1)) : isWrittenAmount(sum))
      yield wrapped;
  }
}

/** 2*35⏎000元 and 2*1,2⏎00元 go on, whatever stands before them: no price begins with a nought. */
const goesOn = (head: string, tail: string): boolean => /^0/.test(tail) || /[,，]/.test(head);

/** 12:30:45⏎25.00元: when something was paid, and how much. But 货款1：35⏎000元 is one sum. */
const isTime = (lead: string, head: string, tail: string): boolean =>
  /(?:\d\d|(?<![款金费额价])\d)[：:]$/.test(lead) &&
  /^\d{1,2}$/.test(head) &&
  (!goesOn(head, tail) || /^0\./.test(tail));

/** Two sums that stand below each other are no one sum. */
function isOneSum(head: string, tail: string, sum: string, before: string, behind: string): boolean {
  const lead = before.slice(0, -head.length);
  if ((SIZE_BEFORE.test(lead) && !goesOn(head, tail)) || isTime(lead, head, tail)) return false;
  // 1亿2300⏎万5000元: what stands before it is money, too.
  if (/\d[万亿]/.test(head) && YUAN_END.test(sum)) return true;
  const isAnnounced = HAS_CURRENCY.test(head) || MONEY_BEFORE.test(lead);
  // 一共112⏎万: without 元 it may be as many of anything.
  if (/[万亿]$/.test(sum)) return isAnnounced;
  const halves = [head, tail].map((half) => foldFullWidth(half).match(/[\d,.]+/)?.[0] ?? '');
  // 3,5⏎00, but not 1⏎05, the numbers of two headings
  if (areHalvesOfFigure(halves) && (isAnnounced || /[,.]/.test(halves.join('')) || YUAN_END.test(sum)))
    return true;
  // In running text a line ends where it is full, in a column every number has its own.
  return YUAN_END.test(sum)
    ? isAnnounced || /[^\s\d第共]$/.test(lead)
    : isAnnounced && /^[，,。；;]/.test(behind);
}
