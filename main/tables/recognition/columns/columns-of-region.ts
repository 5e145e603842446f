// The columns of a table, as the judge sees them.
import type { SheetCell, SheetRegion } from '#shared/tables/workbook.ts';
import { type Numbers, rolesIn } from './arithmetic.ts';
import type { Column } from './column.ts';
import { matterOf, topicOf } from './evidence.ts';
import { formOf, isPlainNumber, numberIn } from './value-forms.ts';

/** So many filled cells show what a column holds. */
const SAMPLE_CELLS = 40;
const SAMPLE_ROWS = 80;
const ROWS_OF_TITLES = 6;

/** Filled cells by row. */
export type Rows = ReadonlyMap<number, readonly SheetCell[]>;

/** 2031年5月采购明细 above the headings, alone in its row or beside a day */
function titlesAbove(rows: Rows, first: number): string[] {
  const titles: string[] = [];
  for (let row = first - 1; row >= Math.max(0, first - ROWS_OF_TITLES); row--) {
    const cells = rows.get(row) ?? [];
    // 项目 | 收费金额 above the values of another table speaks for that one.
    const isHeading = cells.length === 2 && row + 1 < first && rows.get(row + 1)?.some(isNumber);
    if (cells.length <= 2 && !isHeading) titles.push(...cells.map(({ text }) => text));
  }
  return titles;
}

const isNumber = (cell: SheetCell): boolean => isPlainNumber(cell.text) && formOf(cell) === 'number';

interface SeenTable {
  /** Of each column the first filled cells below its headings. */
  samples: ReadonlyMap<number, readonly SheetCell[]>;
  /** Such cells row by row, from left to right. */
  rows: readonly (readonly SheetCell[])[];
  /** By column, top to bottom. */
  headings: Readonly<Record<number, readonly string[]>>;
  titles: readonly string[];
}

function columnsFrom({ samples, rows, headings, titles }: SeenTable): Map<number, Column> {
  const words = rows.flatMap((row) => row.find(({ text }) => /\p{Script=Han}/u.test(text)) ?? []);
  const numbers = rows.map(
    (row): Numbers => new Map(row.filter(isNumber).map(({ col, text }) => [col, numberIn(text)])),
  );
  const roles = rolesIn(numbers);
  const isOfSums = (col: number) => matterOf(headings[col]?.at(-1)) === '金额';
  const topics = Object.entries(headings).flatMap(([col, texts]) => {
    const topic = topicOf(texts.at(-1) ?? '');
    return topic ? [{ col: Number(col), topic }] : [];
  });
  const columns = new Map<number, Column>();
  for (const [col, cells] of samples) {
    const own = [...(roles.get(col) ?? [])];
    columns.set(col, {
      cells,
      headings: headings[col] ?? [],
      titles,
      beside: new Set(topics.flatMap(({ col: other, topic }) => (other === col ? [] : [topic]))),
      rows: words.filter((word) => word.col < col).map(({ text }) => text),
      roles: own.flatMap(([role, others]) =>
        [...others].some(isOfSums) ? [role, `${role} beside sums`] : [role],
      ),
      addsUpWith: own.flatMap(([role, others]) => (role === 'part' || role === 'total' ? [...others] : [])),
    });
  }
  return columns;
}

export function columnsOf(region: SheetRegion, cellsByRow: Rows, sheetName = ''): Map<number, Column> {
  const { r1, r2, c1, c2 } = region.range;
  const headers = new Set(region.headerRows);
  const samples = new Map<number, SheetCell[]>();
  const rows: SheetCell[][] = [];
  for (let row = r1; row <= Math.min(r2, r1 + SAMPLE_ROWS); row++) {
    if (headers.has(row)) continue;
    const own = (cellsByRow.get(row) ?? []).filter(({ col }) => c1 <= col && col <= c2);
    rows.push(own);
    for (const cell of own) {
      const sample = samples.get(cell.col);
      if (!sample) samples.set(cell.col, [cell]);
      else if (sample.length < SAMPLE_CELLS) sample.push(cell);
    }
  }
  const titles = [sheetName, ...titlesAbove(cellsByRow, region.headerRows[0] ?? r1)];
  return columnsFrom({ samples, rows, headings: region.headers, titles });
}
