import { findLabeledLawyerLicenses } from '../fields/contact-extractors.ts';
import { contains } from '../matches/match-list.ts';
import { ANSWER, anyOf, CJK, HAN } from './characters.ts';
import { debugData } from './debug-data.ts';
import type { Findings, MustRedactRule } from './findings.ts';

const PLATE_PROVINCES = '京沪津渝冀晋辽吉黑苏浙皖闽赣鲁豫鄂湘粤琼川贵云陕甘青台蒙桂藏宁新港澳';
export const MAINLAND_PROVINCES = '京津冀晋蒙辽吉黑沪苏浙皖闽赣鲁豫鄂湘粤桂琼渝川蜀贵黔云滇藏陕秦甘陇青宁新';
const CERTIFICATE_PROVINCES = `${MAINLAND_PROVINCES}台港澳`;
const LATIN = '[A-Za-z0-9]';
/** Recognition takes one bracket for another: 〔2019】 */
const YEAR = '[(（〔\\[【]\\d{4}[)）〕\\]】]';
const SUB_NUMBER = '(?:[-－]\\d+[A-Za-z]?)?';
/** 学号：____2023110437____: a form has lines to write on. 其证券账号为A123456789: a sentence says it. */
const SEPARATORS = `(?:${ANSWER}|[:：\\s_]*(?:(?:分别)?[为是][:：\\s_]*)?)`;

// ---- Rules that need nothing but their pattern

interface NumberPattern {
  rule: string;
  ruleId: string;
  type: string;
  confidence: number;
  pattern: RegExp;
}

/** In the order in which the pass runs them, in three stretches between rules that look around themselves. */
const CASE_AND_REALTY_NUMBERS: readonly NumberPattern[] = [
  {
    rule: 'realty_cert_number',
    ruleId: 'cert_no',
    type: 'cert_no',
    confidence: 0.96,
    pattern: new RegExp(`[${CERTIFICATE_PROVINCES}]${YEAR}${HAN}{1,12}不动产权第\\s*\\d{1,12}\\s*号`, 'g'), // 京（2020）朝阳区不动产权第0012345号
  },
  {
    rule: 'realty_right_number',
    ruleId: 'cert_no',
    type: 'cert_no',
    confidence: 0.96,
    pattern: new RegExp(
      `[${CERTIFICATE_PROVINCES}]${YEAR}${HAN}{1,12}(?:不动产(?:登记)?证明|土地承包经营权)第\\s*\\d{1,18}\\s*号`,
      'g',
    ), // 渝（2018）渝北区不动产证明第000123456号
  },
  {
    rule: 'patent_no',
    ruleId: 'patent_no',
    type: 'patent_no',
    confidence: 0.94,
    pattern: new RegExp(
      `(?<!${LATIN})(?:${[
        '(?:ZL|zl)\\s?(?:\\d{12}|\\d{8})\\s?[.．]\\s?[\\dXx](?!\\d)', // ZL201510123456.7, ZL98118473.6
        `CN\\s?\\d{12,13}(?:[.．][\\dXx])?(?!${LATIN})`, // CN201510123456.7
        `CN\\s?\\d{9}\\s?[A-Z](?!${LATIN})`, // CN105123456A
        '(?:19|20)\\d{2}[12389]\\d{7}[.．][\\dXx](?![\\dA-Za-z元万])(?<=专利.{0,40}|(?=.{0,12}(?:专利|发明|实用新型|外观设计)))', // 第202120583316.4号专利
        'PCT/[A-Z]{2}\\s?\\d{4}/?\\s?\\d{5,8}(?!\\d)', // PCT/CN2015/071234
        'WO\\s?\\d{4}/?\\d{6,7}(?:[A-Z]\\d?)?(?!\\d)', // WO2015/123456A1
        'US\\s?\\d{2}/\\d{3},?\\d{3}(?!\\d)', // US14/123,456
        'US\\s?\\d{7,8}(?:,\\d{3})?(?!\\d)', // US9123456
        'EP\\s?\\d{7,8}(?:[.．]\\d|[A-Z]\\d?)?(?!\\d)', // EP1234567B1
        'JP\\s?\\d{4}[-－]?\\d{6,7}(?:[A-Z]\\d?)?(?!\\d)', // JP2015-123456A
        'JP\\s?\\d{6,7}(?:[A-Z]\\d?)?(?!\\d)', // JP5123456B2
        `\\d{7}\\s?B[12](?!${LATIN})`, // 9123456 B2
      ].join('|')})`,
      'g',
    ),
  },
];

const FILING_NUMBERS: readonly NumberPattern[] = [
  {
    rule: 'filing_no_icp',
    ruleId: 'filing_no',
    type: 'filing_no',
    confidence: 0.95,
    pattern: new RegExp(`[${CERTIFICATE_PROVINCES}]ICP[备证]\\s?\\d{4,15}\\s?号${SUB_NUMBER}`, 'g'), // 京ICP备12345678号-1
  },
  {
    rule: 'filing_no_telecom',
    ruleId: 'filing_no',
    type: 'filing_no',
    confidence: 0.93,
    pattern: new RegExp(
      `[${CERTIFICATE_PROVINCES}][AB][12][.．]?[A-Z]?[-－]\\d{8}(?!${LATIN})${SUB_NUMBER}(?:\\s?号)?`,
      'g',
    ), // 浙B2-20180123
  },
  {
    rule: 'filing_no_beizi',
    ruleId: 'filing_no',
    type: 'filing_no',
    confidence: 0.9,
    pattern: new RegExp(`${HAN}{0,6}备字第?\\s?\\d{4,15}\\s?号${SUB_NUMBER}`, 'g'), // 粤公网安备字第44030502001234号
  },
  {
    rule: 'filing_no_register',
    ruleId: 'filing_no',
    type: 'filing_no',
    confidence: 0.92,
    pattern: new RegExp(
      `(?:[${CERTIFICATE_PROVINCES}]?公网安备|(?:(?![为是的号见案])${HAN}){0,3}租备字?)\\s?` + // 京公网安备 11010502030143号
        `(?:\\d{4}(?=第)|${YEAR})?第?\\s?\\d{3,16}(?:\\s?号)?${SUB_NUMBER}`, // 穗租备字2021第004417号
      'g',
    ),
  },
];

