import type { PIIMatch } from '#shared/entities/pii-match.ts';

type Subtype = 'ein' | 'mobile' | 'landline' | 'passport' | 'id_card';

interface Candidate {
  value: string;
  start: number;
  end: number;
  subtype: Subtype;
  confidence: number;
}

/** Where two findings start together, the surer kind of number wins. */
const RANK: Readonly<Record<Subtype, number>> = { passport: 4, id_card: 4, ein: 3, mobile: 2, landline: 1 };

const TRAILING_MARKS = /[.,;:!?)\]}>]+$/;
const DATE = /^(?:19|20)\d{2}(?:0[1-9]|1[0-2])(?:0[1-9]|[12]\d|3[01])$/; // 20240501

function candidate(value: string, start: number, subtype: Subtype, confidence: number): Candidate[] {
  const cleaned = value.replace(TRAILING_MARKS, '').trim();
  return cleaned ? [{ value: cleaned, start, end: start + cleaned.length, subtype, confidence }] : [];
}

// ---- Employer numbers

const EMPLOYER_NUMBER =
  /\b(?:EIN|Employer\s+Identification\s+(?:Number|No\.?)|Tax\s+ID)(?:\s*(?:Number|No\.?|#))?\s*(?:[:#]\s*)?(\d{2}-\d{7})\b/gi; // EIN: 12-3456789

function findEmployerNumbers(text: string): Candidate[] {
  return [...text.matchAll(EMPLOYER_NUMBER)].flatMap((match) =>
    candidate(match[1], match.index + match[0].length - match[1].length, 'ein', 0.88),
  );
}

// ---- Phones

const BLANK = '[ \\u00a0\\u3000]';
const GAP = '[ \\u00a0\\u3000.-]';
const PHONE = new RegExp(
  // Neither the end of 1,200 nor the beginning of a longer number.
  `(?<![A-Za-z0-9_+-])(?<!\\d,(?=\\d{3}(?!\\d)))(${[
    `\\d{3}-\\d{3}-\\d{4}(?=${BLANK}+\\d{3}-)`, // 212-555-0123 212-555-0124
    `\\+\\d{2}${GAP}\\d(?:${GAP}\\d{2}){4}`, // +33 1 42 68 00 00
    `\\+?\\d{1,3}${GAP}?\\(?\\d{1,4}\\)?${GAP}?\\d{3,4}${GAP}?\\d{3,4}(?:${GAP}?\\d{1,4}(?![\\d-]))?`, // +44 20 7946 0958
    `\\(\\d{3}\\)${BLANK}*\\d{3,4}${GAP}?\\d{4}`, // (212) 555-0123
    `\\d{3}${GAP}\\d{3}${GAP}\\d{4}`, // 212-555-0123
  ].join('|')})(?!\\d)(#\\d{1,6}(?!\\d))?(?:${BLANK}*(?:extension|ext\\.?|x)${BLANK}*\\d{1,6})?`,
  'g',
);
// Tel.:, 座机是, 电话：85123456、
const PHONE_LABEL =
  /(?:phone|telephone|tel\.?|mobile|fax|facsimile|contact|contact number|call|电话|手机|传真|電話|手機|傳真|座机|热线|致电|拨打|联系方式|联系|办公室|宅电)(?:号码|号)?\s*(?:[:#：为是]\s*)?(?:\d{7,8}\s*[、，,/／;；或和]\s*|\d{3}-\d{3}-\d{4}\s{0,4}[、，,/／;；或和]?\s{0,4}){0,3}$/i;
/** 212-555-0123 212-555-0124 [电话] [电话], where a form has its labels behind the numbers */
const LABEL_BEHIND =
  /^\d{3}-\d{3}-\d{4}(?:[ \t、,/;]{1,4}\d{3}-\d{3}-\d{4}){0,3}[ \t]{0,4}[[（(【](?:电话|手机|传真|phone|tel|mobile|fax)/i;
const DOTTED_PHONE = /^(?:\(\d{3}\)|\d{3})\.\d{3}\.\d{4}$/; // 212.555.0123
// What a statement of an account has in neighbouring columns: 20240501 3(,000.00) and (592.)14 243300133
const DATE_BEFORE = /^((?:19|20)\d{6})[ \u00a0\u3000]/;
const AMOUNT_BEHIND = /[ \u00a0\u3000]\d{1,3}[,，]\d{3}(?![\d-])/;
// (1,)200 370211197211 as well, but not the second number of 212 555 0123,212 555 0124
const AMOUNT_BEFORE = /^(?:.{4}\d\.\d\d|.*(?<![\d-])\d{1,3}(?<=^.{5}),\d{3})[ \u00a0\u3000]/;

function isPartOfAmounts(text: string, start: number, end: number): boolean {
  const date = DATE_BEFORE.exec(text.slice(start, end))?.[1];
  return (
    (date !== undefined && DATE.test(date)) ||
    AMOUNT_BEFORE.test(text.slice(Math.max(0, start - 6), start + 4).padStart(10)) ||
    AMOUNT_BEHIND.test(text.slice(end - 4, end + 5))
  );
}

// GB/T 13930-2010, ISO 9001-2015
const STANDARD_BEFORE = /\b(?:[A-Z]{2,3}\d{0,2}\/[TZ]|GB|ISO|IEC|EN|JGJ|CJJ|JTG)\s?$/;

// 301 0553-3916628, 301 13855301188, 2 8539520000: a room or the number of a row stands before a number of its own.
const BEHIND_OTHER_NUMBER = /^\d{1,3}[ \u00a0\u3000](?:0\d{2,3}[ -]?\d{7,8}|\d{8,})/;
const MONTHS = /^(?:19|20)\d\d(?:0[1-9]|1[0-2])-(?:19|20)\d\d(?:0[1-9]|1[0-2])(?!\d)/; // 201207-201512

/** Whether what looks like a phone is more than one number, or none. */
export function joinsOtherNumbers(written: string): boolean {
  return BEHIND_OTHER_NUMBER.test(written) || MONTHS.test(written);
}

/**
 * (212) 555-0123, 020 7946 0958, 00 886 912-345-678, 1-212-555-0123, 852 2868 3917, 603-8123 4567: without a label or a
 * plus sign any other groups may be neighbouring figures of a table, such as 45150355 1111 or 14-15 12-13.
 */
const PHONE_GROUPS =
  /^(?:00[ -]?\d{1,6}[ -]\d|\d{0,3}[ \u00a0\u3000-]?\((?!(?:19|20)\d\d\))|0\d{2,4}[ \u00a0\u3000-]\d{3,4}[ \u00a0\u3000-]?\d{3,4}(?!\d)|1([ -])[2-9]\d\d\1\d{3}\1\d{4}$|85[23][ -]\d{4}[ -]?\d{4}$|886[ -]\d|[1-9]\d{2}-\d{4} ?\d{4}$)/;

/** (212) 555-0123: no other figures are written so. */
const AMERICAN_PHONE = /^\([2-9]\d\d\) ?[2-9]\d\d-\d{4}$/;

function isPhone(number: string, isLabeled: boolean): boolean {
  const digits = number.replace(/\D/g, '');
  if (digits.length < 7 || digits.length > 15 || /^\d{2}-\d{7,8}$/.test(number)) return false;
  if (digits.length === 8 && DATE.test(digits)) return false;
  // 0222 222 222 2222: the ornament at the edge of a certificate
  if (!isLabeled && new Set(digits.replace(/^0/, '')).size === 1) return false;
  if (number.includes('+')) return true;
  if (joinsOtherNumbers(number)) return false;
  if (number.includes('.') && !(isLabeled && DOTTED_PHONE.test(number))) return false;
  // Chinese mobile numbers have a rule of their own, also with the next cell of a table behind them.
  if (/^1[3-9]\d{9}$/.test(digits) || /^1[3-9]\d{9}\s/.test(number)) return false;
  // 合同编号20230318007, 电表读数12345678: without a mark between its digits nothing but a label makes it a phone.
  const isBare = !/[()\s.-]/.test(number);
  const isAbroad = isLabeled && digits.startsWith('00'); // 008525265889
  if (isBare && !isAbroad && (digits.length === 9 || digits.length >= 12)) return false;
  if (isLabeled || AMERICAN_PHONE.test(number)) return true;
  return !isBare && digits.length !== 10 && PHONE_GROUPS.test(number);
}

/** No. 0038271 2023年5月6日, No. 0038271 20230506: the number of a bill and its date */
const BILL_AND_DATE = /^\d{5,10}[ \u00a0\u3000](?:19|20)\d\d(?:$|(?=[01]\d[0-3]\d$))/;
const NUMBER_BEFORE = /(?:\bNo\.?|№|编号|票号|单号)[:： ]*$/i;

/**
 * 地块 0571-2019001, 发票代码：033012000211: it has the digits of a phone, and a label that says otherwise. 开具发票
 * 0571-88886666 tells whom to call.
 */
export const NO_PHONE_BEFORE =
  /(?:(?:地块|宗地|地籍|丘地)(?:编?号码?|代码)?|发票(?:编?号码?|代码)|校\s?验\s?码)[:：\s为是]{0,4}$/;

function findPhones(text: string): Candidate[] {
  return [...text.matchAll(PHONE)].flatMap((match) => {
    const before = text.slice(Math.max(0, match.index - 32), match.index);
    const isLabeled =
      PHONE_LABEL.test(before) || LABEL_BEHIND.test(text.slice(match.index, match.index + 80));
    if (!isPhone(match[1], isLabeled)) return [];
    if (NO_PHONE_BEFORE.test(before)) return [];
    if (!isLabeled && NUMBER_BEFORE.test(before) && BILL_AND_DATE.test(match[1])) return [];
    if (isPartOfAmounts(text, match.index, match.index + match[1].length)) return [];
    if (/-(?:19|20)\d\d$/.test(match[1]) && STANDARD_BEFORE.test(before)) return [];
    if (/ISBN[\s:：]*$/i.test(before)) return [];
    const number = match[1] + (match[2] ?? '');
    return candidate(number, match.index, number.startsWith('+') ? 'mobile' : 'landline', 0.85);
  });
}

// ---- Passports

const PASSPORT =
  /\bpassport(?:\s*\(?(?:number|num|no\.?|#|id))?(?:\s*[:#]\s*|\s+(?:is\s+)?)([A-Z]{1,2}\d{6,9}[A-Z]?|\d{8,9})\b/gi; // Passport No: E12345678, E1234567N

function findPassports(text: string): Candidate[] {
  return [...text.matchAll(PASSPORT)].flatMap((match) => {
    const start = match.index + match[0].length - match[1].length;
    return candidate(match[1], start, 'passport', /^\d+$/.test(match[1]) ? 0.82 : 0.88);
  });
}

// ---- National identity numbers

const IDENTITY_LABEL = new RegExp(
  `\\b(?:${[
    'national id',
    'national identification',
    'identity card',
    'id card',
    'citizen id',
    'personal id',
    'identification no',
    'identification number',
    'id no',
    'id number',
    'social security number',
    'ssn',
  ]
    .map((label) => label.replace(' ', '\\s+'))
    .join('|')})\\b(?:\\s*\\b(?:number|num|no)\\b\\.?)?\\.?\\s*(?:[:#]\\s*|is\\s+)?`, // National ID No.:
  'gi',
);
const OTHER_DOCUMENT =
  /(?:contract|agreement|order|invoice|reference|account|document|case|tax|employer)\s+$/i;
const FIRST_TOKEN = /^[A-Za-z0-9][A-Za-z0-9-]*/;
const NEXT_TOKEN = / +\d[\d-]*(?![A-Za-z\d-])/y;
const MOST_NEXT_TOKENS = 5;
const LONGEST_IDENTITY = 20;

function compactLength(value: string): number {
  return value.replace(/[\s-]/g, '').length;
}

/** The number as written: in groups of digits after the first, as far as they make up one number. */
function readIdentityNumber(text: string): string {
  let value = FIRST_TOKEN.exec(text)?.[0] ?? '';
  for (let count = 0; value && count < MOST_NEXT_TOKENS; count++) {
    NEXT_TOKEN.lastIndex = value.length;
    const next = NEXT_TOKEN.exec(text)?.[0];
    if (!next || compactLength(value + next) > LONGEST_IDENTITY) break;
    value += next;
  }
  return value;
}

function findIdentityNumbers(text: string): Candidate[] {
  return [...text.matchAll(IDENTITY_LABEL)].flatMap((label) => {
    if (OTHER_DOCUMENT.test(text.slice(Math.max(0, label.index - 24), label.index))) return [];
    const start = label.index + label[0].length;
    const value = readIdentityNumber(text.slice(start, start + 48));
    const compact = value.replace(/[\s-]/g, '');
    if (compact.length < 6 || compact.length > LONGEST_IDENTITY || !/\d/.test(compact)) return [];
    if (DATE.test(compact) || /^(.)\1+$/.test(compact)) return [];
    return candidate(value, start, 'id_card', 0.86);
  });
}

// ---- All of them

/** Finds identifiers written in English. Chinese numbers are left to the must-redact rules. */
export function detectEnglishPersonalData(text: string): PIIMatch[] {
  const candidates = [
    ...findEmployerNumbers(text),
    ...findPhones(text),
    ...findPassports(text),
    ...findIdentityNumbers(text),
  ].sort((a, b) => a.start - b.start || RANK[b.subtype] - RANK[a.subtype] || b.end - a.end);
  let reached = 0;
  return candidates.flatMap(({ value, start, end, subtype, confidence }) => {
    const isFree = start >= reached;
    reached = Math.max(reached, end);
    if (!isFree) return [];
    return [
      {
        type: subtype,
        original: value,
        position: { start, end },
        confidence,
        context: text.slice(Math.max(0, start - 20), end + 20),
        meta: { source: `english_pii:${subtype}` },
      },
    ];
  });
}
