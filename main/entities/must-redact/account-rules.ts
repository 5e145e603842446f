import type { TextSpan } from '#shared/entities/pii-match.ts';
import { NO_PHONE_BEFORE } from '../fields/english-personal-data.ts';
import { contains } from '../matches/match-list.ts';
import { isPlausibleShortName } from '../people/surnames.ts';
import { anyOf, DIGIT_LIKE, GAP, HAN, isIdNumberLayout, normalizeOcrDigits } from './characters.ts';
import { debugData } from './debug-data.ts';
import type { Findings, MustRedactRule } from './findings.ts';

// ---- Bank cards and accounts

// 6222021234567890123, 6222 0212 3456 7890 123, 6222.0212.3456.7890.123
const CARD_CANDIDATE = /(?<!\d)(?:\d{12,48}|\d{4}(?:[ \t.\-‐-―−]\d{4}){2,4}(?:[ \t.\-‐-―−]?\d{1,6})?)(?!\d)/g;
const ACCOUNT_CONTEXT = new RegExp(
  `${anyOf('对公账户、公司账户、企业账户、对公转账、公司转账、收款信息、付款信息、汇款信息、转账信息、银行信息、收款账号、付款账号、开户账号、银行账号、银行帐号、银行账户、银行卡号')}|` +
    `${anyOf('账号、账户、帐号、帐户、卡号')}[:：\\s为是]|` +
    `${anyOf('开户行、开户银行、收款银行、收款单位、付款单位、乙方账号、乙方账户、甲方账号、甲方账户')}|` +
    '户名[:：]|账户名[:：为是]|开户名[:：]|' +
    anyOf('专项账户、专账户、专户、募集资金、资金账户、资金专户、监管账户、结算账户、保证金账户、托管账户'),
);
// 账号1102020409000312867, 转这张卡 6228…, 招商银行 6214…: nothing but its place says that the word before the number is
// its label.
export const LABEL_DIRECTLY_BEFORE =
  /(?:账号|账户|帐号|帐户|卡号|\b(?:[Aa]ccount|A\/C)(?: [Nn][Oo]\.?| [Nn]umber)?|[张的行我]卡上?|(?:[支分农工建中交招邮商]|农合|银)行|信用社|农信社|存[折单]|(?:[汇转打付存]|[转汇打]款|转账)[至到入])[\s，,：:（(为是]{0,4}$/;
// 其6217 2900 1234 8876账户
const LABEL_DIRECTLY_BEHIND = /^\s?[）)]?\s?的?(?:银行|储蓄|工资|信用)?(?:[账帐][户号]|卡(?![车通片]))/;
/** 755912345670002/南湖恒信-招商银行深圳南山支行, 招商银行深圳南山支行/755912345670002: how accounting programs write an account */
const BANK =
  '(?:银行|信用社|农信社|农[商合]行|[支分]行|(?<![\\u4e00-\\u9fa5])[工农建中交招]行(?![\\u4e00-\\u9fa5]))';
const BANK_BEFORE = new RegExp(`${BANK}[^\\d\\n。；;]{0,16}$`);
/** 6217…，系本人于青州市滨河新区办事时在人民路上的海州农商行开立: the bank may end the sentence. */
const BANK_REACH = 64;
const BANK_BEHIND = new RegExp(`^[^\\d\\n。；;]{0,${BANK_REACH}}${BANK}`);
/** 凭证号 100234500012, 202401150012: a payment has its number, too. */
const COUNTED_BEFORE = /(?:号码?|编码|代码|(?<![账帐])单)[\s：:]{0,4}$/;
const BEGINS_WITH_DATE = /^20[0-3]\d(?:0[1-9]|1[0-2])(?:0[1-9]|[12]\d|3[01])/;
const CONTEXT_BEFORE = 50;
const CONTEXT_AFTER = 30;

const ACCOUNT_LABEL = anyOf(
  '银行账号卡号、银行账号、银行帐号、银行账户、银行帐户、银行卡号、收款账号、付款账号、开户账号、开户帐号、账户号码、账号、账户、帐号、帐户、卡号',
);
const LABELED_ACCOUNT = new RegExp(
  `(?<head>${ACCOUNT_LABEL}[:：\\s]*(?:[为是][:：\\s]*)?)` + // 账号：622202 1234 5678 90123
    `(?<value>[${DIGIT_LIKE}](?:[${DIGIT_LIKE} \\t-]*[${DIGIT_LIKE}])?)(?![${DIGIT_LIKE}])`,
  'g',
);
const MISREAD_DIGIT = new RegExp(`(?!\\d)[${DIGIT_LIKE}]`);
const GROUPED_DIGITS = /^\d{1,6}(?:[ \t-]+\d{1,6}){2,}$/; // 622202 1234 5678
const AMOUNT_FOLLOWS = /^[.．]\d/;
const ENUMERATION_FOLLOWS = /^、/;
const SPACED_DIGITS = /^[\d\s-]{8,30}$/;

