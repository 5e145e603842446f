// Sums of a list that carry no currency of their own, because its heading has said it for all of them: 单位：元

interface Token {
  text: string;
  start: number;
}
/** What a list says about one person or thing: the words of a line, or as many lines as it has columns. */
type Row = readonly Token[];

/** 单位：万元, 赔偿金额（元）, [元] */
const UNIT_HEADING =
  /单位[：: ]{0,3}(?:人民币)?[百千万亿]?元|[（(【[](?:人民币)?(?:[百千万亿]?元|[¥￥])[）)】\]]/;
/** 品名 数量 单价 小计 */
const PRICE_HEADING = /单价.*(?:[总小合]计|总?金额|总[价额])/;
const LONGEST_HEADING = 100;
const HEADING_LINES = 2;
const SENTENCE = /[。；！？]|，.*，/;
const LONGEST_LINE = 160;
/** So many lines without a number end a list. */
const LONGEST_GAP = 12;

/** 序号 heads the running number. */
const NUMBER_LABEL = /序|编号|^No/i;
/** It has no number and no name in front. */
const TOTAL = /^[总小合]计/;
const SURE_MONEY_LABEL = /金额|[单总]价/;
const MONEY_LABEL = /[款金费价额酬薪息税]|工资|损失|赔偿|收入|支出|[总小合]计|元|[¥￥]/;
const OTHER_LABEL = /率|比例|[%％]|量|里程|号|面积|日期|时间|[年月]份|年龄|规格|代码|数$/;

/** 1468.97, 1,200, ¥300; also 163.40手表, where the next column stands too close */
const NUMBER = /^[¥￥]?-?(?:\d{1,3}(?:,\d{3})+|\d{1,9})(?:\.\d{1,14})?(?=$|(?<=\.\d\d)[\u4e00-\u9fa5])/;
const HAS_CENTS_OR_GROUPS = /\.\d{2}|,\d{3}/;
/** 2024, 2024.05 */
const YEAR = /^(?:19[5-9]|20[0-3])\d(?:\.(?:0[1-9]|1[0-2]))?$/;
/** 医疗费：3421.5 */
const OWN_LABEL = /^([^：:\d]{2,12})[：:](?=\d)/;
/** 王建国1468 */
const NAME_BEFORE = /^[\u4e00-\u9fa5]{2,4}(?=\d)/;

export function* listedAmounts(text: string): Iterable<Token & { whole: string }> {
  const lines = linesOf(text);
  for (let at = 0; at < lines.length; at++) {
    if (!isHeading(lines[at]!.text)) continue;
    const end = endOfList(lines, at + 1);
    for (const sum of sumsOfList(lines, at, end)) yield { ...sum, whole: sum.text };
    at = Math.max(at, end - 1);
  }
}

function linesOf(text: string): Token[] {
  return Array.from(text.matchAll(/[^\r\n]+/g), ({ 0: line, index }) => {
    const trimmed = line.trimStart();
    return { text: trimmed.trimEnd(), start: index + line.length - trimmed.length };
  }).filter((line) => line.text !== '');
}

function wordsOf(line: Token): Token[] {
  return Array.from(line.text.matchAll(/[^\s|｜、]+/g), ({ 0: text, index }) => ({
    text,
    start: line.start + index,
  }));
}

function isHeading(line: string): boolean {
  if (line.length > LONGEST_HEADING || SENTENCE.test(line)) return false;
  return UNIT_HEADING.test(line) || PRICE_HEADING.test(line);
}

function endOfList(lines: readonly Token[], from: number): number {
  let end = from;
  let hasNumbers = false;
  for (let at = from; at < lines.length && at - end < LONGEST_GAP; at++) {
    const { text } = lines[at]!;
    if (text.length > LONGEST_LINE || SENTENCE.test(text) || (hasNumbers && isHeading(text))) break;
    if (!/\d/.test(text)) continue;
    hasNumbers = true;
    end = at + 1;
  }
  return end;
}

