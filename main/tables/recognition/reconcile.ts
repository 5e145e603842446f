// The engine reads a chunk as prose. Here its findings are fitted back into cells, and judged by what the column means.

import { spansOverlap } from '#main/engine/text/span-index.ts';
import { isDictionaryWord } from '#main/entities/dictionary.ts';
import { addedDocumentEntityOccurrences } from '#main/entities/document-occurrences.ts';
import { CALLED_BEFORE } from '#main/entities/formatting-scan.ts';
import { settleCrossings } from '#main/entities/matches/crossing-matches.ts';
import { isPartOfOther } from '#main/entities/matches/part-of-other.ts';
import { hasIdCheckDigit, isIdNumberLayout } from '#main/entities/must-redact/characters.ts';
import { isPlausibleShortName } from '#main/entities/people/surnames.ts';
import { findRuleTexts } from '#main/entities/user-rules/rule-text-search.ts';
import { applyUserRulePrecedenceToFinalMatches } from '#main/entities/user-rules/user-rule-precedence.ts';
import { normalizeEntityType } from '#shared/entities/entity-type.ts';
import { removeEntityTextSpaces } from '#shared/entities/identity-text.ts';
import { CODE_LIKE_ENTITY_TYPES } from '#shared/entities/occurrence-boundaries.ts';
import { hasOrgSuffix, isRegisteredName } from '#shared/entities/org-suffix.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { groupBy } from '#shared/group-by.ts';
import {
  CORRECTION_SOURCE,
  isRuleSetForceDetectMatch,
  isWantedByUser,
} from '#shared/user-rules/forced-finding.ts';
import { normalizeRuleMatchText } from '#shared/user-rules/rule-match-text.ts';
import type { RuleSetV1, WorkspaceCorrection } from '#shared/user-rules/rule-set.ts';
import {
  findLabelledBankAccounts,
  isIdentityField,
  isValidUsccCheckCode,
  numberWithExponent,
  shifted,
} from './field-evidence.ts';
import {
  classifyHeaderField,
  fieldLabelledBy,
  isPhoneOrAccount,
  NAME_FIELDS,
  TABLE_NUMERIC_TEXT_PATTERN,
} from './header-fields.ts';
import { partsInSpans, type RecognitionChunk, spanAround } from './recognition-chunks.ts';
import type { RecognitionSpan } from './recognition-text.ts';

export const TABLE_ROUTE = 'general';

/** No quantity is taken for these. */
const WITH_LETTERS: readonly string[] = ['email', 'website_url', 'wechat_id', 'plate_cn'];
const isNumber = (type: string) => CODE_LIKE_ENTITY_TYPES.has(type) && !WITH_LETTERS.includes(type);
/** "1,200.50 万元" */
const NUMBER_TOKEN = /[+-]?\d[\d,]*(?:\.\d+)?(?:[eE][+-]?\d+)?(?:\s*(?:[%％元]|[亿万美港]元|人民币))?/g;
const QUANTITY_SIGN = /[.%％eE元币]/;
const INTEGER = /^\s*[+-]?\d[\d,]*\s*$/;
const MOBILE = /^1\d{10}$/;
const COUNTRY_CODE = /^\s*\+?86$/;
/** Hardly any sum has so many digits, and none has 15: 13812345678, 6222021234567890123 */
const LONG_IDENTIFIER = 11;
const LONGEST_SUM = 14;
/** Behind the number in 13812345678.50 or 13812345678元, but not in 13812345678.0, as data tools write it. */
const REST_OF_SUM = /^(?:\.(?!0(?!\d))\d|\s*(?:[%％元]|[亿万美港]元))/;
/** Before the number in 0.37361111111111112, and in the list "1.13712345678 2.13612345678" */
const WHOLE_PART = /\d\.$/;
/** 0.694444444444444: how a time of day is stored, whatever its column is called */
const FRACTION = /^\s*0?\.\d+\s*$/;
/** Of a currency or a kind of account: CNY6222021234567890123, NRA44050158010000000123 */
const ACCOUNT_PREFIX = /(?:^|[^A-Z\d])(?:CNY|RMB|USD|HKD|EUR|JPY|GBP|NRA|OSA|FT[EINU])$/i;
const LATIN_WORDS = /^[A-Za-z.\s]+$/;
const LETTER_OR_DIGIT = /[A-Za-z0-9]/;
/** 联系电话0571-86712345、86712346 */
const PHONE_LABEL = /手\s*机|座机|电\s*话|传\s*真|热线|联系|\b(?:tel|fax|phone|mobile)\b/i;
/** The 军 of a cell that holds 王建, a line break and 军; but not the 男 of "张三 男" */
const REST_OF_NAME = /^\s+(?![男女等])\p{Script=Han}(?=\s*$)/u;
/** The 标 of a cell that holds 张大标 */
const LAST_OF_NAME = /^(?![男女等])\p{Script=Han}(?=\s*$)/u;
const MAY_NAME: readonly (string | undefined)[] = ['姓名', '机构名称', undefined];
const SHORT_LANDLINE = /^\d{7,8}$/;