// 账号0462-979-118302, Account No. 003-928417-6, as outside the mainland; 账号19-048101040017263; but not 2021-03-0410:20:30 below
// 发个账号, where recognition has lost a gap. Behind the name of a bank, as in 农行19-048101040017263, only in this form.
const HYPHENATED_ACCOUNT =
  /(?:[账帐]号|[账帐]户|卡号|户口|(?:银行|[支分农]行)(?=\d\d-\d{15}(?![\d-]))|\b(?:Account|A\/C)(?: ?(?:No\.?|Number))?)(?:号码?)?[:：为是\s]{0,4}(?<value>\d{1,4}(?:-\d{1,20}){1,4})(?![\d-]|[:：]\d{2}[:：]\d{2})/gi;
// 外币账户：青禾银行⏎NAME: …⏎NO:123-456789-012
const ACCOUNT_BELOW_BANK =
  /(?:[账帐]户|户口|开户[行银])[^\n]{0,40}\n{1,2}(?:[^\n]{0,12}(?:户名|收款人|单位|N[Aa][Mm][Ee])[^\n]{0,80}\n{1,2}){0,2}[ \t]*(?:A\/?C(?: ?N[Oo])?|N[Oo])[.:： ]{1,3}(?<value>\d{1,4}(?:-\d{1,20}){1,4})(?![\d-])/g;
/** What it finds may also be the upper half of a longer account. */
export const SHORT_ACCOUNT_RULE = 'bank_account_short';
// 回单卡账号：6123456, 口座番号0123456, Account No.: 3829104756, shorter than any card: only right behind its label
const SHORT_ACCOUNT =
  /(?<=(?:(?:[账帐]号|卡号)\s?[:：]|口座番号\s?[:：]?|\b(?:[Aa]ccount|ACCOUNT|A\/C) (?:No\.?|NO\.?|[Nn]umber)\s?[:：])\s{0,4})\d{6,11}(?![\dA-Za-z*]|[.,，-]\d|\s?[元万])/g;
// DE89 3704 0044 0532 0130 00
const IBAN = /(?<![A-Za-z\d])[A-Z]{2}\d{2}(?: ?[A-Z\d]{4}){2,7}(?: ?[A-Z\d]{1,3})?(?![A-Za-z\d])/g;

const BYPASS = { accountType: 'contextual_bypass' };

function passesLuhn(value: string): boolean {
  const digits = value.replace(/\D/g, '');
  if (digits.length < 12 || digits.length > 19) return false;
  let sum = 0;
  for (let index = 0; index < digits.length; index++) {
    const digit = Number(digits[digits.length - 1 - index]);
    const doubled = index % 2 === 1 ? digit * 2 : digit;
    sum += doubled > 9 ? doubled - 9 : doubled;
  }
  return sum % 10 === 0;
}

/** The last digit before an item number's mark is that number, run together with the account before it. */
function trimTail(candidate: string, isItemNumber: boolean): string {
  if (!isItemNumber || !SPACED_DIGITS.test(normalizeOcrDigits(candidate))) return candidate;
  const shortened = candidate.slice(0, -1).replace(/[ \t-]+$/, '');
  return normalizeOcrDigits(shortened).replace(/[\s-]/g, '').length >= 8 ? shortened : candidate;
}

/** A whole card number ends with its own last digit, whatever follows it. */
function trimAmountTail(candidate: string, next: string): string {
  const digits = candidate.replace(/\D/g, '');
  return trimTail(candidate, AMOUNT_FOLLOWS.test(next) && !passesLuhn(digits) && !CARD_SHAPE.test(digits));
}

/** 6222 0212 3456 7890 2、, but not 账号1102020409000312867、开户行, where the mark only parts two entries. */
function trimEnumerationTail(candidate: string, next: string): string {
  return trimTail(candidate, ENUMERATION_FOLLOWS.test(next) && /[ \t]\d$/.test(candidate));
}

/** 3,200.00 or 3200.00 behind an account, up to where its digits may be taken for the last ones of the account */
const SUM_BEGINS = /[ \t\u00a0\u3000]+\d{1,8}$/;
const SUM_GOES_ON = /^\d?(?:,\d{3}(?!\d)|\.\d{1,2}(?!\d))/;

/** How much of a stretch of figures an account can be, when the sum beside it begins in the same stretch. */
export function lengthBeforeSum(text: string, { start, end }: TextSpan): number {
  const figures = text.slice(start, end);
  const sum = SUM_GOES_ON.test(text.slice(end, end + 5)) ? SUM_BEGINS.exec(figures) : null;
  return sum && figures.slice(0, sum.index).replace(/\D/g, '').length >= SHORTEST_ACCOUNT
    ? sum.index
    : figures.length;
}

function trimTails(text: string, figures: string, start: number): string {
  const candidate = figures.slice(0, lengthBeforeSum(text, { start, end: start + figures.length }));
  const end = start + candidate.length;
  const shortened = trimAmountTail(candidate, text.slice(end, end + 4));
  const shortenedEnd = start + shortened.length;
  return trimEnumerationTail(shortened, text.slice(shortenedEnd, shortenedEnd + 6));
}

const SHORTEST_ACCOUNT = 12;

/** Thirteen digits that begin with 1 are a time in milliseconds, not an account. */
function isTimestamp(digits: string): boolean {
  return digits.length === 13 && digits[0] === '1' && Number(digits) > 1e12;
}

