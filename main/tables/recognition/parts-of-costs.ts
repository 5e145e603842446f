// 岗位 800 | 加班 350 | 实发 5600 and 油费 650 | 停车 300: beside pay and costs, words that elsewhere name a post or a way to go head sums.
import type { SheetCell, SheetRegion } from '#shared/tables/workbook.ts';
import { headsOfColumns, isSilent } from './header-fields.ts';
import { isNumber } from './related-sums.ts';
import { countsOrMeasures, rowKind } from './sums-by-rows.ts';

const PAID = /^(?:(?:[实应]发|实领|税后)(?:工资|薪[资酬水]|金额|合计|数)?|到手工资|net(?:pay|salary))$/i;
/** 工号, 出勤, 计薪天数, 考核系数, 年度 */
const OTHER =
  /[号码编数天时率年月日期龄次度比]$|(?:出|考|缺)勤$|请假|迟到|早退|旷工|小时|(?:hours|days|id|no|code|rate)$/i;
const SMALLEST = 100;

/** Gives them the field of sums. `rows` lie below the header. */
export function addPartsOfCosts(region: SheetRegion, rows: readonly (readonly SheetCell[])[]): void {
  const { fields } = region;
  if (!Object.values(fields).includes('金额')) return;
  const heads = headsOfColumns(region);
  const isPayroll = heads.some(({ header }) => PAID.test(header));
  for (const { col, header } of heads) {
    if ((fields[col] && !isSilent(fields[col])) || OTHER.test(header) || countsOrMeasures(header)) continue;
    if (!isPayroll && rowKind(header) !== 'sums') continue;
    const values = rows.flatMap((cells) => cells.find((cell) => cell.col === col) ?? []);
    const isLarge = values.some(({ text }) => Math.abs(Number(text.replaceAll(',', ''))) >= SMALLEST);
    if (isLarge && values.every(isNumber)) fields[col] = '金额';
  }
}
