// 44620 | 44631 | 44637 below the lists of several days: whoever copies a date without its format leaves the number of the day.
import type { SheetCell } from '#shared/tables/workbook.ts';
import { TABLE_NUMERIC_TEXT_PATTERN } from './header-fields.ts';
import { isDate } from './related-sums.ts';

/** Of 2010 and 2035 */
const [FIRST, LAST] = [40_179, 49_674];

/** 46386.04 as 2026-12-30. A price of 8.5 in the wrong format is shown as 1900-01-08. */
export const isShownAsDay = (cell: SheetCell): boolean =>
  isDate(cell) && Number(cell.text) >= FIRST && Number(cell.text) <= LAST;

const FEWEST = 3;
/** No sums of a row lie so close together. */
const LONGEST_TIME = 366;
const DAY = /^\s*[34]\d{4}\s*$/;

function areDays(row: readonly SheetCell[]): boolean {
  const numbers = row.map(({ text }) => Number(text));
  return (
    row.length >= FEWEST &&
    row.every(({ text }) => DAY.test(text)) &&
    new Set(numbers).size === row.length &&
    Math.min(...numbers) >= FIRST &&
    Math.max(...numbers) <= LAST &&
    Math.max(...numbers) - Math.min(...numbers) <= LONGEST_TIME &&
    // 45000 | 45200 | 45100 are instalments.
    numbers.some((number) => number % 10 > 0)
  );
}

const YEAR = /^\s*(?:19|20)\d\d\s*$/;

/** 科目 | 2021 | 2020 | 2019, whatever the first word says */
function yearsIn(row: readonly SheetCell[]): readonly SheetCell[] {
  // Nearly every row ends here.
  if (row.length < 2 || !YEAR.test(row[row.length - 1].text)) return [];
  const numbers = row.filter(({ text }) => TABLE_NUMERIC_TEXT_PATTERN.test(text));
  const [first, second] = numbers.map(({ text }) => Number(text));
  const step = second - first;
  const goOn = numbers.every(({ text }, index) => YEAR.test(text) && Number(text) === first + index * step);
  return goOn && Math.abs(step) === 1 ? numbers : [];
}

/** The cells of rows that hold nothing but such days, or years one after the other. `cells` come row by row. */
export function daysInRows(cells: readonly SheetCell[]): ReadonlySet<SheetCell> {
  const found: SheetCell[][] = [];
  /** The rows with nothing but numbers: one below the other they are a list of sums. */
  const ofNumbers = new Set<number>();
  let row: SheetCell[] = [];
  const years: SheetCell[] = [];
  const close = () => {
    years.push(...yearsIn(row));
    if (row.length === 0 || !row.every(({ text }) => TABLE_NUMERIC_TEXT_PATTERN.test(text))) return;
    ofNumbers.add(row[0].row);
    if (areDays(row)) found.push(row);
  };
  for (const cell of cells) {
    if (!cell.text.trim()) continue;
    if (row[0]?.row !== cell.row) {
      close();
      row = [];
    }
    row.push(cell);
  }
  close();
  const isAlone = ([{ row }]: SheetCell[]) => !ofNumbers.has(row - 1) && !ofNumbers.has(row + 1);
  return new Set([...found.filter(isAlone).flat(), ...years]);
}
