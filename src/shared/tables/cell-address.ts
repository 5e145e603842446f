import type { CellRange } from './recognition-progress.ts';
import { MAX_SHEET_COLUMNS, MAX_SHEET_ROWS } from './table-limits.ts';

/** B12, $b$12 */
const ADDRESS = /^\$?[A-Za-z]{1,3}\$?[1-9]\d*$/;
/** 5:7 and B:D, as LibreOffice writes merged rows and columns */
const [WHOLE_ROWS, WHOLE_COLUMNS] = [/^(\d+):(\d+)$/, /^([A-Z]+):([A-Z]+)$/];
const DOLLAR = 36;
const [DIGIT_0, DIGIT_9] = [48, 57];
const [LETTER_A, LETTER_Z] = [65, 90];

export function excelColumn(index: number): string {
  let letters = '';
  for (let rest = index + 1; rest > 0; rest = Math.floor((rest - 1) / 26)) {
    letters = String.fromCharCode(LETTER_A + ((rest - 1) % 26)) + letters;
  }
  return letters;
}

export function excelAddress(row: number, col: number): string {
  return excelColumn(col) + (row + 1);
}

export function excelPosition(ref: string): { row: number; col: number } {
  let row = 0;
  let col = 0;
  let isPlain = true;
  // Runs once for every cell of a file, so it builds no strings, and leaves the pattern to what isn't written like B12.
  for (let index = 0; index < ref.length; index++) {
    const code = ref.charCodeAt(index);
    if (code >= LETTER_A) {
      isPlain &&= code <= LETTER_Z && row === 0;
      col = col * 26 + (code & 31);
    } else if (code !== DOLLAR) {
      isPlain &&= code >= DIGIT_0 && code <= DIGIT_9 && col > 0 && (row > 0 || code > DIGIT_0);
      row = row * 10 + (code & 15);
    } else isPlain = false;
  }
  if (!(isPlain && row > 0 && col <= MAX_SHEET_COLUMNS) && !ADDRESS.test(ref))
    throw new Error('单元格地址无效');
  if (col > MAX_SHEET_COLUMNS || row > MAX_SHEET_ROWS) throw new Error('单元格地址超出 XLSX 范围');
  return { row: row - 1, col: col - 1 };
}

/** "A1:C3" with its corners in any order, one cell, or whole rows or columns. */
export function excelRange(ref: string): CellRange {
  const lastColumn = excelColumn(MAX_SHEET_COLUMNS - 1);
  const corners = ref
    .replace(WHOLE_ROWS, (_, top, bottom) => `A${top}:${lastColumn}${bottom}`)
    .replace(WHOLE_COLUMNS, (_, left, right) => `${left}1:${right}${MAX_SHEET_ROWS}`);
  const [first, last = first] = corners.split(':').map(excelPosition);
  return {
    r1: Math.min(first.row, last.row),
    c1: Math.min(first.col, last.col),
    r2: Math.max(first.row, last.row),
    c2: Math.max(first.col, last.col),
  };
}

export function containsExcelCell({ r1, c1, r2, c2 }: CellRange, row: number, col: number): boolean {
  return r1 <= row && row <= r2 && c1 <= col && col <= c2;
}

export function rangeArea({ r1, c1, r2, c2 }: CellRange): number {
  return (r2 - r1 + 1) * (c2 - c1 + 1);
}

/** Pseudonym tables store cells under this key. */
export function tableCellKey(sheetId: string, cellRef: string): string {
  return `${sheetId}:${cellRef}`;
}

/** Stands beside them for the tab of a sheet. */
export const sheetNameKey = (sheetId: string): string => tableCellKey(sheetId, '');
