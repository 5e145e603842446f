// Who notes his own payments leaves the currency away: 还款 -1300 工资卡, and 窗帘：650 above 合计：2150.
import { fieldNamed } from '#main/entities/fields/field-vocabulary.ts';
import type { Sum } from './sums-in-sentences.ts';

/** The 1300 of 还款 -1300 工资卡 11.3 */
const SIGNED =
  /(?<=^[^\n\d]{1,40}[ \t，,：:][+＋−－-] ?)\d{1,9}(?:,\d{3}){0,3}(?:\.\d{1,2})?(?=[ \t，,]|$)/gm;
const WAY_OF_PAYING =
  /信用卡|储蓄卡|借记卡|银行卡|工资卡|零钱|余额宝|花呗|支付宝|微信|现金|[还付收退货]款|充值|转账|消费/;
/** What may part the lines of a list: 11月25日 周二 */
const LONGEST_GAP = 30;
const ONLY_DAY = /^[\s\d年月日号./\-周星期一二三四五六]*$/;
const FEWEST = 3;
const SHARE = 0.6;

interface Payment extends Sum {
  isPaid: boolean;
  lineEnd: number;
}

export function* signedPayments(text: string): Iterable<Sum> {
  const lists: Payment[][] = [];
  for (const { 0: sum, index } of text.matchAll(SIGNED)) {
    const lineStart = text.lastIndexOf('\n', index) + 1;
    const nextLine = text.indexOf('\n', index);
    const lineEnd = nextLine < 0 ? text.length : nextLine;
    const isPaid = WAY_OF_PAYING.test(text.slice(lineStart, lineEnd));
    const payment = { text: sum, start: index, whole: sum, isPaid, lineEnd };
    const last = lists.at(-1);
    const between = text.slice(last?.at(-1)?.lineEnd ?? 0, lineStart);
    if (last && between.length <= LONGEST_GAP && ONLY_DAY.test(between)) last.push(payment);
    else lists.push([payment]);
  }
  for (const list of lists) {
    const paid = list.filter(({ isPaid }) => isPaid).length;
    if (paid >= FEWEST && paid >= SHARE * list.length) yield* list;
  }
}

/** 3.15买水管80左右已开票, 3.08滤芯36.25: the day, what was bought, and its price at the end of the entry */
const PURCHASE =
  /(?<![\w.,，第/-])(?:1[0-2]|0?[1-9])\.(?:3[01]|[12]\d|0?[1-9])(?=[\u4e00-\u9fa5])[^\n。]{2,40}?(?<![\dA-Za-z.-])(?<sum>\d{1,6}(?:\.\d{1,2})?)(?:(?=[元块])|(?=左右|[已未](?:开票|提交|报销|付)|\s|$))/dgm;
const OF_PURCHASES = /报销|开票|发票|(?:^|\s)\d{1,2}\.\d{1,2}(?:购?买|购置)/;
/** In a contract that speaks of 发票, 3.1验收标准 18 is a page and 2.1乙方收到通知后15⏎日内 a clause. */
const IS_PURCHASE = /^[\d.]+(?:购?买|购置)|^[^\n]{0,60}(?:左右|[已未](?:开票|提交|报销|付))/;
/** Clauses are numbered one after the other: 3.08 is a day, and so is 3.15 where no 3.14 stands. */
const CLAUSE_OR_DAY = /(?<![\d.])\d{1,2}\.\d{1,2}(?!\d)/g;
function dayTest(text: string): (entry: string) => boolean {
  const numbers = new Set(text.match(CLAUSE_OR_DAY));
  return (entry) => {
    const [, month, day] = /^(\d+)\.(\d+)(?![\d万亿])/.exec(entry) ?? [];
    return (
      day !== undefined &&
      (day.startsWith('0') || (day !== '1' && !numbers.has(`${month}.${Number(day) - 1}`)))
    );
  };
}

