// Table columns, whole rows and the same cells of several sheets, written out as the addresses that the analysis knows.
import { excelAddress, excelColumn } from '#shared/tables/cell-address.ts';
import type { CellRange } from '#shared/tables/recognition-progress.ts';
import { MAX_SHEET_COLUMNS } from '#shared/tables/table-limits.ts';
import type { FormulaName } from '../table-source.ts';
import { NAME_CHARACTER, SHEET_PREFIX, unquote } from './formula-text.ts';

const WORD = String.raw`(?<!${NAME_CHARACTER})[\p{L}_\\]${NAME_CHARACTER}*`;
/** An apostrophe stands before a sign that belongs to the name of a column. */
const IN_COLUMN_NAME = String.raw`[^[\]']|'.`;
/** 表1[单价], 表1[[#This Row],[单价]:[数量]] */
const TABLE_PART = new RegExp(
  String.raw`(${WORD})\[((?:${IN_COLUMN_NAME}|\[(?:${IN_COLUMN_NAME})*\])*)\](?!${NAME_CHARACTER}|!)`,
  'gu',
);
const INNER_BRACKETS = new RegExp(String.raw`\[((?:${IN_COLUMN_NAME})*)\]`, 'gu');
/** 一月:三月!, '1月:3月'!, with the cells behind it */
const SEVERAL_SHEETS = new RegExp(
  String.raw`(?:'((?:[^':]|'')+):((?:[^']|'')+)'|(${WORD}):(${WORD}))!(\$?[A-Z]{1,3}(?:\$?\d+)?(?::\$?[A-Z]{1,3}(?:\$?\d+)?)?)`,
  'giu',
);
/** 1:1, 名单!$2:$5 */
const WHOLE_ROWS = new RegExp(
  String.raw`(?<!${NAME_CHARACTER}|[$:!'])(${SHEET_PREFIX})?(\$?[1-9]\d*):(\$?[1-9]\d*)(?!${NAME_CHARACTER}|[:!(])`,
  'gu',
);
/** They read no cell. A reference that was lost may still have its sheet: 名单!#REF! */
const ERROR_VALUE = new RegExp(
  String.raw`(?:(?<!${NAME_CHARACTER})${SHEET_PREFIX})?#(?:REF!|N/A|VALUE!|DIV/0!|NAME\?|NULL!|NUM!)`,
  'gu',
);

export const quotedSheet = (name: string) => `'${name.replaceAll("'", "''")}'!`;

export function fixedAddress({ r1, r2, c1, c2 }: CellRange): string {
  const corner = (row: number, col: number) =>
    excelAddress(row, col).replace(/[A-Z]+/, (letters) => `$${letters}$`);
  return `${corner(r1, c1)}:${corner(r2, c2)}`;
}

/** `formula` is without its texts. What can't be written out stays as it is. */
export function plainReferences(
  names: readonly FormulaName[],
  sheets: readonly string[],
): (formula: string) => string {
  const tables = new Map(names.map((entry) => [entry.name.toLowerCase(), entry.table]));
  const order = new Map(sheets.map((name, index) => [name.toLowerCase(), index]));
  const lastColumn = excelColumn(MAX_SHEET_COLUMNS - 1);

  const tablePart = (whole: string, name: string, inner: string): string => {
    const table = tables.get(name.toLowerCase());
    if (!table) return whole;
    const parts = inner.includes('[')
      ? Array.from(inner.matchAll(INNER_BRACKETS), ([, part]) => part)
      : [inner];
    const places = parts
      .filter((part) => part && !part.startsWith('#'))
      .map((part) => table.columns.indexOf(part.replace(/'(.)/g, '$1').toLowerCase()));
    if (places.includes(-1)) return whole;
    const { range, sheetName } = table;
    const columns = places.length > 0 && {
      c1: range.c1 + Math.min(...places),
      c2: range.c1 + Math.max(...places),
    };
    return ` ${quotedSheet(sheetName)}${fixedAddress({ ...range, ...columns })} `;
  };
  const severalSheets = (whole: string, ...[a, b, c, d, cells]: string[]): string => {
    const ends = [a ?? c, b ?? d].map((name) => order.get(unquote(`'${name}'`).toLowerCase()) ?? -1);
    const [first, last] = ends.sort((x, y) => x - y);
    if (first < 0) return whole;
    return sheets
      .slice(first, last + 1)
      .map((name) => quotedSheet(name) + cells)
      .join(',');
  };
  const rows = (_: string, prefix = '', first: string, last: string) =>
    `${prefix}$A${first}:$${lastColumn}${last}`;
  return (formula) =>
    formula
      .replace(ERROR_VALUE, ' ')
      .replace(TABLE_PART, tablePart)
      .replace(SEVERAL_SHEETS, severalSheets)
      .replace(WHOLE_ROWS, rows);
}
