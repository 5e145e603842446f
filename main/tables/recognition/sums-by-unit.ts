// 单位：元 above 王建国 | 1468.97: where no heading speaks of money, the unit of the whole table does.
import { groupBy } from '#shared/group-by.ts';
import type { SheetCell, SheetRegion } from '#shared/tables/workbook.ts';
import { headsOfColumns } from './header-fields.ts';
import { isNumber } from './related-sums.ts';
import { areSerialOrYears, countsOrMeasures } from './sums-by-rows.ts';

const FEWEST = 2;
const LONGEST_SUM = 10;
const isSum = (cell: SheetCell): boolean =>
  isNumber(cell) && !/[%％]/.test(cell.text + cell.display) && cell.text.length <= LONGEST_SUM + 3;

/** Gives the columns of numbers that nothing explains that field. `rows` lie below the header, if there is one. */
export function addSumsByUnit(
  region: SheetRegion,
  rows: readonly (readonly SheetCell[])[],
  isInMoney: (captions: readonly SheetCell[]) => boolean,
): void {
  const { fields } = region;
  if (Object.values(fields).some((field) => field.endsWith('金额'))) return;
  const first = rows.findIndex(({ length }) => length > 1);
  if (first < 0) return;
  const unexplained = rows.slice(first).flatMap((cells) => cells.filter(({ col }) => !fields[col]));
  const columns = groupBy(unexplained, ({ col }) => col);
  const heads = new Map(headsOfColumns(region).map(({ col, header }) => [col, header]));
  const open = [...columns].filter(([col, [top, ...others]]) => {
    const numbers = isNumber(top) ? [top, ...others] : others;
    return (
      numbers.length >= FEWEST &&
      numbers.every(isSum) &&
      !countsOrMeasures(heads.get(col) ?? top.text) &&
      !areSerialOrYears(numbers.map(({ text }) => Number(text.replaceAll(',', ''))))
    );
  });
  if (open.length > 0 && isInMoney(heads.size > 0 ? [] : rows.slice(0, first).flat()))
    for (const [col] of open) fields[col] = '金额';
}