/** 苏132171806645 */
const BUILDER_NUMBER = `[${CERTIFICATE_PROVINCES}][12][1-6]\\d{10,14}`;
/** 苏建安C20210012345, 苏水安B（2021）0012345 */
const SAFETY_NUMBER = `[${CERTIFICATE_PROVINCES}]?[建水交]安[ABC][1-3]?\\s?[(（]?\\d{2,4}[)）]?\\s?[A-Z]?\\d{5,10}`;
const OTHER_NUMBER = '[A-Z]{2,4}\\d{8,14}';

const CERTIFICATE_NUMBERS: readonly NumberPattern[] = [
  {
    rule: 'cert_no_copyright',
    ruleId: 'cert_no',
    type: 'cert_no',
    confidence: 0.93,
    pattern: new RegExp(
      `软著登字第\\s*[\\dA-Z]{5,12}\\s*号|(?<!${LATIN})(?:19|20)\\d{2}SR\\d{6,7}(?!${LATIN})|` + // 软著登字第4012345号, 2019SR0123456
        `${HAN}作登字[-－]?\\d{4}[-－][A-Z][-－]?\\d{5,10}(?!${LATIN})`, // 国作登字-2022-F-10012345
      'g',
    ),
  },
  {
    rule: 'cert_no_licence',
    ruleId: 'cert_no',
    type: 'cert_no',
    confidence: 0.94,
    pattern: new RegExp(
      `(?<!${LATIN})(?:(?:JY|SC)\\d{14}|[JLZ]\\d{13})(?!${LATIN})|` + // JY13302120417752, for trade in food; J1234567890123, of a bank account
        `(?<!${LATIN})(?=[A-E][1-6]\\d{8}(?!${LATIN}))(?<=(?:证书|资质)[\\s\\S]{0,20})[A-E]\\d{9}|` + // 资质证书编号：D312345678
        '(?<=证照编号[:：]?\\s{0,3})\\d(?:\\s?\\d){15,19}(?!\\d)|' + // 证照编号2 0000000202003040005, in which recognition sees a gap
        '\\d{8}(?!\\d)(?<=著作权[\\s\\S]{0,800}\\bNo[.．]?\\s?0?\\s{0,2}\\d{8})', // No.0\n05123456, at the foot of a certificate
      'g',
    ),
  },
  {
    rule: 'cert_no_land',
    ruleId: 'cert_no',
    type: 'cert_no',
    confidence: 0.95,
    pattern: new RegExp(
      `(?:${HAN}{1,2}[市县区湾]|${HAN})?(?:国用|集用|集建|他项)[(（〔\\[]\\d{4}[出划]?[)）〕\\]]` +
        `\\s*(?:字?第\\s*|字\\s*)?${LATIN}{3,12}\\s*号`, // 朝国用（2008）第0012345号
      'g',
    ),
  },
  {
    rule: 'cert_no_housing_permit',
    ruleId: 'cert_no',
    type: 'cert_no',
    confidence: 0.93,
    pattern: new RegExp(
      `${HAN}?(?:房权证|房他证|他项权证|房地证|房地权证|房地产权证|房屋所有权证)${HAN}{0,4}字?第\\s*[A-Za-z0-9－-]{4,15}\\s*号|` + // 京房权证朝字第123456号
        '[地建]字第\\s*[A-Za-z0-9－-]{4,20}\\s*号|' + // 地字第110105202000012号
        // 许可证号：鄂交运管许可武字420100123456号, 税务登记证号为：国税青字370781123456789号
        `(?<=[可证]书?(?:编号|号码|字号|号)?[:：为是\\s]{0,4})(?:[国地]税)?[${CERTIFICATE_PROVINCES}](?:(?!有效|期至)${HAN}){0,12}第?\\s?\\d{6,16}(?:\\s?号)?|` +
        `(?<=注册号码?[:：为是\\s]{0,4})[${CERTIFICATE_PROVINCES}]${HAN}{1,10}字第?\\s?\\d{6,16}(?:\\s?号)?|` + // 注册号：青工商企法字370781200012345号
        `(?:[(（]${HAN}[)）]\\s?)?JZ安${HAN}证[字学]${YEAR}\\s?\\d{4,8}(?:-\\d)?|` + // （浙）JZ安许证字〔2019〕012345, also misread
        `[(（][${CERTIFICATE_PROVINCES}][)）]\\s?[A-Z]{1,4}\\s?${HAN}{1,8}[字学]\\s?${YEAR}\\s?\\d{4,8}(?:-\\d)?`, // （浙）WH安许证字〔2019〕012345
      'g',
    ),
  },
  {
    rule: 'cert_no_builder',
    ruleId: 'cert_no',
    type: 'cert_no',
    confidence: 0.9,
    pattern: new RegExp(`(?<![${CERTIFICATE_PROVINCES}A-Za-z0-9])${BUILDER_NUMBER}(?![A-Za-z0-9])`, 'g'),
  },
  {
    rule: 'cert_no_safety',
    ruleId: 'cert_no',
    type: 'cert_no',
    confidence: 0.9,
    // 苏建安C20210012345、ABC20210012345: also what else the same person holds
    pattern: new RegExp(
      `${SAFETY_NUMBER}(?!${LATIN})|(?<!${LATIN})${OTHER_NUMBER}(?!${LATIN})` +
        `(?:(?<=(?:${SAFETY_NUMBER}|${BUILDER_NUMBER})[、，,；;]\\s?${OTHER_NUMBER})|(?=[、，,；;]\\s?(?:${SAFETY_NUMBER}|${BUILDER_NUMBER})(?!${LATIN})))`,
      'g',
    ),
  },
  {
    rule: 'cert_no_numbered',
    ruleId: 'cert_no',
    type: 'cert_no',
    confidence: 0.9,
    pattern: /(?<=(?<!专利)证书?号码?[:：]?\s{0,4}第\s?)[A-Z]?\d{5,14}(?=\s?号)/g, // 证书号第8812345号
  },
  {
    rule: 'cert_no_trade_mark',
    ruleId: 'cert_no',
    type: 'cert_no',
    confidence: 0.9,
    pattern: /(?<=第\s?)\d{5,9}[A-Z]?(?=\s?号.{0,12}商标)|(?<=商标注册证\s{0,4}第\s?)\d{5,9}[A-Z]?(?=\s?号)/g, // 第28461735号注册商标
  },
  {
    rule: 'cert_no_accreditation',
    ruleId: 'cert_no',
    type: 'cert_no',
    confidence: 0.92,
    pattern: new RegExp(
      // CNAS L12345 in the sign of a laboratory, of which recognition makes CKAS, and 231500200099 of the sign beside it
      `(?<=C[A-Z]AS\\s{1,3})(?:L|IB)\\d{4,5}(?!${LATIN})|` +
        `(?<!${LATIN})[0-2]\\d{11}(?!${LATIN})(?=[^\\n\\d]{1,24}C[A-Z]AS\\s{1,3}(?:L|IB)\\d{4,5}(?!${LATIN}))`,
      'g',
    ),
  },
  {
    rule: 'cert_no_realty_unit',
    ruleId: 'cert_no',
    type: 'cert_no',
    confidence: 0.94,
    pattern: new RegExp(`(?<!${LATIN})\\d{12}[GJ][A-Z]\\d{5}F\\d{8}(?!${LATIN})`, 'g'), // 110105001001GB00001F00010001
  },
];

