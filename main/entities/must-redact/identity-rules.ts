import { generateMaskedText } from '#shared/entities/masked-text.ts';
import { withoutSpace } from '#shared/without-space.ts';
import { ID_NUMBER_BODY, isIdNumberLayout } from './characters.ts';
import { debugData } from './debug-data.ts';
import type { MustRedactRule } from './findings.ts';

const ID_CANDIDATE = new RegExp(`(?<!\\d)${ID_NUMBER_BODY}[\\dXx](?!\\d)`, 'g'); // 11010119900307123X
// 公民身份号码230103197508125\n548: a wrapped line cut the number in two
const WRAPPED_NUMBER =
  /(?<label>身份证号|身份证号码|身份号码|账号|账户|卡号)[：:为是\s]{0,4}(?<value>\d{4,20}\r?\n\d{1,14}[\dXx]?)(?=[）)，,。；;\s]|$)/g;

export const findWrappedNumbers: MustRedactRule = (text, findings) => {
  for (const match of text.matchAll(WRAPPED_NUMBER)) {
    const { label = '', value: original = '' } = match.groups ?? {};
    const number = withoutSpace(original);
    const isIdentity = label.startsWith('身份');
    if (isIdentity ? !isIdNumberLayout(number.toUpperCase()) : number.length < 15 || number.length > 19)
      continue;
    const end = match.index + match[0].length;
    const span = { start: end - original.length, end };
    for (const part of findings.inside(span)) findings.remove(part);
    const type = isIdentity ? 'id_card' : 'bank_card';
    findings.add({
      rule: type,
      ruleId: type,
      type,
      original,
      masked: `${'*'.repeat(number.length - 4)}${number.slice(-4)}`,
      start: span.start,
      confidence: isIdentity ? 0.98 : 0.85,
    });
  }
};

// 电话：138621755941, where a recognised page has a small 1 behind the number, for a footnote
const NOTED_NUMBER =
  /(?:电话|手机|手机号|身份证号|身份号码|身份证号码)(?:号码)?[：:为是\s]{0,3}(?<value>1[3-9]\d{9}|\d{17}[\dXx])\d{1,2}(?!\d)/g;

export const findNumbersWithNote: MustRedactRule = (text, findings) => {
  for (const match of text.matchAll(NOTED_NUMBER)) {
    const { value: original = '' } = match.groups ?? {};
    const type = original.length === 11 ? 'mobile' : 'id_card';
    if (type === 'id_card' && !isIdNumberLayout(original.toUpperCase())) continue;
    const start = match.index + match[0].indexOf(original);
    for (const part of findings.overlapping({ start, end: start + original.length })) findings.remove(part);
    const masked = generateMaskedText(type, original);
    findings.add({ rule: `${type}_noted`, ruleId: type, type, original, masked, start, confidence: 0.9 });
  }
};

// 450103198805\n061237
const WRAPPED_IDENTITY = /(?<!\d)(?=[\d\r\n]{18,19}[\dXx])\d{1,17}\r?\n\d{0,16}[\dXx](?!\d)/g;
// 0771-\n3236518, 138-0013\n-8000: a line may end at a hyphen, or in the digits behind one
const WRAPPED_PHONE = /(?<![\d－—-])([01][\d－—-]{1,11})\r?\n([\d－—-]{1,11})(?![\d－—-])/g;
const HYPHENATED_PHONE = /^(?:0(?:10|2\d|[3-9]\d{2})[－—-]\d{7,8}|1[3-9]\d[－—-]\d{4}[－—-]\d{4})$/;

/** What is left of a number in the next line still tells whose it is. */
export const findNumbersAcrossLines: MustRedactRule = (text, findings, { canJoinStructuredValue }) => {
  const add = (type: 'id_card' | 'landline', { 0: original, index: start }: RegExpExecArray) => {
    const span = { start, end: start + original.length };
    if (canJoinStructuredValue?.(span.start, span.end) === false) return;
    for (const part of findings.inside(span)) findings.remove(part);
    const masked = generateMaskedText(type, withoutSpace(original));
    findings.add({ rule: `${type}_wrapped`, ruleId: type, type, original, masked, start, confidence: 0.93 });
  };
  for (const match of text.matchAll(WRAPPED_IDENTITY))
    if (isIdNumberLayout(withoutSpace(match[0]).toUpperCase())) add('id_card', match);
  for (const match of text.matchAll(WRAPPED_PHONE))
    if (!HYPHENATED_PHONE.test(match[1]) && HYPHENATED_PHONE.test(match[1] + match[2]))
      add('landline', match);
};

