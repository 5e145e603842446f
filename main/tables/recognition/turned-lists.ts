// A list that lies on its side: a column for each person, and the headings in front of the rows. Set upright, it is judged as any other.
import { isRegisteredName } from '#shared/entities/org-suffix.ts';
import { groupBy } from '#shared/group-by.ts';
import type { SheetCell } from '#shared/tables/workbook.ts';
import { formOf } from './columns/value-forms.ts';
import { classifyHeaderField, fieldOfColumn, NAME_FIELDS } from './header-fields.ts';
import type { AnalysedSheet } from './sheet-structure.ts';

const FEWEST_HEADINGS = 4;
const MOST_HEADINGS = 60;
const FEWEST_VALUES = 2;
const MOST_VALUES = 30;
const LONGEST_HEADING = 20;
/** So many rows hold values of one kind. */
const ALIKE = 2 / 3;
/** So many of the words in front may head no column that is known, and so many of them may look like names. */
const MOST_UNKNOWN = 2 / 3;
const MOST_NAMES = 1 / 4;
const NAME = /^(?:name|surname|foreign name|firm|shop)$/;
/** 收款人 | 现金 | 转账 heads the columns of an upright list. */
const OWNER = /^(?:name|name or word|surname|foreign name|Latin name|firm|shop|coined word)$/;

/** What a column keeps to, roughly: a telephone may be a mobile or a landline. */
function kindOf(cell: SheetCell): string {
  const form = formOf(cell);
  if (/^(?:number|money|share|measured)$/.test(form)) return 'sum';
  if (/^(?:mobile|landline|long number|account|identity|code)$/.test(form)) return 'number of somebody';
  return /^(?:day|mail|site)$/.test(form) ? form : 'words';
}
const areAlike = (cells: readonly SheetCell[]): boolean => new Set(cells.map(kindOf)).size < 2;

/** The sheet with its list upright, if that is all it holds. The cells keep their addresses. */
export function uprightSheet<Sheet extends AnalysedSheet>(sheet: Sheet): Sheet | undefined {
  const filled = sheet.cells.filter(({ text, formula }) => text.trim() || formula !== undefined);
  if (sheet.merges.length > 0 || filled.length > MOST_HEADINGS * (MOST_VALUES + 1)) return undefined;
  filled.sort((a, b) => a.row - b.row || a.col - b.col);
  if (!isTurned(filled)) return undefined;
  const [{ row: top, col: left }] = filled;
  const cells = filled.map((cell) => ({ ...cell, row: top + cell.col - left, col: left + cell.row - top }));
  return { ...sheet, cells };
}

/** `filled` stand row by row. */
function isTurned(filled: readonly SheetCell[]): boolean {
  const rows = [...groupBy(filled, ({ row }) => row).values()];
  const headings = rows.map(([first]) => first);
  const values = rows.map((row) => row.slice(1));
  const width = Math.max(0, ...values.map(({ length }) => length));
  if (rows.length < FEWEST_HEADINGS || rows.length > MOST_HEADINGS) return false;
  if (width < FEWEST_VALUES || width > MOST_VALUES) return false;
  // 海州建设有限公司 ends as a heading may.
  const mayHead = ({ col, text, formula }: SheetCell) =>
    col === headings[0].col &&
    formula === undefined &&
    text.length <= LONGEST_HEADING &&
    !isRegisteredName(text);
  if (!headings.every(mayHead) || new Set(headings.map(({ text }) => text)).size < rows.length) return false;
  const fields = headings.map(({ text }) => fieldOfColumn(text));
  const unknown = headings.filter((_, index) => fields[index] === undefined);
  // In front of an upright list stand people: 王建国 | 4500 | 300
  if (unknown.length > MOST_UNKNOWN * rows.length) return false;
  if (unknown.filter((cell) => NAME.test(formOf(cell))).length > MOST_NAMES * rows.length) return false;
  const labels = values.flat().filter(({ text }) => classifyHeaderField(text) !== undefined);
  // An upright list has headings in its first row, and a form more of them further to the right.
  if (labels.length > 1) return false;
  const namesOwner = (cells: readonly SheetCell[], index: number) =>
    NAME_FIELDS.includes(fields[index]) &&
    cells.length > 1 &&
    cells.every((cell) => kindOf(cell) === 'words') &&
    (index > 0 || 2 * cells.filter((cell) => OWNER.test(formOf(cell))).length >= cells.length);
  const columns = groupBy(values.flat(), ({ col }) => col);
  return (
    values.some(namesOwner) &&
    values.filter(areAlike).length >= ALIKE * rows.length &&
    ![...columns.values()].some(areAlike)
  );
}
