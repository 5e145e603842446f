import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { withoutSpace } from '#shared/without-space.ts';
import { CJK, DIGIT_LIKE } from '../must-redact/characters.ts';
import type { StructuredTextOptions } from '../must-redact/options.ts';
import { pageStartTest } from '../must-redact/page-starts.ts';

// ---- E-mail addresses written with spaces

export interface SpacedEmail {
  start: number;
  end: number;
  /** As written, spaces included. */
  original: string;
  /** Without whitespace. */
  compact: string;
}

// 邮箱：zhang san @ example . com, 邮箱：zhangsan#example.com, zhangsan(at)example.com
const AT = '(?:@|[#＃]|[(（\\[]at[)）\\]])';
const SPACED_EMAIL = new RegExp(
  `(?:电子邮[${CJK}]|邮箱|E-?mail)[:：,，、\\s]*` +
    '(?<value>[a-z0-9._%+-](?:[a-z0-9._%+ -]{0,80}[a-z0-9_%+-])?[ \\t]*' +
    `${AT}[ \\t]*` +
    '[a-z0-9-](?:[a-z0-9. -]{0,80}[a-z0-9-])?[ \\t]*\\.[ \\t]*' +
    '(?:[a-z]{2,10}(?:[ \\t]+[a-z](?![a-z])){0,8}|[a-z](?:[ \\t]+[a-z](?![a-z])){1,9}))(?![a-z])',
  'gi',
);
// Anna Berg anna@example.com: several words before an unbroken address are no part of it, nor is a mobile number.
const WORDS_BEFORE_EMAIL = /^(?:(?:[A-Za-z]{2,20} ){2,}|1[3-9]\d{9} )(?=[\w.%+-]{2,}@[\w.-]+$)/;
const WRITTEN_AT = new RegExp(AT, 'i');
const PLAIN_EMAIL = /^[a-z0-9._%+-]+@[a-z0-9.-]+\.[a-z]{2,}$/i; // zhangsan@example.com

/** Finds e-mail addresses after a label, with the spaces that recognition and careless typing leave in them. */
export function findSpacedLabeledEmails(text: string): SpacedEmail[] {
  const found: SpacedEmail[] = [];
  for (const match of text.matchAll(SPACED_EMAIL)) {
    const value = match.groups?.value ?? '';
    const original = value.trim().replace(WORDS_BEFORE_EMAIL, '');
    const compact = withoutSpace(original).replace(WRITTEN_AT, '@');
    if (!PLAIN_EMAIL.test(compact)) continue;
    const start = match.index + match[0].length - value.length + value.lastIndexOf(original);
    found.push({ start, end: start + original.length, original, compact });
  }
  return found;
}

// ---- Web addresses

type WebUrlKind = 'protocol' | 'www' | 'labeled-domain' | 'bare-domain';

export interface WebUrl {
  /** As written. */
  value: string;
  start: number;
  end: number;
  source: WebUrlKind;
  confidence: number;
}

const URL_CHARACTER = '[A-Za-z0-9@._~!$&()*+,;=:%/?#\\[\\]-]';
const PORT_AND_PATH = `(?::\\d{1,5})?(?:[/?#]${URL_CHARACTER}*)?`;
/** Two dashes part a name from its site: 青禾茶业--example.tv */
const URL_LEAD_IN = '(?<![A-Za-z0-9_@.]|(?<!-)-)';
const URL_HAN = '\\u3400-\\u9fff';

const PROTOCOL_URL = new RegExp(`https?[:：][/／]{2}${URL_CHARACTER}+`, 'gi'); // https://example.com/a
const WWW_URL = new RegExp(
  `${URL_LEAD_IN}w{3,4}\\.(?:(?:[a-z0-9-]+|[${URL_HAN}]{1,30})\\.)+[a-z]{2,24}${PORT_AND_PATH}`, // www.example.com:8080/a, www.青禾.com
  'gi',
);
/** Any other words behind a full stop are the next sentence: 网络链接有误.请重试 */
const HAN_TOP_LEVEL =
  '中[国國]|中文网|公司|集团|机构|企业|政务|公益|慈善|网[络址站店]|網[絡址站]|商[城店标]|在线|信息|手机|移动|我爱你|世界|新闻|购物|招聘|健康|娱乐|游戏|时尚|餐厅|广东|佛山|香港|澳門|台[湾灣]|新加坡';
