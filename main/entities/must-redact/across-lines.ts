// Values that a line end cuts in two. No rule looks for these: each reads such places once more, with the line end
// left out, and here is decided whether what it sees there is one value or the ends of two lines.

import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import type { LongWork } from '#shared/long-work.ts';
import { contains, MatchList } from '../matches/match-list.ts';
import { SHORT_ACCOUNT_RULE } from './account-rules.ts';
import { HAN, isIdNumberLayout } from './characters.ts';
import type { StructuredTextOptions } from './options.ts';
import { pageStartTest } from './page-starts.ts';

// ---- The text without its line ends

/** A stretch of the joined text: the text from `start` on, without the line ends in `joints`. */
interface Piece {
  at: number;
  start: number;
  joints: TextSpan[];
}

const LINE_END = /\r\n?|\n/g;
const BLANK = /[ \u00a0\u2000-\u200b\u202f\u3000\ufeff]/;
const LONGEST_INDENT = 24;
/** Behind and before these a line begins anew. */
const ENDS_TEXT = /[\s。！？；，、：!?;,》”]/;
const STARTS_TEXT = /[\s。！？；，、：!?;,《“]/;
const HAS_VALUE = /[\d０-９@＠_]|[A-Za-z][./-]/;
const LATIN = /[A-Za-z]/;
const CHINESE = new RegExp(HAN);
/** How far a value may reach on either side, and how far its label may stand before it. */
const REACH = 24;
const BEFORE = 90;
const AFTER = 70;
/** In a narrow column a value takes several lines, and a long one has lines of its own. */
const IN_COLUMN = /^(?:[^\r\n]{1,12}|[\x21-\x7e]{1,40})$/;
const LONGEST_PART = 40;
const MOST_LINES = 8;
const SEPARATOR = '\n\n。\n\n';

function* findJoints(text: string): Generator<TextSpan> {
  for (const { 0: lineEnd, index } of text.matchAll(LINE_END)) {
    let start = index;
    while (index - start < LONGEST_INDENT && BLANK.test(text.charAt(start - 1))) start--;
    let end = index + lineEnd.length;
    while (end - index < LONGEST_INDENT && BLANK.test(text.charAt(end))) end++;
    if (start === 0 || end === text.length) continue;
    if (ENDS_TEXT.test(text[start - 1]) || STARTS_TEXT.test(text[end])) continue;
    const around = text.slice(Math.max(0, start - REACH), start) + text.slice(end, end + REACH);
    // In an English text words end at most lines.
    const cutsWord = () => LATIN.test(text[start - 1]) && LATIN.test(text[end]) && CHINESE.test(around);
    if (HAS_VALUE.test(around) || cutsWord()) yield { start, end };
  }
}

/** Each line end alone, and those of a narrow column together. */
function* groupJoints(text: string): Generator<TextSpan[]> {
  let column: TextSpan[] = [];
  for (const joint of findJoints(text)) {
    yield [joint];
    const above = column.at(-1);
    const isNarrow =
      above && IN_COLUMN.test(text.slice(above.end, Math.min(joint.start, above.end + LONGEST_PART + 1)));
    if (above && !isNarrow) {
      if (column.length > 1 && column.length < MOST_LINES) yield column;
      column = [];
    }
    column.push(joint);
  }
  if (column.length > 1 && column.length < MOST_LINES) yield column;
}

function joinLines(text: string): { text: string; pieces: Piece[] } {
  const pieces: Piece[] = [];
  const parts: string[] = [];
  let length = 0;
  for (const joints of groupJoints(text)) {
    // The label may stand in the line above.
    const before = text.slice(Math.max(0, joints[0].start - BEFORE), joints[0].start);
    const start = joints[0].start - before.split('\n').slice(-2).join('\n').length;
    pieces.push({ at: length, start, joints });
    let from = start;
    for (const joint of joints) {
      parts.push(text.slice(from, joint.start));
      length += joint.start - from;
      from = joint.end;
    }
    const rest = text.slice(from, from + AFTER).split('\n', 1)[0] + SEPARATOR;
    parts.push(rest);
    length += rest.length;
  }
  return { text: parts.join(''), pieces };
}

