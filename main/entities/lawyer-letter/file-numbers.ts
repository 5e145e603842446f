import { withoutSpace } from '#shared/without-space.ts';
import { words } from '../word-matching.ts';
import type { LetterFinding } from './letter-finding.ts';

const OPENING = '[〔\\[【(（]';
const CLOSING = '[〕\\]】)）]';
const YEAR_AND_NUMBER = `${OPENING}?\\d{4}${CLOSING}?\\s*\\d{1,6}\\s*号`;

/** （2023）青禾律函字第 12 号 */
const LAWYER_LETTER = /[(（]\d{4}[)）][一-龥]{2,8}律函字第[\s\d]*号/g;
/** 青公通字〔2023〕12号 */
const PUBLIC_SECURITY_NOTICE = new RegExp(`[一-龥]{1,12}公通字${YEAR_AND_NUMBER}`, 'g');
/** 青禾检刑诉〔2023〕12号 */
const CASE_FILE = new RegExp(
  `(?:检察院|法院|公安局|司法局)?([一-龥]{2,4}[检法院局办公])\\s*(?:刑诉|公刑立|刑立|刑初|刑终|民初|民终|行初|行终|行赔|执|赔|调)\\s*(?:${OPENING}\\s*)?\\d{4}\\s*(?:${CLOSING}\\s*)?\\d{1,6}\\s*号`,
  'g',
);
/** 青禾字〔2023〕12号 */
const ANY_FILE = new RegExp(`[一-龥]{1,12}字${YEAR_AND_NUMBER}`, 'g');

const NUMBER_ITSELF = new RegExp(
  `([一-龥]{2,6}[检法院局办委署厅部公])?(?:刑诉|公通字|公刑立|刑立|民初|民终|行初|行终|行赔|执|调|[一-龥]{1,10}字)${OPENING}?\\d{4}${CLOSING}?\\d{1,6}号`,
);
const ORGANISATIONS_BEFORE = words('股份有限公司 集团有限公司 有限公司 公司 银行 支行 分行 分公司 事务所');

/** The offset of the n-th character that isn't white space. */
function sourceOffset(text: string, compactIndex: number): number {
  let left = compactIndex;
  for (let at = 0; at < text.length; at += 1) {
    if (/\s/.test(text.charAt(at))) continue;
    if (left === 0) return at;
    left -= 1;
  }
  return text.length;
}

/** How much of the words in front doesn't belong to the number: 某某银行 in 某某银行深字〔2023〕12号. */
function leadingWords(text: string): number {
  const compact = withoutSpace(text);
  const number = NUMBER_ITSELF.exec(compact);
  if (!number || number[1]) return 0;
  const organisation = ORGANISATIONS_BEFORE.map((word) => ({ word, at: number[0].lastIndexOf(word) }))
    .filter(({ at }) => at >= 0)
    .sort((a, b) => b.at - a.at)[0];
  const cut = organisation ? organisation.at + organisation.word.length : 0;
  return sourceOffset(text, number.index + (cut < number[0].length ? cut : 0));
}

export function findFileNumbers(text: string): LetterFinding[] {
  const finding = (pattern: string, start: number, end: number): LetterFinding => ({
    type: 'case_number',
    pattern,
    confidence: 0.95,
    start,
    end,
    meta: { subtype: 'official_file_number' },
  });
  const trimmed = (pattern: string, expression: RegExp) =>
    [...text.matchAll(expression)].map(({ 0: found, index }) =>
      finding(pattern, index + leadingWords(found), index + found.length),
    );
  return [
    ...trimmed('file_number_full', LAWYER_LETTER),
    ...trimmed('file_number_official_gongtong', PUBLIC_SECURITY_NOTICE),
    ...[...text.matchAll(CASE_FILE)].map(({ 0: found, 1: issuer = '', index }) =>
      finding('file_number_official_public', index + found.indexOf(issuer), index + found.length),
    ),
    ...trimmed('file_number_official_generic', ANY_FILE),
  ];
}
