// =SUM(C2:C36) and =B2-E2: whatever is added up or taken away is of one kind, so that some sums among the cells of a formula make sums
// of the others, and of what it shows. An export leaves that result where it stands.
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { excelPosition, rangeArea } from '#shared/tables/cell-address.ts';
import { MAX_SHEET_COLUMNS } from '#shared/tables/table-limits.ts';
import { rangeOrNothing } from '../formulas/formula-references.ts';
import { isSilent, NOTHING, TABLE_NUMERIC_TEXT_PATTERN } from './header-fields.ts';
import { isMeasured } from './measured-columns.ts';
import { type RecognitionChunk, spanAround } from './recognition-chunks.ts';
import { LONG_NUMBER, type RecognitionSpan } from './recognition-text.ts';
import { tableMatch } from './table-match.ts';

const SUM_TYPE = 'contract_amount';
const REFERENCES = /\$?[A-Z]{1,3}\$?[1-9]\d{0,6}(?::\$?[A-Z]{1,3}\$?[1-9]\d{0,6})?(?![\dA-Z(])/g;
const NUMBERS = /\d+(?:\.\d+)?%?/g;
/** SUBTOTAL(9,C2:C9) adds up too. */
const FUNCTIONS = /(?:SUM|ROUND|ABS|SUBTOTAL(?=\((?:10)?9,))(?=\()/g;
/** Of R for references and N for numbers: no cell is multiplied with another. */
const ADDS_UP = /^(?!.*[*/][(R])[RN+\-,()*/]+$/;
/** B10-C10-D10, but J27-124-G28 may count what is left. */
const IS_BALANCE = /^(?!.*[+-]\s*\d).*-/;
const LONGEST_FORMULA = 200;
/** Of the numbers that a formula reads */
const SHARE = 1 / 3;
/** A total of each row from the first one on reads half of the sheet. */
const CELLS_TO_READ = 20_000;
const MAX_CELLS = 300_000;

const keyOf = (row: number, col: number): number => row * MAX_SHEET_COLUMNS + col;

const isNumber = ({ target, value }: RecognitionSpan): boolean =>
  target === 'value' && TABLE_NUMERIC_TEXT_PATTERN.test(value) && /[1-9]/.test(value);

const mayBeSum = ({ field = NOTHING, value, heading }: RecognitionSpan): boolean =>
  (isSilent(field) || field === '金额') &&
  !/[%％]/.test(value) &&
  !LONG_NUMBER.test(value) &&
  !isMeasured(heading) &&
  !/量$/.test(heading?.trim() ?? '');

export class FormulaSums {
  /** By sheet and cell whether a number is a sum. */
  readonly #numbers = new Map<string, Map<number, boolean>>();
  #count = 0;
  #hasFormulas = false;

  /** What the findings leave readable, as far as the chunks until here show. */
  missedIn({ sheetId, spans }: RecognitionChunk, findings: readonly PIIMatch[]): PIIMatch[] {
    this.#hasFormulas ||= spans.some(({ formula }) => formula !== undefined);
    if (!this.#hasFormulas) return [];
    const ofSheet = this.#numbers.get(sheetId) ?? new Map<number, boolean>();
    this.#numbers.set(sheetId, ofSheet);
    const found = new Map(findings.map(({ type, position }) => [spanAround(spans, position), type]));
    const cells = spans.filter(isNumber).map((span) => {
      const { row, col } = excelPosition(span.cellRef);
      const key = keyOf(row, col);
      const isSum = found.get(span) === SUM_TYPE;
      if (ofSheet.has(key) || this.#count++ < MAX_CELLS) ofSheet.set(key, isSum || ofSheet.get(key) === true);
      return { span, key };
    });
    let left = CELLS_TO_READ;
    const inBalance = new Set<number>();
    for (const { span, key } of cells) {
      if (span.formula === undefined || !mayBeSum(span)) continue;
      const read = cellsAddedUp(span.formula, left);
      left -= read.length;
      const numbers = read.filter((cell) => ofSheet.has(cell));
      // Under 合计 alone may stand hours.
      const sums = numbers.filter((cell) => ofSheet.get(cell)).length;
      if (sums === 0 || sums < SHARE * numbers.length) continue;
      for (const cell of [key, ...numbers]) ofSheet.set(cell, true);
      if (sums > 1 && IS_BALANCE.test(span.formula)) for (const cell of numbers) inBalance.add(cell);
    }
    // What =B10-C10-D10 takes away is a sum with all that it is made of. Totals that are only added up may count pieces.
    for (const { span, key } of cells) {
      if (span.formula === undefined || !inBalance.has(key) || found.has(span) || !mayBeSum(span)) continue;
      const read = cellsAddedUp(span.formula, left);
      left -= read.length;
      for (const cell of read) if (ofSheet.has(cell)) ofSheet.set(cell, true);
    }
    return cells
      .filter(({ span, key }) => !found.has(span) && ofSheet.get(key) && mayBeSum(span))
      .map(({ span: { value, start, end } }) => tableMatch(SUM_TYPE, value, { start, end }));
  }
}

/** None if it does anything else, or reads more than `most`. */
function cellsAddedUp(formula: string, most: number): number[] {
  const written = formula.length <= LONGEST_FORMULA ? formula.replace(/\s/g, '').toUpperCase() : '';
  const form = written
    .replace(REFERENCES, 'R')
    .replace(FUNCTIONS, '')
    .replace(NUMBERS, 'N')
    .replace(/N\*R/g, 'R');
  if (!form.includes('R') || !ADDS_UP.test(form)) return [];
  const read: number[] = [];
  for (const [reference] of written.matchAll(REFERENCES)) {
    const range = rangeOrNothing(reference);
    if (!range || read.length + rangeArea(range) > most) return [];
    const { r1, r2, c1, c2 } = range;
    for (let row = r1; row <= r2; row++) for (let col = c1; col <= c2; col++) read.push(keyOf(row, col));
  }
  return read;
}
