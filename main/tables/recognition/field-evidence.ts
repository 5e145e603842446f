// What a table proves by itself, whatever the engine has made of it: valid credit codes, labelled accounts and identity numbers.

import { isFamiliarName } from '#main/engine/names/known/given-names.ts';
import { TITLES } from '#main/engine/names/roles.ts';
import { isDate, isEnglishLabel, typeInField } from '#main/entities/fields/field-values.ts';
import type { Field } from '#main/entities/fields/field-vocabulary.ts';
import { holdsPasswords } from '#main/entities/fields/passwords.ts';
import { mayBeNamePart } from '#main/entities/fields/split-names.ts';
import { detectStructuredPiiMatches } from '#main/entities/formatting-scan.ts';
import { isIdNumberLayout } from '#main/entities/must-redact/characters.ts';
import { applyMustRedact } from '#main/entities/must-redact/must-redact.ts';
import { isLoneSurname, matchSurname } from '#main/entities/people/surnames.ts';
import { normalizeEntityType } from '#shared/entities/entity-type.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { withAllDigits } from '#shared/tables/all-digits.ts';
import { NOTHING, TABLE_NUMERIC_TEXT_PATTERN } from './header-fields.ts';
import {
  entersRows,
  holdsLogIns,
  isDomainLogIn,
  isLogIn,
  isMerchantCode,
  isNameBehindGroup,
  isShopLogIn,
  isStaffNumber,
  logInWithName,
} from './log-ins.ts';
import { logInsBesidePasswords } from './log-ins-beside-passwords.ts';
import type { RecognitionChunk } from './recognition-chunks.ts';
import { LONG_NUMBER, type RecognitionSpan } from './recognition-text.ts';
import { isPersonsName } from './sheet-structure.ts';
import { tableMatch } from './table-match.ts';

/** 91110108MA01ABCD2X */
const CREDIT_CODE = /^[159Y][1239][0-9A-HJ-NP-RTUWXY]{16}$/i;
const MAY_HOLD_CODE = /[159Y][1239][0-9A-HJ-NP-RTUWXY]{16}/i;
const CREDIT_CODE_DIGITS = '0123456789ABCDEFGHJKLMNPQRTUWXY';
/** "工资卡号：6222…" */
const LABELLED_ACCOUNT = /((?:工资卡号?|收付账号)[：:]\s*)(?=([^；;，,\r\n]{0,200}))/g;
const ACCOUNT_LABEL = '银行账号：';
/** 110105491231002, 440304199001011000: of the old length too, and with the last digits lost to a numeric cell. */
const IDENTITY_NUMBER = /^[1-8]\d{5}(?:(?:19|20)\d\d[01]\d[0-3]\d{4}[\dX]|\d\d[01]\d[0-3]\d{4})$/i;
/** Also 350503-19850921-7660, and 440,304,199,003,071,234 from a column that was formatted as sums */
const isIdentity = (text: string) =>
  IDENTITY_NUMBER.test(text.replace(/[\s,-]/g, '')) ||
  (typeInField('证件号码', text) !== undefined && !isValidUsccCheckCode(text));
