// The first row of a list whose words no list of headings knows: 开机屏好 | 不开机 over numbers. Its form tells it from the rows below.
import type { SheetCell } from '#shared/tables/workbook.ts';
import { formOf } from './value-forms.ts';

const LONGEST_HEADING = 40;
/** No heading looks so. */
const VALUE = /^(?:number|day|share|money|mobile|landline|identity|account|long|measured|no value|mail|site)/;

/** 报表日期 | 2023 | 2022 */
const YEAR = /^(?:19|20)\d\d$/;

const isValue = (cell: SheetCell): boolean => VALUE.test(formOf(cell));

export function headsByForm(row: readonly SheetCell[], below: readonly (readonly SheetCell[])[]): boolean {
  const texts = new Set(row.map(({ text }) => text.trim()));
  if (row.length < 2 || texts.size < row.length || row.every(isValue)) return false;
  if (
    row.some(
      (cell) =>
        cell.formula !== undefined ||
        cell.text.length > LONGEST_HEADING ||
        (isValue(cell) && !YEAR.test(cell.text)),
    )
  )
    return false;
  const columns = row.map(({ col }) =>
    below.flatMap((cells) => cells.find((cell) => cell.col === col) ?? []),
  );
  const holdValues = columns.filter((cells) => 2 * cells.filter(isValue).length > cells.length).length;
  // 苹果 | 12 and 苹果 | 15 are two of a list.
  const repeats = columns.some((cells, index) =>
    cells.some(({ text }) => text.trim() === row[index].text.trim()),
  );
  return holdValues > 0 && !repeats && columns.filter(({ length }) => length > 0).length > 1;
}