function* sumsOfList(lines: readonly Token[], heading: number, end: number): Iterable<Token> {
  let first = heading + 1;
  while (first < end && !/\d/.test(lines[first]!.text)) first++;
  if (first === end) return;
  if (lines[first]!.text === '1') {
    yield* sumsOfCells(lines, first, end);
    return;
  }
  const head = lines.slice(Math.max(0, heading - HEADING_LINES), first);
  const moneyColumns = (row: Row) => row.filter(({ text }) => isMoneyLabel(text)).length;
  const headings = head.map(wordsOf).filter(moneyColumns);
  // 序号姓名损失佣金: where the gaps of a heading are lost, each number with cents is a sum.
  const isUnclear = headings.every(({ length }) => length === 1);
  const columns = Math.max(1, ...headings.map(moneyColumns));
  for (const line of lines.slice(first, end)) {
    const row = wordsOf(line);
    const isTotal = TOTAL.test(line.text);
    const labels = headings.find(
      ({ length }) => length > 1 && (length === row.length || (isTotal && length > row.length)),
    );
    yield* labels ? sumsBelow(labels.slice(-row.length), row) : lastSums(row, columns, isUnclear);
  }
}

/** Each cell has a line of its own, and those with the running number begin a row. */
function* sumsOfCells(lines: readonly Token[], first: number, end: number): Iterable<Token> {
  const cells = lines.slice(first, end);
  const starts: number[] = [];
  let number = 0;
  for (const [at, { text }] of cells.entries()) {
    if (text === String(number + 1)) number++;
    else if (!TOTAL.test(text)) continue;
    starts.push(at);
  }
  const width = starts[1] ?? cells.length;
  const above = lines.slice(Math.max(0, first - width), first);
  const labels = NUMBER_LABEL.test(above[0]?.text ?? '') ? above : [];
  const behindLast = starts.at(-1)! + width;
  for (const [index, start] of [...starts, behindLast].entries()) {
    const row = cells.slice(start, starts[index + 1] ?? (start < behindLast ? behindLast : undefined));
    // An empty cell has no line, so that nobody knows which column a number stands in.
    // 1, 2 and 3 alone are what recognition has read of the first column.
    yield* row.length === labels.length && row.length > 1 ? sumsBelow(labels, row) : row.flatMap(sureSum);
  }
}

function sureSum({ text, start }: Token): Token[] {
  const number = NUMBER.exec(text)?.[0] ?? '';
  return HAS_CENTS_OR_GROUPS.test(number) && !YEAR.test(number) ? [{ text: number, start }] : [];
}

function isMoneyLabel(label: string): boolean {
  return SURE_MONEY_LABEL.test(label) || (MONEY_LABEL.test(label) && !OTHER_LABEL.test(label));
}

function* sumsBelow(labels: Row, row: Row): Iterable<Token> {
  for (const [column, { text, start }] of row.entries()) {
    const number = NUMBER.exec(text)?.[0];
    if (number && isMoneyLabel(labels[column]!.text)) yield { text: number, start };
  }
}

/** Without a heading for each word of a line its last numbers are the sums: 1 王建国 1468 */
function* lastSums(row: Row, columns: number, withAllCents: boolean): Iterable<Token> {
  const numbers = row.flatMap(({ text, start }, column) => {
    const label = OWN_LABEL.exec(text);
    if (label && !isMoneyLabel(label[1]!)) return [];
    const from = (label ?? NAME_BEFORE.exec(text))?.[0].length ?? 0;
    const number = NUMBER.exec(text.slice(from))?.[0];
    // A line may begin with its own number, or be that of a page.
    const mayCount = column === 0 && from === 0 && !HAS_CENTS_OR_GROUPS.test(text);
    return number && !mayCount ? [{ text: number, start: start + from }] : [];
  });
  for (const [index, number] of numbers.entries()) {
    const hasCents = HAS_CENTS_OR_GROUPS.test(number.text);
    const isLast = index >= numbers.length - columns;
    const isSum = isLast ? hasCents || /\d{3}/.test(number.text) : withAllCents && hasCents;
    if (isSum && !YEAR.test(number.text)) yield number;
  }
}
