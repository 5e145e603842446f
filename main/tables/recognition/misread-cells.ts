// The engine reads a cell alone. Its column shows that 江西 is no person and the number of an order no bank card, and 云逸玫瑰金
// is a series of goods in one of its colours.

import { wordsOf } from '#main/entities/dictionary.ts';
import { matchSurname } from '#main/entities/people/surnames.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { PROVINCE_NAMES, REGIONS } from '#shared/entities/region-names.ts';
import { groupBy, pushToMultimap } from '#shared/group-by.ts';
import { isWantedByUser } from '#shared/user-rules/forced-finding.ts';
import { isValidUsccCheckCode } from './field-evidence.ts';
import { isCodeOfGoods } from './goods-codes.ts';
import { fieldLabelledBy, isSilent, NOTHING } from './header-fields.ts';
import { columnOf, type RecognitionChunk, spanAround } from './recognition-chunks.ts';
import type { RecognitionSpan } from './recognition-text.ts';

const PROVINCES: ReadonlySet<string> = new Set(PROVINCE_NAMES);
/** 北方, 华东 */
const DIRECTION = /^(?:[东南西北]方|[东西][南北]|华[东南西北中])$/;
const isRegion = (text: string) => PROVINCES.has(text) || DIRECTION.test(text);
/** Somebody may be called 江苏 or 宁夏, but hardly two in one column. */
const FEWEST_REGIONS = 2;
/** 丽江, 青州机场, 三亚办: where flights, goods and staff go to; but firms are called 青岛云舟. */
const isPlaceName = (text: string) =>
  REGIONS.has(text.trim().replace(/(?:[省市城]|机场|办(?:事处)?|[一二三四五六七八九]?部)$/, ''));
const FEWEST_PLACES = 3;
/** As Chinese banks begin them, today and before; the check digit alone fits every tenth number by chance. */
const BANK_CARD = /^(?:62\d{14,17}|(?:4033|4367|4563|6013|9558|9559)\d{15})$/;
/** Orders may be numbered so too, but then the check digit fits few of their column. */
const CREDIT_CARD = /^(?:4\d|5[1-5]|35)\d{14}$/;
const LONG_NUMBER = /^\s*\d{12,}\s*$/;
const NUMBER_BEHIND = /\p{Script=Han}\d{12,}\s*$/u;
/** 账号4405…, 转建行6222…, 退至1100… */
const ACCOUNT_BEFORE =
  /(?:[账帐卡][号户]?|户|[银支分建工农中交商]行|信用社|[转付退汇存][入出到至]|至)[：:\s]*$/;
/** XK60518291350268, the number of a device; but CNY6222…, NRA4405… */
const SERIAL = /^\s*(?!CNY|RMB|USD|HKD|EUR|NRA|OSA|FT[EINU])[A-Z]{1,3}\d{10,}\s*$/;
const HAN = /\p{Script=Han}/u;

/** Of 云逸玫瑰金 the model may leave out the last character. */
const IN_COLOUR = /^\p{Script=Han}{3,7}[金银灰白黑红蓝绿](?!\p{Script=Han})/u;

const NUMBERS_LIKE_BARCODES = ['bank_card', 'phone', 'cert_no'];
const BARCODE = /^\s*\d{12,13}\s*$/;
/** The last digit fits every tenth number by chance, but not all of a column. */
const FEWEST_BARCODES = 4;

const NUMBERS_LIKE_ORDERS = ['uscc', 'case_number'];
/** 212345678901234567 under 订单号, which no check character proves to be a firm's. */
const isOrderLikeCode = ({ original }: PIIMatch, { field, isUnderHeader }: RecognitionSpan): boolean =>
  isUnderHeader &&
  field === NOTHING &&
  /^\d+$/.test(original.trim()) &&
  !isValidUsccCheckCode(original.trim());

/** The 202009016 of 青舟202009016 among 江晓舟20200907 and 卢明20200918: a day with one digit too many */
const MISTYPED_DAY = /^20\d\d(?:0[1-9]|1[0-2])\d{3}$/;
const DAY_BEHIND = /\p{Script=Han}\s?20\d\d(?:0[1-9]|1[0-2])(?:0[1-9]|[12]\d|3[01])(?!\d)/u;
const FEWEST_DAYS = 3;

