// Names, numbers and sums of licences, certificates and receipts as recognition gives them: with blanks and line ends inside, and
// in columns whose heading stands lines away.
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { isDictionaryWord, wordsOf } from '../dictionary.ts';
import { contains, MatchList } from '../matches/match-list.ts';
import { isForcedFinding } from '../matches/sure-finding.ts';
import { matchSurname } from '../people/surnames.ts';
import { fieldOfLabel } from './labelled-fields.ts';

/**
 * 证照编号 0 5000000202001020003, and 司证编号270081530942, of whose label recognition has lost the first half. Thousands of blanks may
 * stand in place of what the file says itself: only a digit looks back over them, and only in one way.
 */
const LICENCE_NUMBER =
  /(?=\d)(?:(?<=证照编号\s*(?:[:：]\s*)?)\d(?:\s?\d){13,21}(?!\s?\d)|(?<=证编号\s?[:：]?\s?)\d{10,16}(?!\d))/g;
const CERTIFICATE = /证\s?书|[特一二三]\s?等\s?奖|获\s?奖/;
/** No.0⏎7654321, NO.: 20250317 */
const CERTIFICATE_NUMBER =
  /(?<=(?<![A-Za-z])N[oO0]\s?[.．:：]{1,2}\s?)(?:\d{7,10}(?=[ \t]*(?:\n|$|\d\d[./]\d\d[./]))|\d(?:\s?\d){6,9}(?![\d.年-]|\s\d))/g;

/** 不动产权第⏎2031457⏎号: in the boxes of a certificate its number is read in pieces. */
const LAND_NUMBER = /(?<=(?:不动产权|权证[^\s\d]{0,4}字)第\s{0,3})\d{5,12}(?=\s{0,3}(?:号|$))/gm;

/** 青禾小馆（海桐广场）> opens the page of the shop. 已售（3件）> and 优惠券（未使用）> open others. */
const SHOP_OF_ORDER =
  /(?<=(?:^|\n)[ \t]{0,9})(?!.{0,8}(?:订单|发票|红包|优惠|配送|包装|餐具|会员|评价|展开|查看|全部|更多|地址|支付|服务))[\u4e00-\u9fa5A-Za-z·&]{2,16}[（(][\u4e00-\u9fa5A-Za-z·]{2,14}[）)](?=\s?[>›])/g;
const ORDER = /再来一单|配送费|打包费|包装费|外卖|骑[手士]/;

/**
 * 法定代表人李青禾, which stands without a colon on a licence, and 法定代责人（负责人）李青禾. Of a blurred name only the surname may be
 * left.
 */
const HOLDER =
  /(?<=(?:^|\s)(?:法定代.人|负\s?责\s?人|投\s?资\s?人|经\s?营\s?者|执行事务合伙人)(?:[（(]负责人[）)》])?\s{0,3})\p{Script=Han}{1,4}(?=\s|$)/gu;
const LICENCE = /营业执照|许可证|登记机关|发证机[关构]/;

/** 名称青禾商行, where nothing parts the label from the value */
const LABEL_IN_FRONT = /^(?:名\s*称|姓\s*名|住\s*所|类\s*型|登记机关)\s*[:：]?\s*(?=\p{Script=Han}{2})/u;
const NAMES_AND_PLACES: readonly string[] = ['name_cn', 'org_name', 'address'];

/** 45.20, ￥1,300.50 or 812. 5 alone in a line */
const SUM = /^[ \t|]*(?<sum>[￥¥]?\s?\d{1,3}(?:[,，]?\d{3}){0,4}[.．]\s?\d{1,8})[ \t|]*$/d;
/** 通用机打发票 as a title. Below it stand sums without a unit, which recognition reads apart from their headings. */
const RECEIPT =
  /^[^，。；\n]{0,20}(?:专用|普通|通用|定额|电子|机打|统一|收费)\s?(?:发\s?票|收\s?据|票\s?据)(?:\s|$)/m;