/** 20250108 20250110: two dates side by side */
const TWO_DATES = /^(?:20\d\d(?:0[1-9]|1[0-2])(?:0[1-9]|[12]\d|3[01])){2}$/;

/** 6901234567892 of goods and 9787509312346 of books: their check digit is another one than that of a card. */
function isBarcode(digits: string): boolean {
  if (!/^(?:69|978)\d+$/.test(digits) || digits.length !== 13) return false;
  return [...digits].reduce((sum, digit, place) => sum + Number(digit) * (place % 2 ? 3 : 1), 0) % 10 === 0;
}

/** 6217003810055512346: nothing else has this length and this start, though a digit may be misread or mistyped. */
const CARD_SHAPE = /^62\d{17}$/;
/** 4412 0300 2187 5534 096, but not five columns of a longer row */
const CARD_GROUPS = /(?<!\d[ \t\u3000]{1,8})(?<!\d)\d{4}([ -])(?:\d{4}\1){3}\d{3}(?!\d|[ \t\u3000]{1,8}\d)/y;

function isWrittenAsCard(text: string, start: number): boolean {
  CARD_GROUPS.lastIndex = start;
  return CARD_GROUPS.test(text);
}

/**
 * Virtual accounts have more digits than any card: 36050110486400000038217. Recognition may also run two of them together
 * behind one label.
 */
function isAccountLength(digits: string, isLabelled: boolean): boolean {
  return digits.length >= SHORTEST_ACCOUNT && digits.length <= (isLabelled ? 48 : 22) && !isTimestamp(digits);
}

// 交易日期  金额  对方户名  对方账号, 日期 对方账号与地点/附言对方户名
const ACCOUNT_COLUMN = /[ \t\u3000|](?:[对收付]方)?(?:银行)?(?:账号|帐号|卡号|账户(?=[ \t\u3000|\r]|$))/;
/** 14 20230114 1307…: a statement goes on like this behind the end of a page. */
const ROW = /(?:^|[ \t\u3000|])\d{15,22}(?=[ \t\u3000|\r]|$)/;
const COLUMNS = /[^ \t\u3000|]+(?:[ \t\u3000|]+|$)/g;
const SHORTEST_IN_COLUMN = 15;

/** The rows below a heading that names a column of accounts. An empty line ends them, unless another row follows. */
function accountTables(text: string): TextSpan[] {
  const tables: TextSpan[] = [];
  let start = 0;
  let isOpen = false;
  let isInterrupted = false;
  for (const line of text.split('\n')) {
    const end = start + line.length;
    const isEmpty = line.trim() === '';
    if (isOpen && !isEmpty) {
      isOpen = !isInterrupted || ROW.test(line);
      if (isOpen) tables.at(-1)!.end = end;
    }
    isInterrupted = isEmpty;
    const isHeading = !isOpen && line.length < 400 && !/[：:。]/.test(line) && ACCOUNT_COLUMN.test(line);
    if (isHeading && line.match(COLUMNS)!.length > 2) {
      tables.push({ start: end, end });
      isOpen = true;
    }
    start = end + 1;
  }
  return tables;
}

/** 发票代码：144032209110, 机器编号, 校验码: of the paper, though the seller's account stands beside it */
const INVOICE_LABEL = /(?:发票(?:代码|号码)|机器编号|校\s?验\s?码)[\s：:]{0,4}$/;
/** 订单编号：231234567890123456: as long as an account or a credit code. Cards begin with 62. */
const ORDER_LABEL = /(?:订单|流水|交易单)(?:编?号码?)[\s：:]{0,4}$/;
const isOrderNumber = (before: string, digits: string): boolean =>
  ORDER_LABEL.test(before) && /^(?!62)\d+$/.test(digits);
/** The same number stands once more in the corner of the paper, without a label. */
const INVOICE_CODE = /(?<=发票代码[\s：:]{0,4})\d{10,12}(?!\d)/g;

const isBesideBank = (digits: string, before: string, behind: string): boolean =>
  !COUNTED_BEFORE.test(before) &&
  !BEGINS_WITH_DATE.test(digits) &&
  (BANK_BEFORE.test(before) || BANK_BEHIND.test(behind));

