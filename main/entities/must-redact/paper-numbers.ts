// What identifies a certificate or a licence, printed on it behind a word that says nothing: 编号：01234567
import { HAN } from './characters.ts';
import { MAINLAND_PROVINCES } from './document-number-rules.ts';
import type { MustRedactRule } from './findings.ts';

/**
 * 荣誉证书, 营业执照 （副本）, 青禾大赛 ·获奖证书, 设计许可证 Design License, 存款证明: the heading of the paper, on a line of its
 * own or at its start
 */
const HEADING = new RegExp(
  `^[^\\p{L}\\n]{0,4}[A-Z]?[^\\p{L}\\n]{0,4}(?:${HAN}[ \\u3000]?[·•]?){0,24}(?:(?:证\\s?书|执\\s?照|奖\\s?状|聘\\s?书)(?=[\\s\\dA-Z(（]|$)|(?<![保验认论举质凭查印公求份])证(?=[\\sA-Z(（]|$)|证\\s?明书?\\s*$)|^本证书?[由经表是]`,
  'mu',
);
const BEFORE = 900;
const AFTER = 200;

/** 杭公特旅字第01234号, 浙环辐证[A0123] */
const OF_AUTHORITY = `${HAN}{2,14}[字证]\\s?第?\\s?(?:[[(（〔【]?[A-Z\\d]{4,8}(?:[\\])）〕】]|(?=第)))?\\s?第?\\s?[A-Z]{0,4}\\d{0,16}(?:\\s?号)?`;
/**
 * HX20200123, 组代管110100-123456-1, 3 1 0105000 202001020304, but neither a date nor a copyright's number, which has a rule
 * of its own
 */
const NUMBER =
  `(?=${HAN}{3,15}\\s?第?\\s?[[(（〔【]?[A-Z]{0,4}\\d{4})${OF_AUTHORITY}|` +
  `${HAN}\\d{2}${HAN}[A-Z]\\d{4,6}(?:[（(]\\d{2}[）)])?|[A-Z] \\d{8,12}(?!\\d)|` + // 梯11浙A01234（30）, D 33001234567
  `\\d(?: ?\\d){10,18}\\d{4}(?!\\d)|(?!(?:19|20)\\d\\d(?:[-/.]|[01]\\d[0-3]\\d(?!\\d))|[\\dA-Z]*SR\\d)(?:${HAN}{1,5}(?=\\d))?` +
  '(?=(?:[A-Z-]{0,8}\\d){6})[A-Z\\d](?:[A-Z\\d]|-(?=[A-Z\\d])){5,30}';
/** These say of a contract, of goods or of a machine which one it is, and of neither a person nor a firm. 账号 and 卡号 are a bank's. */
const OF_THINGS =
  '合同|协议|[订定]单|单据|票|票据|凭证|流水|交易|序|项目|工程|课题|任务|批|版|货|[产商样物]品|规格|型|图|标准|机器|设备|仪器|出厂|机身|[书刊]|[楼房]|门牌|车位|座位|文|公告|招标|标段|标|[账帐户卡单码场口店]|资产|图纸|文件|版本|参考|终端|案件|采购|[询报]价|仓库|条款|附件|[信符代区]|邮政';
/** 编号：…, 登记号：⏎…, NO.…, 号码No.:…, 评定等级编号：…, but neither 合同编号 nor NO.1 */
const PLAIN_LABEL = new RegExp(
  '(?<![\\p{L}\\p{N}])(?:(?:登记|证照|证件|证书|许可证|执照)?编\\s?号|登记号|管理号|(?:许可|登记)?证书?\\s?号|(?:编号|号码)?\\s?N[oO0]|' +
    `${HAN}{1,12}(?<!(?:${OF_THINGS})编?)号码?(?=\\s?[:： ]))[.．:：\\s]{0,4}` +
    `(?<value>${NUMBER})(?![A-Za-z\\d.%年月日]|\\s?[元万])`,
  'dgu',
);