/** 元 stands behind some of them only. */
export function* datedPurchases(text: string): Iterable<Sum> {
  if (!OF_PURCHASES.test(text)) return;
  const entries = [...text.matchAll(PURCHASE)];
  const hasUnit = ({ indices }: RegExpExecArray) => /[元块]/.test(text.charAt(indices!.groups!.sum![1]));
  if (entries.length < FEWEST || !entries.some(hasUnit)) return;
  const isOfDay = dayTest(text);
  const hasCents = ({ groups }: RegExpExecArray) => groups!.sum!.includes('.');
  const clear = entries.filter(
    (entry) =>
      hasCents(entry) ||
      isOfDay(entry[0]) ||
      IS_PURCHASE.test(text.slice(entry.index, entry.index + entry[0].length + 4)),
  );
  const areClear = (clear.length > 1 || clear.some(hasCents)) && 3 * clear.length >= entries.length;
  const isHeaded = /报销/.test(text.slice(Math.max(0, entries[0]!.index - LONGEST_GAP), entries[0]!.index));
  if (!isHeaded && !areClear) return;
  for (const { groups, indices } of entries) {
    const sum = groups!.sum!;
    yield { text: sum, start: indices!.groups!.sum![0], whole: sum };
  }
}

/** 合计：6950人民币, but not 合计：250人 */
const TOTAL = /(?:[合总共]计|总支出)[：: \t]{0,3}[¥￥]?\d(?![\d,.]*\s?(?:人(?![民均工])|[名位]))/g;
const LONGEST_LEDGER = 500;
const OF_EXPENSES = /支出|开支|开销|花费|花销|账[本单目]/;
/** 650 of 2、窗帘：650（旧货）, and the 5400 of 房租：1800*3=5400; but neither 面积：120 nor 桌椅：12套 */
const ITEM =
  /(?<=[\u4e00-\u9fa5][：:]\s?[（(]?|[=＝]\s?)\d{2,7}(?:\.\d{1,2})?(?![\d.,]*\d|[-/:：A-Za-z%％㎡]|\s?[年月日号时点分岁人个名位件套台张只条箱斤吨米平度把双对根支瓶盒袋包片桶卷辆栋间棵册本份次天])/g;
const ITEM_BEFORE = /([\u4e00-\u9fa5]{1,8})[：:]\s?[（(]?$/;

/** 买水泥：1800⏎木工工钱：1200⏎吊顶：（3600）: three lines and more of a thing and its number */
const SHORT_LIST =
  /(?:^[ \t]*[^\s\d：:，。；][^\n\d：:，。；]{0,11}[：:] ?[（(]?\d{2,7}(?!\d)[^\n]{0,40}(?:\n\s{0,4}|$)){3,}/gm;
const BOUGHT =
  /^[ \t]*(?:[^\n：:]{0,6}(?:买|购置|维修)|[^\n：:]{0,8}(?:[工饭车花]钱|[材人油]费|[货工房尾余]款))[^\n：:]{0,8}[：:]/gm;
/** 买钢材, but neither 买家数 nor 购买数量 */
const BOUGHT_THING = /买(?![家方者卖]|.*[数量])/;
/** 买家：200⏎付费用户：300 */
const COUNTED = /(?:[户人员家者数量号率次级]|年龄)[：:]/;

export function* itemsOfLedgers(text: string): Iterable<Sum> {
  let reached = 0;
  for (const { index: total } of text.matchAll(TOTAL)) {
    const from = Math.max(reached, total - LONGEST_LEDGER);
    reached = total;
    const ledger = text.slice(from, total);
    if (!OF_EXPENSES.test(ledger)) continue;
    yield* itemsOf(ledger, from);
  }
  for (const { 0: list, index } of text.matchAll(SHORT_LIST)) {
    const bought = list.match(BOUGHT)?.length ?? 0;
    if (2 * bought >= list.trimEnd().split('\n').length && !COUNTED.test(list)) yield* itemsOf(list, index);
  }
}

function* itemsOf(ledger: string, from: number): Iterable<Sum> {
  for (const { 0: sum, index } of ledger.matchAll(ITEM)) {
    const item = ITEM_BEFORE.exec(ledger.slice(Math.max(0, index - 12), index))?.[1];
    const field = item && fieldNamed(item);
    if (!field || field === '金额' || field === '产品名称' || BOUGHT_THING.test(item))
      yield { text: sum, start: from + index, whole: sum };
  }
}