function patternRule(patterns: readonly NumberPattern[]): MustRedactRule {
  return (text, findings) => {
    for (const { pattern, ...finding } of patterns) {
      for (const { 0: original, index: start } of text.matchAll(pattern)) {
        const span = { start, end: start + original.length };
        for (const part of findings.inside(span, 'case_number')) findings.remove(part);
        findings.add({ ...finding, original, start });
      }
    }
  };
}

export const findRealtyCertificatesAndPatents = patternRule(CASE_AND_REALTY_NUMBERS);
export const findFilingNumbers = patternRule(FILING_NUMBERS);
export const findCertificateNumbers = patternRule(CERTIFICATE_NUMBERS);

// ---- Vehicle plates and securities accounts

const DOT = '[·•．./\\s-]?';
const PLATE_END = '(?:[挂学警港澳试临领超]|应急)';
// Behind 一台 a plate may follow.
const PLATE = new RegExp(
  `(?<![${PLATE_PROVINCES.replace('台', '')}A-Za-z0-9])(?:${[
    `(?<head>[${PLATE_PROVINCES}]-?[A-HJ-NP-Z])${DOT}(?:[A-HJ-NP-Z0-9]{5,6}(?!${LATIN})|[A-HJ-NP-Z0-9]{3,5}${PLATE_END})`, // 粤B·12345, 粤-B12345, 冀B·8K52挂
    `[${PLATE_PROVINCES}][A-HJ-NP-Z][A-K][·•]\\d{5}(?!${LATIN})`, // 辽AF·58817
    `[${PLATE_PROVINCES}]-[A-HJ-NP-Z](?=(?:[A-Z]?\\d){3})[A-HJ-NP-Z0-9]{5,6}(?!${LATIN})`, // 苏-B5093K, on the bill of a car park
    `WJ${DOT}[${PLATE_PROVINCES}]?${DOT}(?:\\d{4}[警消边通森金电霍水交]|\\d{2}[-·•]?\\d{4,5}(?!${LATIN})|\\d{4,5}[A-Z]?(?!${LATIN}))`, // WJ闽·0123警
    `(?:军[A-Z]${DOT}|[海空北沈兰济南广成][A-Z][·•])\\d{5}(?!${LATIN})`, // 军K·12345
    `[${PLATE_PROVINCES}]\\d{2}[·•]\\d{5}(?!${LATIN})`, // 苏04·12345, of a tractor
    `(?<![致即促迫])使\\d{6}(?![\\dA-Za-z]|[.,，]\\d|\\s?[元万人名])(?<=[车牌驾乘].{0,80})`, // 驾驶使014578
  ].join('|')})`,
  'g',
);