/** 80块*12 under 规格 counts pieces, but 80块 alone may be a price. */
const PIECES = /^\d+\s?块\s?[*×xX]\s?\d/;
const OF_SIZES = /规格|包装/;

const NAMES = ['name_cn', 'org_name'];
/** 海州天山红 under 供应商 is a firm. */
const PARTIES: readonly (string | undefined)[] = ['姓名', '当事人', '机构名称'];

/** Colours are called after things: 玫瑰金, 星空灰. But 白金 is a word of its own. */
function isInColour(text: string, { start, end }: PIIMatch['position']): boolean {
  const found = IN_COLOUR.exec(text.slice(start, end + 2))?.[0] ?? '';
  if (found.length < end - start) return false;
  const [thing, colour] = wordsOf(found).slice(-2);
  return thing?.word.length > 1 && colour?.word.length === 1;
}

/** Last of all: until then they show that the name before them is no whole cell. */
export function withoutMistypedDays({ spans }: RecognitionChunk, findings: readonly PIIMatch[]): PIIMatch[] {
  const mayBeDay = (match: PIIMatch) =>
    match.type === 'cert_no' && MISTYPED_DAY.test(match.original) && !isWantedByUser(match);
  if (!findings.some(mayBeDay)) return [...findings];
  const days = groupBy(
    spans.filter(({ value }) => DAY_BEHIND.test(value)),
    ({ cellRef }) => columnOf(cellRef),
  );
  return findings.filter((match) => {
    const span = mayBeDay(match) ? spanAround(spans, match.position) : undefined;
    return (
      !span ||
      !HAN.test(span.value) ||
      !isSilent(span.field ?? NOTHING) ||
      (days.get(columnOf(span.cellRef))?.length ?? 0) < FEWEST_DAYS
    );
  });
}