export const findBankCards: MustRedactRule = (text, findings) => {
  const tables = accountTables(text);
  const invoiceCodes = new Set(text.match(INVOICE_CODE));
  let table = 0;
  for (const { 0: candidate, index: start } of text.matchAll(CARD_CANDIDATE)) {
    if (invoiceCodes.has(candidate)) continue;
    const original = trimTails(text, candidate, start);
    const digits = original.replace(/\D/g, '');
    const end = start + candidate.length;
    const before = text.slice(Math.max(0, start - CONTEXT_BEFORE), start);
    if (isOrderNumber(before, digits)) continue;
    if (INVOICE_LABEL.test(before) || !isAccountLength(digits, LABEL_DIRECTLY_BEFORE.test(before))) continue;
    while (table < tables.length && tables[table].end < end) table += 1;
    const isInTable = digits.length >= SHORTEST_IN_COLUMN && start > (tables[table]?.start ?? end);
    const hasContext =
      isInTable ||
      LABEL_DIRECTLY_BEFORE.test(before) ||
      LABEL_DIRECTLY_BEHIND.test(text.slice(end, end + 8)) ||
      ACCOUNT_CONTEXT.test(before + text.slice(end, end + CONTEXT_AFTER)) ||
      isBesideBank(digits, before, text.slice(end, end + BANK_REACH));
    // 7412-5000-0202-03 of 7412-5000-0202-03B1-3827-6
    if (original.includes('-') && /^[A-Z]\d/.test(text.slice(end, end + 2))) continue;
    if (TWO_DATES.test(digits) && !LABEL_DIRECTLY_BEFORE.test(before)) continue;
    const hasCheckDigit = passesLuhn(digits);
    const isCard = hasCheckDigit || CARD_SHAPE.test(digits) || isWrittenAsCard(text, start);
    if (!hasContext && (isBarcode(digits) || !isCard)) continue;
    const confidence = hasCheckDigit ? 0.92 : 0.85;
    findings.add({
      rule: 'bank_card',
      ruleId: 'bank_card',
      type: 'bank_card',
      original,
      start,
      confidence,
      meta: {
        ...(hasContext ? BYPASS : {}),
        ...debugData(CARD_CANDIDATE.source, () => [
          'Baseline bank card detection',
          `Length: ${digits.length} digits`,
          hasContext ? 'Bank account context (Luhn bypassed)' : `Luhn validation: ${hasCheckDigit}`,
          `Confidence: ${confidence}`,
        ]),
      },
    });
  }
};

/**
 * A vertical bar may be a misread 1, but one that stands apart from the digits is the border of a table cell:
 * the value is what the first cell holds.
 */
function firstCellOf(value: string): { offset: number; content: string } {
  const offset = /^(?:\|[ \t]+)*/.exec(value)?.[0].length ?? 0;
  const border = value.slice(offset).search(/[ \t]\|(?:[ \t]|$)/);
  const content = border < 0 ? value.slice(offset) : value.slice(offset, offset + border).trimEnd();
  return { offset, content };
}

export const findLabeledAccounts: MustRedactRule = (text, findings) => {
  for (const match of [...text.matchAll(HYPHENATED_ACCOUNT), ...text.matchAll(ACCOUNT_BELOW_BANK)]) {
    const original = match.groups!.value!;
    const digits = original.replace(/\D/g, '');
    const start = match.index + match[0].length - original.length;
    const span = { start, end: start + original.length };
    const earlier = findings.overlapping(span);
    if (
      digits.length < 9 ||
      earlier.some(({ type, position }) => type !== 'bank_card' || contains(position, span))
    )
      continue;
    for (const part of earlier) findings.remove(part);
    const finding = { rule: 'bank_account_hyphenated', ruleId: 'bank_card', type: 'bank_card', meta: BYPASS };
    findings.add({ ...finding, original, start, confidence: 0.88 });
  }
  for (const { 0: original, index: start } of text.matchAll(SHORT_ACCOUNT)) {
    if (findings.overlapping({ start, end: start + original.length }).length > 0) continue;
    const finding = { rule: SHORT_ACCOUNT_RULE, ruleId: SHORT_ACCOUNT_RULE, type: 'bank_card', meta: BYPASS };
    findings.add({ ...finding, original, start, confidence: 0.85 });
  }
  for (const match of text.matchAll(LABELED_ACCOUNT)) {
    const { head = '', value: figures = '' } = match.groups ?? {};
    const at = match.index + head.length;
    const value = figures.slice(0, lengthBeforeSum(text, { start: at, end: at + figures.length }));
    const isMisread = MISREAD_DIGIT.test(value);
    const cell = isMisread ? firstCellOf(value) : { offset: 0, content: value };
    const start = at + cell.offset;
    const original = isMisread ? trimTails(text, cell.content, start) : value;
    const digits = normalizeOcrDigits(original).replace(/\D/g, '');
    if (!isMisread) {
      // Unbroken runs of digits are the card rule's.
      const isGrouped = GROUPED_DIGITS.test(value) && !/[\r\n]/.test(head);
      if (!isGrouped || !isAccountLength(digits, true)) continue;
    }
    if (digits.length < 8 || digits.length > 30 || isIdNumberLayout(digits)) continue;

    const span = { start, end: start + original.length };
    if (isMisread) {
      const near = { start: Math.max(0, start - 2), end: span.end + 2 };
      const isKnown = findings
        .overlapping(near, 'bank_card')
        .some(
          ({ position }) =>
            Math.abs(position.start - span.start) <= 2 && Math.abs(position.end - span.end) <= 2,
        );
      if (isKnown) continue;
    } else {
      const earlier = findings.overlapping(span, 'bank_card');
      if (earlier.some(({ position }) => contains(position, span))) continue;
      for (const card of earlier) if (contains(span, card.position)) findings.remove(card);
    }

    const rule = isMisread ? 'bank_card_ocrish_label' : 'bank_account_grouped_label';
    const confidence = isMisread ? 0.84 : 0.85;
    findings.add({
      rule,
      ruleId: rule,
      type: 'bank_card',
      original,
      start,
      confidence,
      meta: {
        ...(isMisread ? {} : BYPASS),
        ...debugData(LABELED_ACCOUNT.source.slice(0, 140), () => [
          rule,
          `Raw: ${original}`,
          `Normalized digits: ${digits}`,
          `Confidence: ${confidence}`,
        ]),
      },
    });
  }
};