// 车牌TK 4827, 车号ABC-1234: from Hong Kong and Taiwan; 号牌盐城A71926: of an electric bicycle; 车牌尾号是3D716: all that a
// witness has seen
const LABELED_PLATE =
  /(?:车牌|车号|牌照|号牌)(?:号码?|(?:尾号|后面|后[三四五]位)(?=[为是:：\s]{0,3}(?=[A-Z]*\d)[A-Z\d]{3,5}(?![A-Z\d]))|为|是|[:：\s]){0,4}(?<value>(?<=(?:尾号|后面|位)[为是:：\s]{0,3})[A-Z\d]{3,5}|[A-Z]{2,3}[ -]?\d{1,4}|(?![\u4e00-\u9fa5]{1,2}[号期费量数额价])[\u4e00-\u9fa5]{2,3} ?[A-Z]?\d{5,7})(?![A-Za-z\d])/g;

/** 粤B12×××, 京A***88, 粤BDK5**: half hidden; of 粤B××××× nothing is left to hide, and 鲁B12×30 measures something. */
const STARRED_PLATE = new RegExp(
  `[${PLATE_PROVINCES}][A-HJ-NP-Z]${DOT}(?![A-Z\\d]{5}|\\d+[*＊×]\\d+(?!\\d))(?=[A-Z\\d*＊×]{5,6}(?![A-Za-z\\d*＊×]))(?=(?:[X*＊×]{0,5}[A-WYZ\\d]){2})[A-Z\\d]{0,4}[*＊×X]{1,4}[A-Z\\d]{0,4}`,
  'g',
);
/** 鲁QXXXXX */
const HIDDEN_PLATE = /X{4,6}$/;
/** 新MALVA5 is a new model of that brand: no plate holds so few. */
const DIGITS_OF_PLATE = /\d.*\d/s;

export const findPlates: MustRedactRule = (text, findings) => {
  for (const { 0: original, index: start } of text.matchAll(STARRED_PLATE)) {
    const finding = { rule: 'plate_starred', ruleId: 'plate_cn', type: 'plate_cn', confidence: 0.9 };
    findings.add({ ...finding, original, start });
  }
  for (const match of text.matchAll(LABELED_PLATE)) {
    const original = match.groups!.value!;
    const start = match.index + match[0].length - original.length;
    const finding = { rule: 'plate_labeled', ruleId: 'plate_cn', type: 'plate_cn' };
    findings.add({ ...finding, original, start, confidence: 0.9 });
  }
  for (const match of text.matchAll(PLATE)) {
    const [original] = match;
    const head = match.groups?.head ?? '';
    if (HIDDEN_PLATE.test(original) || !DIGITS_OF_PLATE.test(original)) continue;
    const behind = text.slice(match.index + original.length);
    // 编号：苏HT 2021 年 3 月, also without its blanks, but neither 车牌苏AB2021年3月 nor 编号：苏AB2021年3月购入
    const isNumbered =
      /20\d\d$/.test(original) &&
      /(?<!车[辆牌])编号[：:]?\s*$/.test(text.slice(Math.max(0, match.index - 6), match.index)) &&
      /^\s?年\s?第?\d{1,4}\s?[月号](?![\u4e00-\u9fa5])/.test(behind);
    if (isNumbered || (/\s20\d\d$/.test(original) && /^\s?年\s?\d/.test(behind))) continue;
    findings.add({
      rule: 'plate_cn',
      ruleId: 'plate_cn',
      type: 'plate_cn',
      original,
      start: match.index,
      confidence: 0.93,
      meta: debugData(PLATE.source, () => [
        'Baseline plate number detection',
        `Province and letter: ${head}`,
        'Confidence: 0.93',
      ]),
    });
  }
};

const LABELED_SECURITIES_ACCOUNT = new RegExp(
  `(?<label>${anyOf('资金账户、资金账号、证券账户、证券账号、股东账户、股东账号、股东代码、股东卡号、证券账户号码、客户号、客户号码、账户号、账户号码、交易账号、交易账户')})${SEPARATORS}[（(]?` +
    '(?<value>[A-Za-z]?[\\d*][\\d*A-Za-z \\u00a0\\u3000－-]{3,38}[\\dA-Za-z*])(?![\\dA-Za-z]|(?:\\.\\d+)?\\s?元)' + // 资金账号：1234****5678, but not 资金账户为1250000.00元
    '(?<others>(?:[、/和及][A-Za-z]?\\d{9,10}(?![\\dA-Za-z])){0,8})', // 、0172635408
  'g',
);

export const findLabeledSecuritiesAccounts: MustRedactRule = (text, findings) => {
  for (const match of text.matchAll(LABELED_SECURITIES_ACCOUNT)) {
    const { label = '', value = '', others = '' } = match.groups ?? {};
    const end = match.index + match[0].length - others.length;
    const listed = [...others.matchAll(/[A-Za-z]?\d+/g)].map(({ 0: original, index }) => ({
      original,
      start: end + index,
    }));
    for (const { original, start } of [{ original: value, start: end - value.length }, ...listed]) {
      const digits = original.replace(/\D/g, '');
      if (digits.length < 6) continue;
      findings.add({
        rule: 'securities_account',
        ruleId: 'securities_account',
        type: 'securities_account',
        original,
        start,
        confidence: 0.89,
        meta: debugData(LABELED_SECURITIES_ACCOUNT.source.slice(0, 100), () => [
          'Baseline securities account detection',
          `Label: ${label}`,
          `Digits: ${digits.length} chars`,
          'Confidence: 0.89',
        ]),
      });
    }
  }
};

