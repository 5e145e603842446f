// USD1800.5+2400.3 and 中行41000+建行26700.95: of a calculation in a remark the engine finds what has a currency, and what is
// added to it or comes out of it is a sum as well.
import { SpanIndex } from '#main/engine/text/span-index.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { groupBy } from '#shared/group-by.ts';
import { centsOf, repeatedInNotes, sumsByRow } from './calculated-sums.ts';
import { TABLE_NUMERIC_TEXT_PATTERN } from './header-fields.ts';
import { columnOf, type RecognitionChunk, rowOf, spanAround } from './recognition-chunks.ts';
import type { RecognitionSpan } from './recognition-text.ts';
import { tableMatch } from './table-match.ts';

const SUM_TYPE = 'contract_amount';
const NUMBER = '\\d+(?:,\\d{3})*(?:\\.\\d+)?';
const NO_OTHER = '(?![\\d.]*\\d|\\s*[%％年月日号天周个次期份人箱斤件台套盒瓶张本条米度折倍A-Za-z])';
const ACCOUNT = '(?:[工农中建交招]行|银行|微信|支付宝|现金)';
/** +2400.3, *6.7=12063.35, +建行26700.95, +手续费8 */
const BEHIND = new RegExp(
  `\\s?(?:[*×xX]\\s?${NUMBER}\\s?)?[+＋=＝]\\s?\\p{Script=Han}{0,5}(${NUMBER})${NO_OTHER}`,
  'uy',
);
/** 2400.3+ */
const BEFORE = new RegExp(`(?<![\\dA-Za-z.,:：/-])(${NUMBER})\\s?[+＋]\\s?${ACCOUNT}?$`);
const MAY_STAND_BEFORE = /[+＋行信宝金]\s?$/;
const REACH = 24;
/** 建行26700.95, 中行8200+, 建行126000转, but neither 建行95533 nor the end of a card: 建行6222 */
const OF_BANK =
  /(?<=(?:[工农中建交招]行|银行))(?:[1-9]\d{2,8}\.\d\d?|[1-9]\d{2,8}(?=\s?[+＋])|(?!955)[1-9]\d{4,5}(?=[转付存]))(?!\d)/g;
/** $9.75, USD9, but not $A$1 */
const WITH_CURRENCY = new RegExp(
  `(?<![A-Za-z\\d$])(?:[￥¥$€£]|(?:USD|RMB|CNY|HKD|EUR)\\s?)${NUMBER}(?![\\d.]*\\d|\\s*[%％])`,
  'g',
);
/** 12 euros */
const IN_ENGLISH = new RegExp(
  `(?<![A-Za-z\\d.,])${NUMBER}(?=\\s?(?:euros?|dollars?|yuan)(?![A-Za-z]))`,
  'gi',
);

/** 女生23，男生25 beside 每人30元, but not AA：女生30，男生50 */
const GIRLS_AND_BOYS =
  /(?<!(?:AA制?|每人|人均|[交付收出缴])[：:\s]?)([男女])生\s?\d{1,2}[人名]?[，,、；;\s和]{0,2}(?!\1)[男女]生\s?\d{1,2}(?![\d.]|\s?[元块])/gu;
/** 每人50元: then 男生20，女生30 are no sums, though 男生80，女生50 are what each pays, alone or behind 人均65元. */
const PAID_BY_EACH =
  /(?<![^，,。；;、：:\s餐饭游动建费票收交付])(?:每人|人均)\s?(\d+(?:\.\d+)?)\s?元?(?=$|[，,。；;、\s）)])/u;
function arePaid(numbers: readonly number[], [, each]: readonly string[]): boolean {
  const isAverage = Math.min(...numbers) < Number(each) && Number(each) < Math.max(...numbers);
  return numbers.every((number) => number % 10 === 0) && (!each || isAverage);
}

/** 柜门620；玻璃380, 烟30, but neither 房号1203 nor 面积120 nor the day on which a 期票 is due */
const THING =
  '(?:\\p{Script=Han}{2}(?<![号码数龄积量高宽长厚度重级编楼室栋月第座约共差尾排]|电话|手机|微信|订单|合同|发票|工单|期票|承兑|班|届)|(?<!\\p{Script=Han})[烟酒菜饭面药茶])';
