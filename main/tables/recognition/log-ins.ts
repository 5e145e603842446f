// CQL_NORTH_KD under 创建人, mzheng under 录入人: systems name whoever has entered a row by the log-in, and a merchant by a
// code. Neither looks like a name, and both lead to somebody.
import { isDate } from '#main/entities/fields/field-values.ts';
import { initialsOfSyllables } from '#main/entities/people/pinyin.ts';

/** In which a cell only answers, or names the machine. */
const NOBODY =
  /^(?:x+|admin(?:istrator)?|system|root|guest|test|user|auto|api|null|none|nan|n\.a|yes|pass|fail|true|false|done|name|phone|mobile|email)$/i;
const LOG_IN = /^[A-Za-z][A-Za-z\d]*(?:[_.-][A-Za-z\d]+)*$/;
const SHORTEST = 3;
/** NORDHAVEN\p01234, but not DATA\list.csv */
const IN_DOMAIN = /^[A-Z][A-Z\d-]{1,14}\\[A-Z][\w-]{1,19}(?:\.[A-Z]{4,19})?$/i;
/** CQL_NORTH_KD */
const MERCHANT_CODE = /^[A-Z]{2,}(?:_[A-Z\d]{2,})+$/;

export const isLogIn = (text: string): boolean =>
  text.length >= SHORTEST && LOG_IN.test(text) && !NOBODY.test(text);

export const isDomainLogIn = (text: string): boolean => text.includes('\\') && IN_DOMAIN.test(text);

export const isMerchantCode = (text: string): boolean => MERCHANT_CODE.test(text);

/** lixiaomeimei under 客户名称: who has ordered, by the name that a shop knows */
const SHOP_LOG_IN =
  /^(?!others?$|online$|offline$|unknown$|private$|public$|personal$|default$)[a-z]{5,24}[\d_]{0,8}$/;
const MOST_SYLLABLES = 8;
/** Chinese syllables, since 单位 may stand over carton and mmol as well */
export const isShopLogIn = (text: string): boolean =>
  SHOP_LOG_IN.test(text) &&
  !NOBODY.test(text) &&
  initialsOfSyllables(text.replace(/[\d_]+$/, ''), MOST_SYLLABLES).length > 0;

/** mzheng(郑敏): the log-in is made from the name behind it. */
const WITH_NAME = /^\s*([A-Za-z][A-Za-z\d._-]{2,31})\s?[（(]\s*([\p{L}·. -]{2,40}?)\s*[）)]+\s*$/u;

/** The log-in and the name of a cell that holds both. */
export function logInWithName(text: string): { logIn: string; name: string } | undefined {
  const [, logIn, name] = WITH_NAME.exec(text) ?? [];
  return logIn && isLogIn(logIn) ? { logIn, name } : undefined;
}

/** 0042, 120417 and CQ0057 under 最后操作人 */
const STAFF_NUMBER = /^(?:0\d{2,7}|[1-9]\d{4,7}|[A-Z]{1,3}\d{3,8})$/;

export const isStaffNumber = (text: string): boolean => STAFF_NUMBER.test(text) && !isDate(text);

/** 创建人, 人员名称, Assignee, Created by */
const ENTERS_ROWS =
  /(?:人|员|者|谁|给)(?:姓名|名称|账号)?$|^(?:PIC|owner|assignee|reporter|handler|[a-z]+ed[ _]?by)$/i;
export const entersRows = (heading = ''): boolean => ENTERS_ROWS.test(heading);
/** b2-Gao Pearl, b3-Wu, Nancy, b1-wangxiaoming: the name behind somebody's group */
const BEHIND_GROUP =
  /^[A-Z]{0,3}\d{1,3}\s?[-_.]\s?(?:[A-Z][a-z]{1,14}(?:,?\s{1,2}[A-Z][a-z]{1,14}){0,2}|[a-z]{4,24})$/i;

export const isNameBehindGroup = (text: string): boolean => BEHIND_GROUP.test(text);

/** abc2233、abc2234, 一标段:abc2233;二标段:abc2234 */
const SEVERAL =
  /^\s*(?:(?:[\p{Script=Han}\d]{1,10}[：:]\s?)?[A-Za-z][\w.-]{3,29}(?:[\s,，;；、/]{1,4}|$)){1,8}$/u;
export const holdsLogIns = (text: string): boolean => /\d/.test(text) && SEVERAL.test(text);