export interface UserRuleContext {
  ruleSetSnapshot?: RuleSetV1 | null;
  workspaceCorrections?: WorkspaceCorrection[];
}

/** A finding in its cell. */
interface Placed {
  match: PIIMatch;
  span: RecognitionSpan;
  /** The cell's value on either side of it. */
  before: string;
  after: string;
  chunk: RecognitionChunk;
  creditCodes: readonly TextSpan[];
}

const lengthOf = ({ position }: PIIMatch) => position.end - position.start;

/** A finding stays only when it passes all of them, unless the user has asked for it. */
const CELL_TESTS: readonly ((placed: Placed) => boolean)[] = [
  function isNoQuantity(placed) {
    const { type, original, position } = placed.match;
    if (!isNumber(type) || numberWithExponent(placed.span).length > 0) return true;
    if (!original.includes(',') && original.replace(/\D/g, '').length >= LONG_IDENTIFIER)
      return isNoLongQuantity(placed);
    const { span } = placed;
    return passesNumericIdentifierGuard(span, position.start - span.start, position.end - span.start);
  },
  function isNoPartOfCode({ match: { type, original, position }, span, before, after, creditCodes }) {
    if (type !== 'phone' && type !== 'bank_card') return true;
    if (isValidUsccCheckCode(span.value.trim()) || creditCodes.some((code) => spansOverlap(code, position)))
      return false;
    const isMobile = type === 'phone' && MOBILE.test(original.replace(/[\s-]/g, ''));
    const hasPrefix =
      type === 'phone'
        ? (isMobile && COUNTRY_CODE.test(before)) || CALLED_BEFORE.test(before)
        : ACCOUNT_PREFIX.test(before);
    // 加V13812345678, 13812345678Email
    const makesCode = isMobile ? /\d/ : LETTER_OR_DIGIT;
    return (hasPrefix || !makesCode.test(before.slice(-1))) && !makesCode.test(after.charAt(0));
  },
  function isNoLicenceNumber({ match: { type, original, meta }, span: { field }, before }) {
    if (type !== 'phone' || field === '联系电话' || PHONE_LABEL.test(before)) return true;
    return (
      field !== '证照编号' && !(meta?.source === 'english_pii:landline' && SHORT_LANDLINE.test(original))
    );
  },
  // The engine takes the second word of "姓名 Name" for a person. Whose the "EJ工资" is, other cells have shown.
  function isNoTranslatedHeader({ match: { type, original, meta }, span: { value } }) {
    if (type !== 'name_cn' || !LATIN_WORDS.test(original) || meta?.excelFieldEvidence) return true;
    return classifyHeaderField(value) === undefined;
  },
  // The engine takes many a product for a company, but none has a full registered name. What other cells have shown to be a
  // company is one here too: the product of a masked client would name it.
  function isNoProduct({ match, span, before }) {
    if (match.type !== 'org_name' || span.field !== '产品名称' || match.meta?.occurrenceCompletion)
      return true;
    return isRegisteredName(match.original) || NAME_FIELDS.includes(fieldLabelledBy(before));
  },
  // The label that the engine has seen near it may be that of another cell.
  function hasItsOwnAccountLabel({ match, span, chunk }) {
    if (match.type !== 'bank_card' || match.meta?.accountType !== 'contextual_bypass') return true;
    return findLabelledBankAccounts(chunk, span).some(
      ({ original, position }) =>
        original.trim() === match.original && position.start === match.position.start,
    );
  },
];

