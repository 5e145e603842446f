import type { TextSpan } from '#shared/entities/pii-match.ts';
import {
  ANSWER,
  DIGIT_LIKE,
  GAP,
  hasIdCheckDigit,
  ID_NUMBER,
  isIdNumberLayout,
  normalizeOcrDigits,
} from './characters.ts';
import { debugData } from './debug-data.ts';
import type { Findings, MustRedactRule } from './findings.ts';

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
    findings.add({ rule: `${type}_noted`, ruleId: type, type, original, start, confidence: 0.9 });
  }
};

// 护照号码：E12345678, 港澳通行证H12345678, 台胞证号06123456, 护照号E1234567N, 法国护照19FV28714, 持E12345678号护照
const TRAVEL_DOCUMENT = new RegExp(
  `(?<=(?:护照|通行证|台胞证|回乡证|签证)\\s?[（(]?(?:号码|编号|号)?(?:${ANSWER}|\\s{0,8}(?:[:：为是]\\s{0,8})?))` +
    '(?:[A-Z]{1,2}\\d{6,10}[A-Z]?|(?=[A-Z]{0,8}\\d[A-Z]{0,8}\\d)[A-Z\\d]{8,9})(?![A-Za-z\\d])|' +
    '(?<![A-Za-z\\d])[A-Z]{1,2}\\d{6,9}(?=\\s?号?(?:[\\u4e00-\\u9fa5]{0,3}护照|[\\u4e00-\\u9fa5]{0,8}通行证))',
  'gi',
);

/** POCHNAN<<RAN<<<…, E123456784CHN9001011M2501015<<<…, CSC12345678<…: the lines at the foot of a passport for machines */
const MACHINE_LINE =
  /(?<![A-Z\d<])(?:(?=[A-Z\d<]{0,40}(?:<<|<\d))[A-Z][A-Z\d<]{19,44}|[A-Z][A-Z\d<]{8}\d[A-Z]{3}\d{7}[MFX<]\d{7}[A-Z\d<]{0,18})(?![A-Z\d<])/g;
const TRAVEL_WORD = /护照|通行证|台胞证|回乡证|passport|permit/i;
/** C12345678, EJ4738291, H1234567802: on the paper itself nothing stands before the number. */
const LONE_TRAVEL_NUMBER =
  /(?<=^|[\s，,、:：])(?:[CDEGHMPSW]\d{8}|[CE][A-Z]\d{7}|[HM]\d{10})(?=$|[\s，,、。])/gm;
const PAPER_LENGTH = 200;

export const findTravelDocuments: MustRedactRule = (text, findings) => {
  const finding = { rule: 'passport', ruleId: 'passport', type: 'passport', confidence: 0.9 };
  for (const { 0: original, index: start } of text.matchAll(TRAVEL_DOCUMENT))
    findings.add({ ...finding, original, start });
  for (const { 0: original, index: start } of text.matchAll(MACHINE_LINE))
    findings.add({ ...finding, original, start });
  for (const { 0: original, index: start } of text.matchAll(LONE_TRAVEL_NUMBER)) {
    const end = start + original.length;
    if (findings.overlapping({ start, end }).length > 0) continue;
    if (TRAVEL_WORD.test(text.slice(Math.max(0, start - PAPER_LENGTH), end + PAPER_LENGTH)))
      findings.add({ ...finding, original, start });
  }
};

// K123456(7), with its check digit in brackets; 身分证字号：B223847156, 身份证号码K1234567, 身份证号：GBR310075031701
const HONG_KONG_IDENTITY =
  /(?<![A-Za-z\d])[A-Z]{1,2}\d{6}[(（][\dA][)）]|(?<=身[份分]证(?:统一编号|字号|号码|号)?[:：为是\s]{0,4})(?:[A-Z][1289]\d{8}|[A-Z]{1,2}\d{6}[\dA]|\d{7}[(（]\d[)）]|[A-Z]{3}\d{12})(?![A-Za-z\d])/g;

