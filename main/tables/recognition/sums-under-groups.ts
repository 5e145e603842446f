// 滤芯 | 62.5 under one merged heading, and 张三 | 李四 | 小计 below 证券户: no word right above these numbers says that they are sums,
// but the group in which they stand does.
import { pushToMultimap } from '#shared/group-by.ts';
import type { SheetCell, SheetRegion } from '#shared/tables/workbook.ts';
import { fieldOfColumn, isPhoneOrAccount, isSilent, NAME_FIELDS } from './header-fields.ts';
import { isMeasured } from './measured-columns.ts';
import { isNumber } from './related-sums.ts';
import { mayBeCount } from './sums-by-rows.ts';

const FEWEST = 2;
/** 62.5 and 7.8000000000000007, but not the 0.003 of a rate */
const WITH_CENTS = /^\s*-?[\d,]*\d\.\d/;
/** 证券户, 股票账户, 支付宝: what lies there is money. */
const HOLDS_MONEY = /^(?:证券账号|银行账号|微信号)$/;
const ACCOUNT = /[账帐证券股票基金储蓄]户$/;
const LONGEST_SUM = 10;
const PERIOD = /^(?:\d+|[一二三四]|[上本])?.{0,4}(?:季度|年度?|月份?|期)$/;

const isSum = (cell: SheetCell): boolean =>
  isNumber(cell) &&
  !/[%％]/.test(cell.text + cell.display) &&
  cell.text.split('.', 1)[0].length <= LONGEST_SUM;

/** `rows` lie below the header. */
export function addSumsUnderGroups(
  { headers, fields }: SheetRegion,
  rows: readonly (readonly SheetCell[])[],
): void {
  const groups = new Map<string, number[]>();
  for (const [col, [group]] of Object.entries(headers)) pushToMultimap(groups, group, Number(col));
  const shared = [...groups].filter(
    ([group, { length }]) => length > 1 && (PERIOD.test(group) || !isMeasured(group)),
  );
  if (shared.length === 0) return;
  const columns = new Map<number, SheetCell[]>();
  for (const cell of rows.flat()) pushToMultimap(columns, cell.col, cell);
  const areSums = (col: number) => {
    const cells = columns.get(col) ?? [];
    return cells.length >= FEWEST && cells.every(isSum) && !cells.every(mayBeCount);
  };
  const hasCents = (col: number) => columns.get(col)?.some(({ text }) => WITH_CENTS.test(text)) === true;
  for (const [group, cols] of shared) {
    const ofGroup = fieldOfColumn(group);
    const numbers = cols.filter(areSums);
    if (cols.every((col) => headers[col].length === 1)) {
      // 检测结果 | 135.5 in a table without sums is a measure.
      if (!Object.values(fields).includes('金额')) continue;
      const [price] = numbers;
      const isOpen = !fields[price] || isSilent(fields[price]);
      const besideThings = columns.get(price - 1)?.every((cell) => !isNumber(cell)) === true;
      if (numbers.length === 1 && isOpen && besideThings && cols.includes(price - 1) && hasCents(price))
        fields[price] = '金额';
      continue;
    }
    // 王芳 | 李强 | 小计 below 工时
    if (isSilent(ofGroup) && !PERIOD.test(group)) continue;
    const isAccount = (HOLDS_MONEY.test(ofGroup ?? '') || ACCOUNT.test(group)) && numbers.some(hasCents);
    const besideSums = cols.some((col) => fields[col] === '金额');
    for (const col of numbers) {
      const field = fields[col];
      const own = headers[col].at(-1) ?? '';
      const isOpen =
        !field ||
        (isSilent(field) && !fieldOfColumn(own)) ||
        NAME_FIELDS.includes(field) ||
        ((isPhoneOrAccount(field) || HOLDS_MONEY.test(field)) && fieldOfColumn(own) !== field);
      // 上月 | 本月 | 水费: what a meter shows
      const isKnown = isMeasured(own) || PERIOD.test(own);
      if (isOpen && !isKnown && (besideSums || isAccount)) fields[col] = '金额';
    }
  }
}
