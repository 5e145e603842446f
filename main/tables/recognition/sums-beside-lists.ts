// 93418.25 to the right of a list of payments, and 1688.2 | 552.13 | 2240 behind one of them: what somebody has worked out beside his
// sums is money too, though nothing stands over it.
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { pushToMultimap } from '#shared/group-by.ts';
import { excelPosition } from '#shared/tables/cell-address.ts';
import { TABLE_NUMERIC_TEXT_PATTERN } from './header-fields.ts';
import { columnOf, type RecognitionChunk, rowOf, spanAround } from './recognition-chunks.ts';
import { LONG_NUMBER, type RecognitionSpan } from './recognition-text.ts';
import { tableMatch } from './table-match.ts';

const SUM_TYPE = 'contract_amount';
/** A column with more of them belongs to the list, and others judge it. */
const SHARE = 0.5;
const [SMALL, LARGE, ROUND] = [100, 1000, 50];
const SMALLEST = 10;
/** Two of them show what a column of notes holds. */
const FEWEST_SURE = 2;
const YEAR = /^\s*(?:19|20)\d\d\s*$/;
/** 46386.0360924684: how a workbook stores a date with its time */
const TIME = /^\s*[34]\d{4}\.\d{3,}\s*$/;
const REMARK = /^\s*备\s*注\s*$/;

const amountOf = ({ value }: RecognitionSpan): number => Number(value.replaceAll(',', ''));
const isTime = ({ value }: RecognitionSpan): boolean => YEAR.test(value) || TIME.test(value);

/** Nothing has said yet what it is. */
const isOpen = ({ field, target, isUnderHeader, heading, value }: RecognitionSpan): boolean =>
  field === undefined &&
  target === 'value' &&
  isUnderHeader &&
  (!heading || REMARK.test(heading) || TABLE_NUMERIC_TEXT_PATTERN.test(heading)) &&
  TABLE_NUMERIC_TEXT_PATTERN.test(value) &&
  !/[%％]/.test(value) &&
  !LONG_NUMBER.test(value);

/** 552.13, -4625 and 35000, but neither 1203 nor 2016 */
function isSurelySum(span: RecognitionSpan): boolean {
  const amount = amountOf(span);
  if (Math.abs(amount) < SMALL || isTime(span)) return false;
  return !Number.isInteger(amount) || amount < 0 || (amount >= LARGE && amount % ROUND === 0);
}

/** What `findings` leave readable. */
export function sumsBesideLists({ spans }: RecognitionChunk, findings: readonly PIIMatch[]): PIIMatch[] {
  const found = new Set<RecognitionSpan>();
  const rows = new Set<string>();
  for (const { type, position } of findings) {
    const span = spanAround(spans, position);
    if (!span) continue;
    found.add(span);
    if (type === SUM_TYPE && TABLE_NUMERIC_TEXT_PATTERN.test(span.value)) rows.add(rowOf(span.cellRef));
  }
  if (rows.size === 0) return [];
  const columns = new Map<string, RecognitionSpan[]>();
  for (const span of spans)
    if (isOpen(span) && !found.has(span)) pushToMultimap(columns, columnOf(span.cellRef), span);
  const notes = [...columns.values()]
    .filter(({ length }) => length <= SHARE * rows.size)
    .map((cells) => cells.filter(({ cellRef }) => rows.has(rowOf(cellRef))));
  const missed = new Set<RecognitionSpan>();
  const add = (cells: readonly RecognitionSpan[]) => {
    for (const cell of cells) if (Math.abs(amountOf(cell)) >= SMALLEST && !isTime(cell)) missed.add(cell);
  };
  for (const cells of notes) {
    const sure = cells.filter(isSurelySum);
    add(sure.length >= FEWEST_SURE && 2 * sure.length >= cells.length ? cells : sure);
  }
  if (missed.size > 0)
    for (const cells of sideBySide(notes.flat())) if (cells.some(isPartOf(missed))) add(cells);
  return [...missed].map(({ value, start, end }) => tableMatch(SUM_TYPE, value, { start, end }));
}

/** Numbers beside one with cents are no pieces. */
const isPartOf = (missed: ReadonlySet<RecognitionSpan>) => (span: RecognitionSpan) =>
  missed.has(span) && !Number.isInteger(amountOf(span));

function sideBySide(cells: readonly RecognitionSpan[]): RecognitionSpan[][] {
  const inOrder = cells.toSorted((a, b) => a.start - b.start);
  const runs: RecognitionSpan[][] = [];
  let last = { row: -1, col: -1 };
  for (const cell of inOrder) {
    const place = excelPosition(cell.cellRef);
    if (place.row === last.row && place.col === last.col + 1) runs[runs.length - 1].push(cell);
    else runs.push([cell]);
    last = place;
  }
  return runs;
}