export const findHongKongIdentities: MustRedactRule = (text, findings) => {
  for (const { 0: original, index: start } of text.matchAll(HONG_KONG_IDENTITY)) {
    findings.add({
      rule: 'id_card',
      ruleId: 'id_card',
      type: 'id_card',
      original,
      start,
      confidence: 0.95,
    });
  }
};

/**
 * 1101011990****1234 on a ticket, 110101********1234 on an invoice: the printer hides the day of birth, and leaves what tells the
 * person. On a notice 110101199003** may hide the end, with fewer stars than digits; behind 订单 it is an
 * order.
 */
const STARRED_IDENTITY =
  /(?<![A-Za-z\d*])[1-9]\d{5}(?:(?:19|20)\d{2}(?=[\d*]{8}(?![A-Za-z\d*])|[\d*]{7}[Xx])(?=\d{0,7}\*{2})[\d*]{7}[\dXx*]|(?<!62\d{4})\*{8}\d{3}[\dXx](?![A-Za-z\d*]))|(?<![A-Za-z\d*]|(?:流水|[订工运]单|批次|交易)(?:编?号)?[:：\s]{0,2})[1-6][1-7]\d{4}(?:19|20)\d{2}(?:0[1-9]|1[0-2])(?:[0-3]\d)?\*{2,5}(?![A-Za-z\d*])/g;

export const findStarredIdentities: MustRedactRule = (text, findings) => {
  for (const { 0: original, index: start } of text.matchAll(STARRED_IDENTITY)) {
    const finding = { rule: 'id_card_starred', ruleId: 'id_card', type: 'id_card', confidence: 0.93 };
    findings.add({ ...finding, original, start });
  }
};

/** 1390000****, 139****1234, 139xxxx1234: with its owner's name beside it, seven digits lead to him. */
const STARRED_MOBILE =
  /(?<![A-Za-z\d*＊×.-])1[3-9]\d(?=[\d*＊×xX]{8}(?![A-Za-z\d*＊×]|[.-]\d))\d{0,5}(?:[*＊]{3,5}|×{3,5}|[xX]{3,5})\d{0,5}(?![A-Za-z\d*＊×])/g;

export const findStarredMobiles: MustRedactRule = (text, findings) => {
  for (const { 0: original, index: start } of text.matchAll(STARRED_MOBILE)) {
    const finding = { rule: 'mobile_starred', ruleId: 'mobile', type: 'phone', confidence: 0.9 };
    findings.add({ ...finding, original, start });
  }
};

const MOBILE = '1[3-9]\\d{9}';
// 110101199003071233 and 43 behind it: kind and degree, in the number of a disabled person's certificate
const ID_OR_MOBILE = `(?:${ID_NUMBER}(?:[1-7][1-4](?:B\\d)?(?!\\d))?|${MOBILE})`;
// 11010119900307123313800138000: in a recognised list nothing stands between a number and the phone beside it
const ID_RUN = new RegExp(`(?<!\\d)${ID_OR_MOBILE}{1,6}(?!\\d)`, 'g');
const PARTS_OF_RUN = new RegExp(ID_OR_MOBILE, 'g');
const DISABILITY = /残疾|残障/;
// 身份证号110101900307123: numbers from before 1999 have neither the century nor a check digit
const OLD_ID_NUMBER = new RegExp(
  `(?<=(?:身[份分]证?|证件)件?(?:号码|编号|号)?[:：为是\\s]{0,4})[1-9]\\d{5}${GAP}?\\d{2}(?:0[1-9]|1[0-2])(?:0[1-9]|[12]\\d|3[01])${GAP}?\\d{3}(?!\\d)`,
  'g',
);
const SHORTEST_ID = 18;
const CONTEXT_LENGTH = 50;

function isCertificate(text: string, number: string, start: number): boolean {
  return hasIdCheckDigit(number) || DISABILITY.test(text.slice(Math.max(0, start - CONTEXT_LENGTH), start));
}

