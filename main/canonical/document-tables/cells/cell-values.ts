// Whether the text of a cell has the shape of a value of some type, and how it is masked.

import { isValidPersonName } from '#main/engine/validators/person-name.ts';
import {
  isAccountNumber,
  type LabelledType,
  normalizeDigitConfusables,
} from '#main/entities/fields/form-fields.ts';
import { normalizeForMatch } from '#main/entities/normalize-for-match.ts';
import { isForeignName } from '#main/entities/people/transliterated-names.ts';
import { endsWithAny, startsWithAny, words } from '#main/entities/word-matching.ts';
import type { TextEntityType } from '#shared/entities/entity-type.ts';
import { toSimplified } from '#shared/entities/traditional-script.ts';
import { isAmountLikeValue, isAmountNumber, isMoneyUnit, isNumeralAmount } from '../numbers/amount-values.ts';
import { compactCellText } from '../table-grid.ts';
import { isTableHeaderWord, type LabelReader } from '../table-labels.ts';

/** No person's name ends like this. The last four are companies that are known by a name of that length. */
const NAME_PIECE_ORG_ENDINGS = words(`
  上市公司 标的公司 目标公司 本公司 深交所 上交所 中国证监会 国务院 公司 集团 中心 合伙 基金 证券 银行 交易所 证监会 委员会 大学 学院 协会
  贵州茅台 宁德时代 东方财富 海康威视
`);

const SIGNATURE_SURNAMES = words(`
  欧阳 司马 上官 诸葛 东方 皇甫 尉迟 公孙 慕容 令狐 宇文 长孙 鲜于 闾丘 司徒 司空 夏侯 南宫
  陈 林 黄 张 李 王 吴 刘 蔡 杨 许 郑 谢 洪 郭 邱 曾 廖 赖 徐 周 叶 苏 庄 吕 江 何 萧 罗 高 潘 简 朱 钟 游 彭 詹 胡 施 沈 余 卢 梁
  赵 颜 柯 翁 魏 孙 戴 范 方 宋 邓 杜 傅 侯 曹 薛 丁 马 蒋 唐 卓 蓝 冯 姚 程 董 石 任 袁 田 金 陆 孔 白 崔 康 毛 邵 秦 钱 史 顾 孟 尹
  严 段 雷 黎 贺 陶 郝 龚 邹 熊 万 夏 武 乔 贾 莫 向 汤 温 安 樊 殷 倪 佘 裴 文 华 舒 俞 瞿 展
`);

const PROFILE_ORG_SUFFIXES = words(`
  有限责任公司 股份有限公司 集团有限公司 有限公司 集团公司 公司 银行 支行 分行 事务所 研究院 研究所 委员会 协会 中心 学校 医院
`);

const PLACE_WORD = /[省市区县路街道号栋室乡镇村]|单元/;
const PHONE_DIGITS = /^(?:1\d{10}|0\d{9,11}|(?:400|800)\d{7}|86\d{10,12})$/;
/** 86712345: without an area code only a label tells that it is a phone number. */
const LOCAL_NUMBER = /^[2-9]\d{2,3}[ -]?\d{4}$/;
/** 0755-86543210-801, 86712345转801 */
const EXTENSION = /(?<=\d{4})\s*(?:[-－—]|转|ext\.?)\s*\d{1,6}$/i;
const COUNT_ENDING = /(?:[股份人户家件次项笔宗套台辆吨亩]|公斤|千克|平方米|平米)$/;
const STARTS_WITH_DATE = /^(?:19|20)\d{2}[-/年](?:0?[1-9]|1[0-2])[-/月](?:0?[1-9]|[12]\d|3[01])/; // 2024-05-01
/** 2024-05-01, ZL201810123456.7: columns of dates and of patents would pass for columns of accounts. */
const DATE_OR_PATENT =
  /(?<!\d)(?:(?:19|20)\d{2}-(?:0?[1-9]|1[0-2])-(?:0?[1-9]|[12]\d|3[01])|\d{12}[.．][\dX])(?!\d)/gi;