/** The check digits of ISO 13616: as one number, with the first four characters last, it leaves 1 of 97. */
function isIban(value: string): boolean {
  const moved = value.slice(4) + value.slice(0, 4);
  let rest = 0;
  for (const character of moved) {
    const number = Number.parseInt(character, 36);
    rest = (rest * (number > 9 ? 100 : 10) + number) % 97;
  }
  return rest === 1;
}

export const findIbans: MustRedactRule = (text, findings) => {
  for (const { 0: original, index: start } of text.matchAll(IBAN)) {
    const compact = original.replaceAll(' ', '');
    if (!isIban(compact)) continue;
    for (const part of findings.inside({ start, end: start + original.length })) findings.remove(part);
    const finding = { rule: 'bank_account_iban', ruleId: 'bank_card', type: 'bank_card', meta: BYPASS };
    findings.add({ ...finding, original, start, confidence: 0.95 });
  }
};

// ---- Credit codes and tax ids

const CREDIT_CODE_CHARACTER = '[0-9A-HJ-NP-RTUWXY]';
const CREDIT_CODE_CANDIDATE = new RegExp(
  `(?<![A-Za-z0-9])${CREDIT_CODE_CHARACTER}{18}(?![A-Za-z0-9])`, // 91110108MA01ABCD2X
  'gi',
);
const CREDIT_CODE = new RegExp(`^${CREDIT_CODE_CHARACTER}{18}$`);
const DATE_START = /^(?:19|20)\d{2}(?:0[1-9]|1[0-2])(?:0[1-9]|[12]\d|3[01])/;

function isCreditCodeShape(value: string): boolean {
  // Recognition reads the border of a certificate as one and the same digit.
  if (!CREDIT_CODE.test(value) || isIdNumberLayout(value) || /^(.)\1*$/.test(value)) return false;
  if (!/^\d\d.{4}\d/.test(value) || DATE_START.test(value.slice(6))) return false;
  // 20310413000408 + 2031: the batch of a product, and the year beside it
  if (DATE_START.test(value) && /^\d+$/.test(value)) return false;
  const region = Number(value.slice(0, 2));
  return (region >= 11 && region <= 65) || (region >= 71 && region <= 82) || region >= 91;
}

/** 91120222MA05L-ARL74, 91120116340983307: on a seal recognition loses a character, or ends a line */
const MISREAD_CREDIT_CODE =
  /(?<![A-Za-z\d])9[1-3](?:1[1-5]|2[1-3]|3[1-7]|4[1-6]|5[0-4]|6[1-5])\d{4}(?=[A-Z\d-]{9,11}(?![A-Za-z\d-]))[A-Z\d]{1,8}-?[A-Z\d]{1,9}(?![A-Za-z\d-])/g;

export const findCreditCodes: MustRedactRule = (text, findings) => {
  for (const { 0: original, index: start } of text.matchAll(MISREAD_CREDIT_CODE)) {
    const length = original.replace('-', '').length;
    // A whole one is found below.
    if (length > CREDIT_CODE_LENGTH || original.length === CREDIT_CODE_LENGTH) continue;
    if (findings.overlapping({ start, end: start + original.length }).length > 0) continue;
    findings.add({ rule: 'uscc_misread', ruleId: 'uscc', type: 'uscc', original, start, confidence: 0.85 });
  }
  for (const { 0: original, index: start } of text.matchAll(CREDIT_CODE_CANDIDATE)) {
    if (!isCreditCodeShape(original.toUpperCase())) continue;
    if (isOrderNumber(text.slice(Math.max(0, start - CONTEXT_BEFORE), start), original)) continue;
    // Eighteen digits that the text calls an account are one.
    const span = { start, end: start + original.length };
    const isAccount = findings.overlapping(span, 'bank_card').some(({ meta }) => meta?.accountType);
    if (isAccount && /^\d+$/.test(original)) continue;
    findings.add({
      rule: 'uscc',
      ruleId: 'uscc',
      type: 'uscc',
      original,
      start,
      confidence: 0.96,
    });
  }
};

const TAX_ID_LABEL = new RegExp(
  `(?:${anyOf('纳税人登记号、纳税人识别号、纳税人号、纳税人登记证号、税务登记号、税务登记证号、税号、统一社会信用代码、社会信用代码、组织机构代码证号、组织机构代码、进出口企业代码')}|` +
    '法人等?番号|(?<![标品械件际备证书])注册号码?|营业执照(?=(?:[（(][^\\n）)]{2,6}[)）])?[:： \\t]{0,3}\\d{15}(?!\\d)))' + // Trade marks and goods are registered too.
    '(?:[（(][^\\n）)]{2,12}[)）])?[:： \\t为是]*(?:\\r?\\n[ \\t]*){0,3}', // 纳税人识别号：, 统一社会信用代码（组织机构代码）：
  'g',
);
// 110108012345678; a misprinted code may hold any letter, and half a code in the open gives the whole away
const TAX_ID = /^(?=(?:[a-z]{0,8}\d){6})[\da-z]{10,20}(?![\da-z])/i;
const SPACED_TAX_ID = new RegExp(
  `^${CREDIT_CODE_CHARACTER}(?:${CREDIT_CODE_CHARACTER}|[ \\t-]){0,25}${CREDIT_CODE_CHARACTER}`, // 9111 0108 MA01 ABCD 2X
  'i',
);

