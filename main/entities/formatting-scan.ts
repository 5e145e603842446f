import { normalizeEntityType } from '#shared/entities/entity-type.ts';
import { normalizeEntityIdentityText } from '#shared/entities/identity-text.ts';
import { isAmountOccurrence } from '#shared/entities/occurrence-boundaries.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { firstPassing } from '#shared/first-passing.ts';
import { findPatternMatches } from '#shared/literal-finder.ts';
import { doAtOnce, type LongWork } from '#shared/long-work.ts';
import { detectEnglishPersonalData, joinsOtherNumbers } from './fields/english-personal-data.ts';
import { contains } from './matches/match-list.ts';
import { isIdentifier } from './matches/part-of-other.ts';
import { withoutLoneGuesses } from './matches/sure-finding.ts';
import { LABEL_DIRECTLY_BEFORE, lengthBeforeSum } from './must-redact/account-rules.ts';
import { runsIntoNewLine } from './must-redact/across-lines.ts';
import { normalizeOcrDigits } from './must-redact/characters.ts';
import { isWrittenAsMobile } from './must-redact/identity-rules.ts';
import { mustRedactWork } from './must-redact/must-redact.ts';
import type { MustRedactOptions } from './must-redact/options.ts';
import { pageStartTest } from './must-redact/page-starts.ts';
import { repeatedNameTest } from './people/word-names.ts';

// Typesetting and recognition break identifiers with spaces, full-width forms and line ends. Detectors
// therefore run a second time on a text without these, and what they find is mapped back.

export interface FormattingScan {
  text: string;
  changed: boolean;
  /** From these places of `text` on, the input text is so many units ahead. Most units need no entry of their own. */
  drifts: { places: number[]; ahead: number[] };
  /** The line ends that stand for page starts, and for nothing in the input text. */
  pageBreaks: ReadonlySet<number>;
}

const LINE_BREAK = /[\r\n\t\f\v\u2028\u2029]/;
/** Breaks that no value runs across: between table cells, pages and paragraphs. */
const HARD_BREAK = /[\t\f\v\u2028\u2029]/;
/** With the blanks at the end of the upper line, and the indent of the lower one. */
const LINE_END = /[ \u00a0\u3000]*[\r\n]+[ \u00a0\u3000]*/g;
const WIDE_GAP = /[ \u00a0\u202f\u3000\u200b\ufeff]{4}|\d\u3000{2,3}\d/;
const CONTEXT_LENGTH = 20;

const LINE_FEED = 0x0a;
/** Stands for a character that the scan leaves out. */
const NOTHING = -1;
/** What each character other than the plain ones becomes, worked out once. */
const SCANNED_UNITS = new Map<number, number>();

function scanUnit(code: number): number {
  let scanned = SCANNED_UNITS.get(code);
  if (scanned === undefined) {
    const unit = String.fromCharCode(code);
    const written = LINE_BREAK.test(unit) ? '\n' : normalizeEntityIdentityText(unit);
    scanned = written ? written.charCodeAt(0) : NOTHING;
    SCANNED_UNITS.set(code, scanned);
  }
  return scanned;
}

function isPlain(code: number): boolean {
  return (code > 0x20 && code < 0x7f) || (code >= 0x4e00 && code <= 0x9fff);
}

/**
 * 护照号【EJ4720815】, 微信号：[lin_mei88]: a template leaves its brackets around what was filled in. They stay around a year, the text of
 * a link and a sum before its unit.
 */
