// 租金范围 | 一居3200-3500/二居3900-4200 and 工资 | 店长6500，店员4200: a cell that tells the price of each kind, where the first word of
// its row says what its numbers are. Of a kind of flat a range of hundreds says so itself.
import type { Found } from './prices-in-notes.ts';
import { type RecognitionChunk, rowOf } from './recognition-chunks.ts';

const FIGURE = '\\d{1,6}(?:\\.\\d{1,2})?';
const RANGE = '\\s?[-~～—–至到]\\s?';
const FLAT = '(?:[一二两三四五1-5][居室房]室?|单间|开间|[主次]卧|复式|大床房|标准?间)[：:\\s]?';
/** 一居4500-4800, but neither 三居95-110 nor 二居500-600套 nor 两居1201-1205 */
const RENTS = new RegExp(
  `(?<=${FLAT})([1-9]\\d{1,3}0)(${RANGE})([1-9]\\d{1,3}0)(?![\\d.,]|\\s?(?:[㎡m平套间室号米万%％-]|房(?![东租])|户(?!主)|人(?!民币)|年(?![付租底前后])))`,
  'gu',
);

/** 各房型租金水平, 工资标准, but not 评价 */
const OF_MONEY =
  /(?:[租押佣]金|[房月]租|工资|薪[资酬水]|(?<!评)价格?|(?<!免)费用?|提成|奖金)(?:效率|范围|区间|水平|标准|明细|情况)?(?:[（(][^（）()]*[）)])?\s*$/;
const LONGEST_LABEL = 24;
const LONGEST = 80;
const PART = `\\p{Script=Han}[\\p{Script=Han}A-Za-z]{0,7}[：:\\s]?(?:${FIGURE}${RANGE})?${FIGURE}[元块]?`;
const PARTS = new RegExp(`^\\s*${PART}(?:(?:\\s*[/／、，,;；]\\s*|\\s+)${PART})+\\s*$`, 'u');
const NUMBERS = new RegExp(FIGURE, 'g');

export function* pricesOfKinds({ text, spans }: RecognitionChunk): Generator<Found> {
  for (const { 1: lowest, 2: between, 3: highest, index: start } of text.matchAll(RENTS)) {
    yield { sum: lowest, start, isSure: true };
    yield { sum: highest, start: start + lowest.length + between.length, isSure: true };
  }
  let [row, isOfMoney] = ['', false];
  for (const { cellRef, target, value, start } of spans) {
    if (row !== rowOf(cellRef)) {
      row = rowOf(cellRef);
      isOfMoney = value.length <= LONGEST_LABEL && OF_MONEY.test(value);
    } else if (isOfMoney && target === 'value' && value.length <= LONGEST && PARTS.test(value))
      for (const { 0: sum, index } of value.matchAll(NUMBERS))
        yield { sum, start: start + index, isSure: true };
  }
}