const BARE_SECURITIES_ACCOUNT = /\bA1\d{8,10}(?![\dA-Za-z])/g; // A123456789

export const findBareSecuritiesAccounts: MustRedactRule = (text, findings) => {
  for (const { 0: original, index: start } of text.matchAll(BARE_SECURITIES_ACCOUNT)) {
    if (findings.overlapping({ start, end: start + original.length }, 'securities_account').length > 0)
      continue;
    findings.add({
      rule: 'securities_account',
      ruleId: 'securities_account_bare',
      type: 'securities_account',
      original,
      start,
      confidence: 0.82,
    });
  }
};

// ---- Case and document numbers

// 4738, 4738、4739, 4738号、4739
const NUMBERS_OF_CASES =
  '\\d{1,9}(?:\\s?(?:号?[、及和至]|[-－—])\\s?\\d{1,9}(?=\\s?(?:号(?![楼幢栋院])|[、及和至－—-]))){0,40}';
const PART_OF_CASE = '(?:之[一二三四五六七八九十]{1,2})?';
const CASE_NUMBER = new RegExp(
  [
    `${YEAR}\\s*(?:(?!\\d\\s?号)[${CJK}\\d\\s]){2,15}${HAN}{1,4}\\s*${NUMBERS_OF_CASES}\\s*号${PART_OF_CASE}`, // （2023）京0105民初12345号之一
    `${YEAR}\\s*[${CERTIFICATE_PROVINCES}]执\\s*${NUMBERS_OF_CASES}\\s*号${PART_OF_CASE}`, // （2019）京执42号
    `(?:(?<!\\d)[(（〔\\[【]?(?:19|20|2[Oo])\\d{2}[)）〕\\]】]?\\s?)?[${CERTIFICATE_PROVINCES}]\\d{2,4}[民刑行执商知赔破财法认清]${HAN}{0,3}${NUMBERS_OF_CASES}(?:\\s?号)?`, // 2021苏1302民初4738, 苏1302民初4738号
    `${YEAR}\\s*${HAN}[${CJK}\\d]{0,7}(?:[(（]${HAN}{1,4}[)）][${CJK}\\d]{0,6}?){1,2}[A-Z]?${NUMBERS_OF_CASES}\\s*号${PART_OF_CASE}`, // （2014）青民（商）初字第12号
    `(?:[(（〔\\[【](?:19|20)\\d{2}|(?<!\\d)(?:19|20)\\d{2}[)）〕\\]】])\\s?(?![年月])${HAN}{1,8}字第\\s?${NUMBERS_OF_CASES}\\s*号${PART_OF_CASE}`, // （2016青民初字第56号, where a bracket is missing
    `(?<![\\d年])(?:19|20)\\d{2}(?![年月度])${HAN}{1,6}[民刑行执商知赔破]${HAN}{0,3}字第\\s?${NUMBERS_OF_CASES}\\s*号`, // 2016青民初字第56号
    `${YEAR}\\s?(?![年月])${HAN}{1,8}字第\\s?\\d{2,7}(?!\\d)`, // （2014）青法民初字第06518, which runs into the next word
    `(?:(?<!${HAN})${HAN}{1,3}|${HAN})[民刑行执商知赔破][一二三四五]?[初终再监申执]?字第\\s?${NUMBERS_OF_CASES}\\s*号${PART_OF_CASE}`, // 青刑执字第2307号
    `(?<!\\d)\\d{2,3}年度?(?!第)${HAN}{1,8}字第\\s?\\d{1,7}\\s?号`, // 113年度诉字第2294号, from Taiwan
    '(?:19|20)\\d{2}年第\\s?\\d{1,6}\\s?宗(?!地|[土用])', // 2023年第1187宗, from Hong Kong
    '(?<![A-Za-z])(?:HC[A-Z]|(?:HC|DC|CA|FA|FC|LD)[A-Z]{2})\\s?\\d{1,6}/(?:19|20)\\d{2}(?!\\d)', // HCA 1187/2023
  ].join('|'),
  'g',
);
const ADMIN_DOCUMENT_NUMBER = new RegExp(
  `(?:(?:(?!的)${HAN}){0,4}[(（](?![一二三四五六七八九十]+[)）])${HAN}{1,3}[)）]){0,3}${HAN}{1,8}[发字办函通审评鉴核]?${YEAR}\\s*(?:${HAN}{0,6}字)?(?:第\\s*)?[A-Z]{0,2}\\d[\\dA-Za-z-]{0,11}\\s*号`, // 国税函〔2020〕15号, 司鉴所〔2023〕临鉴字第18号, 京海检刑诉〔2021〕Z123号
  'g',
);

export const findCaseNumbers: MustRedactRule = (text, findings) => {
  for (const { 0: original, index: start } of text.matchAll(CASE_NUMBER)) {
    findings.add({
      rule: 'case_number',
      ruleId: 'case_number',
      type: 'case_number',
      original,
      start,
      confidence: 0.96,
      meta: debugData(CASE_NUMBER.source.slice(0, 100), () => [
        'Baseline case number detection',
        'Label: legal case identifier',
        'Confidence: 0.96',
      ]),
    });
  }
};