function isNoLongQuantity({ match: { original }, span, before, after }: Placed): boolean {
  const { field, financialFormat } = span;
  if (FRACTION.test(span.value)) return false;
  const digits = original.replace(/[\s-]/g, '').toUpperCase();
  const isIdentity = isIdNumberLayout(digits) && hasIdCheckDigit(digits);
  if (isIdentity || isPhoneOrAccount(field) || isIdentityField(field)) return true;
  const isMobile = MOBILE.test(digits);
  if (digits.length <= LONGEST_SUM && REST_OF_SUM.test(after)) return false;
  // But 电话：0571-86712345 is none, wherever it stands.
  if (field === '金额' && digits.length <= LONGEST_SUM && TABLE_NUMERIC_TEXT_PATTERN.test(span.value))
    return isMobile && !financialFormat && !after.startsWith('.');
  return isMobile || !WHOLE_PART.test(before);
}

/** The offsets are those in the span's value. */
function passesNumericIdentifierGuard(
  { value, field, financialFormat }: RecognitionSpan,
  start: number,
  end: number,
): boolean {
  for (const { 0: token, index } of value.matchAll(NUMBER_TOKEN)) {
    if (index <= start && end <= index + token.length && QUANTITY_SIGN.test(token)) return false;
  }
  if (!INTEGER.test(value)) return true;
  if (field === '金额' || (financialFormat && !isPhoneOrAccount(field))) return false;
  const [before, text, after] = [
    value.slice(0, start).trim(),
    value.slice(start, end),
    value.slice(end).trim(),
  ];
  if (!after && (!before || (MOBILE.test(text) && COUNTRY_CODE.test(before)))) return true;
  // Too long for a group of thousands: one of several numbers, as in "13812345678,13912345678".
  return /^\d{7,}$/.test(text) && (!before || before.endsWith(',')) && (!after || after.startsWith(','));
}

function priorityOf(match: PIIMatch): number {
  if (match.meta?.source === CORRECTION_SOURCE) return 3;
  if (isWantedByUser(match)) return 2;
  return match.meta?.excelFieldEvidence === true ? 1 : 0;
}

/** With its folded type and without blanks at its ends; nothing for one that isn't where it says. */
function tidied(text: string, match: PIIMatch, enabledTypes: ReadonlySet<string>): PIIMatch | undefined {
  const type = normalizeEntityType(match.type);
  const isWanted = enabledTypes.has(type) && (type !== 'other' || match.type === 'other');
  // A black list masks its texts whatever types are ticked.
  if (!isWanted && !isRuleSetForceDetectMatch(match)) return undefined;
  const { start, end } = match.position ?? {};
  if (!Number.isInteger(start) || !Number.isInteger(end) || start < 0 || start >= end) return undefined;
  const found = text.slice(start, end);
  const original = found.trim();
  if (!original || removeEntityTextSpaces(found) !== removeEntityTextSpaces(match.original)) return undefined;
  const from = start + found.length - found.trimStart().length;
  return { ...match, type, original, position: { start: from, end: from + original.length } };
}

/** 岚新云 of 岚新云管; but in 青禾付 and 青禾等 the name is whole. */
const LAST_OF_FIRM = /^(?![付收款费等类的卡欠退转还借存入内外])\p{Script=Han}$/u;

