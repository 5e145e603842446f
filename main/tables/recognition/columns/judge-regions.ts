// Settles the fields of all tables of a sheet, column by column.
import type { SheetRegion } from '#shared/tables/workbook.ts';
import { classifyHeaderField, isCountHeader } from '../header-fields.ts';
import type { Column } from './column.ts';
import { columnsOf, type Rows } from './columns-of-region.ts';
import { matterOf } from './evidence.ts';
import { fieldFor, judgeColumn, meanOf, type Opinion } from './judge.ts';
import { formOf } from './value-forms.ts';

/** These headings tell columns of one kind from each other: 一月 | 二月, 九成新 | 不通电, 王建国 | 李娜 */
const TELLS_APART: ReadonlySet<string> = new Set(['unknown', 'period', 'name']);

/** Pieces beside prices have no cents. */
const isWhole = ({ cells }: Column): boolean => cells.every(({ text }) => !text.includes('.'));
const holdsNumbers = ({ cells }: Column): boolean =>
  2 * cells.filter((cell) => formOf(cell) === 'number').length > cells.length;

/** Numbers side by side under such headings hold the same, and are judged by what speaks for all of them. */
function opinionsOf(columns: ReadonlyMap<number, Column>): Map<number, Opinion> {
  const opinions = new Map([...columns].map(([col, column]) => [col, judgeColumn(column)]));
  let alike: number[] = [];
  const settle = () => {
    if (alike.length > 1) {
      const shared = meanOf(alike.flatMap((col) => opinions.get(col) ?? []));
      for (const col of alike) opinions.set(col, shared);
    }
    alike = [];
  };
  let matter = '';
  for (const [col, column] of [...columns].sort(([one], [other]) => one - other)) {
    const own = `${matterOf(column.headings.at(-1))}:${isWhole(column)}`;
    const isAlike = TELLS_APART.has(own.split(':')[0]) && holdsNumbers(column);
    if (!isAlike || own !== matter || alike.at(-1) !== col - 1) settle();
    if (isAlike) alike.push(col);
    matter = own;
  }
  settle();
  return opinions;
}

export function judgeRegions(regions: readonly SheetRegion[], rows: Rows, sheetName?: string): void {
  for (const region of regions) {
    const named = region.fields;
    region.fields = {};
    region.weights = {};
    const columns = columnsOf(region, rows, sheetName);
    for (const [col, opinion] of opinionsOf(columns)) {
      const heading = region.headers[col]?.at(-1) ?? '';
      const isLabel = classifyHeaderField(heading) !== undefined;
      const { field, weights } = fieldFor(opinion, named[col], isLabel);
      if (field) region.fields[col] = field;
      if (opinion.kind === 'person') region.people.push(col);
      region.weights[col] = weights;
    }
    // Whoever reads the balance beside masked payments works the payments out again.
    for (const [col, { headings, addsUpWith }] of columns)
      if (addsUpWith.some((other) => region.fields[other] === '金额') && !isCountHeader(headings.at(-1)))
        region.fields[col] = '金额';
  }
}