/** No tax id has fewer characters; what is shorter goes on behind a blank. */
const SHORTEST_WHOLE = 15;
const CREDIT_CODE_LENGTH = 18;

/** 74862951-3, of an organisation before 2015 */
const ORGANISATION_CODE = /^[\dA-Z]{8}-?[\dX](?![\dA-Z-])/i;

function readTaxId(text: string): string | undefined {
  const organisation = ORGANISATION_CODE.exec(text)?.[0];
  if (organisation && /\d{4}/.test(organisation)) return organisation;
  const plain = TAX_ID.exec(text)?.[0];
  if (plain && plain.length >= SHORTEST_WHOLE) return plain;
  const spaced = SPACED_TAX_ID.exec(text)?.[0];
  const length = spaced?.replace(/[ \t-]/g, '').length ?? 0;
  if (plain) return length === CREDIT_CODE_LENGTH ? spaced : plain;
  // 91110108MA01ABCD2XAddress: the code runs into the next word
  const head = text.slice(0, CREDIT_CODE_LENGTH);
  if (isCreditCodeShape(head.toUpperCase())) return head;
  return length >= 10 && length <= 20 ? spaced : undefined;
}

export const findLabeledTaxIds: MustRedactRule = (text, findings) => {
  for (const label of text.matchAll(TAX_ID_LABEL)) {
    const start = label.index + label[0].length;
    const original = readTaxId(text.slice(start, start + 40));
    if (!original) continue;
    const compact = original.replace(/[ \t-]/g, '').toUpperCase();
    if (isIdNumberLayout(compact)) continue;
    const earlier = findings
      .overlapping({ start: Math.max(0, start - 2), end: start + 3 })
      .find(({ position }) => Math.abs(position.start - start) <= 2);
    if (earlier) {
      // 纳税人识别号:914403005891868120, with an account beside it
      const isAccount = earlier.type === 'bank_card' && original.length === CREDIT_CODE_LENGTH;
      if (!isAccount && original.length <= earlier.position.end - earlier.position.start) continue;
      findings.remove(earlier);
    }
    findings.add({
      rule: 'tax_id_ctx',
      ruleId: 'tax_id_context',
      type: 'uscc',
      original,
      start,
      confidence: 0.91,
    });
  }
};

// ---- Fixed-line numbers

const AREA = '(?:10|2[0-57-9]|[3-9]\\d{2})';
const BLANK = '[ \\t\\u3000]';
// 021-55556666-801, 021-55556666*801, 021-55556666#801, 021-55556666转801, 021-55556666 801; the amount or the date of
// the next cell is none, nor is the area code of the next number
const EXTENSION =
  `(?:${GAP}?(?:转|分机|ext\\.?)[:：]?${BLANK}?\\d{1,6}|[-－—*＊#]\\d{1,4}(?![-－—]\\d)|` +
  `${BLANK}\\d{1,4}(?!\\d|[.,，－—-]{1,2}\\d|[、年月日元万%人]))?`;
const LANDLINE_FORMS = [
  // (010) 12345678, 010/12345678, 010--12345678; in （010-12345678） the brackets are the sentence's
  `(?:\\+86[ -]?)?(?:[(（]${BLANK}*0${AREA}${BLANK}*[)）]|0${AREA}${BLANK}*[)）]?)(?:${GAP}|[-－—]{2}|[./／])?\\d{7,8}`,
  `0${AREA}\\.\\d{3,4}\\.\\d{4}`, // 0760.2235.8877
  `0${AREA}[-－—]\\d{4}[ -]\\d{4}`, // 0755-8654 3210
  `(?:\\+|00)?86[ -]${AREA}${GAP}\\d{7,8}`, // +86 10-12345678
  // +8610 1234 5678, +86 (0)10 1234 5678, +86 (10) 12345678, (+86) 10 1234 5678, (8610)12345678, (86-10) 1234-5678
  `(?:\\+[(（]?|[(（](?=[^)）]{2,9}[)）])${BLANK}*\\+?)86[)）]?${GAP}?[(（]?(?:0[)）]?${GAP}?)?${AREA}${BLANK}*[)）]?${GAP}?\\d{3,4}${GAP}?\\d{4}`,
];
const LANDLINE = new RegExp(`(?<!\\d)(?:${LANDLINE_FORMS.join('|')})${EXTENSION}(?!\\d)`, 'gi');