const FILLED_BRACKETS =
  /[[【](?<=[\u4e00-\u9fff][：:]?\s?[[【])(?!(?:19|20)\d{2}[\]】])[\w@.+-]{4,40}[\]】](?![\w([【]|[万亿]?元)/g;

function bracketsOfTemplates(text: string): ReadonlySet<number> {
  const places = [...text.matchAll(FILLED_BRACKETS)];
  return new Set(places.flatMap(({ index, 0: value }) => [index, index + value.length - 1]));
}

/** How much of the scan is written at a time. */
const UNITS_AT_ONCE = 0x4000;

export function buildFormattingScan(
  text: string,
  options: Pick<MustRedactOptions, 'pageStarts'> = {},
): FormattingScan {
  const pageStarts = new Set(options.pageStarts);
  const pageBreaks = new Set<number>();
  const brackets = bracketsOfTemplates(text);
  const drifts: FormattingScan['drifts'] = { places: [], ahead: [] };
  const units = new Uint16Array(Math.min(UNITS_AT_ONCE, text.length + pageStarts.size));
  let scanned = '';
  let length = 0;
  let filled = 0;
  let ahead = 0;
  const write = () => {
    scanned += Buffer.from(units.buffer, 0, filled * units.BYTES_PER_ELEMENT).toString('utf16le');
    filled = 0;
  };
  const emit = (unit: number, start: number) => {
    if (filled === units.length) write();
    units[filled++] = unit;
    if (start - length !== ahead) {
      ahead = start - length;
      drifts.places.push(length);
      drifts.ahead.push(ahead);
    }
    length++;
  };
  for (let index = 0; index < text.length; index++) {
    if (index > 0 && pageStarts.has(index)) {
      pageBreaks.add(length);
      emit(LINE_FEED, index);
    }
    const code = text.charCodeAt(index);
    const unit = brackets.has(index) ? NOTHING : isPlain(code) ? code : scanUnit(code);
    if (unit !== NOTHING) emit(unit, index);
  }
  write();
  return { text: scanned, changed: scanned !== text, drifts, pageBreaks };
}

function isSpanOf(text: string, { start, end }: TextSpan): boolean {
  return Number.isInteger(start) && Number.isInteger(end) && start >= 0 && start < end && end <= text.length;
}

function inputStart({ drifts }: FormattingScan, place: number): number {
  const last = firstPassing(drifts.places.length, (index) => drifts.places[index] > place) - 1;
  return place + (drifts.ahead[last] ?? 0);
}

/** Where a stretch of the scan stands in the input text. */
export function inputSpan(scan: FormattingScan, { start, end }: TextSpan): TextSpan {
  const last = end - 1;
  return {
    start: inputStart(scan, start),
    end: inputStart(scan, last) + (scan.pageBreaks.has(last) ? 0 : 1),
  };
}

// https://example.com/about，APP; https://example.com for details; anna@example.com. Regards, Anna
const BEHIND_INTERNET_ADDRESS = /[，；！（].*$|(?<=[./]\w{1,40})[.,;]? [A-Za-z]{2,20}(?![\w@.-]).*$/;
// 2021/3/8 www.example.com/a, www.example.com/a 1/1: the date and the page number at the edge of a printed web page
const BEFORE_WEB_ADDRESS = /^[\d+(][\d()/.:-]{0,20} (?=https?:|www\.)/i;
const BEHIND_WEB_ADDRESS = /(?<=\w)(?: \d{1,4}|\s{1,4}\d{1,3}\/\d{1,3})$/;
// write to anna@example.com; in a row of a table 20231234 12345678 anna@example.com, +86 139 1234 5678 anna@example.com
const BEFORE_EMAIL =
  /^(?:(?:[A-Za-z]{2,20}[.,]? ){1,30}(?=[\w.%+-]{2,64}@)|(?:(?:\d{7,20}|0\d{2,3}-\d{7,8}|(?:\+?86[ -]?)?1[3-9]\d[ -]?\d{4}[ -]?\d{4})\s{1,4}){1,4}(?=[\w.%+-]{5,64}@))/;

/** The scan has no blanks and only narrow marks, so that an internet address runs into the sentence around it. */
function withoutSentence(text: string, type: string, span: TextSpan): TextSpan {
  if (type !== 'email' && type !== 'website_url') return span;
  const value = text.slice(span.start, span.end);
  if (type === 'website_url') {
    const lead = BEFORE_WEB_ADDRESS.exec(value)?.[0].length ?? 0;
    const rest = BEHIND_WEB_ADDRESS.exec(value)?.[0].length ?? 0;
    if (lead + rest > 0) return { start: span.start + lead, end: span.end - rest };
  }
  const host = value.slice(value.indexOf('@') + 1);
  return {
    start: span.start + (BEFORE_EMAIL.exec(value)?.[0].length ?? 0),
    end: span.end - (BEHIND_INTERNET_ADDRESS.exec(host)?.[0].length ?? 0),
  };
}

/** 13⏎82⏎15⏎67 10 11 12, in a drawing; but a form may have a gap behind each digit. */
const SMALL_FIGURES = /^(?=.*\d\d)\d{1,2}(?:\D+\d{1,2}){4,}$/s;

/** 5219. 45 31. 28 5250 of 5219. 45 31. 28 5250. 73: sums side by side, which have two digits behind their points */
const SUMS = /\d[.．] ?\d\d[ \u00a0\u3000]/;

/** 21 2180300456: a row of a list and the number of its student, too short for a card */
const SERIAL_AND_NUMBER = /^\d{1,3}[ \t\u3000]{1,8}\d{8,11}$/;
/** Elsewhere it is an account: 转入 12 3456789012 */
const BEGINS_ROW = /(?:^|[\n|｜])[ \t\u3000]*$/;

const beginsRow = (before: string): boolean => BEGINS_ROW.test(before) && !LABEL_DIRECTLY_BEFORE.test(before);

/** Whether neighbouring figures make up a number only because the scan left out what stands between them. */
function joinsFigures(text: string, { type, meta }: PIIMatch, original: string, start: number): boolean {
  if (type === 'bank_card')
    return (
      SMALL_FIGURES.test(original) ||
      SUMS.test(original) ||
      (SERIAL_AND_NUMBER.test(original) && beginsRow(text.slice(Math.max(0, start - CONTEXT_LENGTH), start)))
    );
  // 12450H 16G 512G MX550: a credit code has six digits for its region.
  if (meta?.ruleId === 'uscc') {
    // 2030011999 20304050: the numbers of a student in two columns
    const isRow = /^\d{7,11} \d{7,11}$/.test(original);
    if (isRow) return !/[码号][:：为是\s]{0,3}$/.test(text.slice(Math.max(0, start - 4), start));
    return / /.test(original) && !/^..\d{6}/.test(original.replaceAll(' ', ''));
  }
  return type === 'mobile' && original.startsWith('1') && !isWrittenAsMobile(text, original, start);
}

/** 0571-8812345 1,200: the sum beside a telephone, whose local number may have one digit more */
const BEGINS_SUM = /\d{7}[ \u00a0\u3000]+\d$/;
const REST_OF_SUM = /^[,，]\d{3}(?!\d)/;

/** 6228480824628194824 3,200.00: without the blank, the sum in the next cell lends its first digits to the account. */
function withoutSum(text: string, { type }: PIIMatch, { start, end }: TextSpan): TextSpan {
  return type === 'bank_card'
    ? { start, end: start + lengthBeforeSum(text, { start, end }) }
    : { start, end };
}

type Projection = (match: PIIMatch) => PIIMatch | undefined;

function projection(text: string, scan: FormattingScan, options: MustRedactOptions): Projection {
  const crossesPage = pageStartTest(options.pageStarts);
  return (match) => {
    if (!isSpanOf(scan.text, match.position)) return undefined;
    const scanned = scan.text.slice(match.position.start, match.position.end);
    if (scanned.includes('\n') && !match.meta?.acrossLines) return undefined;
    if (normalizeEntityIdentityText(scanned) !== normalizeEntityIdentityText(match.original)) {
      return undefined;
    }
    const { start, end } = withoutSum(
      text,
      match,
      withoutSentence(text, match.type, inputSpan(scan, match.position)),
    );
    const original = text.slice(start, end);
    // 12.50　15,000.00: two columns that the scan ran together
    if (/\d/.test(original[0] ?? '') && /\d[.]?$/.test(text.slice(Math.max(0, start - 2), start)))
      return undefined;
    // 8号楼301 0553-3916628; a mobile number may have a gap behind its first digit, but not where the row has its own.
    const mayJoin =
      match.type === 'landline' || (match.type === 'mobile' && /^$|\n/.test(text.charAt(start - 1)));
    if (mayJoin && joinsOtherNumbers(original)) return undefined;
    if (match.type === 'landline' && BEGINS_SUM.test(original) && REST_OF_SUM.test(text.slice(end, end + 5)))
      return undefined;
    if (joinsFigures(text, match, original, start)) return undefined;
    if (HARD_BREAK.test(original) || WIDE_GAP.test(original.replace(LINE_END, '')) || crossesPage(start, end))
      return undefined;
    if (options.canJoinStructuredValue && !options.canJoinStructuredValue(start, end)) return undefined;
    if (match.meta?.acrossLines && runsIntoNewLine(text, match, { start, end })) return undefined;
    return {
      ...match,
      original,
      position: { start, end },
      context: text.slice(Math.max(0, start - CONTEXT_LENGTH), end + CONTEXT_LENGTH),
      meta: { ...match.meta, formattingNormalized: true },
    };
  };
}

/** Moves a match found on the scan to the input text; nothing when no value can stand there. */
export function projectFormattingMatch(
  text: string,
  scan: FormattingScan,
  match: PIIMatch,
  options: MustRedactOptions = {},
): PIIMatch | undefined {
  return projection(text, scan, options)(match);
}

// ---- Merging

/** Any of them may be written like a phone or an account. */
const BARE_NUMBER_TYPES: readonly string[] = ['phone', 'bank_card', 'wechat_id'];

interface Item {
  match: PIIMatch;
  type: string;
  isScan: boolean;
  isDropped: boolean;
}

function toItem(match: PIIMatch, isScan: boolean): Item {
  return { match, type: normalizeEntityType(match.type), isScan, isDropped: false };
}

function lengthOf({ start, end }: TextSpan): number {
  return end - start;
}

/** A longer find of the same type replaces a part of itself, and a document number the phone seen inside it. */
function dominates(a: Item, b: Item): boolean {
  if (!contains(a.match.position, b.match.position)) return false;
  if (a.type === b.type) return lengthOf(a.match.position) > lengthOf(b.match.position);
  if (a.type === 'email' && b.type === 'website_url') return true;
  // What a line end leaves of an account may look like a phone.
  if (a.match.meta?.acrossLines && a.type === 'bank_card' && b.type === 'phone') return true;
  // The label may have made a number of its own of the first half.
  if (a.type === 'id_card' && b.type === 'cert_no') return true;
  if (b.type !== 'phone' && b.type !== 'bank_card') return false;
  return isIdentifier(a.type) && !BARE_NUMBER_TYPES.includes(a.type);
}

/** Keeps what passes a test, in the list itself: the sweeps below do this at every find. */
function retain<T>(items: T[], passes: (item: T) => boolean): void {
  let kept = 0;
  for (const item of items) if (passes(item)) items[kept++] = item;
  items.length = kept;
}

function hasSameSpan(a: PIIMatch, b: PIIMatch): boolean {
  return a.position.start === b.position.start && a.position.end === b.position.end;
}

/**
 * Takes out what the scan shows across the edge of a find of the input text. This comes before the merge, in
 * which such an item could push out other finds and then go itself.
 */
function withoutContested(items: readonly Item[]): Item[] {
  const contested = new Set<Item>();
  const active: Item[] = [];
  for (const item of items) {
    retain(active, (other) => other.match.position.end > item.match.position.start);
    for (const other of active) {
      if (other.isScan === item.isScan) continue;
      const [fromScan, fromInput] = item.isScan ? [item, other] : [other, item];
      if (!dominates(fromScan, fromInput)) contested.add(fromScan);
    }
    active.push(item);
  }
  return items.filter((item) => !contested.has(item));
}

/** Merges what was found on the input text with what was found on its scan; the input wins unless it is dominated. */
export function mergeFormattingMatches(
  fromInput: readonly PIIMatch[],
  fromScan: readonly PIIMatch[],
): PIIMatch[] {
  const items = [
    ...fromInput.map((match) => toItem(match, false)),
    ...fromScan.map((match) => toItem(match, true)),
  ].sort(
    (a, b) =>
      a.match.position.start - b.match.position.start ||
      Number(a.isScan) - Number(b.isScan) ||
      b.match.position.end - a.match.position.end,
  );
  const accepted: Item[] = [];
  const active: Item[] = [];
  for (const item of fromScan.length > 0 ? withoutContested(items) : items) {
    retain(active, (other) => !other.isDropped && other.match.position.end > item.match.position.start);
    const isCovered = active.some(
      (other) => (other.type === item.type && hasSameSpan(other.match, item.match)) || dominates(other, item),
    );
    const isFree = !item.isScan || active.every((other) => dominates(item, other));
    if (isCovered || !isFree) continue;
    for (const other of active) if (dominates(item, other)) other.isDropped = true;
    accepted.push(item);
    active.push(item);
  }
  return accepted.filter((item) => !item.isDropped).map((item) => item.match);
}

/** Runs a detector on the scan of a text and merges what it finds there into the given matches. */
export function* supplementFormattingWork(
  text: string,
  matches: PIIMatch[],
  detect: (text: string, options: MustRedactOptions) => LongWork<PIIMatch[]>,
  options: MustRedactOptions,
): LongWork<PIIMatch[]> {
  const scan = buildFormattingScan(text, options);
  if (!scan.changed) return matches;
  const crossesPage = pageStartTest(options.pageStarts);
  const canJoinStructuredValue = (scanStart: number, scanEnd: number): boolean => {
    const span = { start: scanStart, end: scanEnd };
    if (!isSpanOf(scan.text, span)) return false;
    const { start, end } = inputSpan(scan, span);
    if (HARD_BREAK.test(text.slice(start, end)) || crossesPage(start, end)) return false;
    return options.canJoinStructuredValue?.(start, end) ?? true;
  };
  const scanOptions: MustRedactOptions = { ...options, canJoinStructuredValue };
  // In the scan a page start is a line break like any other.
  delete scanOptions.pageStarts;
  const project = projection(text, scan, options);
  yield;
  const found = yield* detect(scan.text, scanOptions);
  const isRepeated = repetitionTest(scan, matches);
  return mergeFormattingMatches(
    matches,
    found.flatMap((match) => (isRepeated(match) ? [] : (project(match) ?? []))),
  );
}

/**
 * Tells whether the input text showed a find of the scan as well. Nearly all are such, and the merge would drop
 * them: without this each would first be copied to its place in the input. Both lists are read side by side, in
 * the order of the text; what stands out of order is left to the merge.
 */
function repetitionTest(scan: FormattingScan, matches: readonly PIIMatch[]): (match: PIIMatch) => boolean {
  let next = 0;
  return ({ type, position }) => {
    if (!isSpanOf(scan.text, position)) return false;
    const { start, end } = inputSpan(scan, position);
    while (next < matches.length && matches[next].position.start < start) next++;
    const twin = matches[next];
    return (
      twin?.position.start === start &&
      twin.position.end === end &&
      normalizeEntityType(twin.type) === normalizeEntityType(type)
    );
  };
}

// ---- The structured pass

const NUMBER_TYPES = new Set<string>(['phone', 'bank_card', 'id_card', 'uscc']);
const LABEL_DISTANCE = 40;
const MOBILE_DIGITS = /^(?:(?:00)?86)?1[3-9]\d{9}$/; // 8613800138000
// +852 2868 3917; +12 500 000 is a quantity.
const FOREIGN_NUMBER = /^\+(?!86)(?:\D*\d){10}/;
const PHONE_LABEL =
  /(?:电话|手机|传真|電話|手機|傳真|热线|联系方式|号码|\btel|phone|\bmobile|\bfax)(?:号码|号)?[.：:为是\s]{0,4}$/i; // Tel.:
/** TEL021-55556666, li@example.com021-55556666 */
export const CALLED_BEFORE =
  /(?:(?<![a-z])(?:tel|(?:tele)?phone|mob(?:ile)?|cell|hp|fax|qq|wechat|whatsapp|contact)|(?:电话|手机|联系方式)[^\d\n]{0,6}|@[\w.-]{1,40}\.[a-z]{2,4})$/i;
const NEXT_LABEL = /^(?:e-?mail|fax|tel|phone|mob|ext|web|www\.|https?:|qq|wechat|addr?)/i;
/** ABC_021-55556666 is the number of a part. In 李娜_021-55556666_20240501 and on the lines of a form, the marks only part. */
const CODE_BEFORE = /[A-Za-z](?:\w*_)?$/;
const CODE_BEHIND = /^_*[A-Za-z]/;

function isStructuredValue(text: string, match: PIIMatch): boolean {
  const { start, end } = match.position;
  if (HARD_BREAK.test(match.original)) return false;
  const isNumber = NUMBER_TYPES.has(normalizeEntityType(match.type));
  if (isNumber && /[\r\n]/.test(match.original) && !match.meta.acrossLines) return false;
  if (match.type === 'mobile') {
    const isLabelled = () => PHONE_LABEL.test(text.slice(Math.max(0, start - LABEL_DISTANCE), start));
    if (FOREIGN_NUMBER.test(match.original) || (/^\+(?!86)/.test(match.original) && isLabelled()))
      return true;
    return MOBILE_DIGITS.test(normalizeOcrDigits(match.original).replace(/\D/g, ''));
  }
  if (match.type === 'landline') {
    // Fax+86-21-6512-3456, 0571-86543210E-mail
    const before = text.slice(Math.max(0, start - LABEL_DISTANCE), start);
    const behind = text.slice(end, end + 8);
    const isApart = !CODE_BEFORE.test(before) || PHONE_LABEL.test(before) || CALLED_BEFORE.test(before);
    return isApart && (!CODE_BEHIND.test(behind) || NEXT_LABEL.test(behind));
  }
  return true;
}

/** Two finds that share more than this part of the shorter one are one value. */
const SAME_VALUE = 0.7;

function overlapShare(a: TextSpan, b: TextSpan): number {
  const shared = Math.min(a.end, b.end) - Math.max(a.start, b.start);
  return shared / Math.max(1, Math.min(lengthOf(a), lengthOf(b)));
}

function isBetter(match: PIIMatch, kept: PIIMatch): boolean {
  if (dominates(toItem(match, true), toItem(kept, false))) return true;
  return match.type === kept.type && hasSameSpan(match, kept) && match.confidence > kept.confidence;
}

/** Who receives the post at an address, and his number, are no part of it. */
function areApart(a: PIIMatch, b: PIIMatch): boolean {
  return (a.type === 'address') !== (b.type === 'address') && !hasSameSpan(a, b);
}

function dropRepeatedValues(matches: PIIMatch[]): PIIMatch[] {
  const kept: PIIMatch[] = [];
  const open: number[] = [];
  for (const match of matches.sort((a, b) => a.position.start - b.position.start)) {
    retain(open, (index) => kept[index].position.end > match.position.start);
    const same = open.find((index) => {
      const other = kept[index];
      return !areApart(match, other) && overlapShare(other.position, match.position) > SAME_VALUE;
    });
    if (same === undefined) open.push(kept.push(match) - 1);
    else if (isBetter(match, kept[same])) kept[same] = match;
  }
  return kept;
}

function* structuredScanWork(text: string, options: MustRedactOptions): LongWork<PIIMatch[]> {
  const found = [...(yield* mustRedactWork(text, options)), ...detectEnglishPersonalData(text)];
  yield;
  return dropRepeatedValues(found.filter((match) => isStructuredValue(text, match)));
}

export function detectStructuredPiiMatches(text: string, options: MustRedactOptions = {}): PIIMatch[] {
  return doAtOnce(structuredPiiWork(text, options));
}

export function* structuredPiiWork(text: string, options: MustRedactOptions): LongWork<PIIMatch[]> {
  const found = yield* structuredScanWork(text, options);
  yield;
  return yield* supplementFormattingWork(text, found, structuredScanWork, options);
}

// ---- Recognised subjects in another formatting

const SUBJECT_LENGTH = { min: 2, max: 160 };
const SUBJECT_CONFIDENCE = 0.85;
const ORGANISATION_END = /(?:公司|银行|事务所|中心|研究院|研究所|医院|学校|大学|学院|合作社|合伙企业)$/;
const PHONE_TEXT = /^\+?[\d()-]{7,24}$/;
const WORD = /\w/;

interface Subject {
  match: PIIMatch;
  identity: string;
}

function collectSubjects(text: string, matches: readonly PIIMatch[]): Map<string, Subject[]> {
  const best = new Map<string, Subject>();
  for (const match of matches) {
    const type = normalizeEntityType(match.type);
    const { start, end } = match.position;
    if (type === 'face' || type === 'seal' || !(match.confidence >= SUBJECT_CONFIDENCE)) continue;
    if (!match.original || match.original !== text.slice(start, end)) continue;
    const identity = normalizeEntityIdentityText(match.original);
    if (identity.length < SUBJECT_LENGTH.min || identity.length > SUBJECT_LENGTH.max) continue;
    // 王小明1234: four digits behind a name say nothing elsewhere.
    if (type === 'cert_no' && identity.length < 5) continue;
    if (type === 'org_name' && !ORGANISATION_END.test(identity)) continue;
    if (type === 'phone' && !PHONE_TEXT.test(identity)) continue;
    const key = `${type}:${identity}`;
    const known = best.get(key);
    if (!known || match.confidence > known.match.confidence) best.set(key, { match, identity });
  }
  const byText = new Map<string, Subject[]>();
  for (const subject of best.values()) {
    const subjects = byText.get(subject.identity);
    if (subjects) subjects.push(subject);
    else byText.set(subject.identity, [subject]);
  }
  return byText;
}

function cutsWord(text: string, { start, end }: TextSpan): boolean {
  const cutsBefore = WORD.test(text.charAt(start)) && WORD.test(text.charAt(start - 1));
  return cutsBefore || (WORD.test(text.charAt(end - 1)) && WORD.test(text.charAt(end)));
}

function toVariant(seed: PIIMatch, projected: PIIMatch, pageNumber: number | undefined): PIIMatch {
  // The seed's boxes show where the seed stands, not its variant.
  const { bbox: _metaBox, bboxes: _metaBoxes, ...meta } = seed.meta ?? {};
  const { bbox: _box, bboxes: _boxes, ...match } = projected;
  return {
    ...match,
    pageNumber,
    meta: {
      ...meta,
      source: 'formatting_consistency_variant',
      formattingSeedSource: seed.meta?.source,
      formattingNormalized: true,
      formattingSubjectVariant: true,
    },
  };
}

/** Finds the subjects that were recognised once wherever they stand again in another formatting. */
export function* formattingSubjectWork(
  text: string,
  matches: PIIMatch[],
  options: MustRedactOptions,
  scan = buildFormattingScan(text, options),
): LongWork<PIIMatch[]> {
  const subjects = collectSubjects(text, withoutLoneGuesses(matches));
  if (subjects.size === 0) return matches;
  const project = projection(text, scan, options);
  const keyOf = ({ start, end }: TextSpan) => `${start}-${end}`;
  const known = new Set(matches.map(({ position }) => keyOf(position)));
  const variants: PIIMatch[] = [];
  yield;
  for (const [identity, occurrences] of findPatternMatches(scan.text, [...subjects.keys()])) {
    yield;
    const meansPerson = repeatedNameTest(identity, scan.text, occurrences);
    for (const { start, end } of occurrences) {
      if (cutsWord(scan.text, { start, end })) continue;
      const place = inputSpan(scan, { start, end });
      for (const { match } of subjects.get(identity) ?? []) {
        // Nearly all places are.
        if (known.has(keyOf(withoutSentence(text, match.type, place)))) continue;
        const projected = project({ ...match, original: identity, position: { start, end } });
        if (!projected) continue;
        if (match.type === 'name_cn' && !meansPerson(text, projected.position)) continue;
        // 2023 may be a sum in one place and a year in all others.
        if (match.type === 'contract_amount' && !isAmountOccurrence(text, projected.position, identity))
          continue;
        variants.push(toVariant(match, projected, options.pageNumber));
      }
    }
  }
  return mergeFormattingMatches(matches, variants);
}
