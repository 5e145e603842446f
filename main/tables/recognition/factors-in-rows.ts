// 缴存比例 | 0.08 | 0.08 and 加班天数 | 2.5 stand among the sums that are worked out with them, in columns of sums. The word before
// them tells.
import type { SheetCell } from '#shared/tables/workbook.ts';

const RATE = /(?:比例|[税费汇]率|(?<![毛净盈获])利率|系数)$/;
/** But 6月份 | 88 is what was paid in June. */
const TIMES = /(?:倍数|系数|天数|月数|(?:补偿|赔偿|工作|缴[纳费存])月份)$/;
const MOST_TIMES = 100;

/** `word` is the last text before the cell in its row. */
export function isFactor({ col, text }: SheetCell, word: SheetCell | undefined): boolean {
  const size = Math.abs(Number(text));
  if (!word || !(size < MOST_TIMES)) return false;
  const label = word.text.replace(/[\s（）()：:]/g, '');
  return (size < 1 && RATE.test(label)) || (col === word.col + 1 && TIMES.test(label));
}