export function withoutMisread({ text, spans }: RecognitionChunk, findings: readonly PIIMatch[]): PIIMatch[] {
  const regions = new Map<string, Set<string>>();
  const others = new Map<string, string[]>();
  for (const span of spans) {
    const value = span.value.trim();
    const column = columnOf(span.cellRef);
    if (isRegion(value)) regions.set(column, (regions.get(column) ?? new Set<string>()).add(value));
    else if (span.isUnderHeader && HAN.test(value)) pushToMultimap(others, column, value);
  }
  const holdsPlaces = (column: string) => {
    const texts = [...new Set([...(others.get(column) ?? []), ...(regions.get(column) ?? [])])];
    const places = texts.filter(isPlaceName).length;
    return places >= FEWEST_PLACES && 2 * places > texts.length;
  };
  const ofPlaces = new Map<string, boolean>();
  const isAmongPlaces = ({ original }: PIIMatch, { cellRef, field, value }: RecognitionSpan) => {
    if (PARTIES.includes(field) || original.trim() !== value.trim() || !isPlaceName(original)) return false;
    const column = columnOf(cellRef);
    if (!ofPlaces.has(column)) ofPlaces.set(column, holdsPlaces(column));
    return ofPlaces.get(column) === true;
  };
  const cards = new Set(
    findings.flatMap(({ type, position }) => (type === 'bank_card' ? spanAround(spans, position) : [])),
  );
  /** Of the cells of a column that are written so: how many there are, and how many were found to be cards. */
  const countsOf = (form: RegExp) => {
    const written = cards.size > 0 ? spans.filter(({ value }) => form.test(value)) : [];
    const counts = new Map<string, { cells: number; found: number }>();
    for (const [column, inColumn] of groupBy(written, ({ cellRef }) => columnOf(cellRef)))
      counts.set(column, {
        cells: inColumn.length,
        found: inColumn.filter((span) => cards.has(span)).length,
      });
    return ({ cellRef }: RecognitionSpan) => counts.get(columnOf(cellRef)) ?? { cells: 0, found: 0 };
  };
  const inNumbers = countsOf(LONG_NUMBER);
  const inTexts = countsOf(NUMBER_BEHIND);
  const inSerials = countsOf(SERIAL);
  const isCard = (digits: string, span: RecognitionSpan) => {
    const { cells, found } = inNumbers(span);
    return BANK_CARD.test(digits) || (CREDIT_CARD.test(digits) && 2 * found > cells);
  };
  // 云舟0700301815204006 stands among other numbers of contracts, of which the check digit fits a few.
  const areCardsInTexts = (span: RecognitionSpan) => {
    const { cells, found } = inTexts(span);
    return 2 * found > cells || cells < 3;
  };
  const isLabelled = ({ position }: PIIMatch, { start }: RecognitionSpan) =>
    !isSilent(fieldLabelledBy(text.slice(start, position.start)) ?? NOTHING);
  const isOrderNumber = ({ original, position, meta }: PIIMatch, span: RecognitionSpan) =>
    span.isUnderHeader &&
    span.field === NOTHING &&
    !ACCOUNT_BEFORE.test(text.slice(span.start, position.start)) &&
    !(HAN.test(span.value) && areCardsInTexts(span)) &&
    !meta?.occurrenceCompletion &&
    !isCard(original.replace(/[\s-]/g, ''), span);
  // Of a column of them the check digit fits a few.
  const isSerial = (span: RecognitionSpan) => {
    const { cells, found } = inSerials(span);
    return !span.field && SERIAL.test(span.value) && 2 * found < cells;
  };
  const holdsRegions = (span: RecognitionSpan) => {
    const found = regions.get(columnOf(span.cellRef))?.size ?? 0;
    // A long list of people may hold two of them.
    return (
      found >= FEWEST_REGIONS &&
      (span.field !== '姓名' || found > (others.get(columnOf(span.cellRef))?.length ?? 0))
    );
  };
  // 江苏南京专卖店
  const goesOn = ({ end }: PIIMatch['position'], span: RecognitionSpan) =>
    span.field !== '姓名' && end < span.end && HAN.test(text[end]);
  const isPlace = ({ original, position }: PIIMatch, span: RecognitionSpan) =>
    isRegion(original.trim()) &&
    (!matchSurname(original.trim(), 'full') || goesOn(position, span) || holdsRegions(span));
  const holdsBarcodes = new Map<string, boolean>();
  const isOnGoods = ({ type }: PIIMatch, { cellRef, field, value }: RecognitionSpan) => {
    // Cards of members and readers have bar codes, too.
    if (!NUMBERS_LIKE_BARCODES.includes(type) || (field && !isSilent(field)) || !BARCODE.test(value))
      return false;
    const column = columnOf(cellRef);
    if (!holdsBarcodes.has(column)) {
      const alike = spans.filter((span) => columnOf(span.cellRef) === column && BARCODE.test(span.value));
      const numbers = new Set(alike.map((span) => span.value.trim()));
      holdsBarcodes.set(column, numbers.size >= FEWEST_BARCODES && [...numbers].every(isCodeOfGoods));
    }
    return holdsBarcodes.get(column) === true;
  };
  const isMisread = (match: PIIMatch, span: RecognitionSpan): boolean => {
    if (isOnGoods(match, span)) return true;
    if (match.type === 'contract_amount')
      return OF_SIZES.test(span.heading ?? '') && PIECES.test(text.slice(match.position.start, span.end));
    if (NUMBERS_LIKE_ORDERS.includes(match.type))
      return isOrderLikeCode(match, span) && !isLabelled(match, span);
    if (match.type === 'bank_card')
      return (isOrderNumber(match, span) && !isLabelled(match, span)) || isSerial(span);
    if (NAMES.includes(match.type) && isAmongPlaces(match, span)) return true;
    if (match.type === 'org_name') return !PARTIES.includes(span.field) && isInColour(text, match.position);
    return match.type === 'name_cn' && isPlace(match, span);
  };
  return findings.filter((match) => {
    const span = match.position && spanAround(spans, match.position);
    return !span || isWantedByUser(match) || !isMisread(match, span);
  });
}