export const findNumbersOfPapers: MustRedactRule = (text, findings) => {
  for (const { index, groups, indices } of text.matchAll(PLAIN_LABEL)) {
    const [start, end] = indices!.groups!.value!;
    if (findings.overlapping({ start, end }).some(({ type }) => type !== 'bank_card')) continue;
    if (!HEADING.test(text.slice(Math.max(0, index - BEFORE), end + AFTER))) continue;
    for (const part of findings.inside({ start, end })) findings.remove(part);
    const finding = { rule: 'cert_no_of_paper', ruleId: 'cert_no', type: 'cert_no' };
    findings.add({ ...finding, original: groups!.value!, start, confidence: 0.9 });
  }
};

/**
 * 造价工程师注册证书•市政工程,4120312345 and 生产许可证》（起重机械）（编号：TS1234567-2031): the word stands in front of the number, and not over
 * it. 证书费 12000000 and 许可证 合同编号：… tell of other things.
 */
const BEHIND_PAPER = new RegExp(
  '(?:证书|许可证|资格证|执业证|合格证|上岗证|操作证)(?=[^\\n]{0,60}\\d{4})' +
    '(?:[^\\n，,。；;：:\\d]{0,40}(?<![费款金价额数量期批次号码]|合同|订单|发票|项目)[，, \\t]|[^\\n。；;：:\\d]{0,40}[，,（( \\t](?:证书|注册|许可证?)?编号[：:])\\s?' +
    `(?<value>(?!(?:19|20)\\d\\d(?:-|[01]\\d[0-3]\\d(?!\\d))|GB|ISO|EN\\d)(?=(?:[^\\d\\s]{0,5}\\d){8})[${MAINLAND_PROVINCES}]?[A-Z]{0,5}\\d(?:[A-Z\\d]|-(?=[A-Z\\d])){5,24})` +
    '(?![A-Za-z\\d.%-]|\\s?[年月日元万件个])',
  'dgu',
);

export const findNumbersBehindPapers: MustRedactRule = (text, findings) => {
  for (const { groups, indices } of text.matchAll(BEHIND_PAPER)) {
    const [start, end] = indices!.groups!.value!;
    if (findings.overlapping({ start, end }).some(({ type }) => type !== 'bank_card')) continue;
    for (const part of findings.inside({ start, end })) findings.remove(part);
    const finding = { rule: 'cert_no_of_paper', ruleId: 'cert_no', type: 'cert_no' };
    findings.add({ ...finding, original: groups!.value!, start, confidence: 0.88 });
  }
};

/** 80301122 or OLMC2031-00718 alone at the edge of a certificate, whose label is an ornament or has been cut off */
const LONE_NUMBER =
  /^[ \t]*(?<value>(?:[A-Z]{1,3} ?)?(?!(?:19|20)\d\d[01]\d[0-3]\d\b)\d{7,12}|[A-Z]{2,8}(?:19|20)\d\d-\d{5,10})[ \t]*$/dgm;
/** The line above says what else it is. */
const OTHER_LABEL = /(?:[码号机话真编额量价本期计款金值](?:[（(][^（）()]{1,4}[）)])?|[:：])\s*$/;
/** A longer text lists something, and so does an invoice: their numbers are many. */
const LONGEST_CERTIFICATE = 1200;
/** More of them are a column of sums. */
const MOST_ALONE = 3;

export const findLoneNumbersOfPapers: MustRedactRule = (text, findings) => {
  if (text.length > LONGEST_CERTIFICATE || text.includes('发票') || !HEADING.test(text)) return;
  const alone = [...text.matchAll(LONE_NUMBER)];
  if (alone.length > MOST_ALONE) return;
  for (const { index, groups, indices } of alone) {
    const [start, end] = indices!.groups!.value!;
    if (findings.overlapping({ start, end }).length > 0) continue;
    // 22222222: the ornament at the edge itself
    if (new Set(groups!.value).size < 4) continue;
    if (OTHER_LABEL.test(text.slice(Math.max(0, index - 12), index))) continue;
    const finding = { rule: 'cert_no_of_paper', ruleId: 'cert_no', type: 'cert_no' };
    findings.add({ ...finding, original: groups!.value!, start, confidence: 0.85 });
  }
};