export const findIdCards: MustRedactRule = (text, findings) => {
  const add = (original: string, start: number) => {
    findings.add({
      rule: 'id_card',
      ruleId: 'id_card',
      type: 'id_card',
      original,
      start,
      confidence: 0.98,
      meta: debugData(ID_RUN.source.slice(0, 100), () => [
        'Baseline ID card detection',
        'Confidence: 0.98',
        'Pattern: 18-digit Chinese ID card format',
      ]),
    });
  };
  for (const { 0: run, index } of text.matchAll(ID_RUN)) {
    if (run.length < SHORTEST_ID) continue; // a phone alone
    for (const { 0: part, index: offset } of run.matchAll(PARTS_OF_RUN)) {
      const start = index + offset;
      if (part.length < SHORTEST_ID) addMobile(findings, part, part, start);
      else if (part.replace(/[^\dXx]/g, '').length === SHORTEST_ID || isCertificate(text, part, start))
        add(part, start);
    }
  }
  for (const { 0: original, index } of text.matchAll(OLD_ID_NUMBER)) add(original, index);
};

// +86 138 0013-8000, (138)00138000, but not 11,592.14 243300133
const MOBILE_CANDIDATE =
  /(?<!\d)(?!(?<=\d\.)\d\d[ \t\u3000])(?:(?:\+|00)?86[- \u00a0\u3000()]{0,3})?(?:1[3-9]\d(?:\.\d{4}\.|·\d{4}·)\d{4}|[(（]1[3-9]\d[)）][ -]?\d{4}[ -]?\d{4}|1[3-9](?:[ \t\u3000\-‐-―−]{0,4}\d){9})(?!\d)/g;
const MOBILE_NUMBER = /1[3-9]\d{9}/;
/** 45000.15763888889, a date with its time; but 12.13800138000 stands twelfth in a list. */
const DECIMAL_POINT = /(?:\d{5}|(?<![\d.])0)\.$/;
/** 138 0013 8000, 1380 013 8000, 138 00 13 80 00, 1 3 8 0 0 1 3 8 0 0 0 */
const MOBILE_GROUPS = /^(?:11|3-8|7-4|3-4-4|4-3-4|3-3-5|3-4-2-2|3-2-2-2-2|1(?:-1){10})$/;
/** 131 2033-05-20, the number of a rate and its date; 139-2033-05-20 may still be a telephone. */
const COUNTER_AND_DATE =
  /^1\s{0,2}\d\s{0,2}\d[ \t\u3000]{1,8}(?:19|20)\d\d- ?(?:0[1-9]|1[0-2])- ?(?:0[1-9]|[12]\d|3[01])$/;
const MOBILE_LABEL = /(?:电话|手机|联系方式|号码?|\bTel|phone|mobile)[^\d\n]{0,6}$/i;
const FIGURE_BEFORE = /\d[\d.,%]{0,12}[ \t\u3000]{1,8}$/;
const FIGURE_BEHIND = /^[ \t\u3000]{1,8}[\d-]/;

const ROWS_AROUND = 200;

/** 17 190200345 of a list whose neighbouring rows begin with 16 and 18 */
function isBehindSerial(text: string, serial: number, start: number): boolean {
  if (!/(?:^|\n)[^\p{L}\d\n]{0,4}$/u.test(text.slice(Math.max(0, start - 5), start))) return false;
  const around = text.slice(Math.max(0, start - ROWS_AROUND), start + ROWS_AROUND);
  return new RegExp(`^[^\\p{L}\\d\\n]{0,4}(?:${serial - 1}|${serial + 1})[ \\t]`, 'mu').test(around);
}

