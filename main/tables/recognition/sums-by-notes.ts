// 实际消费55, 两种各三个共320, 每股4.355, 2140(切割机)-1175(气泵): what the words of a note, or the sums of its row, show to be money.
import { centsOf, sumsByRow } from './calculated-sums.ts';
import type { Found } from './prices-in-notes.ts';
import { type RecognitionChunk, rowOf, spanAround } from './recognition-chunks.ts';
import type { RecognitionSpan } from './recognition-text.ts';

/**
 * Written as a string, with its backslashes doubled, because three patterns below build it in. Its
 * only group captures nothing, so the whole match is the sum.
 */
const NUMBER = '\\d{1,9}(?:\\.\\d{1,2})?';
/**
 * Looks ahead without taking anything, so 元 and the punctuation stay outside the match, and its
 * length is that of the number alone.
 */
const ENDS = '(?=元?(?:[，。；、,;\\s）)]|$))';
/** 实际消费55, 支出：45, but neither 消费2023 nor 消费3次 */
const SPENT = new RegExp(
  `(?=\\d)(?<=(?:消费|支出|收入|开[支销]|花销)(?:了|约|共|为|[：:\\s]){0,2})(?!(?:19|20)\\d\\d(?!\\d))${NUMBER}${ENDS}`,
  'gu',
);
/** +15万（税款） */
const ADDED = /(?<=(?:^|[\s，。；;元万）)])[+＋]\s?)\d{1,7}(?:\.\d{1,2})?万(?=\s?[（(+＋，。；、,;\s]|$)/g;

/** 每股4.355, 13.50/股, 人民币7.10(含)元至9.30(含)元 */
const OF_SHARES =
  /(?=\d)(?:(?<=每股(?:人民币|价格?|[为是约：:\s]){0,3})\d{1,5}(?:\.\d{1,6})?(?![\d.]*\d|\s?[票份次个股])|(?<=人民币\s?)\d{1,5}\.\d{1,6}(?!\d)|(?<![\d.,])\d{1,5}(?:\.\d{1,6})?(?=\s?(?:[/／]\s?股(?!\p{Script=Han})|[（(]含税?[）)]\s?元)))/gu;
/** 报价2.6, 价格4.8, but neither 报价2.0版 nor 价格1.5倍 */
const QUOTED_PRICE = /(?=\d)(?<=(?:报价|价格)[：:为]?\s?)\d\.\d{1,4}(?![\d.]|\s?[版倍折成档万千日号%％])/g;
/** 报价2.6，降到2.35 */
const CHANGED =
  /(?=\d)(?<=[到至为成]\s?)(?<=价格?[：:为是约]?\s?\d{1,6}(?:\.\d{1,2})?元?[，,、\s]{0,2}(?:后来?|现在?|又|再|已|可|能|最[终后低])?(?:[降涨加减调谈砍让]|优惠)价?了?[到至为成]\s?)\d{1,6}(?:\.\d{1,2})?(?![\d.]*\d|\s?(?:[年月日号点个件箱台套%％]|人(?!民币|工)))/gu;

/** 各三个共320, in a row with sums */
const TOGETHER = new RegExp(
  `(?=\\d)(?<=[\\d一二两三四五六七八九十][个件箱台套斤只条桶袋包盒瓶张把双卷块支]共计?\\s?)${NUMBER}${ENDS}`,
  'gu',
);

const NOTE = '[（(][^（）()\\n]{1,12}[）)]';
/** 5318.42(6月支出)-2140(切割机)+1908.3 */
const EXPLAINED = new RegExp(
  `(?<![\\dA-Za-z.,:：/*×#-])${NUMBER}(?:${NOTE})?(?:\\s?[+＋－-]\\s?${NUMBER}(?:${NOTE})?){1,12}(?![\\d.:：/*×])`,
  'gu',
);
/**
 * The notes in EXPLAINED are optional, so 300-200 fits it too. This one asks for a bracket with a
 * Chinese character beside a sign. It has no g flag, so repeated tests carry no position over.
 */
const IS_EXPLAINED =
  /\d[（(][^（）()\n]{0,12}\p{Script=Han}[^（）()\n]{0,12}[）)]\s?[+＋－-]\s?\d|[+＋－-]\s?\d[\d.]*[（(]\p{Script=Han}/u;
const OF_MONEY = /[支收]出?入|支出|[费款租]|工资|薪|奖金|现金/;

/** 88/98/108 and 6、10 among prices, but not 2024/5 */
const SEVERAL =
  /^\s*(?!0\d|(?:19|20)\d\d\s?[/／-]\s?(?:0?[1-9]|1[0-2])(?!\d))\d{1,6}(?:\.\d{1,2})?(?:\s?[/／、~～-]\s?\d{1,6}(?:\.\d{1,2})?){1,5}\s*$/;

const LONGEST_NOTE = 60;
/** 385 and 320, but neither 20210307 nor QH385 nor 385mm */
const IN_NOTE = /(?<![\dA-Za-z.,:：/*×#+-])[1-9]\d{2,5}(?:\.\d{1,2})?(?![\d:：A-Za-z%％]|[.,/*×-]\d)/g;
/**
 * Each number is compared with each, so this bounds the work. Later numbers of the note are
 * neither compared nor returned.
 */
const MOST_NUMBERS = 6;
/** In cents: 300 and 200 differ by a sum of their row by chance. */
const ROUND = 1000;

/**
 * `pattern` needs the g flag, or matchAll throws. `start` counts from the beginning of `text`, be
 * it a whole chunk or one cell.
 */
const numbersIn = (text: string, pattern: RegExp): { sum: string; start: number }[] =>
  [...text.matchAll(pattern)].map(({ 0: sum, index: start }) => ({ sum, start }));

/** Of 买砂轮片385还锯片320 beside -65: what they leave stands in the row. */
function differing(value: string, ofRow: ReadonlySet<number>): { sum: string; start: number }[] {
  const numbers = numbersIn(value, IN_NOTE).slice(0, MOST_NUMBERS);
  return numbers.filter(({ sum }) =>
    numbers.some((other) => {
      // 385 and 320 leave 6500 cents whichever comes first, so both are kept when the row has 65.
      const rest = Math.abs(centsOf(sum) - centsOf(other.sum));
      // Of 256 and 128 beside 128 the note repeats the sum itself.
      const isNumber = [sum, other.sum].some((one) => centsOf(one) === rest);
      // A number compared with itself leaves 0, which the remainder rules out as well, so the
      // pairs need no check for identity.
      return rest % ROUND !== 0 && ofRow.has(rest) && !isNumber;
    }),
  );
}

function* termsIn(value: string, ofRow: ReadonlySet<number>): Generator<{ sum: string; start: number }> {
  for (const { 0: calculation, index } of value.matchAll(EXPLAINED)) {
    if (!IS_EXPLAINED.test(calculation)) continue;
    // Blanks as long as the note keep every offset valid, and the 6 of (6月支出) does not become a
    // term.
    const bare = calculation.replace(/[（(][^（）()]*[）)]/g, (note) => ' '.repeat(note.length));
    const terms = numbersIn(bare, /\d+(?:\.\d+)?/g);
    // 5318.42(6月支出)-2140(切割机)+1908.3 gives 531842 - 214000 + 190830 = 508672 cents. The first term
    // has no sign before it and is added.
    const result = terms.reduce((sum, term) => {
      const isTaken = /[－-]\s*$/.test(bare.slice(0, term.start));
      return sum + (isTaken ? -1 : 1) * centsOf(term.sum);
    }, 0);
    // One of these is enough for all the terms: 2140(切割机)-1175(气泵) has no word of money, but
    // counts if 965 stands in its row.
    const isOfMoney =
      OF_MONEY.test(calculation) ||
      ofRow.has(Math.abs(result)) ||
      terms.some(({ sum }) => ofRow.has(centsOf(sum)));
    if (isOfMoney) for (const { sum, start } of terms) yield { sum, start: index + start };
  }
}

const holdsPrices = ({ field, isUnderHeader, isDate }: RecognitionSpan): boolean =>
  field === '金额' && isUnderHeader && !isDate;

/**
 * Each `start` refers to the text of the chunk. A number can come out twice: 消费385，锯片320 beside 65
 * yields 385 by its word and again by the difference.
 */
export function* sumsByNotes({ text, spans }: RecognitionChunk): Generator<Found> {
  yield* numbersIn(text, SPENT);
  yield* numbersIn(text, ADDED);
  for (const pattern of [OF_SHARES, QUOTED_PRICE, CHANGED])
    for (const found of numbersIn(text, pattern)) yield { ...found, isSure: true };
  // Worked out at the first question and kept for the rest of the chunk, since many chunks may
  // never ask.
  let rows: ReturnType<typeof sumsByRow> | undefined;
  const sumsBeside = ({ cellRef }: RecognitionSpan): ReadonlySet<number> => {
    rows ??= sumsByRow(spans);
    return rows.get(rowOf(cellRef)) ?? new Set();
  };
  // 三个共320 may also count pieces, so it needs a sum in its row, and a number outside the spans is
  // dropped.
  for (const found of numbersIn(text, TOGETHER)) {
    const span = spanAround(spans, { start: found.start, end: found.start + found.sum.length });
    if (span && sumsBeside(span).size > 0) yield found;
  }
  for (const span of spans) {
    const { value, start, isGoods } = span;
    if (holdsPrices(span) && SEVERAL.test(value))
      for (const found of numbersIn(value, /\d+(?:\.\d+)?/g))
        yield { sum: found.sum, start: start + found.start, isSure: true };
    // Without three digits in a row a cell is passed over before its row is looked up, so
    // 12(车)-5(茶) yields nothing.
    if (isGoods || !/\d{3}/.test(value) || !/\p{Script=Han}/u.test(value)) continue;
    // The length limit holds for differences only, and a long calculation with notes is still
    // read.
    const found = [
      ...(IS_EXPLAINED.test(value) ? termsIn(value, sumsBeside(span)) : []),
      ...(value.length <= LONGEST_NOTE ? differing(value, sumsBeside(span)) : []),
    ];
    // Both helpers count from the start of the cell, so its place in the chunk is added here.
    for (const { sum, start: at } of found) yield { sum, start: start + at };
  }
}