// 护照号码：E12345678, 港澳通行证H12345678, 台胞证号06123456, 护照号E1234567N, 法国护照19FV28714
const TRAVEL_DOCUMENT =
  /(?:护照|通行证|台胞证|回乡证)(?:号码|号)?\s*(?:[:：为是]\s*)?([A-Z]{1,2}\d{6,10}[A-Z]?|(?=[A-Z]{0,8}\d[A-Z]{0,8}\d)[A-Z\d]{8,9})(?![A-Za-z\d])/gi;

export const findTravelDocuments: MustRedactRule = (text, findings) => {
  for (const match of text.matchAll(TRAVEL_DOCUMENT)) {
    const original = match[1];
    findings.add({
      rule: 'passport',
      ruleId: 'passport',
      type: 'passport',
      original,
      masked: generateMaskedText('passport', original),
      start: match.index + match[0].length - original.length,
      confidence: 0.9,
    });
  }
};

// K123456(7), with its check digit in brackets; 身分证字号：B223847156, 身份证号码K1234567
const HONG_KONG_IDENTITY =
  /(?<![A-Za-z\d])[A-Z]{1,2}\d{6}[(（][\dA][)）]|(?<=身[份分]证(?:统一编号|字号|号码|号)?[:：为是\s]{0,4})(?:[A-Z][1289]\d{8}|[A-Z]{1,2}\d{6}[\dA]|\d{7}[(（]\d[)）])(?![A-Za-z\d])/g;

export const findHongKongIdentities: MustRedactRule = (text, findings) => {
  for (const { 0: original, index: start } of text.matchAll(HONG_KONG_IDENTITY)) {
    findings.add({
      rule: 'id_card',
      ruleId: 'id_card',
      type: 'id_card',
      original,
      masked: '*'.repeat(original.length),
      start,
      confidence: 0.95,
    });
  }
};

const PERSONAL_CONTEXT = /出生|住址|地址|户籍|居住地/;
const CONTEXT_LENGTH = 50;

/** Beside a birth date or a home address even the last four digits give a person away. */
export const findIdCards: MustRedactRule = (text, findings) => {
  for (const { 0: original, index: start } of text.matchAll(ID_CANDIDATE)) {
    const surroundings = text.slice(
      Math.max(0, start - CONTEXT_LENGTH),
      start + original.length + CONTEXT_LENGTH,
    );
    const isStrict = PERSONAL_CONTEXT.test(surroundings);
    findings.add({
      rule: 'id_card',
      ruleId: 'id_card',
      type: 'id_card',
      original,
      masked: isStrict ? '*'.repeat(18) : '*'.repeat(14) + original.slice(-4),
      start,
      confidence: 0.98,
      meta: debugData(ID_CANDIDATE.source.slice(0, 100), () => [
        'Baseline ID card detection',
        `Mode: ${isStrict ? 'strict (full mask)' : 'normal (keep last 4)'}`,
        'Confidence: 0.98',
        'Pattern: 18-digit Chinese ID card format',
      ]),
    });
  }
};

// +86 138 0013-8000, also with one line break between its digits
const MOBILE_CANDIDATE =
  /(?<!\d)(?:\+?86[-\s()]{0,3})?(?:1[3-9]\d\.\d{4}\.\d{4}|1[3-9](?:[ \t\u3000-]{0,4}(?:\r?\n[ \t\u3000]{0,4})?\d){9})(?!\d)/g;
const MOBILE_NUMBER = /1[3-9]\d{9}/;
const LATIN_LETTER = /[A-Za-z]/;
const DOCUMENT_NUMBER =
  /(?:编号|合同编号|借贷字第|担保字第|字第|合同号|协议号|保单号|凭证号)[A-Za-z-]*1[3-9]\d{9}/; // 合同编号13800138000

function isPartOfDocumentNumber(text: string, start: number, end: number): boolean {
  if (text[end] !== '号') return false;
  const surroundings = text.slice(Math.max(0, start - 20), end + 6).replace(/[\s()（）:：]/g, '');
  return DOCUMENT_NUMBER.test(surroundings);
}

