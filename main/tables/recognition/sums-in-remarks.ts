// "收过800预付金", "定金2000已付": in a remark nobody writes the currency, and the kind of the payment tells.
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { type RecognitionChunk, spanAround } from './recognition-chunks.ts';

const PAYMENT = '(?:[定订押租佣]金|预付[款金]?|保证金|首付款?|尾款|余款|欠款|货款|借款)';
const SUM = '\\d[\\d,]*(?:\\.\\d{1,2})?(?:万|[kKwW](?![A-Za-z]))?';
/** No date, share or count: 定金3月15日付, 押金30%, 尾款2次付清 */
const NO_OTHER = '(?![\\d.,]|\\s*(?:[年月日号天周个次期份%％:：/-]))';
const SUMS = new RegExp(
  `(?=\\d)(?:(?<=${PAYMENT}(?:已|共|约|为|是|[收付交退欠]了?|[：:\\s]){0,4})${SUM}${NO_OTHER}|(?<![\\d.,:/-])${SUM}(?=元?的?${PAYMENT}))`,
  'gu',
);
const SMALLEST = 10;
const IN_WORDS = '[一二两俩三四五六七八九][百千万][零一二两三四五六七八九十百千]{0,6}';
/** 丢失两千, 损失800, 被骗三万五, but not 损失50人 */
const LOSSES = new RegExp(
  `(?:丢[失了]?|损失|亏损?|[骗偷抢赔罚]|被扣|花费?|充值?|[多少][发给付收交])(?:了|掉|大?约|近|共){0,2}(${SUM}|${IN_WORDS})(?=[元块，。；、！？没未还已\\s]|$)`,
  'gu',
);

/** 每年多30块钱 */
const IN_EVERYDAY_WORDS = new RegExp(`(?<![\\d.,:/-])${SUM}\\s?块钱`, 'gu');

/** They are sought in the whole text at once, since few cells have them. */
export function sumsInRemarks({ text, spans }: RecognitionChunk): PIIMatch[] {
  const payments = [...text.matchAll(SUMS), ...text.matchAll(IN_EVERYDAY_WORDS)].map(({ 0: sum, index }) => ({
    sum,
    start: index,
  }));
  const losses = [...text.matchAll(LOSSES)].map(({ 0: whole, 1: sum, index }) => ({
    sum,
    start: index + whole.length - sum.length,
  }));
  return [...payments, ...losses].flatMap(({ sum: original, start }) => {
    const position = { start, end: start + original.length };
    const isSum = /\D$/.test(original) || Number(original.replaceAll(',', '')) >= SMALLEST;
    const span = spanAround(spans, position);
    return isSum && span?.target === 'value' && !span.isHeading
      ? [{ type: 'contract_amount', original, masked: '', position, confidence: 1, meta: {} }]
      : [];
  });
}