/** 单价⏎2.60, 停车服务费⏎7.15 */
const PRICE_ABOVE = /(?:单价|金额|价格|实收|[\u4e00-\u9fa5]{2}费)\s?(?:[（(]元[）)])?\s?[:：]?\s*$/;
/** 合计（大写）：伍百未拾叁, where recognition has misread a numeral or two */
const WRITTEN_SUM = /(?<=大\s?写\s?[）)]?\s?[:：]?\s{0,3})[\u4e00-\u9fa5]{3,20}(?![\u4e00-\u9fa5])/g;
const OF_WRITTEN_SUM = /[壹贰叁肆伍陆柒捌玖零拾佰仟百千万元圆角整]/g;
const LEAST_OF_WRITTEN_SUM = 3;

const ADDRESS_AND_TELEPHONE = /^\s*地址、电话\s*[:：].*?(?<number>\d[\d-]{6,19})\s*$/;
const SHORTEST_TELEPHONE = 7;
const SERIAL_NUMBER = /^[ \t]*(\d{1,3})[ \t]*$/;
/** 2021⏎05 beside the seal of the office that has issued the licence */
const MONTH = /^(?:19|20)\d\d\s+[01]?\d$/;
const LEAST_SERIAL_NUMBERS = 3;

/** ￥1,300. 50 as 1300.50 */
const plainValue = (sum: string) => sum.replace(/[^\d.．]/g, '').replace('．', '.');

interface Line extends TextSpan {
  text: string;
}

function linesOf(text: string): Line[] {
  let start = 0;
  return text.split('\n').map((line) => {
    const place = { text: line, start, end: start + line.length };
    start = place.end + 1;
    return place;
  });
}

function finding(type: string, text: string, position: TextSpan): PIIMatch {
  const original = text.slice(position.start, position.end);
  return { type, original, position, confidence: 0.9, meta: { source: 'screenshot_field' } };
}

function findNumbers(text: string): PIIMatch[] {
  const patterns = [LICENCE_NUMBER, LAND_NUMBER, ...(CERTIFICATE.test(text) ? [CERTIFICATE_NUMBER] : [])];
  return patterns.flatMap((pattern) =>
    [...text.matchAll(pattern)].map(({ 0: number, index }) =>
      finding('cert_no', text, { start: index, end: index + number.length }),
    ),
  );
}

function findHolders(text: string, found: MatchList): PIIMatch[] {
  if (!LICENCE.test(text)) return [];
  return [...text.matchAll(HOLDER)].flatMap(({ 0: name, index: start }) => {
    const position = { start, end: start + name.length };
    // 韭桐正: of a misread name no character may be left.
    const isNoWord = name.length === 3 && wordsOf(name).length === 3;
    const isName =
      (isNoWord || matchSurname(name, 'full')) &&
      !isDictionaryWord(name.length > 1 ? name : '') &&
      !fieldOfLabel(name);
    return isName && found.overlapping(position).length === 0 ? [finding('name_cn', text, position)] : [];
  });
}

function findShops(text: string, found: MatchList): PIIMatch[] {
  if (!ORDER.test(text)) return [];
  return [...text.matchAll(SHOP_OF_ORDER)].flatMap(({ 0: name, index: start }) => {
    const position = { start, end: start + name.length };
    return found.overlapping(position).length === 0 ? [finding('org_name', text, position)] : [];
  });
}

function findWrittenSums(text: string, matches: readonly PIIMatch[]): PIIMatch[] {
  return [...text.matchAll(WRITTEN_SUM)].flatMap(({ 0: sum, index: start }) => {
    const numerals = sum.match(OF_WRITTEN_SUM) ?? [];
    const position = { start, end: start + sum.length };
    const isKnown = matches.some(
      ({ type, position: known }) =>
        type === 'contract_amount' && known.start < position.end && known.end > position.start,
    );
    const isSum = numerals.length >= LEAST_OF_WRITTEN_SUM && /[壹贰叁肆伍陆柒捌玖]/.test(sum);
    return isSum && !isKnown ? [finding('contract_amount', text, position)] : [];
  });
}