// 第130903120230000817号 of a traffic accident, A4201115500002022030012 of a case with the police, K… of the traces at its scene
const LONG_SERIAL = /(?<=第\s?)\d{10,20}(?=\s?号)|(?<![A-Za-z\d])[AJK]\d{22}(?!\d)/g;

/** 人民检察院以眉东检刑诉〔2023〕98号, 1980号文和青价格【2012】618号: the number begins behind the word that leads to it. */
const LEAD_TO_DOCUMENT_NUMBER =
  /^(?:文件?|号)[和及与](?=[\u4e00-\u9fff])|^[\u4e00-\u9fff（）()]*(?:(?:公证处|[依根]据|[按依]照|本院)(?=[(（〔【[])|(?:[以按凭据的了]|日起(?:解除|撤销|废止|执行)?|[文编案字]号[为是]?|[按依参遵]照|[作做]出|出具|下发|印发|制作|送达|院|局|委)(?=[\u4e00-\u9fff]{2,}[(（〔【[]))/;
/** 法释〔2020〕17号 is a law, and a judgment without its laws can't be read. */
const JUDICIAL_INTERPRETATION = /法[释发][(（〔[【]/;
/** （2012）西民四初字第438号: to the number of a court nothing in front of its year belongs. */
const COURT_NUMBER =
  /^.\d{4}.[^号]{0,12}(?:[民刑行执商知赔破仲法经保][^号第\d]{0,4}[初终再监申重提抗特督催辖保执恢异复调外]|执)(?:字|之)?第?\s?\d/;

export const findAdminDocumentNumbers: MustRedactRule = (text, findings) => {
  for (const { 0: original, index: start } of text.matchAll(LONG_SERIAL)) {
    const span = { start, end: start + original.length };
    for (const part of findings.inside(span, 'bank_card', 'uscc')) findings.remove(part);
    const finding = { rule: 'admin_doc_number', ruleId: 'case_number', type: 'case_number' };
    findings.add({ ...finding, original, start, confidence: 0.9 });
  }
  for (const { 0: found, index } of text.matchAll(ADMIN_DOCUMENT_NUMBER)) {
    const lead = LEAD_TO_DOCUMENT_NUMBER.exec(found)?.[0].length ?? 0;
    const original = found.slice(lead);
    const start = index + lead;
    const span = { start, end: index + found.length };
    if (JUDICIAL_INTERPRETATION.test(original) || findings.overlapping(span, 'filing_no').length > 0)
      continue;
    // （2012）西民四初字第438号、439号 reaches further than this rule.
    const courts = findings.overlapping(span, 'case_number');
    if (courts.some(({ original: other, position }) => position.end >= span.end && COURT_NUMBER.test(other)))
      continue;
    const [known] = findings.inside(span, 'case_number');
    if (known) findings.remove(known);
    findings.add({
      rule: 'admin_doc_number',
      ruleId: 'case_number',
      type: 'case_number',
      original,
      start,
      confidence: 0.95,
      meta: debugData(undefined, () => [
        'Admin/enterprise document number (〔〕 format)',
        `Value: ${original}`,
        'Confidence: 0.95',
      ]),
    });
  }
};

// ---- Numbers after a label

interface LabeledNumber {
  rule: string;
  type: string;
  confidence: number;
  pattern: RegExp;
}

const LABELED_PATENT_NUMBER: LabeledNumber = {
  rule: 'patent_no_label',
  type: 'patent_no',
  confidence: 0.9,
  pattern: new RegExp(
    `(?:${anyOf('专利号、专利证书号、专利申请号、申请号、公开号、授权公告号、公告号')})${SEPARATORS}第?` +
      '(?<value>[A-Za-z]{0,2}\\d{7,14}(?:[.．][\\dXx])?(?:[A-Za-z](?![A-Za-z]))?)', // 申请号：201510123456.7, but not the h of a link behind it
    'g',
  ),
};

const LABELED_FILING_NUMBER: LabeledNumber = {
  rule: 'filing_no_label',
  type: 'filing_no',
  confidence: 0.88,
  pattern: new RegExp(
    `(?:${anyOf('备案号、备案编号、登记备案号、项目备案号、合同备案号')})${SEPARATORS}第?` +
      `(?<value>(?=[A-Za-z第号-]*\\d)${LATIN}[A-Za-z0-9第号-]{3,22}${LATIN}|` + // 备案编号：SCP123456
      `[${CERTIFICATE_PROVINCES}]${HAN}{2,12}(?:第\\s?)?\\d{6,16}(?:\\s?号)?)`, // 备案编号：京海药监械经营备20301234号
    'g',
  ),
};

/** The label is no part of the finding: elsewhere the document names the number without it. */
function labeledNumberRule({ rule, type, confidence, pattern }: LabeledNumber): MustRedactRule {
  return (text, findings) => {
    for (const match of text.matchAll(pattern)) {
      const original = match.groups!.value!;
      const end = match.index + match[0].length;
      const span = { start: end - original.length, end };
      if (findings.overlapping(span, type).some(({ position }) => contains(position, span))) continue;
      for (const part of findings.inside(span, type)) findings.remove(part);
      findings.add({ rule, ruleId: type, type, original, start: span.start, confidence });
    }
  };
}

export const findLabeledPatentNumbers = labeledNumberRule(LABELED_PATENT_NUMBER);
export const findLabeledFilingNumbers = labeledNumberRule(LABELED_FILING_NUMBER);

// ---- Certificates that look at what was found before

const CERTIFICATE_LABEL = [
  '土地证号|土地证编号|土地权属证号',
  '(?:国有土地使用证|集体土地使用证|土地使用权证)(?:号|编号)?',
  '宗地编号|地块编号|不动产单元号|不动产权证号|不动产权证书号|不动产登记证明号|房地产权证号|房产证号',
  '房屋所有权证(?:号|编号)?|房屋产权证号',
  '(?:建设用地规划许可|建设工程规划许可)(?:证号|证编号|编号)?|规划许可证号',
  '(?:建筑工程|建设工程)?施工许可(?:证号|证编号|编号)?',
  '(?:建设用地批准书|用地批准书)(?:编号|号)?',
  '许可证(?:编号|号码|号)',
  '(?:结婚|离婚)证(?:字号|编号|号码|号)',
  '执法证(?:编号|号码|号)',
].join('|');
/** By these an employer, a hospital, an insurer or a registry knows a person. */
const RECORD_LABEL = [
  '(?<![施加竣完手开])工号|员工编号|(?<![大科化数])学号|准考证号|(?<![\u4e00-\u9fa5])考号|考生编?号|报名序?号|学籍号|(?:执业|资格)证书?(?:编号|号码|号)',
  '在线验证码|(?:病案|病历|住院|门诊|就诊卡|体检)(?:编号|号码|号)|(?:保险?单|报案|牌照)号码?|档案编?号|案卷号|(?:出生|死亡)(?:医学)?证明?书?(?:编号|号码|号)',
  '社保(?:电脑|卡)?号|社会保障卡?号码?|(?:车架号码?|车辆识别代[号码]|(?<![A-Z])VIN码?)(?:[/／（(](?:VIN码?|车架号)[）)]?)?|发动机号码?|[水电气](?:表户?|卡户?|户)号|(?:手机)?(?:IMEI[号码]?|串[号码])|(?:快递|运|物流)单号|(?:快递|速运|邮[件寄]|专递|EMS|挂号信?|寄[出送])(?=[:：\\s]{0,3}[A-Z]{2,3}\\d{9,15})|(?:快递|速运|运单|邮寄|专递|EMS|(?:顺丰|中通|圆通|申通|韵达|极兔|德邦|邮政|寄出|发货|发出)[^。；\\n]{0,8}(?<!订)单号)(?=[:：\\s为是]{0,3}\\d{12,15}(?!\\d))|(?:学员|会员)(?:编|卡)?号|统一编号',
  '(?:[师员]|护士|登记|学位|毕业|行驶|营运|运输|作业|操作|准生|子女|居住|暂住|林权)证书?(?:编号|编码|号码|号)|证书(?:编号|号码)|户口[簿本](?:编号|户号|号)',
  '(?:社会保险|个人社保|社保|医保)(?:登记证|卡)?(?:编号|号码|号)|罪犯编号|[警囚]号|宗地号|丘地号|(?:提单|报关单|货柜|集装箱|(?<![保货])柜|存[单折]|借据|保函|[汇支]票)(?:编号|号码|号)|(?<=[\u4e00-\u9fa5][（(])注册编号|商标(?:注册|申请)证?号|著作权登记号|核准号',
  '(?:公积金(?:个人)?(?:账户|账号|帐户|帐号|编号|号码|号)?|(?:个人|单位)编号|户号)(?=[:：\\s为是]{0,4}(?!20\\d{6}(?!\\d))\\d{8})',
  // 报到证序号 ABCD 0123456, and 原产地证书<18>AB2031000001, where a customs form has the kind of the paper between
  '报到证(?:序号|编号|号码?)|(?<=证书?)<\\d{1,3}>(?=[A-Z\\d]{0,4}\\d{6})',
  // 就业证533102024118, 证号：9001234567, 注册证：ABCDE2019012345, but neither 保证10000000元 nor 验证20240511
  '(?<![保凭公论质举认印查验见求])证(?:号码?)?(?=[:：\\s]{0,2}(?!20\\d{6}(?!\\d))\\d{8,20}(?![\\d元万]|[.,，]\\d))|注册证(?=[:：]\\s?[A-Z]{1,8}\\d{6})',
  // 原产地证书：310817, but not 证书：203105
  '证书(?=[:：]\\s{0,2}(?!20\\d\\d(?:0\\d|1[0-2]))[A-Z]{0,4}\\d{6,18}(?![\\dA-Za-z]))',
  // 证号 123456 of a driver, on the receipt of a taxi
  '(?<![保凭公论质举认印查验见求])证号(?=[:：\\s]{1,2}\\d{6,7}(?!\\d))',
].join('|');
const LABELED_CERTIFICATE = new RegExp(
  `(?:${CERTIFICATE_LABEL}|${RECORD_LABEL})(?:\\s?(?:[A-Z][a-z]+\\s){1,3}No\\.?(?=[:：]))?${SEPARATORS}` +
    '(?<value>[A-Z]{4} \\d{6} ?\\d(?!\\d)|' + // 柜号TGHU 618294 7, 保单号 Policy No.: 208-4-716
    `(?:[京津沪渝冀豫云辽黑湘皖鲁新苏浙赣鄂桂甘晋蒙陕吉闽贵粤青藏川宁琼]${HAN}{0,4}(?=[A-Z（(]{0,3}\\d|[A-Z][（(]))?` + // 皖建安C（2021）0039517, 京DA0101234
    '[A-Za-z0-9()（）－-]{5,30}' + // 土地证号：110105-2008-123
    '(?: \\d{2,8}(?![\\dA-Za-z]| ?[.,，:：/%％年月日元万款起－-])){0,4})', // 0031 2045 77
  'g',
);

// 军官证号：南字第0418827号, 残疾军人证辽军E002417, 军字第2004188号
const MILITARY_NUMBER = new RegExp(
  `(?:(?:军官|警官|士官|士兵|文职|军人|残疾)(?:保障)?[证卡](?:编号|号码|号)?(?:[:：\\s为是]{0,4})(?=(?:${HAN}{1,4}第?)?\\s?[A-Z]?\\d{5})|` +
    '(?<![证照）)〕])(?=[军海空武政后装参南北沈京济兰广成]字第))' +
    `(?<value>(?:${HAN}{1,4})?\\s?[A-Z]?\\d{5,20}(?:\\s?号)?)(?!\\d)`,
  'g',
);

export const findMilitaryNumbers: MustRedactRule = (text, findings) => {
  for (const match of text.matchAll(MILITARY_NUMBER)) {
    const original = match.groups!.value!;
    const start = match.index + match[0].length - original.length;
    const finding = { rule: 'id_card_military', ruleId: 'id_card', type: 'id_card' };
    findings.add({ ...finding, original, start, confidence: 0.92 });
  }
};

/** 证书编号：2233445566Certificate Number, where a form in two languages has lost its gap */
const NEXT_LABEL = /(?<=\d{5})[A-Z][a-z]{3,}[A-Za-z]*$/;

/** 学号2021110437、2021110452: the numbers behind the first one */
const MORE_NUMBERS = /(?:\s?[、，,和及]\s?[A-Z]{0,4}\d{5,20}(?![\dA-Za-z元万%]|[.．]\d)){0,40}/y;

export const findLabeledCertificates: MustRedactRule = (text, findings) => {
  const add = (original: string, start: number) => {
    const span = { start, end: start + original.length };
    if (!/\d/.test(original) || findings.overlapping(span, 'cert_no', 'id_card').length > 0) return;
    if (original.replace(/\D/g, '').length >= 8) {
      for (const card of findings.inside(span, 'bank_card')) findings.remove(card);
    }
    const finding = { rule: 'cert_no_label', ruleId: 'cert_no', type: 'cert_no', confidence: 0.9 };
    findings.add({ ...finding, original, start });
  };
  for (const match of text.matchAll(LABELED_CERTIFICATE)) {
    const value = match.groups!.value!;
    const end = match.index + match[0].length;
    const number = value.replace(NEXT_LABEL, '').replace(/[)）\]]+$/, '');
    add(number, end - value.length);
    MORE_NUMBERS.lastIndex = end;
    const more = MORE_NUMBERS.exec(text)![0];
    for (const { 0: original, index } of more.matchAll(/[A-Z]*\d+/g)) add(original, end + index);
  }
};

const PARCEL_REFERENCE = new RegExp(
  `(?<!${LATIN})(?:${[
    `[（(〔\\[]\\d{4}[）)〕\\]]\\s*(?:第\\s*)?${LATIN}{1,10}`, // 〔2020〕12号地块
    `第\\s*${LATIN}{1,10}`, // 第12号宗地
    `[A-Za-z]{0,3}[-－]?${LATIN}{1,8}[-－]${LATIN}{1,8}`, // G-2020-12号地块
    '\\d{1,6}', // 12号地块
  ].join('|')})\\s*号(?:地块|宗地)`,
  'g',
);

export const findParcelReferences: MustRedactRule = (text, findings) => {
  for (const match of text.matchAll(PARCEL_REFERENCE)) {
    const { 0: original, index: start } = match;
    if (findings.overlapping({ start, end: start + original.length }, 'cert_no').length > 0) continue;
    findings.add({
      rule: 'cert_no_parcel_ref',
      ruleId: 'cert_no',
      type: 'cert_no',
      original,
      start,
      confidence: 0.88,
    });
  }
};

// ---- Lawyer licences, which are as long as an account number

const LAWYER_LICENSE =
  /(?<!\d)1(?:1[1-5]|2[1-3]|3[1-7]|4[1-6]|5[0-4]|6[1-5])\d{4}(?:[89]\d|[0-2]\d)\d[01]\d{6}(?!\d)/g; // 11101201010123456
const LICENSE_CONTEXT = /律师|执业证|执业资格/;

function removeMisreadNumbers(findings: Findings, span: { start: number; end: number }): void {
  for (const match of findings.inside(span, 'bank_card', 'mobile', 'phone')) findings.remove(match);
}

export const findLawyerLicenses: MustRedactRule = (text, findings) => {
  for (const { 0: original, index: start } of text.matchAll(LAWYER_LICENSE)) {
    const end = start + original.length;
    removeMisreadNumbers(findings, { start, end });
    findings.add({
      rule: 'cert_no_lawyer_license',
      ruleId: 'cert_no',
      type: 'cert_no',
      original,
      start,
      confidence: LICENSE_CONTEXT.test(text.slice(Math.max(0, start - 50), end + 50)) ? 0.95 : 0.9,
    });
  }
};

export const findLabeledLicenses: MustRedactRule = (text, findings, options) => {
  for (const license of findLabeledLawyerLicenses(text, options)) {
    removeMisreadNumbers(findings, license.position);
    const isKnown = findings
      .overlapping(license.position, 'cert_no')
      .some(({ position }) => contains(position, license.position));
    if (!isKnown) findings.addMatch(license);
  }
};
