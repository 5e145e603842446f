// A second sheet without headings repeats what the first one lists, perhaps beside the same in another currency. Its numbers say so.
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { pushToMultimap } from '#shared/group-by.ts';
import { centsOf } from './calculated-sums.ts';
import { TABLE_NUMERIC_TEXT_PATTERN } from './header-fields.ts';
import { isMeasured } from './measured-columns.ts';
import { columnOf, type RecognitionChunk, rowOf, spanAround } from './recognition-chunks.ts';
import { LONG_NUMBER, type RecognitionSpan } from './recognition-text.ts';
import { tableMatch } from './table-match.ts';

const SUM_TYPE = 'contract_amount';
const FEWEST_REPEATED = 4;
const SHARE = 0.5;
const FEWEST_CONVERTED = 4;
/** So many different sums are remembered, and so many numbers of each column. */
const MAX_SUMS = 20_000;
const SAMPLE = 200;

/** 31847.6 and 215382 stand in two places for the same, 140 and 7000 may be anything. */
const isTelling = (amount: number): boolean => {
  const size = Math.abs(amount);
  return size % 10_000 !== 0 && (size >= 1_000_000 || (size >= 10_000 && size % 100 !== 0));
};

const isNumber = ({ target, value }: RecognitionSpan): boolean =>
  target === 'value' && TABLE_NUMERIC_TEXT_PATTERN.test(value) && !/[%％]/.test(value);

const isOpen = (span: RecognitionSpan): boolean =>
  span.field === undefined && isNumber(span) && !LONG_NUMBER.test(span.value) && !isMeasured(span.heading);

export class RepeatedSums {
  readonly #sums = new Set<number>();
  readonly #columns = new Map<string, Set<number>>();

  /** What the findings leave readable, as far as the chunks until here show. */
  missedIn({ sheetId, spans }: RecognitionChunk, findings: readonly PIIMatch[]): PIIMatch[] {
    const found = new Set<RecognitionSpan | undefined>();
    const ofRows = new Set<string>();
    const inRow = ({ cellRef, value }: RecognitionSpan) => `${rowOf(cellRef)}:${centsOf(value)}`;
    for (const { type, position } of findings) {
      const span = spanAround(spans, position);
      found.add(span);
      if (type !== SUM_TYPE || !span || !isNumber(span)) continue;
      const amount = centsOf(span.value);
      if (!isTelling(amount)) continue;
      ofRows.add(inRow(span));
      if (this.#sums.size < MAX_SUMS) this.#sums.add(amount);
    }
    const columns = new Map<string, RecognitionSpan[]>();
    for (const span of spans)
      if (isOpen(span) && !found.has(span)) pushToMultimap(columns, columnOf(span.cellRef), span);
    const repeated = [...columns].filter(([column, cells]) =>
      this.#isRepeated(`${sheetId}:${column}`, cells),
    );
    const missed = [...columns].flatMap(([, cells]) =>
      repeated.some(([, sums]) => sums === cells || areConverted(cells, sums))
        ? this.#sumsAmong(cells)
        : // 18480 | 甲 | 18480: the second one may stand alone in its column.
          cells.filter((cell) => ofRows.has(inRow(cell))),
    );
    return missed
      .filter(({ value }) => centsOf(value) !== 0)
      .map(({ value, start, end }) => tableMatch(SUM_TYPE, value, { start, end }));
  }

  /** Above an average that comes again may stand the numbers of the rows: 1, 2, 3. */
  #sumsAmong(cells: readonly RecognitionSpan[]): readonly RecognitionSpan[] {
    const telling = cells.filter(({ value }) => isTelling(centsOf(value)));
    if (2 * telling.length >= cells.length) return cells;
    const countsOn = ({ value }: RecognitionSpan, index: number) =>
      [index - 1, index + 1].some((at) => Math.abs(Number(cells[at]?.value) - Number(value)) === 1);
    return cells.filter((cell, index) => !countsOn(cell, index));
  }

  #isRepeated(key: string, cells: readonly RecognitionSpan[]): boolean {
    const amounts = this.#columns.get(key) ?? new Set<number>();
    this.#columns.set(key, amounts);
    for (const { value } of cells) {
      const amount = centsOf(value);
      if (isTelling(amount) && amounts.size < SAMPLE) amounts.add(amount);
    }
    if (amounts.size < FEWEST_REPEATED) return false;
    const count = [...amounts].filter((amount) => this.#sums.has(amount)).length;
    return count >= FEWEST_REPEATED && count >= SHARE * amounts.size;
  }
}

/** 5120 | 40960, 7315.5 | 58524: each row at the same rate. */
function areConverted(cells: readonly RecognitionSpan[], sums: readonly RecognitionSpan[]): boolean {
  const ofRows = new Map(sums.map(({ cellRef, value }) => [rowOf(cellRef), centsOf(value)]));
  const pairs = cells.flatMap(({ cellRef, value }) => {
    const sum = ofRows.get(rowOf(cellRef));
    return sum ? [{ sum, amount: centsOf(value) }] : [];
  });
  if (new Set(pairs.map(({ sum }) => sum)).size < FEWEST_CONVERTED) return false;
  const rate =
    pairs.reduce((total, { amount }) => total + amount, 0) / pairs.reduce((total, { sum }) => total + sum, 0);
  return pairs.every(({ sum, amount }) => Math.abs(amount - rate * sum) <= 1 + Math.abs(amount) / 1000);
}