const NAME_WITH_DOT = /^[\u4e00-\u9fa5]{1,8}(?:·[\u4e00-\u9fa5]{1,8}){1,3}$/; // 阿里·木, 古丽娜尔·买买提

/** 港币63万元, €72,300, 6700块 */
const OTHER_CURRENCY =
  /^(?:港币|美元|欧元|日元|(?:US|HK|NT)?\$|[€£]|USD|HKD|EUR|GBP|JPY)(?=\d)|(?<=[\d万亿])(?:块钱?|[美日港澳欧韩加]元|美金|港币|英镑)$/g;

function isPlausibleAmount(value: string): boolean {
  const amount = compactCellText(value).replace(OTHER_CURRENCY, '');
  if (/[%％‰]|\d[：:]\d/.test(amount) || COUNT_ENDING.test(amount) || STARTS_WITH_DATE.test(amount))
    return false;
  return isNumeralAmount(amount) || isAmountLikeValue(amount) || isAmountNumber(amount);
}

/** The number among words; undefined when the value has more digits, which may be a second one. */
export function phoneNumberIn(value: string): string | undefined {
  const number = /^\D*?((?:\+|\((?=\d+\)))?\d[\d ()-]*\d(?:\s*(?:转|ext\.?)\s*\d{1,6})?)\D*$/i.exec(
    value,
  )?.[1];
  return number && isPhoneValue(number) ? number : undefined;
}