const LABELED_DOMAIN = new RegExp(
  '(?:网站地址|访问地址|网站|网址|官网|链接|域名|' +
    '\\b(?:URL|website|site|homepage|portal|web\\s*page|web\\s*address|web|link|address)\\b)' +
    '\\s*(?:[:：]\\s*)?(?:[为是]\\s*)?' +
    `(?<domain>(?:[a-z0-9${URL_HAN}][a-z0-9${URL_HAN}-]{0,62}\\.)+(?:[a-z]{2,24}|${HAN_TOP_LEVEL})${PORT_AND_PATH})`, // 官网：某某.中国
  'gi',
);
const BARE_DOMAIN = new RegExp(
  `${URL_LEAD_IN}(?:[a-z0-9](?:[a-z0-9-]{0,61}[a-z0-9])?\\.)+` +
    `(?<top>[a-z]{2,24})(?![a-z0-9_-])${PORT_AND_PATH}`, // mail.example.com
  'gi',
);
const BARE_TOP_LEVELS = new Set(
  (
    'com org net io gov edu co info biz us uk cn de fr jp au ca ru br in it nl se no es ch tk me tv cc xyz ' +
    'top site online store shop vip club wang icu mobi tech app dev ai cloud'
  ).split(' '),
);

const URL_TAIL_MARKS = new Set('，。；、！？,.;!?：:/([{（【');
const URL_BRACKETS: readonly (readonly [open: string, close: string])[] = [
  ['(', ')'],
  ['[', ']'],
  ['{', '}'],
  ['（', '）'],
  ['【', '】'],
];

/** https://www.example.comTel: a line of a page has lost the gap before its next label. */
const GLUED_LABEL =
  /(?<=^https?:\/\/[\w.-]{1,60}\.(?:com|cn|net|org))(?:Tel|Fax|E-?mail|Phone|Mobile|Add)(?![a-z]).*$/i;

/** example.cnhas, example.comTel: recognition has lost the gap before the next word. */
const GLUED_WORD = /^((?:https?:\/\/)?(?:[\w-]{1,63}\.){1,5}(?:cn|(?:com|net|org)(?=[A-Z][a-z])))[A-Za-z]+$/;
/** 2.Cloud server */
const NUMBERED_WORD = /^\d{1,2}\.(?!com|cn|net|org)[a-z]+$/i;

/** Tele.No and P.O.No head a number; ASP.NET is a program. */
const NO_DOMAIN = /\.N[oO]$|^(?:[Aa][Ss][Pp]|ADO|VB)\.(?:NET|[Nn]et)$/;

/** Drops the punctuation of the sentence around an address: marks at its end and brackets that it never opened. */
function cleanUrlTail(run: string): string {
  const value = run.replace(GLUED_LABEL, '').replace(GLUED_WORD, '$1');
  let end = value.length;
  while (end > 0 && URL_TAIL_MARKS.has(value[end - 1])) end--;
  const kept = value.slice(0, end);
  const surplus = new Map<string, number>();
  for (const [open, close] of URL_BRACKETS) surplus.set(close, countOf(kept, close) - countOf(kept, open));
  while (end > 0) {
    const last = value[end - 1];
    const count = surplus.get(last) ?? 0;
    if (count <= 0) break;
    surplus.set(last, count - 1);
    end--;
  }
  return value.slice(0, end);
}

function countOf(text: string, character: string): number {
  let count = 0;
  for (let at = text.indexOf(character); at >= 0; at = text.indexOf(character, at + 1)) count++;
  return count;
}

