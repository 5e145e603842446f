// How much of a text its mask shows.
import { withoutSpace } from '../without-space.ts';

/** A market (华联超市) would name the place itself. */
const ADDRESS_PROVINCE = /^[\u4e00-\u9fa5]{2,4}(?:省|(?<![超夜早门集菜闹])市|自治区|特别行政区)/; // 广东省深圳市
const ADDRESS_CITY = /(?:省|自治区|特别行政区)([\u4e00-\u9fa5]{2,4}(?:市|州|盟|地区))/; // 广东省深圳市
const PLATE_HEAD = /^[\u4e00-\u9fa5][A-Z]/; // 粤B12345

const HIDDEN = '****';

export type Mask = (text: string) => string;

export const hide: Mask = () => HIDDEN;

export function maskName(text: string): string {
  const characters = [...text];
  if (characters.length <= 1) return '*';
  return characters[0] + '*'.repeat(characters.length - 1);
}

/** Keeps the province and the city of an address and hides the rest. */
export function maskAddressByRegion(text: string): string {
  const province = ADDRESS_PROVINCE.exec(text)?.[0];
  if (!province || province === text) return HIDDEN;
  const region = province + (ADDRESS_CITY.exec(text)?.[1] ?? '');
  // 青海省西宁市, with nothing behind it to hide
  return (region === text ? province : region) + HIDDEN;
}

/** One for each character. */
export function starsFor(text: string): string {
  return '*'.repeat(Math.max(1, [...text].length));
}

const ID_NUMBER = /^\d{17}[\dXx]$/;
const PASSPORT = /^(?:[A-Z]\d|[A-Z]{2})\d{7}$/i; // E12345678, EJ4738291

export function maskIdCard(text: string): string {
  const number = withoutSpace(text);
  if (ID_NUMBER.test(number)) return '*'.repeat(14) + number.slice(-4);
  return PASSPORT.test(number) ? `*****${number.slice(-4)}` : HIDDEN;
}

function digitsOf(text: string): string {
  return text.replace(/\D/g, '');
}

/** 010 and 021, but 0535 */
const AREA_CODE = /^0(?:10|2\d|\d{3})/;
/** In front of a landline. */
const COUNTRY_CODE = /^(?:00)?86(?=(?:10|[2-9]\d)\d{7,9}$)/;

export function maskPhone(text: string): string {
  const digits = digitsOf(text).replace(COUNTRY_CODE, '0');
  const area = AREA_CODE.exec(digits)?.[0];
  if (area) return digits.length < 10 ? HIDDEN : `${area}-${HIDDEN}-${digits.slice(-4)}`;
  return digits.length === 11 ? digits.slice(0, 3) + HIDDEN + digits.slice(-4) : HIDDEN;
}

export function maskAccount(text: string): string {
  const digits = digitsOf(text);
  return digits.length >= 12 ? digits.slice(0, 4) + HIDDEN + digits.slice(-4) : HIDDEN;
}

export function maskCreditCode(text: string): string {
  return text.length === 18 ? text.slice(0, 6) + '*'.repeat(8) + text.slice(-4) : HIDDEN;
}

/** Of mail.firm.com.cn what everybody can have. */
const PUBLIC_DOMAIN = /(?:\.(?:com|net|org|gov|edu|ac))?\.[^.]+$/i;

export function maskEmail(text: string): string {
  const [local, domain] = text.split('@');
  if (!local || !domain) return HIDDEN;
  const maskedLocal = local.length <= 2 ? '*'.repeat(local.length) : `${local.slice(0, 2)}***`;
  const ending = PUBLIC_DOMAIN.exec(domain)?.[0] ?? '';
  const initial = domain.length - ending.length > 1 ? domain[0] : '';
  return `${maskedLocal}@${initial}***${ending}`;
}

export function maskPlate(text: string): string {
  const head = PLATE_HEAD.exec(text);
  return head ? `${head[0]}*****` : HIDDEN;
}

/** （2024）粤03民初123号 */
export function maskCaseNumber(text: string): string {
  return text.endsWith('号') ? `（${HIDDEN}）${HIDDEN}号` : HIDDEN;
}