/** The model often takes only the first piece of a name that is written in two, or all but its last character. */
function withRestOfName(match: PIIMatch, { field, value, start, isUnderHeader }: RecognitionSpan): PIIMatch {
  const end = match.position.end - start;
  if (match.type === 'org_name') {
    const isCut =
      isUnderHeader &&
      match.position.start === start &&
      LAST_OF_FIRM.test(value.slice(end).trimEnd()) &&
      !hasOrgSuffix(match.original) &&
      !isDictionaryWord(match.original) &&
      !isWantedByUser(match);
    if (!isCut) return match;
    const position = { ...match.position, end: match.position.end + 1 };
    return { ...match, original: value.slice(0, end + 1), position };
  }
  if (match.type !== 'name_cn') return match;
  const mayGoOn = MAY_NAME.includes(field) && !value.slice(0, match.position.start - start).trim();
  const rest =
    (field === '姓名' && REST_OF_NAME.exec(value.slice(end))?.[0]) ||
    (mayGoOn && LAST_OF_NAME.exec(value.slice(end))?.[0]);
  // Under 姓名 stand names that begin with no Chinese surname, too: 贡嘎扎西
  const isLast = field === '姓名' && rest && rest.trim() === rest;
  if (!rest || !(isLast || isPlausibleShortName(removeEntityTextSpaces(value)))) return match;
  const position = { ...match.position, end: match.position.end + rest.length };
  return { ...match, original: match.original + rest, position };
}

/** 6.0000000000000001E-3 */
const WITH_EXPONENT = /^\s*[+-]?\d+(?:\.\d+)?E[+-]?\d+\s*$/i;

/** What the engine knows as a number ends before the letter. The rest beside a pseudonym would still tell the size. */
function withExponent(match: PIIMatch, { value, start }: RecognitionSpan): PIIMatch {
  if (match.type !== 'contract_amount' || !WITH_EXPONENT.test(value) || isWantedByUser(match)) return match;
  const original = value.trim();
  const from = start + value.indexOf(original);
  return { ...match, original, position: { start: from, end: from + original.length } };
}

/**
 * The answer is ordered by start, the longer one first. Of two findings that share characters one holds the other: that
 * one is masked, and what lies under it counts again once the user takes it back.
 */
export function reconcileChunkMatches(
  chunk: RecognitionChunk,
  findings: readonly PIIMatch[],
  enabledTypes: ReadonlySet<string>,
): PIIMatch[] {
  const creditCodes = findings
    .filter(({ type, original, position }) => type === 'uscc' && position && isValidUsccCheckCode(original))
    .map(({ position }) => position);
  const placedFindings = findings.flatMap((finding) => {
    const match = tidied(chunk.text, finding, enabledTypes);
    const parts = match ? partsInSpans(match, chunk.text, chunk.spans) : [];
    return parts.map(({ match, span }) => ({
      match: withExponent(withRestOfName(match, span), span),
      span,
    }));
  });
  const fitting = placedFindings.flatMap(({ match, span }) => {
    const before = chunk.text.slice(span.start, match.position.start);
    const after = chunk.text.slice(match.position.end, span.end);
    const placed = { match, span, before, after, chunk, creditCodes };
    return isWantedByUser(match) || CELL_TESTS.every((test) => test(placed)) ? [placed] : [];
  });

  const reconciled: PIIMatch[] = [];
  for (const inCell of groupBy(fitting, ({ span }) => span).values()) {
    // Of 40102233445566农商行 the engine may take 66农商行 for a bank, which would leave the account readable.
    const matches = settleCrossings(
      inCell.map(({ match }) => match),
      chunk.text,
    );
    const ranked = matches
      .filter((match) => !matches.some((other) => swallows(other, match)))
      .sort(
        (a, b) =>
          priorityOf(b) - priorityOf(a) ||
          (b.confidence ?? 0) - (a.confidence ?? 0) ||
          lengthOf(b) - lengthOf(a),
      );
    const kept: PIIMatch[] = [];
    for (const match of ranked) {
      const met = kept.filter(({ position }) => spansOverlap(position, match.position));
      if (met.every((other) => bothStay(other, match))) kept.push(match);
    }
    for (const match of kept) reconciled.push(match);
  }
  reconciled.sort((a, b) => a.position.start - b.position.start || b.position.end - a.position.end);
  return withoutCrossings(reconciled, chunk.text);
}

