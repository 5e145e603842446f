// The first row of a list whose words no list of headings knows: 开机屏好 | 不开机 over numbers. Its form tells it from the rows below.
import { isRegisteredName } from '#shared/entities/org-suffix.ts';
import type { SheetCell } from '#shared/tables/workbook.ts';
import { fieldOfColumn, isSilent } from '../header-fields.ts';
import { formOf } from './value-forms.ts';

const LONGEST_HEADING = 40;
/** No heading looks so. */
const VALUE = /^(?:number|day|share|money|mobile|landline|identity|account|long|measured|no value|mail|site)/;

/** 报表日期 | 2023 | 2022, 项目 | 1月 | 2月 */
const PERIOD = /^(?:(?:19|20)\d\d年?|\d{1,2}月)$/;
/** 事项 | 合计: the word is nobody's name, but it heads sums. */
const isOfSums = ({ text }: SheetCell): boolean => fieldOfColumn(text) === '金额';

const isValue = (cell: SheetCell): boolean => VALUE.test(formOf(cell));
const mayHead = (cell: SheetCell): boolean => !isValue(cell) || isOfSums(cell) || PERIOD.test(cell.text);

/** What a label of a form may have behind it, and no heading looks like. */
const FILLED_IN = /^(?:name|surname|foreign name|Latin name|firm|address)$/;
const isFilledIn = (cell: SheetCell): boolean =>
  FILLED_IN.test(formOf(cell)) || (isValue(cell) && !PERIOD.test(cell.text));

/** 借款人 | 王建国 | 借款金额 | 500000 above a list: each label has its value behind it, and none heads a column. */
export function isRowOfForm(row: readonly SheetCell[], below: readonly SheetCell[] = []): boolean {
  if (row.length < 4 || row.length % 2 > 0) return false;
  // 海州建设有限公司 ends as a heading may.
  const fieldOf = ({ text }: SheetCell) => (isRegisteredName(text) ? undefined : fieldOfColumn(text));
  // Nearly every row ends here.
  if (!row.every((cell, index) => (fieldOf(cell) !== undefined) === (index % 2 === 0))) return false;
  const values = row.filter((_, index) => index % 2 > 0);
  const labels = row.filter((_, index) => index % 2 === 0);
  // Name | Job Title | Amount | Due Date, where each has its value below it
  const under = labels.flatMap(({ col }) => below.find((cell) => cell.col === col) ?? []);
  const areFilledIn = under.length === labels.length && !under.some((cell) => fieldOf(cell) !== undefined);
  if (areFilledIn && under.some(isFilledIn)) return false;
  return (
    2 * values.filter(isFilledIn).length > values.length && labels.some((cell) => !isSilent(fieldOf(cell)))
  );
}

export function headsByForm(row: readonly SheetCell[], below: readonly (readonly SheetCell[])[]): boolean {
  const texts = new Set(row.map(({ text }) => text.trim()));
  // 姓名 | 成绩 | 62.5: behind the headings may stand a mean.
  const words = row.slice(0, row.findLastIndex((cell) => formOf(cell) !== 'number') + 1);
  if (words.length < 2 || texts.size < row.length || words.every(isValue)) return false;
  if (
    row.some(({ formula, text }) => formula !== undefined || text.length > LONGEST_HEADING) ||
    !words.every(mayHead)
  )
    return false;
  const columns = words.map(({ col }) =>
    below.flatMap((cells) => cells.find((cell) => cell.col === col) ?? []),
  );
  const holdValues = columns.filter((cells) => 2 * cells.filter(isValue).length > cells.length).length;
  // 苹果 | 12 and 苹果 | 15 are two of a list.
  const repeats = columns.some((cells, index) =>
    cells.some(({ text }) => text.trim() === words[index].text.trim()),
  );
  return holdValues > 0 && !repeats && columns.filter(({ length }) => length > 0).length > 1;
}
