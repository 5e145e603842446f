// 国械注准20200000012 and 86(0)21-55550123 tell by their form what they are, whatever their column is called. The engine
// knows neither: it takes the letters before the first for a firm, and leaves the number.
import { MAINLAND_PROVINCES } from '#main/entities/must-redact/document-number-rules.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { type RecognitionChunk, spanAround } from './recognition-chunks.ts';
import { tableMatch } from './table-match.ts';

const ISSUERS = `国${MAINLAND_PROVINCES}`;

const FORMS: readonly [type: string, form: RegExp][] = [
  [
    // 苏云械备20200012号, 国药准字H20200012, 粤妆20200012, 鲁食药监械生产许20200012号, 浙卫消证字(2020)第0012号
    'cert_no',
    new RegExp(
      `[${ISSUERS}](?=\\p{Script=Han}{0,7}[械药妆食消健])\\p{Script=Han}{0,9}[注备准许进证字妆]\\s?[A-Z]?` +
        '(?:\\d{8,14}|[（(〔【[]\\d{4}[）)〕】\\]]\\s?第?\\s?\\d{3,10})(?!\\d)(?:\\s?号)?',
      'gu',
    ),
  ],
  // 86(0)21-55550123, +44 (0)20 5555 0123
  ['phone', /(?<![\d(（])(?:\+|00)?[1-9]\d{0,2}[ -]?[（(]0[）)][ -]?\d{2,3}[ -]?\d{3,4}[ -]?\d{4}(?!\d)/g],
];

/** They are sought in the whole text at once, since a large sheet has few of them. */
export function numbersByForm({ text, spans }: RecognitionChunk): PIIMatch[] {
  return FORMS.flatMap(([type, form]) =>
    [...text.matchAll(form)].flatMap(({ 0: original, index }) => {
      const position = { start: index, end: index + original.length };
      const isValue = spanAround(spans, position)?.target === 'value';
      return isValue ? [tableMatch(type, original, position)] : [];
    }),
  );
}