// 0531-871234510531-87123452: two lines of a list that a converter has joined
const JOINED_PHONES = new RegExp(
  `(?<!\\d)(?=\\d{3,26}[-－—])(?:0${AREA}[-－—]\\d{7,8}|1[3-9]\\d{9}){2,6}(?!\\d)`,
  'g',
);
const PHONE_IN_ROW = new RegExp(`0${AREA}[-－—]\\d{7,8}(?=0${AREA}[-－—]|1[3-9]\\d{9}|$)|1[3-9]\\d{9}`, 'g');

const NEXT_NUMBER = '(?!(?:19|20)\\d{2}[01]\\d[0-3]\\d)[2-9]\\d{6,7}(?!\\d|[.,]\\d|\\s?[元万])';
/** 0755-86543210/86543211, 电话：86543210、86543211: the numbers behind the first one */
const MORE_LOCAL_NUMBERS = new RegExp(`(?:\\s?(?:[/／、,，;；]|或)\\s?${NEXT_NUMBER})+`, 'y');
/** 86543210林晓舟，86543211: also behind whoever has the one before */
const BEHIND_OWNER = new RegExp(`\\s?(${HAN}{2,4})\\s?[、,，;；]?\\s?${NEXT_NUMBER}`, 'y');

function addMoreLocalNumbers(text: string, end: number, findings: Findings): void {
  const finding = { rule: 'landline_listed', ruleId: 'landline', type: 'landline', confidence: 0.9 };
  for (let from = end, goesOn = true; goesOn; ) {
    MORE_LOCAL_NUMBERS.lastIndex = from;
    const listed = MORE_LOCAL_NUMBERS.exec(text)?.[0] ?? '';
    BEHIND_OWNER.lastIndex = from + listed.length;
    const [owned = '', owner = ''] = BEHIND_OWNER.exec(text) ?? [];
    goesOn = isPlausibleShortName(owner);
    const run = goesOn ? listed + owned : listed;
    for (const { 0: original, index } of run.matchAll(/\d+/g))
      findings.add({ ...finding, original, start: from + index });
    from += run.length;
  }
}