const HOST_END = /[/?#:]/;
const ASCII_WORD = /[A-Za-z0-9]/;
const URL_HAN_CHARACTER = /[\u3400-\u9fff]/;

function isPlausibleWebUrl(value: string, kind: WebUrlKind): boolean {
  // https://www.douyin.com/user/@lanfeng: an at sign in the path names a person, in the host it's that of a mail.
  if (!value || (kind !== 'protocol' && value.split(HOST_END, 1)[0].includes('@'))) return false;
  const labels = value.split(HOST_END, 1)[0].split('.');
  if (labels.some((label) => label.length > 1 && ASCII_WORD.test(label) && URL_HAN_CHARACTER.test(label))) {
    return false;
  }
  const address = kind === 'protocol' ? value.replace(/^(https?)[:：][/／]{2}/i, '$1://') : `http://${value}`;
  if (!URL.canParse(address)) return false;
  const url = new URL(address);
  if (url.protocol !== 'http:' && url.protocol !== 'https:') return false;
  return url.hostname !== '' && url.port !== '0' && (kind === 'protocol' || url.hostname.includes('.'));
}

function isAtSign(character: string | undefined): boolean {
  return character === '@' || character === '＠';
}

function pushUrlCandidate(
  list: WebUrl[],
  text: string,
  value: string,
  start: number,
  kind: WebUrlKind,
  confidence: number,
): void {
  const cleaned = cleanUrlTail(value);
  const end = start + cleaned.length;
  // The domain of an e-mail address is no web address.
  if (!cleaned || isAtSign(text[start - 1]) || isAtSign(text[end])) return;
  if (!isPlausibleWebUrl(cleaned, kind)) return;
  list.push({ value: cleaned, start, end, source: kind, confidence });
}

export function findWebsiteUrls(text: string): WebUrl[] {
  const found: WebUrl[] = [];
  for (const match of text.matchAll(PROTOCOL_URL)) {
    pushUrlCandidate(found, text, match[0], match.index, 'protocol', 0.995);
  }
  for (const match of text.matchAll(WWW_URL)) {
    pushUrlCandidate(found, text, match[0], match.index, 'www', 0.99);
  }
  for (const match of text.matchAll(LABELED_DOMAIN)) {
    const domain = match.groups?.domain ?? '';
    const start = match.index + match[0].length - domain.length;
    pushUrlCandidate(found, text, domain, start, 'labeled-domain', 0.97);
  }
  for (const match of text.matchAll(BARE_DOMAIN)) {
    const isGlued = GLUED_WORD.test(match[0]);
    if (!isGlued && !BARE_TOP_LEVELS.has(match.groups?.top.toLowerCase() ?? '')) continue;
    if (NUMBERED_WORD.test(match[0]) || NO_DOMAIN.test(match[0])) continue;
    pushUrlCandidate(found, text, match[0], match.index, 'bare-domain', 0.9);
  }
  found.sort((a, b) => a.start - b.start || b.end - a.end || b.confidence - a.confidence);
  let reached = 0;
  return found.filter((url) => {
    const isFree = url.start >= reached;
    reached = Math.max(reached, url.end);
    return isFree;
  });
}

// ---- Lawyer licence numbers after a label

const SPACE_LIKE = ' \\u00a0\\u202f\\u3000\\u200b\\ufeff';
const LICENSE_LABEL = new RegExp(
  '(?:律师执业证书?(?:号码|编号|号)|执业证(?:号码|号|编号|书编号))' +
    `[:：${SPACE_LIKE}]*(?:[为是][:：${SPACE_LIKE}]*)?(?:\\r?\\n[${SPACE_LIKE}]*)?`, // 执业证号：
  'g',
);
const LICENSE_DIGITS = new RegExp(`[${DIGIT_LIKE}]+`, 'y');
const LICENSE_GAP = new RegExp(`[${SPACE_LIKE}]{1,3}(?=[${DIGIT_LIKE}])`, 'y');
const LICENSE_MIN_DIGITS = 15;
const LICENSE_MAX_DIGITS = 18;

function matchAt(pattern: RegExp, text: string, index: number): RegExpExecArray | null {
  pattern.lastIndex = index;
  return pattern.exec(text);
}

/** The end of the licence number that starts at an offset, or -1. Its digits may stand in groups. */
function licenseEnd(text: string, start: number): number {
  let end = start;
  let count = 0;
  for (let gap = 0; gap >= 0; gap = matchAt(LICENSE_GAP, text, end)?.[0].length ?? -1) {
    const length = matchAt(LICENSE_DIGITS, text, end + gap)?.[0].length ?? 0;
    if (length === 0) break;
    count += length;
    end += gap + length;
  }
  const isComplete = count >= LICENSE_MIN_DIGITS && count <= LICENSE_MAX_DIGITS;
  return isComplete && !ASCII_WORD.test(text.charAt(end)) ? end : -1;
}

export function findLabeledLawyerLicenses(text: string, options: StructuredTextOptions = {}): PIIMatch[] {
  const crossesPage = pageStartTest(options.pageStarts);
  const found: PIIMatch[] = [];
  for (const label of text.matchAll(LICENSE_LABEL)) {
    const start = label.index + label[0].length;
    const end = licenseEnd(text, start);
    if (end < 0 || crossesPage(label.index, end)) continue;
    if (options.canJoinStructuredValue && !options.canJoinStructuredValue(start, end)) continue;
    const match: PIIMatch = {
      type: 'cert_no',
      original: text.slice(start, end),
      position: { start, end },
      confidence: 0.92,
      meta: { source: 'must_redact:cert_no_lawyer_label', ruleId: 'cert_no' },
    };
    if (options.pageNumber !== undefined) match.pageNumber = options.pageNumber;
    found.push(match);
  }
  return found;
}

// ---- Keys by which a token is found on a recognised line

const OCR_SEPARATORS: ReadonlySet<string> = new Set(
  '|｜，,、:：;；·•.．-—_()（）【】[]「」『』“”‘’"\'《》<>〈〉{}！？!?',
);

const WHITESPACE = /\s/;
const OCR_ZERO = /[OoＯｏ〇○]/;
const OCR_ONE = /[ILlｌ１丨|￨]/;

/** Upper case without a change of length: a ligature must not shift the offsets behind it. */
function upperCaseInPlace(text: string): string {
  const upper = text.toUpperCase();
  if (upper.length === text.length) return upper;
  let result = '';
  for (let index = 0; index < text.length; index++) {
    const unit = text[index].toUpperCase();
    result += unit.length === 1 ? unit : text[index];
  }
  return result;
}

/** The characters of a line that count for comparison, and for each its index in the line. */
export function buildOcrNormIndexMap(line: string): { norm: string; map: number[] } {
  let norm = '';
  const map: number[] = [];
  for (let index = 0; index < line.length; index++) {
    const unit = line[index];
    if (OCR_SEPARATORS.has(unit) || WHITESPACE.test(unit)) continue;
    norm += OCR_ZERO.test(unit) ? '0' : OCR_ONE.test(unit) ? '1' : upperCaseInPlace(unit);
    map.push(index);
  }
  return { norm, map };
}

function toEmailOcrKey(text?: string | null): string {
  return upperCaseInPlace(text ?? '')
    .replace(/[OＯ〇○]/g, '0')
    .replace(/[IL]/g, '1');
}

export function findTokenIndexInOcrLine(line: string, token: string, type: string, from = 0): number {
  const start = Math.max(0, from);
  const index = line.indexOf(token, start);
  if (index >= 0 || type !== 'email') return index;
  return toEmailOcrKey(line).indexOf(toEmailOcrKey(token), start);
}

const LATIN_TOKEN_END = /[A-Za-z0-9@._+-]$/;
const LATIN_TOKEN_START = /^[A-Za-z0-9@._+-]/;

/** Two recognised fragments that would run together into one Latin token need a space between them. */
export function needsLatinOcrSeparator(left: string, right: string): boolean {
  return LATIN_TOKEN_END.test(left) && LATIN_TOKEN_START.test(right);
}
