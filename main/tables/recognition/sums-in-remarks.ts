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

/** They are sought in the whole text at once, since few cells have them. */
export function sumsInRemarks({ text, spans }: RecognitionChunk): PIIMatch[] {
  return [...text.matchAll(SUMS)].flatMap(({ 0: original, index }) => {
    const position = { start: index, end: index + original.length };
    const isSum = /\D$/.test(original) || Number(original.replaceAll(',', '')) >= SMALLEST;
    return isSum && spanAround(spans, position)?.target === 'value'
      ? [{ type: 'contract_amount', original, masked: '', position, confidence: 1, meta: {} }]
      : [];
  });
}