/** The second value under 金额 says as much as the first, which its heading has shown to be a sum. */
function findSumsInColumns(
  text: string,
  lines: readonly Line[],
  found: MatchList,
  values: ReadonlySet<string>,
): PIIMatch[] {
  const sumOf = (line: Line) => SUM.exec(line.text)?.indices?.groups?.sum;
  const isKnown = ({ start, end }: Line) =>
    found.overlapping({ start, end }, 'contract_amount').some(({ position }) => position.end >= end - 1);
  const known = lines.map(isKnown);
  const isReceipt = RECEIPT.test(text);
  const sums: PIIMatch[] = [];
  const look = (at: number, above: boolean, below: boolean) => {
    const place = known[at] ? undefined : sumOf(lines[at]);
    if (!place) return;
    const value = plainValue(lines[at].text);
    // 1.00 before a sum may be a quantity.
    const isLarge = /^\d{2}/.test(value);
    const isPrinted = isReceipt && /\.\d{2}$/.test(value);
    if (!above && !(isLarge && (below || isPrinted || values.has(value)))) return;
    const { start } = lines[at];
    const position = { start: start + place[0], end: start + place[1] };
    if (found.overlapping(position).length > 0) return;
    known[at] = true;
    sums.push(finding('contract_amount', text, position));
  };
  const isBelowPrice = (at: number) => PRICE_ABOVE.test(lines[at - 1]?.text ?? '');
  for (let at = 0; at < lines.length; at++) look(at, known[at - 1] || isBelowPrice(at), known[at + 1]);
  return sums;
}

/** An invoice has one field for both, and no blank may part 1203室 from 01012345678. */
function findTelephones(text: string, lines: readonly Line[], found: MatchList): PIIMatch[] {
  return lines.flatMap((line) => {
    const number = ADDRESS_AND_TELEPHONE.exec(line.text)?.groups?.number;
    if (!number) return [];
    const end = line.start + line.text.trimEnd().length;
    const from = end - number.length;
    const covered = found.overlapping({ start: from, end }).map(({ position }) => position.end);
    const start = Math.max(from, ...covered);
    return end - start >= SHORTEST_TELEPHONE ? [finding('landline', text, { start, end })] : [];
  });
}

/** 1, 2, 3 below one another count the rows. The boxes of a voucher for the digits of a sum end with its cents. */
function serialNumbers(lines: readonly Line[]): ReadonlySet<number> {
  const starts = new Set<number>();
  const numberAt = (at: number) => Number(SERIAL_NUMBER.exec(lines[at]?.text ?? '')?.[1] ?? Number.NaN);
  for (let at = 0; at < lines.length; at++) {
    if (numberAt(at) !== 1) continue;
    let count = 1;
    while (numberAt(at + count) === count + 1) count++;
    if (count < LEAST_SERIAL_NUMBERS || numberAt(at + count) < 10) continue;
    for (const line of lines.slice(at, at + count)) starts.add(line.start + line.text.search(/\d/));
  }
  return starts;
}

/** Of the finished findings, since names are widened to where their words begin. */
export function behindLabel(text: string, match: PIIMatch): PIIMatch {
  const { type, position } = match;
  if (!NAMES_AND_PLACES.includes(type) || isForcedFinding(match)) return match;
  const label = LABEL_IN_FRONT.exec(text.slice(position.start, position.end))?.[0];
  if (!label || !match.original.startsWith(label)) return match;
  const original = match.original.slice(label.length);
  return { ...match, original, position: { ...position, start: position.start + label.length } };
}

/** `text` was read in a picture. */
export function withPrintedFields(text: string, matches: readonly PIIMatch[]): PIIMatch[] {
  const lines = linesOf(text);
  const isWhole = ({ position }: PIIMatch) =>
    !matches.some((match) => match.type === 'cert_no' && contains(match.position, position));
  const numbers = [...findNumbers(text).filter(isWhole), ...findWrittenSums(text, matches)];
  const serials = serialNumbers(lines);
  const isMisread = ({ type, original, position }: PIIMatch) =>
    type === 'contract_amount' && (serials.has(position.start) || MONTH.test(original));
  const others = matches.filter(
    (match) =>
      isForcedFinding(match) ||
      (!isMisread(match) && !numbers.some(({ position }) => contains(position, match.position))),
  );
  const found = new MatchList(text.length);
  for (const match of others) found.addMatch(match);
  const sums = others.filter(({ type }) => type === 'contract_amount');
  const values = new Set(sums.map(({ original }) => plainValue(original)));
  return [
    ...others,
    ...numbers,
    ...findHolders(text, found),
    ...findShops(text, found),
    ...findSumsInColumns(text, lines, found, values),
    ...findTelephones(text, lines, found),
  ];
}
