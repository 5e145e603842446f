import type { TextSpan } from '#shared/entities/pii-match.ts';
import { withoutSpace } from '#shared/without-space.ts';
import { anyOf, CJK, HAN } from './characters.ts';

/** The provincial-level names, without the word for what they are. */
const PROVINCE_NAMES: readonly string[] = (
  '北京、天津、上海、重庆、河北、山西、辽宁、吉林、黑龙江、江苏、浙江、安徽、福建、江西、山东、河南、湖北、湖南、' +
  '广东、海南、四川、贵州、云南、陕西、甘肃、青海、台湾、内蒙古、广西、西藏、宁夏、新疆、香港、澳门'
).split('、');

/** Words that end the name of a building or an estate, in the order in which they are tried. */
const BUILDING_WORDS: readonly string[] = (
  '创意生活园区、留学人员创业园、创业园、产业园、物流港、商务中心、软件园、商业街、办公楼、办公区、园区、花园、新城、' +
  '大厦、中心、广场、公寓、酒店、宾馆、整套、会议室、会议中心、会议厅、报告厅、多功能厅'
).split('、');

// Sources of regular expressions.
export const NAME_CHARACTER = `[${CJK}A-Za-z0-9]`;
export const PROVINCE = anyOf(PROVINCE_NAMES.join('、'));
export const PROVINCE_SUFFIX = '(?:省|市|自治区|特别行政区)';
export const NOTE = '[(（][^()（）\\r\\n]{1,30}[)）]'; // （临街）
/** A name that ends in a building word, and what belongs to it: 创新软件园A3（东区） */
export const NAMED_BUILDING = `[${CJK}A-Za-z0-9()（）－-]{0,48}${anyOf(BUILDING_WORDS.join('、'))}[A-Za-z0-9-]{0,20}(?:${NOTE})?`;

const PLACE = `(?:${PROVINCE}${PROVINCE_SUFFIX})?(?:${HAN}{2,8}[市区县旗])?`;
const ROAD = '(?:路|街|大道|巷|弄)';

/** 广东省深圳市深南大道 */
export const ROAD_HEAD = `${PLACE}${NAME_CHARACTER}{2,30}${ROAD}`;
/** 广东省深圳市深南大道8号 */
export const ROAD_DOOR = `${ROAD_HEAD}\\d+号`;
/** 深圳市南山区华侨城花园 */
export const ESTATE_HEAD = `${PLACE}${NAME_CHARACTER}{2,30}(?:新村|花园|苑|郡|城)`;

const LEADING_ROAD_DOOR = new RegExp(`^${ROAD_DOOR}`);

export function cutToRoadDoorNumber(address: string): string | undefined {
  return LEADING_ROAD_DOOR.exec(address)?.[0];
}

const LAYOUT_CHARACTER = /[\s()（）]/;

/**
 * Where an address stands in the text. Its lines may have been joined and a stray bracket taken out, so its
 * characters are followed one by one: an end counted from its length would leave the last ones unmasked.
 */
export function locateAddress(text: string, from: number, address: string): TextSpan {
  let start = from;
  while (start < text.length && text[start] !== address[0] && LAYOUT_CHARACTER.test(text[start])) start++;
  if (text.startsWith(address, start)) return { start, end: start + address.length };
  let at = start;
  for (const unit of withoutSpace(address).split('')) {
    while (text[at] !== unit && at < text.length && LAYOUT_CHARACTER.test(text[at])) at++;
    if (text[at] !== unit) return { start: from, end: Math.min(text.length, from + address.length) };
    at++;
  }
  return { start, end: at };
}

const TRAILING_MARK = /[，,。；;：:、)\]】》\s]/;

export function dropTrailing(text: string, mark: RegExp): string {
  let end = text.length;
  while (end > 0 && mark.test(text[end - 1])) end--;
  return text.slice(0, end);
}

export function dropTrailingMarks(text: string): string {
  return dropTrailing(text, TRAILING_MARK);
}

/** Cuts a text before the first fitting word after which no further line follows. */
export function cutLastLineAt(text: string, word: RegExp): string {
  const lineStart = Math.max(text.lastIndexOf('\n'), text.lastIndexOf('\r')) + 1;
  const index = text.slice(lineStart).search(word);
  return index < 0 ? text : text.slice(0, lineStart + index);
}
