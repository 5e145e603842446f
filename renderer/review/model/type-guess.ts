// Preselects the type of a text that the user marked or typed.
import type { EntityType } from '#shared/entities/entity-type.ts';
import { NAME_DOTS } from '#shared/entities/spelling.ts';
import { surnameOf } from '#shared/entities/surnames.ts';

const CERTIFICATE_SHAPES = [
  /(?:国用|集用|集建|他项)[(（]\d{4}[)）]\s*字?第?\s*[A-Za-z\d]{3,12}\s*号/, // 国用（2010）第123号
  /[地建]字第\s*[A-Za-z\d]{4,20}\s*号/, // 建字第3301号
  /不动产权第\s*\d{1,12}\s*号/,
  /^\d{12}[GJ][A-Z]\d{5}F\d{8}$/, // a real-estate unit
  /^1(?:1[1-5]|2[1-3]|3[1-7]|4[1-6]|5[0-4]|6[1-5])\d{4}[89012]\d\d[01]\d{6}$/, // a lawyer's licence
  /土地证|宗地编?号|地块编号|不动产单元|不动产权证|房产证|房屋(?:所有|产)权证|房地产权证|(?:规划|施工)许可证|号地块|号宗地|律师执业证|执业证号/,
];

const AMOUNT_SHAPES = [
  /[¥￥$€]|人民币|港币|美金|[\d〇零一二两三四五六七八九十百千万亿][余多]?\s*[美欧港]?元/,
  /\d(?:,\d{3})+\.\d/,
  /^\d[\d,.]*\s*[十百千]?[万亿][余多]?$/, // 20万
  /^(?=.*[百千万亿拾佰仟])[〇零一二两三四五六七八九十百千万亿壹贰叁肆伍陆柒捌玖拾佰仟]{2,}[余多]?[圆元]?整?$/, // 贰拾万圆整
];

/** The first row with a matching shape decides. Whatever is known by its 号 stands before the address, which takes any 号. */
const SHAPES_OF_TYPE: readonly (readonly [EntityType, ...RegExp[]])[] = [
  ['contract_amount', ...AMOUNT_SHAPES],
  ['email', /\S@\S+\.\S/],
  ['website_url', /^https?[:：][/／]{2}\S+$/i, /^www\.(?:[a-z\d-]+\.)+[a-z]{2,24}(?:[/:?#]\S*)?$/i],
  ['id_card', /^(?:\d{17}[\dXx]|\d{15})$/],
  ['cert_no', ...CERTIFICATE_SHAPES],
  ['org_name', /公司|有限|集团|中心|合伙|[厂店行会院所]/],
  ['phone', /^1\d{10}$/, /0\d{2,3}[-\s]\d{7,8}/],
  ['bank_card', /^\d{16,19}$/],
  ['wechat_id', /微信|wxid|wechat/i],
  ['case_number', /^(?=.*[案号]).*(?:字第|民终|刑初|行终|执|民初|刑终)/s],
  [
    'filing_no',
    /^[京沪津渝冀晋辽吉黑苏浙皖闽赣鲁豫鄂湘粤琼川贵云陕甘青台蒙桂藏宁新港澳]ICP备\s?\d{4,15}\s?号/,
    /备字第?\s?\d{4,15}\s?号/,
  ],
  ['address', /[省市县区路街号栋室楼层巷弄]|花园|大厦|单元|胡同/],
  ['uscc', /^[\dA-Z]{18}$/],
  ['plate_cn', /^[京津沪渝冀豫云辽黑湘皖鲁新苏浙赣鄂桂甘晋蒙陕吉闽贵粤川青藏琼宁][A-Z][A-Z\d]{4,5}$/],
  ['patent_no', /^(?:ZL|zl)\s?\d{12}\s?[.．]\s?[\dXx]$/, /^CN\s?\d{9}\s?[A-Z]$/],
  ['securities_account', /证券|资金账户|股东/],
  ['seal', /^(?=.{1,3}$).*[章印]/s],
];

/** 设备买卖合同, 蓝鲸计划, 2024年3月. The names of people are shorter, or have a dot between their parts. */
const NOT_A_PERSON = new RegExp(
  `^[^${NAME_DOTS}]*\\p{Script=Han}{5}[^${NAME_DOTS}]*$|(?:计划|项目|工程)$|\\d`,
  'u',
);

/** 李会娟, 章子怡: inside a name stands what elsewhere tells an organisation or a seal, but not 方正路. */
const isShortName = (text: string): boolean =>
  /^\p{Script=Han}{1,2}[^厂店行会院所省市县区路街号栋室楼层巷弄章印]$/u.test(text) &&
  surnameOf(text) !== null;

export function detectBestType(text: string): EntityType | null {
  const guess = SHAPES_OF_TYPE.find(([, ...shapes]) => shapes.some((shape) => shape.test(text)))?.[0];
  return !guess || (guess !== 'contract_amount' && isShortName(text)) ? null : guess;
}

/** For a text of which nothing is known but that the user adds it. */
export const typeOfAddedText = (text: string): EntityType =>
  detectBestType(text) ?? (NOT_A_PERSON.test(text) ? 'other' : 'name_cn');

/** The options with the guessed type in front. */
export function typeOptionsForText<Option extends { value: string }>(
  text: string,
  options: readonly Option[],
): readonly Option[] {
  const guess = detectBestType(text.trim());
  const place = options.findIndex(({ value }) => value === guess);
  return place > 0 ? [options[place], ...options.toSpliced(place, 1)] : options;
}