/** Recognition breaks a number anywhere, but neighbouring figures of a table have as many digits now and then. */
export function isWrittenAsMobile(text: string, written: string, start: number): boolean {
  const groups = written.replace(/^(?:\+|00)?86[-\s()]{0,3}(?=1)/, '').match(/\d+/g)!;
  const before = text.slice(Math.max(0, start - 20), start);
  if (COUNTER_AND_DATE.test(written) && !MOBILE_LABEL.test(before)) return false;
  if (MOBILE_GROUPS.test(groups.map(({ length }) => length).join('-'))) return true;
  // 1391 2345678 above 1392 2345679 is a list of phones.
  if (groups.length === 2 && groups[0].length < 4 && isBehindSerial(text, Number(groups[0]), start))
    return false;
  if (MOBILE_LABEL.test(before)) return true;
  const end = start + written.length;
  return groups.length <= 3 && !FIGURE_BEFORE.test(before) && !FIGURE_BEHIND.test(text.slice(end, end + 9));
}
/** 0912-345-678, 0912 345 678, and 0922333444 behind another one: of Taiwan */
const ISLAND_MOBILE =
  /(?<![\d.,-])09\d{2}([ -])\d{3}\1\d{3}(?![\d-]|[.,]\d)|(?=09)(?<=09\d{8}\s?[、，,;；/／]\s?)09\d{8}(?!\d)/g;
const WRITTEN_DIGIT = '[〇零一二三四五六七八九幺]';
// 一三八零五七九一二三四
const WRITTEN_MOBILE = new RegExp(
  `(?<!${WRITTEN_DIGIT})[一幺][三四五六七八九]${WRITTEN_DIGIT}{9}(?!${WRITTEN_DIGIT})`,
  'g',
);
const DOCUMENT_NUMBER =
  /(?:编号|合同编号|借贷字第|担保字第|字第|合同号|协议号|保单号|凭证号)[A-Za-z-]*1[3-9]\d{9}/; // 合同编号13800138000

function isPartOfDocumentNumber(text: string, start: number, end: number): boolean {
  if (text[end] !== '号') return false;
  const surroundings = text.slice(Math.max(0, start - 20), end + 6).replace(/[\s()（）:：]/g, '');
  return DOCUMENT_NUMBER.test(surroundings);
}