export const findMobiles: MustRedactRule = (text, findings) => {
  for (const { 0: original, index: start } of text.matchAll(MOBILE_CANDIDATE)) {
    const digits = MOBILE_NUMBER.exec(original.replace(/\D/g, ''))?.[0];
    if (!digits || LATIN_LETTER.test(text.charAt(start - 1))) continue;
    if (isPartOfDocumentNumber(text, start, start + original.length)) continue;
    findings.add({
      rule: 'mobile',
      ruleId: 'mobile',
      type: 'mobile',
      original,
      masked: `${digits.slice(0, 3)}****${digits.slice(-4)}`,
      start,
      confidence: 0.95,
      meta: debugData(MOBILE_CANDIDATE.source.slice(0, 100), () => [
        'Baseline mobile phone detection',
        `Digits: ${digits}`,
        'Confidence: 0.95',
        'Pattern: 11-digit Chinese mobile (1[3-9]xxxxxxxxx)',
      ]),
    });
  }
};

const LABELED_WECHAT_ID = /(?:微信号|微信ID|WeChat(?:\s*ID)?)[:：为是\s]*([a-z_][a-z\d_-]{5,19})/gi; // 微信号：zhang_san88
// 微信zhang_san88, 微信（zhang_san88）: without a label of its own only an id that is no word counts
const BARE_WECHAT_ID = /微信\s?(?:账号|号码)?[:：（(]?\s?((?=[a-z_]{0,19}[\d_-])[a-z_][a-z\d_-]{5,19})/gi;
// QQ：12345678, QQ号是12345678, QQ/微信：12345678. 微信：50000 is a sum that was paid.
const LABELED_QQ =
  /(?:QQ|微信(?=[号:：/／])(?![:：\s]{1,3}(?:\d{5}|\d+000)(?!\d)))(?:[/／](?:QQ|微信))?(?:号码|号)?[:：为是（(\s]{0,4}([1-9]\d{4,9})(?!\d|[.,]\d|\s?[元万块])/gi;
// 抖音号：lanfeng888, LINE（ID：yawen_0715）, 用户ID：38472910. Goods and devices have an ID too.
const OTHER_ID =
  /(?:(?:抖音|快手|小红书|微博|钉钉|陌陌|Line|Skype|Telegram)\s?(?:账号|[（(]?ID|号)|(?:用户|会员|玩家|主播|账号|昵称)\s?[（(]?ID)[:：]\s?((?=[a-z_.]{0,19}[\d_-])[a-z\d_.-]{3,23}[a-z\d_-])/gi;
const WXID = /(?<![a-z\d_-])wxid_[a-z\d_-]{2,15}(?![a-z\d_-])/gi; // wxid_a1b2c3d4
const HAS_LETTER_OR_DIGIT = /[a-z\d]/i;

export const findLabeledWechatIds: MustRedactRule = (text, findings) => {
  for (const match of [LABELED_WECHAT_ID, BARE_WECHAT_ID, LABELED_QQ, OTHER_ID].flatMap((label) => [
    ...text.matchAll(label),
  ])) {
    const original = match[1];
    const end = match.index + match[0].length;
    const start = end - original.length;
    if (!HAS_LETTER_OR_DIGIT.test(original) || findings.hasSpan({ start, end }, 'wechat_id')) continue;
    findings.add({
      rule: 'labeled_wechat_id',
      ruleId: 'wechat_id',
      type: 'wechat_id',
      original,
      masked: original.length > 6 ? keepTwoAtEachEnd(original) : '*'.repeat(original.length),
      start,
      confidence: 0.97,
    });
  }
};

export const findWxids: MustRedactRule = (text, findings) => {
  for (const { 0: original, index: start } of text.matchAll(WXID)) {
    if (findings.hasSpan({ start, end: start + original.length }, 'wechat_id')) continue;
    findings.add({
      rule: 'wxid',
      ruleId: 'wechat_id',
      type: 'wechat_id',
      original,
      masked: keepTwoAtEachEnd(original),
      start,
      confidence: 0.96,
    });
  }
};

function keepTwoAtEachEnd(text: string): string {
  return text.slice(0, 2) + '*'.repeat(Math.max(1, text.length - 4)) + text.slice(-2);
}
