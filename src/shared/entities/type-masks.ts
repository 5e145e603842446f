// How much of a text its mask shows.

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

export function maskOther(text: string): string {
  return '*'.repeat(Math.max(1, text.length));
}

export function maskIdCard(text: string): string {
  return text.length === 18 ? '*'.repeat(14) + text.slice(-4) : HIDDEN;
}

function digitsOf(text: string): string {
  return text.replace(/\D/g, '');
}

export function maskMobile(text: string): string {
  const digits = digitsOf(text);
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

/** 010 and 021, but 0535 */
const AREA_CODE = /^(?:010|02\d|0\d{3}|\d{3})/;
const COUNTRY_CODE = /^(?:00)?86(?=[1-9]\d{8,10}$)/;

export function maskLandline(text: string): string {
  const digits = digitsOf(text).replace(COUNTRY_CODE, '0');
  if (digits.length < 10) return HIDDEN;
  return `${AREA_CODE.exec(digits)![0]}-${HIDDEN}-${digits.slice(-4)}`;
}

export function maskPlate(text: string): string {
  const head = PLATE_HEAD.exec(text);
  return head ? `${head[0]}*****` : HIDDEN;
}

export function maskPassport(text: string): string {
  return text.length >= 8 ? `*****${text.slice(-4)}` : HIDDEN;
}