/** A text that the user wants masked takes in whatever reaches out of it: the rest of a name would stay readable. */
function withoutCrossings(matches: readonly PIIMatch[], text: string): PIIMatch[] {
  const nested: PIIMatch[] = [];
  let outermost = 0;
  for (const match of matches) {
    const outer = nested.at(outermost);
    const { start, end } = match.position;
    if (!outer || start >= outer.position.end) outermost = nested.push(match) - 1;
    else if (end <= outer.position.end) nested.push(match);
    else {
      const position = { start: outer.position.start, end };
      const wanted = isWantedByUser(outer) ? outer : match;
      nested[outermost] = { ...wanted, original: text.slice(position.start, end), position };
      nested.push(...[outer, match].filter((one) => !isWantedByUser(one)));
    }
  }
  return nested;
}

const isSamePlace = (a: TextSpan, b: TextSpan) => a.start === b.start && a.end === b.end;

/** Of two findings that share characters. */
function bothStay(a: PIIMatch, b: PIIMatch): boolean {
  if (isSamePlace(a.position, b.position)) return false;
  return isWantedByUser(a) || isWantedByUser(b) || isPartOfOther(a, b) || isPartOfOther(b, a);
}

function swallows(outer: PIIMatch, inner: PIIMatch): boolean {
  return (
    outer.position.start <= inner.position.start &&
    inner.position.end <= outer.position.end &&
    outer.type === inner.type &&
    !isWantedByUser(outer) &&
    lengthOf(outer) > lengthOf(inner) &&
    priorityOf(outer) >= priorityOf(inner)
  );
}

/** The rules by the values in which their texts stand: to try thousands of them on each cell would take hours. */
function rulesBySpan<Rule extends { pattern: string }>(
  { text, spans }: RecognitionChunk,
  rules: readonly Rule[] = [],
): Map<RecognitionSpan | undefined, Set<Rule>> {
  if (rules.length === 0) return new Map();
  const occurrences = findRuleTexts(
    text,
    rules.map(({ pattern }) => pattern),
  );
  const found = new Map<RecognitionSpan | undefined, Set<Rule>>();
  const add = (span: RecognitionSpan | undefined, rule: Rule) =>
    found.set(span, (found.get(span) ?? new Set()).add(rule));
  for (const rule of rules) {
    for (const place of occurrences.get(rule.pattern) ?? []) add(spanAround(spans, place), rule);
  }
  // Whoever wrote the list knows a date and a sum as the cell shows them.
  const shown = groupBy(
    spans.filter((span) => span.shown),
    (span) => normalizeRuleMatchText(span.shown!),
  );
  if (shown.size === 0) return found;
  for (const rule of rules) {
    for (const span of shown.get(normalizeRuleMatchText(rule.pattern)) ?? [])
      add(span, { ...rule, pattern: span.value });
  }
  return found;
}

/** Cell by cell, so that no rule finds its text in a label or across two cells. */
export function applyRulesPerCell(
  chunk: RecognitionChunk,
  findings: readonly PIIMatch[],
  { ruleSetSnapshot, workspaceCorrections }: UserRuleContext,
): PIIMatch[] {
  const bySpan = groupBy(findings, ({ position }) => spanAround(chunk.spans, position));
  const entries = rulesBySpan(chunk, ruleSetSnapshot?.entries);
  const corrections = rulesBySpan(chunk, workspaceCorrections);
  return chunk.spans.flatMap((span) => {
    const own = bySpan.get(span) ?? [];
    const [ownEntries, ownCorrections] = [entries.get(span), corrections.get(span)];
    if (!ownEntries && !ownCorrections) return own;
    const applied = (matches: readonly PIIMatch[]) =>
      applyUserRulePrecedenceToFinalMatches(
        matches,
        span.value,
        ruleSetSnapshot && { ...ruleSetSnapshot, entries: [...(ownEntries ?? [])] },
        TABLE_ROUTE,
        [...(ownCorrections ?? [])],
      );
    const found = own.map((match) => shifted(match, -span.start));
    // Where a listed text is there already, it takes the place of nothing that it covers.
    const listed = applied([]);
    return applied([...found, ...addedDocumentEntityOccurrences(found, listed)])
      .filter(({ position }) => position && position.start >= 0 && position.end <= span.value.length)
      .map((match) => shifted(match, span.start));
  });
}
