// 日期 | 货款 | 付款 |  | 日期 |  | : a list that goes on beside itself has no headings there, or only some.
import type { SheetCell, SheetRegion } from '#shared/tables/workbook.ts';
import { isSilent } from './header-fields.ts';
import { isNumber } from './related-sums.ts';

const SAMPLE_ROWS = 8;
/** 砖墙 | 1600 beside 项目 | 金额 may be anything. */
const FEWEST_COLUMNS = 3;

/** Gives the right one the fields of the left one, if their columns are alike. `regions` are those of the same rows. */
export function addFieldsFromBeside(
  regions: readonly SheetRegion[],
  rows: ReadonlyMap<number, readonly SheetCell[]>,
): void {
  for (const [index, right] of regions.entries()) {
    const width = right.range.c2 - right.range.c1;
    const left = regions
      .slice(0, index)
      .findLast(
        ({ range, headerRows }) =>
          headerRows.length > 0 && range.c2 < right.range.c1 && range.c2 - range.c1 === width,
      );
    if (!left || width + 1 < FEWEST_COLUMNS) continue;
    const shift = right.range.c1 - left.range.c1;
    const first = (left.headerRows.at(-1) ?? 0) + 1;
    const kinds = (from: number) =>
      Array.from({ length: width + 1 }, (_, at) => {
        const cells = Array.from({ length: SAMPLE_ROWS }, (_, row) =>
          rows.get(first + row)?.find(({ col }) => col === from + at),
        ).filter((cell) => cell !== undefined);
        return cells.length > 0 ? cells.every(isNumber) : undefined;
      });
    const [own, others] = [kinds(right.range.c1), kinds(left.range.c1)];
    const above = left.headerRows.flatMap((row) => rows.get(row) ?? []);
    const areAlike =
      own.every((kind, at) => kind === others[at]) &&
      above.every(
        ({ col, text }) =>
          col < right.range.c1 ||
          right.range.c2 < col ||
          left.headers[col - shift]?.includes(text.trim()) === true,
      );
    for (const [key, field] of areAlike ? Object.entries(left.fields) : []) {
      const col = Number(key) + shift;
      if (!right.headers[col] && !right.fields[col] && !isSilent(field)) right.fields[col] = field;
    }
  }
}