/** (03)512-3456, 02-2712-3456, 049-2123456, 0800-123-456: in Taiwan area codes are short. 02-2031-0512 is a date. */
const ISLAND_LANDLINE =
  /(?<![\dA-Za-z.,/-])(?:(?:[(（]0(?:[2-8]|49)[)）][ -]?|0(?:[2-8]|49)[ -])(?!(?:19|20)\d{2}-?(?:0\d|1[0-2]))(?=(?:-?\d){7,8}(?![\d-]))\d{3,4}-?\d{3,4}(?:\s?(?:#|转|分机)\s?\d{1,5})?|0800[ -]?\d{3}[ -]?\d{3})(?![\dA-Za-z-]|[.,]\d|元)/g;

/** 品号 03-4567-890 */
const NUMBER_OF_GOODS_BEFORE = /(?:[品批料货型编]号|统编|尺寸|规格)[:：\s]{0,3}$/;

export const findLandlines: MustRedactRule = (text, findings, { isTraditional }) => {
  for (const { 0: original, index: start } of isTraditional ? text.matchAll(ISLAND_LANDLINE) : []) {
    if (NUMBER_OF_GOODS_BEFORE.test(text.slice(Math.max(0, start - 8), start))) continue;
    const finding = { rule: 'landline_island', ruleId: 'landline', type: 'landline', confidence: 0.9 };
    findings.add({ ...finding, original, start });
  }
  for (const { 0: original, index: start } of text.matchAll(LANDLINE)) {
    if (NO_PHONE_BEFORE.test(text.slice(Math.max(0, start - 12), start))) continue;
    const span = { start, end: start + original.length };
    const isPartOfAccount = findings
      .overlapping(span, 'bank_card')
      .some(({ position }) => contains(position, span));
    if (isPartOfAccount) continue;
    findings.add({
      rule: 'landline',
      ruleId: 'landline',
      type: 'landline',
      original,
      start,
      confidence: 0.93,
    });
    addMoreLocalNumbers(text, span.end, findings);
  }
  for (const { 0: row, index } of text.matchAll(JOINED_PHONES)) {
    // 8123456 and 13900001111 look like one credit code.
    for (const other of findings.inside({ start: index, end: index + row.length }, 'uscc', 'bank_card'))
      findings.remove(other);
    for (const { 0: original, index: offset } of row.matchAll(PHONE_IN_ROW)) {
      const start = index + offset;
      if (findings.overlapping({ start, end: start + original.length }).length > 0) continue;
      const type = original.startsWith('0') ? 'landline' : 'mobile';
      findings.add({ rule: 'phone_joined', ruleId: type, type, original, start, confidence: 0.9 });
    }
  }
};

// 400-820-8820, 800-810-1234, 4008-208-820, and 客服电话：95123, by which one knows the bank or the insurer
const SERVICE_NUMBER =
  /(?<![\dA-Za-z.]|(?<![\u4e00-\u9fa5])-)[48]00(?:[ －–-]?(?:\d{3}[ －–-]?\d{4}|\d{4}[ －–-]?\d{3})|\d[ －–-]\d{3}[ －–-]\d{3})(?![\dA-Za-z]|[.,，]\d|元|万)|(?<=(?:电话|热线)[:：（(\s]{1,3})95\d{3}(?!\d)/g;

/** 地址电话：某某路316号505室 56271834, 某某路8号，85123456 */
const LOCAL_NUMBER =
  /(?<![\dA-Za-z-]|\d[.,，])(?!(?:19|20)\d{2}[01]\d[0-3]\d(?!\d))[1-9]\d{6,7}(?![\dA-Za-z]|[.,，]\d|\s?[元万年吨件㎡平])/g;
const ADDRESS_AND_PHONE = /地\s{0,4}址\s?[、,，/及和]?\s?(?:联系)?电\s{0,4}话[^\n]{4,80}$/;
const BEHIND_ADDRESS = /[ \t\u3000，,、;；]{1,12}$/;

/** 地址、电话：某某创业基地7556543210, where an invoice leaves no gap, and its number lacks the first digit or the hyphen */
const ADDRESS_RUN = /地\s{0,4}址\s?[、,，/及和]\s?电\s{0,4}话[:：][ \t]*(?<run>[^\n]{6,90})/dg;
const GLUED_NUMBER = /(?<=[\u4e00-\u9fa5])\d{7,11}(?=\s*$)/;

function addGluedNumbers(text: string, findings: Findings): void {
  for (const { groups, indices } of text.matchAll(ADDRESS_RUN)) {
    const number = GLUED_NUMBER.exec(groups!.run!);
    if (!number) continue;
    const start = indices!.groups!.run![0] + number.index;
    const original = number[0];
    if (findings.overlapping({ start, end: start + original.length }).length > 0) continue;
    findings.add({
      rule: 'landline_glued',
      ruleId: 'landline',
      type: 'landline',
      original,
      start,
      confidence: 0.9,
    });
  }
}

export const findLocalNumbersBehindAddresses: MustRedactRule = (text, findings) => {
  addGluedNumbers(text, findings);
  for (const { 0: original, index: start } of text.matchAll(LOCAL_NUMBER)) {
    const before = text.slice(Math.max(0, start - 100), start);
    const gap = BEHIND_ADDRESS.exec(before)?.[0].length;
    if (!gap || findings.overlapping({ start, end: start + original.length }).length > 0) continue;
    const end = start - gap;
    const isBehindAddress = findings.overlapping({ start: end - 1, end }, 'address').length > 0;
    if (!isBehindAddress && !ADDRESS_AND_PHONE.test(before)) continue;
    const finding = {
      rule: 'landline_behind_address',
      ruleId: 'landline',
      type: 'landline',
      confidence: 0.88,
    };
    findings.add({ ...finding, original, start });
  }
};

export const findServiceNumbers: MustRedactRule = (text, findings) => {
  for (const { 0: original, index: start } of text.matchAll(SERVICE_NUMBER)) {
    if (findings.overlapping({ start, end: start + original.length }).length > 0) continue;
    findings.add({
      rule: 'hotline_400_800',
      ruleId: 'hotline_400_800',
      type: 'hotline_400_800',
      original,
      start,
      confidence: 0.9,
    });
  }
};

// 电话：87654321, 电话、87654321, 传真：87654321手机：, 电话：87654321-801, 电话（办）87654321 （宅）76543210, 短号：665231
const LABELED_LOCAL_NUMBER =
  /(?:(?:联系电话|电话号码|固定电话|电话|传真|短号)(?:号码)?(?:[（(][\u4e00-\u9fa5]{1,4}[)）])?|[（(][办宅][)）])(?:[:：（(\s为是]*|、(?!20\d{6}))([2-9]\d{6,7}(?:(?:[-－—]|转)\d{1,5})?|(?<=短号(?:码)?[:：\s]{0,3})\d{5,6})(?![\d元万])/g;

// 电话：0571-8654 32108654 3211: two numbers with blanks in them, which have lost the gap between them
const SPACED_NUMBERS =
  /(?<=(?:电话|传真|热线|座机|联系方式)(?:号码)?\s?[:：]\s{0,4})0\d{2,3}[-－— ]\d{3,4}[ -]\d{4}(?: ?[2-9]\d{2,3}[ -]\d{4}){1,3}(?!\d|[.,]\d)/g;

export const findLabeledLocalNumbers: MustRedactRule = (text, findings) => {
  for (const { 0: original, index: start } of text.matchAll(SPACED_NUMBERS)) {
    for (const part of findings.inside({ start, end: start + original.length })) findings.remove(part);
    const finding = { rule: 'landline_glued', ruleId: 'landline', type: 'landline', confidence: 0.9 };
    findings.add({ ...finding, original, start });
  }
  for (const match of text.matchAll(LABELED_LOCAL_NUMBER)) {
    const original = match[1];
    const end = match.index + match[0].length;
    const start = end - original.length;
    if (findings.overlapping({ start, end }, 'landline').length > 0) continue;
    findings.add({
      rule: 'landline_label_local',
      ruleId: 'landline_label_local',
      type: 'landline',
      original,
      start,
      confidence: 0.9,
      meta: debugData(LABELED_LOCAL_NUMBER.source.slice(0, 100), () => [
        'Labeled local landline detection',
        `Digits: ${original}`,
        'Confidence: 0.9',
      ]),
    });
    addMoreLocalNumbers(text, end, findings);
  }
};