/** The end of 1.3812345678E10 */
const EXPONENT = /\dE\+?\d{1,3}\s*$/i;
const MOBILE = /^1[3-9]\d{9}$/;
/** 500 and 1,200.5. Beside a label a smaller number may count something; in a column of sums any but 0 is one. */
function isSum(text: string, { isUnderHeader }: RecognitionSpan): boolean {
  if (!TABLE_NUMERIC_TEXT_PATTERN.test(text)) return false;
  const size = Math.abs(Number(text.replaceAll(',', '')));
  return isUnderHeader ? size > 0 : size >= 100;
}
/** 86712345, 86712345-801, (02)2345-6789, 0571-86712345: without an area code, or with one of Taiwan, only the header tells. */
const LOCAL_PHONE =
  /^(?:[（(]0\d{1,3}[)）]\s?|0\d{2,3}[\s-]?)?[2-9]\d{2,3}[\s-]?\d{4}(?:(?:-|转|#)\d{1,5})?$/;
/** 13812345678/86712345 and 办：86712345: a number without its area code beside others, or behind what it is for */
const NUMBERS_OF_CELL = /[^/／、,，;；：:\s]+/g;
/** 建行关上支行, 曹溪信用社 */
const BANK = /^[\p{Script=Han}（）()\s]{2,40}(?:银行|[支分]行|[总分]?营业部|储蓄所|信用社|分理处)$/u;
/** Tina, Oscar Lin */
const LATIN_NAME = /^[A-Z][a-z]{1,14}(?:[ .][A-Z][a-z]{1,14})?$/;
/** 6222 0212 3456 7890 123, 44030419900307123X */
const NUMBER_ALONE = /^[\d\s,.:/+()（）-]+X?\s*$/i;
/** Whatever stands over it: an account is often called by one. */
const EMAIL = /^[\w.+-]+@[a-z\d-]+(?:\.[a-z\d-]+)*\.[a-z]{2,}$/i;
/** 52718@qq,com, mzheng@orlaworksorg */
const MISTYPED_EMAIL = /^[\w.+-]+@[\w-]+(?:[.,，。、]\s?[\w-]+)*$/;
/** mzheng_86 and Zheng2023 under 联系方式: with letters and digits, since Tom may be anybody and QQ a way */
const CHAT_NAME = /^(?=.*\d)(?=(?:.*[A-Za-z]){3})[A-Za-z_][\w-]{5,19}$/;
/** 8311 and M0012 tell who somebody is only under such a heading. */
const NUMBER_OF_PERSON = /^(?:工牌?|员工|职工|人员|学生?|会员|考生|准考证|胸牌)(?:编号|证?号码?)$/;
const SHORT_NUMBER = /^[A-Z]{0,3}-?\d{3,}$/i;
/** 青KJLP-2031007-018, 青培字(2031)第00718号: with the short name of who has issued it */
const ISSUED_NUMBER =
  /^(?=(?:\D*\d){5})\p{Script=Han}{1,3}(?:字第?|(?=[A-Z（(〔[]))[A-Z\d第号()（）〔〕[\]-]{6,30}$/iu;
/** 传真：86712345 */
const LABELLED_LOCAL_PHONE =
  /(?:电\s*话|传\s*真|座机|TEL|FAX)\s*[：:]\s*([2-9]\d{2,3}[\s-]?\d{4})(?![\d-])/gi;
/** 钱（副部长） */
const SURNAME_WITH_POST = /^\s*(\p{Script=Han}{1,2})\s*[（(](\p{Script=Han}{2,8})[）)]\s*$/u;
/** 5 Rue des Tilleuls⏎69003 Lyon, of which the engine knows a part at most; but not the address of a page */
const ADDRESS_ABROAD =
  /^(?!.*(?:\/\/|@|www\.))(?=.*(?<![\d.])\d{1,5}(?![\d.]))(?=.*[A-Za-zÀ-ÿ]{3,}[^A-Za-zÀ-ÿ].*[A-Za-zÀ-ÿ]{3}).{10,}$/s;
/** The fields that say as much over a cell as before a value in a text. */
const AS_IN_TEXTS: ReadonlySet<string> = new Set<Field>([
  '证券账号',
  '银行账号',
  '房号',
  '统一社会信用代码',
  '统一编号',
  '身份证后四位',
  '坐标',
]);
/** Where a cell, which holds nothing else, tells more than a text, or the engine has to be left the rest. */
const FORMS_IN_CELLS: Record<
  string,
  { type: string; isValue(text: string, span: RecognitionSpan): boolean }
> = {
  身份证号: { type: 'id_card', isValue: isIdentity },
  证件号码: { type: 'id_card', isValue: isIdentity },
  金额: { type: 'contract_amount', isValue: isSum },
  合同金额: { type: 'contract_amount', isValue: isSum },
  联系电话: { type: 'phone', isValue: (text) => MOBILE.test(text) || LOCAL_PHONE.test(text) },
  // A header that ends in 号 may stand over the numbers of things and files too, which are shorter or longer.
  证照编号: {
    type: 'cert_no',
    isValue: (text, { heading = '' }) =>
      (/^.{7,20}$/.test(text) && typeInField('证照编号', text) !== undefined) ||
      ISSUED_NUMBER.test(text) ||
      (NUMBER_OF_PERSON.test(heading.trim()) && SHORT_NUMBER.test(text)),
  },
  微信号: {
    type: 'wechat_id',
    isValue: (text) =>
      !MOBILE.test(text) && (typeInField('微信号', text) === 'wechat_id' || holdsLogIns(text)),
  },
  密码: { type: 'other', isValue: holdsPasswords },
  姓名: {
    type: 'name_cn',
    isValue: (text, { isUnderHeader, isNamePart }) =>
      isFamiliarName(text, 'full') ||
      (LATIN_NAME.test(text) && !isEnglishLabel(text)) ||
      (isNamePart && mayBeNamePart(text)) ||
      (isUnderHeader && (isLoneSurname(text) || isLogIn(text) || isNameBehindGroup(text))),
  },
  电子邮箱: { type: 'email', isValue: (text) => MISTYPED_EMAIL.test(text) },
  机构名称: {
    type: 'org_name',
    isValue: (text, { isUnderHeader }) => isUnderHeader && (isMerchantCode(text) || isShopLogIn(text)),
  },
  联系地址: {
    type: 'address',
    isValue: (text, { isUnderHeader }) => isUnderHeader && ADDRESS_ABROAD.test(text),
  },
  开户行: { type: 'org_name', isValue: (text) => BANK.test(text) },
};

/** 321****8765432****: which digits are hidden is up to whoever has given the list out, and those that are left tell. */
const HALF_STARRED = /^(?=(?:\D*\d){4})(?=.*[*＊×]{2})[\d*＊×\s-]{7,23}[\dX*＊×]$/i;
const HALF_STARRED_FIELDS: Readonly<Record<string, string>> = {
  身份证号: 'id_card',
  证件号码: 'id_card',
  银行账号: 'bank_card',
};

/** What the header alone decides. */
function provenType(span: RecognitionSpan, text = span.value.trim()): string | undefined {
  const { field = '' } = span;
  if (isDomainLogIn(text)) return 'wechat_id';
  if (EMAIL.test(text)) return 'email';
  if (field in HALF_STARRED_FIELDS && HALF_STARRED.test(text)) return HALF_STARRED_FIELDS[field];
  // Under 身份证号/税号 stand people and firms, and other documents call the number of a person by its own name.
  if (field === '统一社会信用代码' && isIdNumberLayout(text) && !isValidUsccCheckCode(text)) return 'id_card';
  if (AS_IN_TEXTS.has(field)) return typeInField(field as Field, text);
  // Without a field, 12000 may count people.
  const isOpen = !field || field === NOTHING;
  const isOfStaff = field === '姓名' || (isOpen && !/^[1-9]/.test(text) && entersRows(span.heading));
  if (span.isUnderHeader && isOfStaff && isStaffNumber(text)) return 'cert_no';
  if (field === '联系电话' && span.isUnderHeader && CHAT_NAME.test(text)) return 'wechat_id';
  const form = FORMS_IN_CELLS[field];
  return form?.isValue(text, span) ? form.type : undefined;
}

/** The check character of GB 32100-2015: the weights are the powers of three. */
export function isValidUsccCheckCode(text: string): boolean {
  if (!CREDIT_CODE.test(text)) return false;
  const digits = [...text.toUpperCase()].map((character) => CREDIT_CODE_DIGITS.indexOf(character));
  const sum = digits.slice(0, 17).reduce((total, digit, index) => total + digit * (3 ** index % 31), 0);
  return (sum + digits[17]) % 31 === 0;
}

export function shifted(match: PIIMatch, offset: number): PIIMatch {
  return { ...match, position: { start: match.position.start + offset, end: match.position.end + offset } };
}

export function asFieldEvidence(match: PIIMatch): PIIMatch {
  return { ...match, meta: { ...match.meta, excelFieldEvidence: true } };
}

function accountsIn(text: string): PIIMatch[] {
  return detectStructuredPiiMatches(text).filter(({ type }) => normalizeEntityType(type) === 'bank_card');
}

export function findLabelledBankAccounts(chunk: RecognitionChunk, span: RecognitionSpan): PIIMatch[] {
  const behindLabels = [...span.value.matchAll(LABELLED_ACCOUNT)].flatMap(({ 1: label, 2: rest, index }) =>
    accountsIn(ACCOUNT_LABEL + rest)
      .filter(({ position }) => position.start >= ACCOUNT_LABEL.length)
      .map((match) => shifted(match, span.start + index + label.length - ACCOUNT_LABEL.length)),
  );
  return [
    ...accountsIn(chunk.text.slice(span.contextStart, span.end)).map((match) =>
      shifted(match, span.contextStart),
    ),
    ...behindLabels.map(asFieldEvidence),
  ];
}

/** 1.3812345678E10 in a text: so data tools write the long numbers of a column. */
export function numberWithExponent(span: RecognitionSpan): PIIMatch[] {
  const { value, field = '', start, end } = span;
  if (field === '金额' || !EXPONENT.test(value)) return [];
  const digits = withAllDigits(value.trim());
  if (digits === value.trim()) return [];
  const type =
    provenType(span, digits) ||
    (MOBILE.test(digits) && 'phone') ||
    (IDENTITY_NUMBER.test(digits) && 'id_card');
  if (!type) return [];
  const match = tableMatch(type, value, { start, end });
  return [asFieldEvidence(match)];
}

export const isIdentityField = (field = ''): boolean => FORMS_IN_CELLS[field]?.type === 'id_card';

/** What is proven in a part of a cell. */
function partsProven({ field, isUnderHeader, value, start, target }: RecognitionSpan): PIIMatch[] {
  if (target !== 'value') return [];
  const evidence = (type: string, original: string, at: number): PIIMatch =>
    tableMatch(type, original, { start: start + at, end: start + at + original.length });
  const [, surname, post] = SURNAME_WITH_POST.exec(value) ?? [];
  if (surname && TITLES.some((title) => post.endsWith(title)) && matchSurname(surname, 'full') === surname)
    return [evidence('name_cn', surname, value.indexOf(surname))];
  const { logIn, name } = logInWithName(value) ?? {};
  // Elsewhere VIP(王建国) tells what he is.
  const isOfPeople = field === '姓名' && isUnderHeader;
  if (logIn && name && (isOfPeople || (/^[a-z]{4}/.test(logIn) && isPersonsName(name))))
    return [
      evidence('name_cn', logIn, value.indexOf(logIn)),
      evidence('name_cn', name, value.lastIndexOf(name)),
    ];
  const labelled = [...value.matchAll(LABELLED_LOCAL_PHONE)].map(({ 0: all, 1: number, index }) =>
    evidence('phone', number, index + all.length - number.length),
  );
  const besides = localPhonesBeside(value, field).map(({ 0: number, index }) =>
    evidence('phone', number, index),
  );
  return [...labelled, ...besides];
}

/** Elsewhere than under 电话 only the mobile number on the other side of the stroke tells. */
function localPhonesBeside(value: string, field: string | undefined): RegExpExecArray[] {
  if (!/\d{7}/.test(value)) return [];
  const parts = [...value.matchAll(NUMBERS_OF_CELL)];
  const isBesideMobile = (index: number) =>
    [parts[index - 1], parts[index + 1]].some((other) => other && MOBILE.test(other[0]));
  return parts.filter(
    ([part], index) =>
      LOCAL_PHONE.test(part) &&
      !isDate(part) &&
      (field === '联系电话' ? parts.length > 1 : value.includes('/') && isBesideMobile(index)),
  );
}

/** Whether the engine would find nothing in it that `collectTableFieldEvidence` doesn't: a number or a mail address by itself. */
export function isProvenAlone(span: RecognitionSpan, enabledTypes: ReadonlySet<string>): boolean {
  const type = span.target === 'value' ? provenType(span) : undefined;
  if (type === 'contract_amount') return !LONG_NUMBER.test(span.value);
  return type !== undefined && enabledTypes.has(type) && (type === 'email' || NUMBER_ALONE.test(span.value));
}

export function collectTableFieldEvidence(chunk: RecognitionChunk): PIIMatch[] {
  // The search for all kinds of numbers takes long, and few texts have such a one.
  const codes = MAY_HOLD_CODE.test(chunk.text)
    ? applyMustRedact(chunk.text).filter(
        ({ type, original }) => type === 'uscc' && isValidUsccCheckCode(original),
      )
    : [];
  const accounts = chunk.spans
    .filter(
      (span) =>
        (span.field === '银行账号' && provenType(span) !== 'bank_card') ||
        span.value.search(LABELLED_ACCOUNT) >= 0,
    )
    .flatMap((span) => findLabelledBankAccounts(chunk, span));
  const identities = chunk.spans.flatMap((span): PIIMatch[] => {
    const { value: original, start, end } = span;
    const type = provenType(span);
    return type ? [tableMatch(type, original, { start, end })] : [];
  });
  const exponents = chunk.spans.flatMap(numberWithExponent);
  return [
    ...codes.map(asFieldEvidence),
    ...accounts,
    ...identities,
    ...exponents,
    ...logInsBesidePasswords(chunk),
    ...chunk.spans.flatMap(partsProven),
  ];
}
