// What is the same name or number, however it is written: for pseudonyms, merges, deletions and exemptions alike. Keys
// stay as they are written, since stored tables hold them; whoever compares two of them asks here.
import { CITY_NAMES, PROVINCE_NAMES } from './region-names.ts';
import { toSimplified } from './traditional-script.ts';

/** (0571)88886666转802, 0571-88886666 ext.802 and 0571-88886666*802 for 0571-88886666-802 */
const EXTENSION = /(?:转|轉|分机号?|分機號?|ext\.?|[*＊])[:：]?(?=\d{1,6}$)/i;
/** 138-0013-8000, (010)62345678 */
const NUMBER_SEPARATORS = /[-()\u2010-\u2015\u2212]/g;
/** +86 13800138000, 0086… and 8613800138000 */
const MOBILE_ABROAD = /^(?:\+|00)?86(?=1[3-9]\d{9}$)/;
/** +86 10 62345678 for 010-62345678 */
const LANDLINE_ABROAD = /^(?:\+|00)860?(?=[1-9]\d{8,10}$)/;

/** Between the parts of a foreign name: 阿卜杜拉·买买提, 阿卜杜拉•买买提. As part of a pattern's class. */
export const NAME_DOTS = '·•・‧∙⋅･';
const DOTS_IN_NAME = new RegExp(`[${NAME_DOTS}.]`, 'g');

/**
 * 江苏省苏州市中级人民法院, but not 江苏省高级人民法院. Every province has a 中山医院 and a 智慧城市科技有限公司, so only what is named
 * as a city is one: 诸城市, 宜都市.
 */
const PROVINCE_OF_CITY = new RegExp(
  `^(?:${PROVINCE_NAMES.join('|')})省(?=(?:${CITY_NAMES.join('|')})市|[\\u4e00-\\u9fa5]{1,4}?(?:(?<![城都超门上集股夜菜楼])市|县)|[^新老古大名小][城都门]市)`,
);
const withoutProvince = (text: string) => text.replace(PROVINCE_OF_CITY, '');

/** 王昇 and 王升, 於明 and 于明 are different people where the text is simplified, too. */
const simplifiedName = (text: string) => text.replace(/[^昇於]+/g, toSimplified);

const SPELLINGS: Readonly<Record<string, (text: string) => string>> = {
  // Passports and visas write JOHN SMITH, and papers from Hong Kong or Taiwan 歐陽建國.
  name_cn: (text) => simplifiedName(text.replace(DOTS_IN_NAME, '').toLowerCase()),
  // A title writes MARLOW TRADING LTD.
  org_name: (text) => withoutProvince(text).toLowerCase(),
  address: withoutProvince,
  id_card: (text) => text.toUpperCase(),
  bank_card: (text) => text.replace(NUMBER_SEPARATORS, ''),
  phone: (text) =>
    text
      .replace(EXTENSION, '')
      .replace(NUMBER_SEPARATORS, '')
      .replace(MOBILE_ABROAD, '')
      .replace(LANDLINE_ABROAD, '0'),
};

/** The key itself where its type has one spelling only. */
export function spellingOfKey(key: string): string {
  const colon = key.indexOf(':');
  const type = key.slice(0, colon);
  return Object.hasOwn(SPELLINGS, type) ? `${type}:${SPELLINGS[type](key.slice(colon + 1))}` : key;
}
