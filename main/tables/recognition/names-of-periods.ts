// 竞争对手名称 | 云舟公寓 | 云舟公寓: a report says again each month who it was, and no heading stands over the names.
import type { SheetCell } from '#shared/tables/workbook.ts';
import { fieldOfColumn, NAME_FIELDS, TABLE_NUMERIC_TEXT_PATTERN } from './header-fields.ts';

const LONGEST = 20;
const FEWEST = 3;
/** 竞争对手2名称 */
const WHICH = /\d/g;

const isName = (text: string): boolean =>
  text.trim() !== '' && text.length <= LONGEST && !TABLE_NUMERIC_TEXT_PATTERN.test(text);
const headsNames = ({ text }: SheetCell): boolean =>
  NAME_FIELDS.includes(fieldOfColumn(text.replace(WHICH, '')));

/** `cells` come row by row. */
export function namesOfPeriods(cells: readonly SheetCell[]): ReadonlySet<SheetCell> {
  const found = new Set<SheetCell>();
  let [label, again]: [number, number] = [0, 0];
  for (const [index, { row, text }] of cells.entries()) {
    if (row !== cells[index - 1]?.row) label = index;
    if (index <= label + 1 || text !== cells[index - 1].text) again = index;
    const times = index - again + 1;
    // Two equal cells stand in many lists.
    if (times < FEWEST) continue;
    if (times > FEWEST ? found.has(cells[index - 1]) : isName(text) && headsNames(cells[label]))
      for (const cell of times > FEWEST ? [cells[index]] : cells.slice(again, index + 1)) found.add(cell);
  }
  return found;
}
