// 604 718 2053 or 59187650432 alone may be anything. Where most other numbers of its column are found to be telephones, it
// is one, written by somebody who knows the country or has lost a digit.
import { spansOverlap } from '#main/engine/text/span-index.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { pushToMultimap } from '#shared/group-by.ts';
import { columnOf, type RecognitionChunk, rowOf, spanAround } from './recognition-chunks.ts';
import type { RecognitionSpan } from './recognition-text.ts';
import { tableMatch } from './table-match.ts';

const NUMBER = /^\s*\+?(?=(?:\D*\d){7,15}\D*$)[\d()（） -]{7,22}\s*$/;
const FEWEST_PHONES = 4;
const PHONES_PER_OTHER = 3;
/** So many different numbers show what a column holds. */
const SAMPLE = 500;

const mayBePhone = ({ target, field, value }: RecognitionSpan): boolean =>
  target === 'value' && (!field || field === '联系电话') && NUMBER.test(value);

export class ColumnPhones {
  readonly #columns = new Map<string, { phones: Set<string>; others: Set<string> }>();

  /** What the findings leave readable, as far as the chunks until here show. */
  missedIn({ sheetId, spans }: RecognitionChunk, findings: readonly PIIMatch[]): PIIMatch[] {
    const types = new Map(findings.map(({ type, position }) => [spanAround(spans, position), type]));
    const cells = spans.filter(mayBePhone).map((span) => {
      const key = `${sheetId}:${columnOf(span.cellRef)}`;
      const column = this.#columns.get(key) ?? { phones: new Set<string>(), others: new Set<string>() };
      this.#columns.set(key, column);
      const values = types.get(span) === 'phone' ? column.phones : column.others;
      if (values.size < SAMPLE) values.add(span.value.trim());
      return { span, column };
    });
    return cells
      .filter(({ span, column: { phones, others } }) => {
        const arePhones = phones.size >= FEWEST_PHONES && phones.size >= PHONES_PER_OTHER * others.size;
        return arePhones && !types.has(span);
      })
      .map(({ span: { value, start, end } }) => tableMatch('phone', value, { start, end }));
  }
}

const DIGITS = /(?<!\d)\d{7,11}(?!\d)/g;

/** 6047182053 behind somebody's name is his telephone, where +16047182053 stands in the same row. */
export function phonesWithoutCode({ spans }: RecognitionChunk, findings: readonly PIIMatch[]): PIIMatch[] {
  const inRows = new Map<string, string[]>();
  for (const { type, original, position } of findings) {
    const span = type === 'phone' && spanAround(spans, position);
    if (span) pushToMultimap(inRows, rowOf(span.cellRef), original.replace(/\D/g, ''));
  }
  if (inRows.size === 0) return [];
  return spans.flatMap(({ target, cellRef, value, start: from }) => {
    const phones = target === 'value' ? (inRows.get(rowOf(cellRef)) ?? []) : [];
    if (phones.length === 0) return [];
    return [...value.matchAll(DIGITS)].flatMap(({ 0: digits, index }) => {
      const position = { start: from + index, end: from + index + digits.length };
      const isTail = phones.some((phone) => phone.length > digits.length && phone.endsWith(digits));
      const isFree = isTail && !findings.some((match) => spansOverlap(match.position, position));
      return isFree ? [tableMatch('phone', digits, position)] : [];
    });
  });
}
