// Settles the fields of all tables of a sheet, column by column.
import { isLogInOfKeeper } from '#main/entities/fields/field-values.ts';
import { isRoomNumber } from '#main/entities/fields/room-numbers.ts';
import type { SheetRegion } from '#shared/tables/workbook.ts';
import { classifyHeaderField, isCountHeader, NOTHING } from '../header-fields.ts';
import type { Column } from './column.ts';
import { columnsOf, type Rows } from './columns-of-region.ts';
import { matterIn, matterOf } from './evidence.ts';
import { fieldFor, judgeColumn, meanOf, type Opinion } from './judge.ts';
import { holdsLabels } from './label-columns.ts';
import { formOf, isBarcode, isPlainNumber, numberIn } from './value-forms.ts';

/** These headings tell columns of one kind from each other: 一月 | 二月, 九成新 | 不通电, 王建国 | 李娜 */
const TELLS_APART: ReadonlySet<string> = new Set(['unknown', 'period', 'name', 'prize']);

/** 一等奖 and 是否付款 may stand over money, and over anything else. */
const SAYS_LITTLE: ReadonlySet<string> = new Set(['prize', 'question']);
/** Nor does 合计 speak of money beside 事假 and 病假. */
const saysLittle = (column: Column): boolean => {
  const matter = matterOf(column.headings.at(-1));
  return SAYS_LITTLE.has(matter) || (matter === 'total' && matterIn(column) === 'count');
};

/** Pieces beside prices have no cents. */
const isWhole = ({ cells }: Column): boolean => cells.every(({ text }) => !text.includes('.'));
const holdsNumbers = ({ cells }: Column): boolean =>
  2 * cells.filter((cell) => formOf(cell) === 'number').length > cells.length;

/** A single certificate may check like one. */
const FEWEST_BARCODES = 2;
const holdsBarcodes = ({ headings, cells }: Column): boolean =>
  /条|国标|EAN|barcode/i.test(headings.at(-1) ?? '') &&
  cells.length >= FEWEST_BARCODES &&
  cells.every(({ text }) => isBarcode(text.trim()));

const LEAST_HOURLY = 50;
/** 费率 1800 beside hours is the price of one: no share of anything is so large. */
const isPriceOfHour = ({ headings, cells }: Column): boolean =>
  /(?:^|[时人师])费率/.test(headings.at(-1) ?? '') &&
  cells.every(({ text }) => isPlainNumber(text) && numberIn(text) >= LEAST_HOURLY);

const holdsLogInsOfKeepers = ({ headings, cells }: Column): boolean =>
  cells.every(({ text }) => isLogInOfKeeper(headings.at(-1) ?? '', text.trim()));

/** 3-502 and B1-017 under 铺位 say where somebody has his shop, but 320 how many there are. */
const holdsStalls = ({ headings, cells }: Column): boolean =>
  /^[铺车]位$/.test(headings.at(-1) ?? '') &&
  cells.every(({ text }) => isRoomNumber(text)) &&
  cells.some(({ text }) => /\D/.test(text.trim()));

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
    if (region.isForm) continue;
    const columns = columnsOf(region, rows, sheetName);
    const labels = [...columns.keys()].filter((col) => holdsLabels(columns.get(col)!, columns.get(col + 1)));
    if (labels.length > 0) region.labels = labels;
    for (const [col, opinion] of opinionsOf(columns)) {
      const heading = region.headers[col]?.at(-1) ?? '';
      const isLabel = classifyHeaderField(heading) !== undefined;
      const column = columns.get(col)!;
      const { field, weights } = fieldFor(opinion, saysLittle(column) ? undefined : named[col], isLabel);
      // 手机台数, though the numbers are as large as money
      const isCount = field === '金额' && isCountHeader(heading) && isWhole(column);
      if (field && !isCount)
        region.fields[col] = field === '证照编号' && holdsBarcodes(column) ? NOTHING : field;
      region.weights[col] = weights;
    }
    // Whoever reads the balance beside masked payments works the payments out again.
    for (const [col, { headings, addsUpWith }] of columns)
      if (addsUpWith.some((other) => region.fields[other] === '金额') && !isCountHeader(headings.at(-1)))
        region.fields[col] = '金额';
    for (const [col, column] of columns) {
      if (isPriceOfHour(column)) region.fields[col] = '金额';
      if (holdsLogInsOfKeepers(column)) region.fields[col] = '微信号';
      if (holdsStalls(column)) region.fields[col] = '房号';
    }
  }
}
