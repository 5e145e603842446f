// What a table proves by itself, whatever the engine has made of it: valid credit codes, labelled accounts and identity numbers.
import { detectStructuredPiiMatches } from '#main/entities/formatting-scan.ts';
import { applyMustRedact } from '#main/entities/must-redact/must-redact.ts';
import { normalizeEntityType } from '#shared/entities/entity-type.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import type { RecognitionChunk } from './recognition-chunks.ts';
import type { RecognitionSpan } from './recognition-text.ts';

/** 91110108MA01ABCD2X */
const CREDIT_CODE = /^[159Y][1239][0-9A-HJ-NP-RTUWXY]{16}$/i;
const CREDIT_CODE_DIGITS = '0123456789ABCDEFGHJKLMNPQRTUWXY';
/** "工资卡号：6222…" */
const LABELLED_ACCOUNT = /((?:工资卡号?|收付账号)[：:]\s*)(?=([^；;，,\r\n]{0,200}))/g;
const ACCOUNT_LABEL = '银行账号：';
/** 110105491231002, 440304199001011000: of the old length too, and with the last digits lost to a numeric cell. */
const IDENTITY_NUMBER = /^\s*[1-8]\d{5}(?:(?:19|20)\d\d[01]\d[0-3]\d{4}[\dX]|\d\d[01]\d[0-3]\d{4})\s*$/i;
const IDENTITY_FIELDS = ['身份证号', '证件号码'];

export function foldTableEntityType(type: string): string {
  if (type === 'bank_account') return 'bank_card';
  return type === 'hotline_400_800' ? 'phone' : normalizeEntityType(type);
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
  return detectStructuredPiiMatches(text).filter(({ type }) => foldTableEntityType(type) === 'bank_card');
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

export function collectTableFieldEvidence(chunk: RecognitionChunk): PIIMatch[] {
  const codes = applyMustRedact(chunk.text).filter(
    ({ type, original }) => type === 'uscc' && isValidUsccCheckCode(original),
  );
  const accounts = chunk.spans
    .filter(({ field, value }) => field === '银行账号' || value.search(LABELLED_ACCOUNT) >= 0)
    .flatMap((span) => findLabelledBankAccounts(chunk, span));
  const identities = chunk.spans
    .filter(({ field = '', value }) => IDENTITY_FIELDS.includes(field) && IDENTITY_NUMBER.test(value))
    .map(
      ({ value, start, end }): PIIMatch => ({
        type: 'id_card',
        original: value,
        masked: '',
        position: { start, end },
        confidence: 1,
        meta: {},
      }),
    );
  return [...codes.map(asFieldEvidence), ...accounts, ...identities];
}