const PRICE = '(?!(?:19|20)\\d\\d(?!\\d))\\d{2,5}(?:\\.\\d{1,2})?';
const THING_WITH_PRICE = new RegExp(
  `(?=\\d)(?<=${THING})${PRICE}(?=\\s*(?:[，；。、,;\\n）)+＋]|$)|\\s{2,}\\p{Script=Han})`,
  'gu',
);
const NOTHING_COUNTED =
  '(?![\\d.]*\\d|[-/:：]\\d|[A-Za-z²³㎡]|\\s?[%％元万年月日号天周个次期份人箱斤件台套盒瓶张本条米方吨度折倍]|\\s?工作日|[车分](?!\\p{Script=Han}))';
/** 砂浆：395, 抹灰砂浆 283, 砂浆385 从3月起 and 砂浆（各种）340 in a column of prices */
const LISTED_THING = new RegExp(
  `(?=\\d)(?<=${THING}(?:[（(]\\p{Script=Han}{2,8}[）)])?[：:;；\\s]{0,3})${PRICE}${NOTHING_COUNTED}`,
  'gu',
);
/** C30：345, C35P6 352, M10砂浆 292 */
const GRADE = new RegExp(
  `(?=\\d)(?<=(?<![A-Za-z\\d])[A-Z]{1,2}\\d{1,3}(?:\\.\\d|P\\d{1,2})?(?:\\p{Script=Han}{1,8}[：:;；\\s]{0,3}|[：:;；\\s]{1,3}))${PRICE}${NOTHING_COUNTED}`,
  'giu',
);
const FEWEST_GRADES = 3;

/** 房间1203 and 凭证1203: which room and which voucher it is. But 房间380 and 无凭证5000 are what was paid. */
const NUMBERED =
  /(?:房间[：:\s]*\d\d0[1-9]|(?<!\p{Script=Han})凭证[：:\s]*(?!\d*00$)\d{1,5}|科目[：:\s]*(?!\d\d00)[1-6]\d{3}|见附件\s?\d{1,3})$/u;
const LONGEST_LABEL = 6;
/** `before` is what stands before the number in its cell. */
export const isNumberOfThing = (before: string, number: string): boolean =>
  NUMBERED.test(before.slice(-LONGEST_LABEL) + number);

/** （实地）12800 behind 28800 */
const BEHIND_NOTE =
  /\s?[（(][^（）()\n]{1,20}[）)]\s?(\d{3,7}(?:\.\d{1,2})?(?:[-~～]\d{3,7})?)(?=\s*(?:[（(，,；;。]|$))/uy;

/** 张伟1000 */
const BEHIND_NAME = /^\s*\p{Script=Han}{1,6}\s?([1-9]\d{1,6}(?:\.\d{1,2})?)\s*$/u;
const LONGEST_NAMED = 16;
const FEWEST_GIFTS = 3;
/** 301 and 302 may be where they live. */
const ROUND = 50;
/** 成绩, 总分: there 张伟100 has done well. */
const OF_MARKS = /成绩|(?<!部)分数?$/;

/** 青禾医院48万，云舟医院、苕溪医院各12万 */
const GIVEN = /\s?(\d{1,5}(?:\.\d{1,2})?万)(?=\s*(?:[，；。、,;\n）)]|$))/y;
const GIVEN_EACH = /(?<=各)\d{1,5}(?:\.\d{1,2})?万(?=\s*(?:[，；。、,;\n）)]|$))/g;

interface Found {
  sum: string;
  start: number;
}

function* sumsByForm(text: string, findings: readonly PIIMatch[]): Generator<Found> {
  for (const form of [OF_BANK, WITH_CURRENCY, IN_ENGLISH, GIVEN_EACH])
    for (const { 0: sum, index: start } of text.matchAll(form)) yield { sum, start };
  for (const { type, position } of findings) {
    if (type !== 'org_name') continue;
    GIVEN.lastIndex = position.end;
    const sum = GIVEN.exec(text)?.[1];
    if (sum) yield { sum, start: GIVEN.lastIndex - sum.length };
  }
}

const listsPrices = ({ field, target, isHeading, value }: RecognitionSpan): boolean =>
  field === '金额' && target === 'value' && !isHeading && !TABLE_NUMERIC_TEXT_PATTERN.test(value);

