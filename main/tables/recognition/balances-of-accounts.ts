// 支付宝 | 3480 and 3.4 | 工商: what lies on each account, or who owes how much. Whoever notes that for himself puts no heading over it.
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { groupBy } from '#shared/group-by.ts';
import { excelAddress, excelPosition } from '#shared/tables/cell-address.ts';
import { TABLE_NUMERIC_TEXT_PATTERN } from './header-fields.ts';
import { columnOf, type RecognitionChunk, spanAround } from './recognition-chunks.ts';
import { LONG_NUMBER, type RecognitionSpan } from './recognition-text.ts';
import { areSerialOrYears } from './sums-by-rows.ts';
import { tableMatch } from './table-match.ts';

const SUM_TYPE = 'contract_amount';
/** 支付宝, 小林建行, 工商银行储蓄卡 */
const ACCOUNT =
  /^[\p{L}.]{0,4}?\s?(?:微信(?:零钱通?|钱包)?|支付宝|零钱通?|余额宝|[花借]呗|现金|股票|基金|理财|存折|信用卡|公积金|cash|(?:[工农中建交招]行|工商|招商|建设|农业|交通|兴业|浦发|中信|光大|民生|平安|广发|邮储|\p{Script=Han}{2}(?=银行))(?:银行)?)(?:储蓄|信用)?卡?$/iu;
const FEWEST_ACCOUNTS = 3;
/** A long list has a heading, perhaps in an earlier chunk. */
const MOST_BALANCES = 60;
/** 2021.8.3统计 over the numbers says when. */
const SAYS_WHEN = /^\s*(?:(?:19|20)\d\d|\d{1,2}月)/;
/** 8.1, 8.2, 8.15; 20250803 */
const DAY = /^\s*(?:(?:1[0-2]|[1-9])\.(?:[12]\d?|3[01]?|[4-9])|(?:19|20)\d\d(?:0[1-9]|1[0-2])[0-3]\d)\s*$/;
/** 95588, under which the bank itself answers */
const HOTLINE = /^\s*95\d{3}\s*$/;
/** 微信 | 35 may be how many people pay so. */
const MAY_BE_COUNT = /^\s*\d{1,2}\s*$/;

const isNumber = ({ value }: RecognitionSpan): boolean => TABLE_NUMERIC_TEXT_PATTERN.test(value);

/** Nothing has said yet what it is, unless the 支付宝 beside it seems to announce an account. */
const isOpen = (span: RecognitionSpan): boolean =>
  (span.field === undefined || !span.isUnderHeader) &&
  !span.isDate &&
  isNumber(span) &&
  /[1-9]/.test(span.value) &&
  !/[%％]/.test(span.value) &&
  !LONG_NUMBER.test(span.value);

/** What `column` has below a heading of its own, or counts the rows or days with, is none. */
function balancesIn(column: readonly RecognitionSpan[]): readonly RecognitionSpan[] {
  const first = column.findIndex(isNumber);
  if (column.slice(0, Math.max(0, first)).some(({ value }) => !SAYS_WHEN.test(value))) return [];
  const cells = column.filter(isOpen);
  const isOther =
    cells.length > MOST_BALANCES ||
    cells.every(({ value }) => DAY.test(value)) ||
    cells.every(({ value }) => HOTLINE.test(value)) ||
    areSerialOrYears(cells.map(({ value }) => Number(value.replaceAll(',', ''))));
  return isOther ? [] : cells;
}

/** What `findings` leave readable. */
export function balancesOfAccounts(
  { text, spans }: RecognitionChunk,
  findings: readonly PIIMatch[],
): PIIMatch[] {
  if (!/支付宝|微信|零钱|现金|银行|[工农中建交招]行|工商|招商/.test(text)) return [];
  const values = spans.filter(({ target }) => target === 'value');
  const columns = [...groupBy(values, ({ cellRef }) => columnOf(cellRef)).values()].map(balancesIn);
  if (columns.every(({ length }) => length === 0)) return [];
  const cellAt = new Map(values.map((span) => [span.cellRef, span]));
  const found = new Map(findings.map(({ type, position }) => [spanAround(spans, position), type]));
  const hasSums = findings.some(({ type }) => type === SUM_TYPE);
  const missed = new Set<RecognitionSpan>();
  for (const cells of columns)
    for (const side of [-1, 1]) {
      const beside = cells.map(({ cellRef }) => {
        const { row, col } = excelPosition(cellRef);
        return col + side < 0 ? undefined : cellAt.get(excelAddress(row, col + side));
      });
      const named = beside.filter((cell) => cell && !isNumber(cell));
      const accounts = new Set(named.flatMap((cell) => cell?.value.trim().match(ACCOUNT)?.[0] ?? []));
      // Who owes something stands there, too.
      const debtors = named.filter((cell) => ['name_cn', 'org_name'].includes(found.get(cell) ?? ''));
      const known = accounts.size + debtors.length;
      if (accounts.size === 0 || known < FEWEST_ACCOUNTS || 2 * known < named.length) continue;
      if (!hasSums && cells.every(({ value }) => MAY_BE_COUNT.test(value))) continue;
      for (const cell of cells) if (!found.has(cell)) missed.add(cell);
    }
  return [...missed].map(({ value, start, end }) => tableMatch(SUM_TYPE, value, { start, end }));
}