/** Where a stretch of the joined text stands, and the line ends that it crosses. */
function locate({ at, start, joints }: Piece, position: TextSpan): { span: TextSpan; crossed: TextSpan[] } {
  const span = { start: position.start - at + start, end: position.end - at + start };
  const crossed: TextSpan[] = [];
  for (const joint of joints) {
    const length = joint.end - joint.start;
    if (joint.start <= span.start) span.start += length;
    else if (joint.start < span.end) crossed.push(joint);
    if (joint.start < span.end) span.end += length;
  }
  return { span, crossed };
}

// ---- One value or two

const UNIT =
  '[年月日天时分秒元万亿角件个份名人次期条款项倍台套只张本页层楼栋室户组批%％‰℃]|平方|公[里斤分顷]|小时|[米亩吨克](?!\\w)';
/** How a line begins that says something new. */
const NEW_LINE = new RegExp(
  `^(?:${[
    '(?:19|20)\\d{2}([-./])\\d{1,2}\\1\\d|\\d{1,2}[:：]\\d{2}(?!\\d)', // 2023-05-07, 14:30
    '(?:19|20)\\d{2}(?:0[1-9]|1[0-2])(?:0[1-9]|[12]\\d|3[01])(?!\\d)', // 20230507
    `\\d[\\d,.]*[ \\u3000]?(?:${UNIT})`, // 2023年, 30日内, 1,500.5元
    '\\d{1,3}(?:,\\d{3})+(?!\\d)|\\d+\\.\\d{2}(?!\\d)', // 15,000, 1500.00
    `\\d{1,2}(?:\\.\\d{1,2}){0,3}(?:[、.．](?!\\d)|[ \\u3000](?=${HAN}))`, // 2、, 3.1 交付
    `\\d{1,2}[)）]\\s?${HAN}|[(（]\\d{1,2}[)）]\\s?${HAN}`, // 2）, （2）租金
    `[A-Za-z][\\w-]{0,20}\\s?[:：](?!//)|[A-Z]{2,8}${HAN}`, // QQ：, QQ号
  ].join('|')})`,
);
/** Not even a value whose form tells its end goes on with these: 2023年, 2023-05-07 */
const DATE_LINE = /^(?:19|20)\d{2}(?:年|([-./])\d{1,2}\1\d{1,2}(?!\d))/;
/** Tel: 0571, Tel:+86, QQ：12345678, A公司, EPC总承包, 12345号文件 */
const WORD_LINE = new RegExp(`^(?:[A-Za-z][\\w-]{0,20}\\s?(?:：|:[+\\s\\d])|(?:[A-Z]{1,8}|\\d{1,20})${HAN})`);
const LINE_START = 30;
const NUMBER_LABEL =
  /(?:号码?|代码|手机|电话|传真|热线|[账帐]户|tel|fax|phone|account(?: no)?)[.：:为是\s]*$/i;
const LABEL_DISTANCE = 40;
const REST_OF_LABEL = new RegExp(`^${HAN}{1,6}[:：为是\\s]{0,3}$`);
/** In an English sentence a blank stands there too. */
const COLUMN_BEFORE = /(?:^|\n|(?:^|[^A-Za-z.,:])\s)$/;
const ACCOUNT_LABEL = /(?:[账帐][号户]|卡号)(?:号码)?[:：为是\s]*$/;
/** A card's number is as long as it is: 6217003810055512346 */
const CARD = /^62(?:\d{14}|\d{17})$/;
/** 浙0502民初4187号之一, 浙ICP备19037482号-2A */
const CLOSED_BY_MARK = new RegExp(`${HAN}.*号(?:之.{1,2}|\\d+[A-Z]?)?$`);
const LEADS_TO_EMAIL = new RegExp(
  `(?:${HAN}|(?<!(?:姓名|人|名称|公司|单位|name)\\s?)[:：]|[<(（])\\s?$`,
  'i',
);
/** Below https://example.com/a.png the year 2031 begins something else. */
const FILE_END = /\.(?:png|jpe?g|gif|webp|svg|pdf|docx?|xlsx?|pptx?|zip|html?|aspx?|php|jsp)$/i;
const KNOWN_TOP_LEVEL =
  /\.(?:com|net|org|cn|hk|tw|edu|gov|io|co|info|me|biz|tech|top|xyz|site|online|store|shop|vip|club|cloud)$/i;

/** JY24201020176394, and the licence of a lawyer */
const FIXED_CERTIFICATE = /^(?:(?:JY|SC)\d{14}|1[1-6]\d{15})$/;

/** Its own form tells where such a value ends, whatever its halves look like. */
function fixesItsEnd({ type, original }: PIIMatch): boolean {
  const value = original.replace(/^.*[:：]\s*/, '').replace(/[\s-]/g, '');
  if (type === 'patent_no' || type === 'bank_card') return /^[A-Z]/i.test(value) || CARD.test(value);
  if (type === 'uscc') return value.length === 18;
  return isIdNumberLayout(value.toUpperCase()) || CLOSED_BY_MARK.test(value) || FIXED_CERTIFICATE.test(value);
}

function isInternetAddress({ type }: PIIMatch): boolean {
  return type === 'email' || type === 'website_url';
}

/** Whether the line that begins at `start` says something new, so that the value above ends with its own line. */
function beginsAnew(text: string, match: PIIMatch, start: number, end: number): boolean {
  const line = text.slice(start, start + LINE_START);
  // 2.html and 2023/05/07/a.html go on with an address, 2. and 2023 don't.
  if (isInternetAddress(match)) return NEW_LINE.test(line) && !/[A-Za-z/]/.test(text.slice(start, end));
  // 20230417⏎20230418⏎QQ群：
  if (/^[A-Za-z]{2,8}$/.test(text.slice(start, end)) && /[\u4e00-\u9fff：:]/.test(text.charAt(end)))
    return true;
  return DATE_LINE.test(line) || (!fixesItsEnd(match) && NEW_LINE.test(line));
}

/** Neither a mobile number nor one with its area code has fewer digits. */
function isIncomplete({ type }: PIIMatch, upper: string): boolean {
  const digits = upper.replace(/\D/g, '');
  return type === 'mobile' ? digits.length < 11 : type === 'landline' && /^0\d{0,8}$/.test(digits);
}

/** For values that were found in a text without blanks, where 3 交付 reads like the end of a number. */
export function runsIntoNewLine(text: string, match: PIIMatch, { start, end }: TextSpan): boolean {
  return [...text.slice(start, end).matchAll(/[\r\n]\s*/g)].some(
    ({ 0: lineEnd, index }) =>
      !isIncomplete(match, text.slice(start, start + index)) &&
      beginsAnew(text, match, start + index + lineEnd.length, end),
  );
}

function isOneInternetAddress(
  text: string,
  { type }: PIIMatch,
  { start, end }: TextSpan,
  joint: TextSpan,
  above: PIIMatch | undefined,
  below: PIIMatch | undefined,
): boolean {
  const upper = text.slice(start, joint.start);
  const lower = text.slice(joint.end, end);
  if (/[)）\]】>]$/.test(upper) || !/[A-Za-z\d]/.test(lower)) return false;
  // US$47,300.50.⏎in cash
  if (type === 'website_url' && /^[\d.,]+$/.test(upper)) return false;
  if (FILE_END.test(upper) && /^\d+$/.test(lower)) return false;
  // www.example.com.⏎Then
  if (upper.endsWith('.') && /^[A-Z][a-z]/.test(lower)) return false;
  const beginsWithWord = WORD_LINE.test(text.slice(joint.end, joint.end + LINE_START));
  if (beginsWithWord && isWholeAddress(upper, lower)) return false;
  // https://example.com/shop/⏎Java开发: the next row of a table
  if (
    /(?<!\/(?:people|users?|u|authors?|home))\/$/.test(upper) &&
    /^[A-Z][a-z]+$/.test(lower) &&
    CHINESE.test(text.charAt(end))
  )
    return false;
  if (/[@./_:%=&?+-]$/.test(upper) || /^[@.]/.test(lower)) return true;
  if (/^(?:https?:|www\.)/i.test(lower)) return false;
  const isWhole = above !== undefined && isWholeAddress(upper, lower);
  if (type === 'email') {
    if (upper.includes('@')) return !isWhole;
    if (above) return false;
    // 邮箱：zhang⏎88@example.com; in front of a whole address may stand the last word of an English sentence, or a name:
    // 联系人：Anna⏎anna@example.com
    return /^[\d_-]/.test(lower) || LEADS_TO_EMAIL.test(text.slice(Math.max(0, start - 8), start));
  }
  if (below) return !isWhole && /[\d./_-]/.test(upper);
  // https://example.com/about⏎for details
  return !isWhole || /[\d/._=&?%-]/.test(lower) || /[^\x00-\x7f]|[/>)\]"?#]/.test(text.charAt(end));
}

/** Neither www.example.go⏎v.cn nor example.co⏎m */
function isWholeAddress(upper: string, lower: string): boolean {
  if (/[^/:]\/[^/]/.test(upper)) return true;
  return KNOWN_TOP_LEVEL.test(upper) && !(/\.co$/i.test(upper) && /^m(?![a-z])/i.test(lower));
}

const labelBefore = (text: string, start: number): string =>
  text.slice(Math.max(0, start - LABEL_DISTANCE), start);

function isOneValue(
  text: string,
  match: PIIMatch,
  span: TextSpan,
  joint: TextSpan,
  known: MatchList,
): boolean {
  const { start, end } = span;
  const upper = text.slice(start, joint.start);
  const lower = text.slice(joint.end, end);
  const above = known
    .overlapping({ start: joint.start - 1, end: joint.start })
    .find(({ position, meta }) => position.end === joint.start && meta.ruleId !== SHORT_ACCOUNT_RULE);
  const below = known
    .overlapping({ start: joint.end, end: joint.end + 1 })
    .find(({ position }) => position.start === joint.end);
  if (beginsAnew(text, match, joint.end, end)) return false;
  // 1500⏎185-7765-4305: part of a value that is whole in its own line; but in li@lanfeng-la⏎w.com/13800138000 only the rest of the
  // mail's host looks like a site.
  const isSite = match.type === 'email' && below?.type === 'website_url';
  if ((above && above.position.start < start) || (below && below.position.end > end && !isSite)) return false;
  if (isInternetAddress(match)) return isOneInternetAddress(text, match, span, joint, above, below);
  // 13301201510123456⏎- 附件一: what the lower line adds is the mark of a list.
  if (/^[\s*+•-]*$/.test(lower)) return false;
  // 依照⏎国税函〔2020〕15号: the upper line ends in words.
  if (below && !/[\dA-Za-z]/.test(upper)) return lower.startsWith('字');
  const digits = (upper + lower).replace(/[\s-]/g, '');
  if (match.type === 'bank_card' && CARD.test(digits)) return !above || !below;
  // 成绩 179⏎330123456789012: eighteen digits, but no credit code begins so.
  if (
    match.type === 'uscc' &&
    /^(?!1[1239]|2[19]|3[1-59]|4[19]|5[1239]|6[129]|7[129]|8[19]|9[1-3])\d{18}$/.test(digits) &&
    !NUMBER_LABEL.test(labelBefore(text, start))
  )
    return false;
  if (fixesItsEnd(match)) return true;
  // 06675738⏎2017 10 06
  if (above && /^(?:19|20)\d\d(?!\d)/.test(lower)) return false;
  // 0572-2613847⏎- 200 copies
  if (above && /^[-*+•]/.test(lower)) return false;
  // 微信号：zhang_san88⏎and the other
  if (above && /^[A-Za-z]+$/.test(lower) && /[\x21-\x7f ]/.test(text.charAt(end))) return false;
  const isLabelled = NUMBER_LABEL.test(labelBefore(text, start));
  // 成绩：88⏎3301234567890: hardly two digits of a number stand alone at the end of a line.
  if (!isLabelled && match.type !== 'mobile' && /^\d{1,2}$/.test(upper) && /^\d{10}/.test(lower))
    return false;
  // Half an account may look like a phone.
  const isOther = (part: PIIMatch | undefined) => part !== undefined && part.type !== match.type;
  if (isLabelled ? above && below : isOther(above) || isOther(below)) return false;
  if ([upper, lower].some((part) => CARD.test(part.replace(/[\s-]/g, '')))) return false;
  const isColumn =
    COLUMN_BEFORE.test(text.slice(Math.max(0, start - 2), start)) &&
    /^(?:\s|$)/.test(text.slice(end, end + 1));
  return !isColumn || (isLabelled && !above && !below);
}

/** 证券⏎账户A384716205: half the label stands in the upper line. */
function isBehindCutLabel(text: string, { type }: PIIMatch, { start }: TextSpan, { joints }: Piece): boolean {
  const joint = joints.findLast(({ end }) => end < start);
  if (!joint) return false;
  const rest = text.slice(joint.end, Math.min(start, joint.end + REACH));
  if (!REST_OF_LABEL.test(rest)) return false;
  // Joined lines bring words about banks nearer, which make an account of any long number.
  return (
    type !== 'bank_card' || ACCOUNT_LABEL.test(text.slice(Math.max(0, joint.start - 2), joint.start) + rest)
  );
}

/** Adds what a detector sees where the lines of a text are joined, in place of the parts that were found before. */
export function* supplementAcrossLines(
  text: string,
  found: readonly PIIMatch[],
  detect: (text: string) => LongWork<PIIMatch[]>,
  options: StructuredTextOptions,
): LongWork<PIIMatch[]> {
  const joined = joinLines(text);
  if (joined.pieces.length === 0) return [...found];
  const known = new MatchList(text.length);
  for (const match of found) known.addMatch(match);
  const crossesPage = pageStartTest(options.pageStarts);
  yield;
  const seen = (yield* detect(joined.text)).sort((a, b) => a.position.start - b.position.start);
  const added: PIIMatch[] = [];
  let piece = 0;
  for (const match of seen) {
    while (joined.pieces[piece + 1]?.at <= match.position.start) piece++;
    const { span, crossed } = locate(joined.pieces[piece], match.position);
    if (crossed.length === 0 && !isBehindCutLabel(text, match, span, joined.pieces[piece])) continue;
    if (crossesPage(span.start, span.end) || options.canJoinStructuredValue?.(span.start, span.end) === false)
      continue;
    if (!crossed.every((joint) => isOneValue(text, match, span, joint, known))) continue;
    added.push({
      ...match,
      original: text.slice(span.start, span.end),
      position: span,
      meta: crossed.length > 0 ? { ...match.meta, acrossLines: true } : match.meta,
    });
  }
  for (const match of added) {
    const around = known.overlapping(match.position);
    const isKnown = ({ type, position, meta }: PIIMatch) =>
      type !== 'address' &&
      contains(position, match.position) &&
      (meta?.acrossLines || !match.meta.acrossLines || !contains(match.position, position));
    if (around.some(isKnown)) continue;
    // A half may hold its label too.
    for (const part of around)
      if (part.type === match.type || contains(match.position, part.position)) known.remove(part);
    known.addMatch(match);
  }
  return known.list();
}