/** Certificate No.: C213301012345678, Certificate ID: aB3dE5fGhIjKlMn, Student ID 2020123456, but neither Invoice No. nor Order No. */
const ENGLISH_LABEL =
  /\b(?:Certificate|Cert\.?|Registration|Licen[cs]e|Policy|Student|Employee|Staff|Diploma|Member(?:ship)?|Patient|Candidate|Chassis|Engine|Container|B\/L)\s?(?:ID|N(?:o|umber)\b\.?|#)(?:\s?[:：#])?\s{0,3}(?<value>(?!(?:19|20)\d\d-)(?=(?:[A-Z/-]{0,8}\d){5})[A-Z\d][A-Z\d/-]{4,28}[A-Z\d]|(?=[A-Z]{0,12}\d)[A-Z\d]{12,40})(?![A-Z\d])/dgi;

export const findEnglishRecords: MustRedactRule = (text, findings) => {
  for (const { groups, indices } of text.matchAll(ENGLISH_LABEL)) {
    const [start, end] = indices!.groups!.value!;
    if (findings.overlapping({ start, end }).length > 0) continue;
    const finding = { rule: 'cert_no_english_label', ruleId: 'cert_no', type: 'cert_no' };
    findings.add({ ...finding, original: groups!.value!, start, confidence: 0.88 });
  }
};

/**
 * 校验码：AB3D EF5G 7HJK L9MN and 验证码：3 3 0 1 2 3 4 5 6 7 8 9 open the results of an exam or a record to everybody. 校验码 of an invoice
 * has digits alone, and the code that somebody gets on his telephone is short. 授权码（203145） opens a record however short it is.
 */
const CHECK_CODE =
  /验[证真]码[ \t]?[：:]\s{0,3}(?<digits>\d(?: ?\d){9,23})(?![A-Za-z\d])|(?:[校查核]验|验证|查询|防伪|认证)码(?:[ \t]?[：:]\s{0,3}|[ \t]{1,3}(?=[A-Z\d-]{12}))(?<value>(?=[A-Z -]{0,40}\d)(?=[\d -]{0,40}[A-Z])[A-Z\d]{4}(?:[ -]?[A-Z\d]{4}){1,5})(?![A-Za-z\d])|(?:授权码[ \t]?[：:为是（(]|(?:查[询验]|核[查验])码[ \t]?[（(])\s{0,3}(?<access>(?!(?:19|20)\d\d(?:版|-\d\d?(?:-\d\d?)?(?![A-Za-z\d-])))(?=[A-Za-z]{0,15}\d)[A-Za-z\d]{4,20}(?:-[A-Za-z\d]{1,20}){0,9})(?![A-Za-z\d年位个])/dg;

export const findCheckCodes: MustRedactRule = (text, findings) => {
  for (const { indices } of text.matchAll(CHECK_CODE)) {
    const { value, digits, access } = indices!.groups!;
    const [start, end] = value ?? digits ?? access!;
    for (const part of findings.inside({ start, end })) findings.remove(part);
    if (findings.overlapping({ start, end }).length > 0) continue;
    const finding = { rule: 'cert_no_check_code', ruleId: 'cert_no', type: 'cert_no' };
    findings.add({ ...finding, original: text.slice(start, end), start, confidence: 0.9 });
  }
};

/** 12345678-X: its label may stand in pieces between the ornaments of the paper. */
const ORGANISATION_CODE = /(?<![A-Za-z\d<>*+/-])\d{8}-[\dX](?![A-Za-z\d<>*+/-])/g;
const WEIGHTS = [3, 7, 9, 10, 5, 8, 4, 2];

function hasCheckCharacter(code: string): boolean {
  const sum = WEIGHTS.reduce((total, weight, index) => total + weight * Number(code[index]), 0);
  return code.at(-1) === '0123456789X'[(11 - (sum % 11)) % 11];
}

export const findOrganisationCodes: MustRedactRule = (text, findings) => {
  if (!text.includes('机构代码')) return;
  for (const { 0: original, index: start } of text.matchAll(ORGANISATION_CODE)) {
    if (!hasCheckCharacter(original)) continue;
    if (findings.overlapping({ start, end: start + original.length }).length > 0) continue;
    findings.add({
      rule: 'organisation_code',
      ruleId: 'uscc',
      type: 'uscc',
      original,
      start,
      confidence: 0.92,
    });
  }
};