/** Of cells that tell of a sum among other things, or stand in a column of sums. */
function* pricesOfThings(
  spans: readonly RecognitionSpan[],
  findings: readonly PIIMatch[],
  known: ReadonlySet<number>,
): Generator<Found> {
  const cells = new Set(spans.filter(listsPrices));
  for (const { type, original, position } of findings) {
    const span = type === SUM_TYPE ? spanAround(spans, position) : undefined;
    if (span && original.length < span.value.trim().length) cells.add(span);
  }
  for (const span of cells) {
    const { value, start } = span;
    const each = PAID_BY_EACH.exec(value) ?? [];
    const things = value.replace(GIRLS_AND_BOYS, (people) =>
      arePaid((people.match(/\d+/g) ?? []).map(Number), each) ? people : ' '.repeat(people.length),
    );
    for (const { 0: sum, index } of things.matchAll(THING_WITH_PRICE)) yield { sum, start: start + index };
    const ofGrades = [...value.matchAll(GRADE)];
    const isKnown = ({ 0: sum, index }: RegExpExecArray) => known.has(start + index + sum.length);
    const inList = listsPrices(span)
      ? [...ofGrades, ...value.matchAll(LISTED_THING)]
      : ofGrades.length >= FEWEST_GRADES && ofGrades.some(isKnown)
        ? ofGrades
        : [];
    for (const { 0: sum, index } of inList) yield { sum, start: start + index };
  }
}

/** 张伟1000 beside 1000, and in a column where each has given something */
function* sumsBehindNames(
  spans: readonly RecognitionSpan[],
  findings: readonly PIIMatch[],
): Generator<Found> {
  const named = spans.flatMap((span) => {
    const sum = span.value.length <= LONGEST_NAMED ? BEHIND_NAME.exec(span.value)?.[1] : undefined;
    return sum ? [{ span, sum, start: span.start + span.value.lastIndexOf(sum) }] : [];
  });
  if (named.length === 0) return;
  const rows = sumsByRow(spans);
  const people = new Set(
    findings.flatMap(({ type, position }) => (type === 'name_cn' ? spanAround(spans, position) : [])),
  );
  for (const cells of groupBy(named, ({ span }) => columnOf(span.cellRef)).values()) {
    const areGifts =
      cells.length >= FEWEST_GIFTS &&
      !OF_MARKS.test(cells[0].span.heading ?? '') &&
      2 * cells.filter(({ span }) => people.has(span)).length > cells.length &&
      5 * cells.filter(({ sum }) => Number(sum) % ROUND === 0).length >= 4 * cells.length;
    for (const { span, sum, start } of cells)
      if (areGifts || rows.get(rowOf(span.cellRef))?.has(centsOf(sum))) yield { sum, start };
  }
}

/** The terms beside a sum, if it is one of several. */
function* termsBeside(text: string, { start, end }: PIIMatch['position']): Generator<Found> {
  BEHIND.lastIndex = end;
  const behind = BEHIND.exec(text)?.[1];
  if (behind) yield { sum: behind, start: BEHIND.lastIndex - behind.length };
  BEHIND_NOTE.lastIndex = end;
  const other = BEHIND_NOTE.exec(text)?.[1];
  if (other) yield { sum: other, start: BEHIND_NOTE.lastIndex - other.length };
  if (!MAY_STAND_BEFORE.test(text.slice(Math.max(0, start - 2), start))) return;
  const from = Math.max(0, start - REACH);
  const before = BEFORE.exec(text.slice(from, start));
  if (before) yield { sum: before[1], start: from + before.index };
}

/** What `findings` leave readable. */
export function joinedSums({ text, spans }: RecognitionChunk, findings: readonly PIIMatch[]): PIIMatch[] {
  const added: PIIMatch[] = [];
  const known = new Set(findings.map(({ position }) => position.end));
  const open = findings.filter(({ type }) => type === SUM_TYPE);
  let others: SpanIndex | undefined;
  /** A sum would take the place of the name that reaches over it. */
  const isOfOther = (position: PIIMatch['position']) => {
    if (!others) {
      others = new SpanIndex();
      for (const { type, position } of findings) if (type !== SUM_TYPE) others.add(position, position);
    }
    return others.overlaps(position);
  };
  const add = ({ sum, start }: Found) => {
    const position = { start, end: start + sum.length };
    const span = known.has(position.end) ? undefined : spanAround(spans, position);
    if (span?.target !== 'value' || span.isHeading || isOfOther(position)) return;
    if (isNumberOfThing(text.slice(span.start, start), sum)) return;
    known.add(position.end);
    const match = tableMatch(SUM_TYPE, sum, position);
    added.push(match);
    open.push(match);
  };
  for (const found of sumsByForm(text, findings)) add(found);
  for (const found of pricesOfThings(spans, findings, known)) add(found);
  for (const found of sumsBehindNames(spans, findings)) add(found);
  for (const found of repeatedInNotes(spans)) add(found);
  for (let match = open.pop(); match; match = open.pop())
    for (const term of termsBeside(text, match.position)) add(term);
  return added;
}
