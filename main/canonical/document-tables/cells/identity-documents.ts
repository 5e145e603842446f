// Passports, permits and insurances: their numbers have no form that a rule would know without the header above them.
import { words } from '#main/entities/word-matching.ts';
import { endingTest } from './ending-test.ts';

const DOCUMENTS = words(
  '身份证 护照 通行证 回乡证 台胞证 居留证 居住证 军官证 警官证 士兵证 驾驶证 驾照 有效证件 身份证件 身份证明',
);
const NUMBERS = words(`
  证件号 证件号码 证件编号 社保号 社保号码 社保账号 社保卡号 社保编号 社保电脑号 社会保障号 社会保障号码 社会保障卡号 医保号 医保账号 医保卡号
  公积金号 公积金账号
`);
/** 因私护照号码, 港澳居民来往内地通行证 */
const IDENTITY_DOCUMENT_LABELS: readonly string[] = [
  ...NUMBERS,
  ...DOCUMENTS.flatMap((name) => ['', '号', '号码', '编号'].map((ending) => name + ending)),
];

const endsLikeDocument = endingTest(IDENTITY_DOCUMENT_LABELS);

/** E12345678, 军字第1234567号, 01234567(B) */
const DOCUMENT_NUMBER =
  /^(?:[\u4e00-\u9fa5]{1,6}第)?(?=(?:[A-Z]*\d){5})[A-Z\d]{6,15}(?:[（(][A-Z\d]{1,2}[)）])?号?$/i;
const DATE = /^(?:19|20)\d\d[01]\d[0-3]\d$/;

export function isIdentityDocumentLabel(label: string): boolean {
  return label.split(/[/／或、]/).some(endsLikeDocument);
}

/** Of a cell under or beside such a label. */
export function isDocumentNumber(text: string): boolean {
  const value = text.trim();
  return DOCUMENT_NUMBER.test(value) && !DATE.test(value);
}
