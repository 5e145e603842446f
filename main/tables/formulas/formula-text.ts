import { excelColumn, excelPosition } from '#shared/tables/cell-address.ts';
import { MAX_SHEET_COLUMNS, MAX_SHEET_ROWS } from '#shared/tables/table-limits.ts';
import type { FormulaLiteral } from '#shared/tables/workbook.ts';

/** "say ""hi""" */
export const STRING_LITERAL = '"(?:[^"]|"")*"';
/** 'My ''own'' sheet' */
export const QUOTED_SHEET = "'(?:[^']|'')+'";
export const NAME_CHARACTER = String.raw`[\p{L}\p{N}_.]`;
/** Sheet1!, 'My sheet'!, and 1月份! as LibreOffice writes it. */
export const SHEET_PREFIX = `(?:${QUOTED_SHEET}|${NAME_CHARACTER}+)!`;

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

const STORED_FORMULA = /DUMMYFUNCTION\(\s*$/i;
const JOINED = /^\s*&\s*$/;

/**
 * What each literal of a formula says, at its place. An online editor stores a whole formula in them, a long one in
 * pieces: DUMMYFUNCTION("FILTER(A:A,"&"B:B=""甲"")"). Of that only the 甲 says something.
 */
export function textsInLiterals(formula: string, literals: readonly FormulaLiteral[]): string[] {
  const texts = literals.map(({ text }) => text);
  for (let from = 0; from < literals.length; from++) {
    if (!STORED_FORMULA.test(formula.slice(Math.max(0, literals[from].start - 20), literals[from].start)))
      continue;
    let to = from + 1;
    while (to < literals.length && JOINED.test(formula.slice(literals[to - 1].end, literals[to].start))) to++;
    let said = wordsOfFormula(texts.slice(from, to).join(''));
    for (let at = from; at < to; at++) {
      texts[at] = said.slice(0, texts[at].length);
      said = said.slice(texts[at].length);
    }
    from = to - 1;
  }
  return texts;
}

/** With blanks in the place of all that it calculates. */
function wordsOfFormula(formula: string): string {
  let said = '';
  for (const { start, end } of formulaLiterals(formula))
    said = said.padEnd(start + 1) + formula.slice(start + 1, end - 1);
  return said.padEnd(formula.length);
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