/** In front of a number or a remark in the same cell: 郝建民A001, Klaus Weber(德国) */
const NAME_BEFORE_MORE =
  /^(?:[\u4e00-\u9fa5·]{2,4}(?=\s*(?:[A-Z]{0,3}\d|[(/]))|[A-Z][a-z]+(?: [A-Z][a-z]+){1,4}(?=\s*[(/]))/;

export function personNameIn(value: string): string | undefined {
  return NAME_BEFORE_MORE.exec(value)?.[0];
}

/** One number, or several: 0755-86543210/86543211 */
function isPhoneValue(value: string): boolean {
  if (PHONE_DIGITS.test(value.replace(/\D/g, ''))) return true;
  const numbers = value.split(/\s*[/／、,，;；\n]\s*|(?<=\d{7})\s+(?=[+\d(]\d{6})/);
  return numbers.every((number) => {
    const plain = number.replace(EXTENSION, '');
    return LOCAL_NUMBER.test(plain) || PHONE_DIGITS.test(plain.replace(/\D/g, ''));
  });
}

type ShapeTest = (value: string) => boolean;
/** Tests of normalised, trimmed values. Without one no label finds anything. */
const SHAPES: Record<LabelledType, ShapeTest> & Partial<Record<TextEntityType, ShapeTest>> = {
  name_cn: (value) => /^[\p{Script=Han}·]{2,4}$/u.test(value) || isForeignName(value.replace(/\s+/g, ' ')),
  // 营业收入500万元以下 under 小型企业 says how large one may be, and 元/平方米·月 under 单位 how a price is counted.
  org_name: (value) =>
    /[\u4e00-\u9fa5]/.test(value) &&
    value.length >= 2 &&
    value.length <= 60 &&
    !/\d.*以[上下内]$/.test(value) &&
    !isMoneyUnit(compactCellText(value)),
  address: (value) => value.length >= 4 && value.length <= 80 && PLACE_WORD.test(toSimplified(value)),
  id_card: (value) => /^(?:\d{15}|\d{17}[\dX])$/.test(compactCellText(value).toUpperCase()),
  phone: isPhoneValue,
  bank_card: (value) => isAccountNumber(value.replace(DATE_OR_PATENT, '')),
  cert_no: (value) => /^\d{15,18}$/.test(normalizeDigitConfusables(value).replace(/[\s-]/g, '')),
  uscc: (value) => /^[\dA-Z]{18}$/.test(compactCellText(value).replaceAll('-', '').toUpperCase()),
  wechat_id: (value) => /^(?:[a-z_][a-z\d_-]{5,19}|[1-9]\d{4,10})$/i.test(value),
  contract_amount: isPlausibleAmount,
};

export function isPlausibleCellValueForType(type: string, value: string): boolean {
  const text = normalizeForMatch(value).trim();
  return text !== '' && (SHAPES[type as TextEntityType]?.(text) ?? false);
}

// ---- persons ----

/** Two to four characters that can be a name, whatever the surname. */
export function isShortPersonName(text: string): boolean {
  return isValidPersonName(text, undefined, true);
}

export function isDottedPersonName(text: string): boolean {
  return NAME_WITH_DOT.test(text);
}

/** Whether a piece of a list of persons is a person. */
export function isPersonNamePiece(piece: string): boolean {
  const name = compactCellText(piece);
  return isShortPersonName(name) && !endsWithAny(name, NAME_PIECE_ORG_ENDINGS);
}

/** Stricter than the test for other names: signatures are put together from single characters. */
export function isSignatureName(text: string): boolean {
  const name = compactCellText(text);
  return isDottedPersonName(name) || (startsWithAny(name, SIGNATURE_SURNAMES) && isShortPersonName(name));
}

// ---- columns ----

/** The order counts: an eight-digit number is an account number before it is an amount. */
const CLASSIFIED_BY_SHAPE: readonly TextEntityType[] = [
  'id_card',
  'uscc',
  'phone',
  'bank_card',
  'contract_amount',
  'address',
];

/** 2021.11, 2021 / 11, 202111 */
const YEAR_AND_MONTH = /^(?:19|20)\d\d(?:\s?[./-]\s?(?:0?[1-9]|1[0-2])|0[1-9]|1[0-2])$/;

export function classifyCellValueType(text: string): TextEntityType | undefined {
  const value = normalizeForMatch(text).trim();
  if (YEAR_AND_MONTH.test(value)) return undefined;
  if (isTableHeaderWord('name_cn', value) || isTableHeaderWord('org_name', value)) return undefined;
  const type = CLASSIFIED_BY_SHAPE.find(
    (candidate) =>
      isPlausibleCellValueForType(candidate, value) && !(candidate === 'phone' && LOCAL_NUMBER.test(value)),
  );
  if (type) return type;
  if (isShortPersonName(value)) return 'name_cn';
  const isOrg = isPlausibleCellValueForType('org_name', value) && endsWithAny(value, PROFILE_ORG_SUFFIXES);
  return isOrg ? 'org_name' : undefined;
}

const FEWEST_HITS = 2;
/** The share of a column's values that must have a type, in the order in which the types are tried. */
const COLUMN_PROFILE_TYPES: readonly (readonly [TextEntityType, number])[] = [
  ['id_card', 0.34],
  ['phone', 0.34],
  ['uscc', 0.34],
  ['bank_card', 0.34],
  ['contract_amount', 0.4],
  ['address', 0.34],
  ['org_name', 0.5],
];

export interface ColumnProfile {
  type: TextEntityType;
  hitCount: number;
  nonEmptyCount: number;
  ratio: number;
}

/** What a column holds, judged by the shape of its values alone; columns of names get no answer. */
export function profileColumnType(
  texts: readonly string[],
  { isLabel }: Pick<LabelReader, 'isLabel'>,
): ColumnProfile | undefined {
  const values = texts.filter((text) => normalizeForMatch(text).trim() !== '' && !isLabel(text));
  if (values.length < FEWEST_HITS) return undefined;
  const hits = new Map<TextEntityType | undefined, number>();
  for (const value of values) {
    const type = classifyCellValueType(value);
    hits.set(type, (hits.get(type) ?? 0) + 1);
  }
  for (const [type, least] of COLUMN_PROFILE_TYPES) {
    const hitCount = hits.get(type) ?? 0;
    const ratio = hitCount / values.length;
    if (hitCount >= FEWEST_HITS && ratio >= least) {
      return { type, hitCount, nonEmptyCount: values.length, ratio };
    }
  }
  return undefined;
}
