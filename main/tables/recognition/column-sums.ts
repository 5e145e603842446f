// Under a header of sums a 3 may count something. Where most other numbers of its column are found to be sums, it is one.
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { TABLE_NUMERIC_TEXT_PATTERN } from './header-fields.ts';
import { columnOf, type RecognitionChunk, spanAround } from './recognition-chunks.ts';
import type { RecognitionSpan } from './recognition-text.ts';
import { tableMatch } from './table-match.ts';

const SUM_TYPE = 'contract_amount';
const FEWEST_SUMS = 2;
/** So many different numbers show what a column holds. */
const SAMPLE = 500;

const mayBeSum = ({ target, field, isUnderHeader, value }: RecognitionSpan): boolean =>
  isUnderHeader &&
  target === 'value' &&
  field === '金额' &&
  TABLE_NUMERIC_TEXT_PATTERN.test(value) &&
  /[1-9]/.test(value) &&
  !/[%％]/.test(value);

export class ColumnSums {
  readonly #columns = new Map<string, { sums: Set<string>; others: Set<string> }>();

  /** What the findings leave readable, as far as the chunks until here show. */
  missedIn({ sheetId, spans }: RecognitionChunk, findings: readonly PIIMatch[]): PIIMatch[] {
    const found = new Set(findings.map(({ position }) => spanAround(spans, position)));
    const cells = spans.filter(mayBeSum).map((span) => {
      const key = `${sheetId}:${columnOf(span.cellRef)}`;
      const column = this.#columns.get(key) ?? { sums: new Set<string>(), others: new Set<string>() };
      this.#columns.set(key, column);
      const values = found.has(span) ? column.sums : column.others;
      if (values.size < SAMPLE) values.add(span.value.trim());
      return { span, column };
    });
    return cells
      .filter(({ span, column: { sums, others } }) => {
        return !found.has(span) && sums.size >= FEWEST_SUMS && sums.size >= others.size;
      })
      .map(({ span: { value, start, end } }) => tableMatch(SUM_TYPE, value, { start, end }));
  }
}