function addMobile(findings: Findings, original: string, digits: string, start: number): void {
  findings.add({
    rule: 'mobile',
    ruleId: 'mobile',
    type: 'mobile',
    original,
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

const CIPHER_REACH = 28;

/** 471>2+36>8<15>9/13800138000: what an invoice is checked by */
function isOfCipher(text: string, { start, end }: TextSpan): boolean {
  const before = /[\d<>*+/-]*$/.exec(text.slice(Math.max(0, start - CIPHER_REACH), start))![0];
  const behind = /^[\d<>*+/-]*/.exec(text.slice(end, end + CIPHER_REACH))![0];
  const around = `${before} ${behind}`;
  return /[<>]/.test(around) && (around.match(/(?<!\d)\d{1,7}(?=[<>*+/-])/g)?.length ?? 0) > 2;
}

export const findMobiles: MustRedactRule = (text, findings) => {
  for (const { 0: original, index: start } of text.matchAll(MOBILE_CANDIDATE)) {
    const digits = MOBILE_NUMBER.exec(original.replace(/\D/g, ''))?.[0];
    if (!digits) continue;
    if (DECIMAL_POINT.test(text.slice(Math.max(0, start - 6), start))) continue;
    if (!isWrittenAsMobile(text, original, start)) continue;
    const span = { start, end: start + original.length };
    if (
      isPartOfDocumentNumber(text, span.start, span.end) ||
      isOfCipher(text, span) ||
      findings.overlapping(span, 'id_card').length > 0
    )
      continue;
    addMobile(findings, original, digits, start);
  }
  for (const { 0: original, index: start } of text.matchAll(ISLAND_MOBILE))
    findings.add({ rule: 'mobile', ruleId: 'mobile', type: 'phone', original, start, confidence: 0.9 });
  for (const { 0: original, index: start } of text.matchAll(WRITTEN_MOBILE))
    findings.add({
      rule: 'phone_written',
      ruleId: 'mobile',
      type: 'phone',
      original,
      start,
      confidence: 0.9,
    });
};

// 身份证号：36O121199008052017, 电话：l39O4827163, of which recognition makes letters; 身份证号：3603111987041247×, with a
// digit too few or too many
const LABELED_NUMBER = new RegExp(
  `(?:(?<identity>身[份分]证|公民身份)|手机|电话|联系方式)(?:号码|编号|号)?[:：为是\\s]{0,4}` +
    `(?<value>[${DIGIT_LIKE}](?:[ -]?[${DIGIT_LIKE}]){9,19}[Xx×]?)(?![${DIGIT_LIKE}A-Za-z元万%]|[.,]\\d)`,
  'g',
);
const PHONE = /^(?:1[3-9]\d{8,10}|0\d{9,11})$/;

export const findMisreadNumbers: MustRedactRule = (text, findings) => {
  for (const match of text.matchAll(LABELED_NUMBER)) {
    const { identity, value: original = '' } = match.groups ?? {};
    const start = match.index + match[0].length - original.length;
    const digits = normalizeOcrDigits(original).replace(/[ -]/g, '');
    const isNumber = identity ? digits.length >= 15 : PHONE.test(digits);
    if (!isNumber || original.replace(/\D/g, '').length < digits.length / 2) continue;
    if (findings.overlapping({ start, end: start + original.length }).length > 0) continue;
    const type = identity ? 'id_card' : 'mobile';
    findings.add({ rule: `${type}_misread`, ruleId: type, type, original, start, confidence: 0.88 });
  }
};

// 微信号：zhang_san88, 公众号：hengtai_law
const LABELED_WECHAT_ID = new RegExp(
  `(?:微信号|公众号|服务号|订阅号|微信ID|WeChat(?:\\s*ID)?)(?:ID)?(?:${ANSWER}|[:：为是\\s]*)([a-z_][a-z\\d_-]{5,19})`,
  'gi',
);
// 微信号我翻一下，是zhang_san88
const SPOKEN_WECHAT_ID =
  /微信号?[\u4e00-\u9fa5，,]{0,12}[是叫][:：]?\s?((?=[a-z_]{0,19}[\d_-])[a-z_][a-z\d_-]{5,19})/gi;
// 微信zhang_san88, 微信（zhang_san88）: without a label of its own only an id that is no word counts
const BARE_WECHAT_ID =
  /微信\s?(?:账号|号码|同号)?[:：（(]?\s?((?=[a-z_]{0,19}[\d_-])[a-z_][a-z\d_-]{5,19})/gi;
// QQ：12345678, QQ号是12345678, QQ号：[ 12345678 ], QQ群：12345678, QQ/微信：12345678. 微信：50000 is a sum that was paid.
const LABELED_QQ = new RegExp(
  '(?:QQ|扣扣|微信(?= [1-9]\\d{7,9}[ \\t]*(?:\\r?\\n|$))|微信(?=[号:：/／])(?![:：\\s]{1,3}(?:\\d{5}|\\d+000)(?!\\d)))(?:[/／](?:QQ|微信))?(?:交流)?群?(?:号码|号)?' +
    `(?:${ANSWER}|[:：为是（(\\[_\\s]{0,12})([1-9]\\d{4,9})(?!\\d|@|[.,]\\d|\\s?[元万块])`,
  'gi',
);
// 抖音号：lanfeng888, LINE（ID：yawen_0715）, 用户ID：38472910, 用户名lanfeng888. Goods and devices have an ID too.
const OTHER_ID =
  /(?:(?:用户名(?!称)|登[录陆](?:名|账[号户]))[:：为是]{0,2}|(?:抖音|快手|小红书|微博|钉钉|陌陌|Line|Skype|Telegram)\s?(?:账号|[（(]?ID|号)[:：]?|(?:用户|会员|玩家|主播|账号|昵称|[A-Z]站)\s?[（(]?U?ID[:：\s])\s?((?=[a-z_.]{0,19}[\d_-])[a-z\d_.-]{3,23}[a-z\d_-])/gi;
const WXID = /(?<![a-z\d_-])wxid_[a-z\d_-]{2,15}(?![a-z\d_-])/gi; // wxid_a1b2c3d4
const HAS_LETTER_OR_DIGIT = /[a-z\d]/i;
/** QQ：12345678或23456789 */
const MORE_QQ =
  /(?:(?:[（(][\u4e00-\u9fa5]{1,6}[)）])?\s?(?:[、，,/／]|或者?|和)\s?[1-9]\d{6,9}(?![\d@元万]|[.,]\d)){1,20}/y;

/** QQ/微信：12345678/lanfeng, also where the first one is a link: a label of two parts has a value of two. */
const SEVERAL_ACCOUNTS =
  /(?=[^：:\n]{0,12}(?:QQ|微信))(?:QQ|微信|手机|电话|邮箱)号?(?:\s?[/／]\s?(?:QQ|微信|手机|电话|邮箱|抖音|微博)号?){1,3}\s?[：:]\s{0,2}(?<values>\[?[\w@.+-]{5,40}(?:\]\([^()\n]{1,160}\))?(?:\s?[/／]\s?[\w@.+-]{5,40}){1,3})/dgi;
const ACCOUNT = /(?<=^\[?|[/／]\s?)(?!1[3-9]\d{9}(?!\d)|0\d{2,3}-)[a-z\d_][a-z\d_-]{4,19}(?=\s?[/／]|$)/gi;

function addSeveralAccounts(text: string, findings: Findings): void {
  for (const { groups, indices } of text.matchAll(SEVERAL_ACCOUNTS)) {
    // The address of a link holds slashes as well.
    const values = groups!.values!.replace(/\([^()]*\)/, (link) => ' '.repeat(link.length));
    for (const { 0: original, index } of values.matchAll(ACCOUNT)) {
      const start = indices!.groups!.values![0] + index;
      if (findings.overlapping({ start, end: start + original.length }).length > 0) continue;
      const finding = { rule: 'wechat_id_listed', ruleId: 'wechat_id', type: 'wechat_id', confidence: 0.9 };
      findings.add({ ...finding, original, start });
    }
  }
}

export const findLabeledWechatIds: MustRedactRule = (text, findings) => {
  for (const match of [LABELED_WECHAT_ID, SPOKEN_WECHAT_ID, BARE_WECHAT_ID, LABELED_QQ, OTHER_ID].flatMap(
    (label) => [...text.matchAll(label)],
  )) {
    const original = match[1];
    const end = match.index + match[0].length;
    const start = end - original.length;
    if (!HAS_LETTER_OR_DIGIT.test(original) || findings.hasSpan({ start, end }, 'wechat_id')) continue;
    const finding = { rule: 'labeled_wechat_id', ruleId: 'wechat_id', type: 'wechat_id', confidence: 0.97 };
    findings.add({ ...finding, original, start });
    MORE_QQ.lastIndex = end;
    const more = /^\d+$/.test(original) ? (MORE_QQ.exec(text)?.[0] ?? '') : '';
    for (const { 0: other, index } of more.matchAll(/\d+/g)) {
      const span = { start: end + index, end: end + index + other.length };
      if (findings.overlapping(span).length > 0) continue;
      findings.add({ ...finding, original: other, start: span.start });
    }
  }
  addSeveralAccounts(text, findings);
};

export const findWxids: MustRedactRule = (text, findings) => {
  for (const { 0: original, index: start } of text.matchAll(WXID)) {
    if (findings.hasSpan({ start, end: start + original.length }, 'wechat_id')) continue;
    findings.add({
      rule: 'wxid',
      ruleId: 'wechat_id',
      type: 'wechat_id',
      original,
      start,
      confidence: 0.96,
    });
  }
};
