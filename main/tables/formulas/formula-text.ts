import { excelColumn, excelPosition } from '#shared/tables/cell-address.ts';
import { MAX_SHEET_COLUMNS, MAX_SHEET_ROWS } from '#shared/tables/table-limits.ts';
import type { FormulaLiteral } from '#shared/tables/workbook.ts';

/** "say ""hi""" */
export const STRING_LITERAL = '"(?:[^"]|"")*"';
/** 'My ''own'' sheet' */
export const QUOTED_SHEET = "'(?:[^']|'')+'";
export const NAME_CHARACTER = String.raw`[\p{L}\p{N}_.]`;
/** Sheet1!, 名单!, 'My sheet'! */
export const SHEET_PREFIX = String.raw`(?:${QUOTED_SHEET}|[\p{L}_]${NAME_CHARACTER}*)!`;

const LITERALS = new RegExp(`${STRING_LITERAL}|${QUOTED_SHEET}`, 'g');
/** Sheet2!$B3, A:$C or 2:$5. Literals and other quoted names match too, so that nothing inside them does. */
const MOVABLE = new RegExp(
  String.raw`${STRING_LITERAL}|(?<!${NAME_CHARACTER})(${SHEET_PREFIX})?(\$?[A-Z]{1,3}\$?[1-9]\d*|\$?[A-Z]{1,3}:\$?[A-Z]{1,3}|\$?[1-9]\d*:\$?[1-9]\d*)(?!${NAME_CHARACTER}|!|\s*\()|${QUOTED_SHEET}`,
  'gu',
);
/** The column or the row of a reference: $B, 3 */
const COORDINATE = /(\$?)(?:([A-Z]+)|(\d+))/g;

export function unquote(quoted: string): string {
  return quoted.slice(1, -1).replaceAll(quoted[0] + quoted[0], quoted[0]);
}

export function formulaLiterals(formula: string): FormulaLiteral[] {
  if (!formula.includes('"')) return [];
  return [...formula.matchAll(LITERALS)]
    .filter(([found]) => found.startsWith('"'))
    .map(({ 0: found, index }) => ({ text: unquote(found), start: index, end: index + found.length }));
}

export function withoutLiterals(formula: string): string {
  return formula.replace(LITERALS, (found) => (found.startsWith('"') ? ' ' : found));
}

/** The formula of a shared group's master, as it reads in another cell of the group. */
export function shiftedFormula(formula: string, masterRef: string, cellRef: string): string {
  const from = excelPosition(masterRef);
  const to = excelPosition(cellRef);
  return formula.replace(MOVABLE, (whole, prefix = '', reference?: string) => {
    if (!reference) return whole;
    let isOnSheet = true;
    const moved = reference.replace(COORDINATE, (coordinate, fixed, letters?: string, digits?: string) => {
      if (fixed) return coordinate;
      const index = letters
        ? columnIndex(letters) + to.col - from.col
        : Number(digits) - 1 + to.row - from.row;
      isOnSheet &&= index >= 0 && index < (letters ? MAX_SHEET_COLUMNS : MAX_SHEET_ROWS);
      return letters ? excelColumn(index) : String(index + 1);
    });
    return isOnSheet ? prefix + moved : '#REF!';
  });
}

function columnIndex(letters: string): number {
  return [...letters].reduce((index, letter) => index * 26 + (letter.charCodeAt(0) & 31), 0) - 1;
}
