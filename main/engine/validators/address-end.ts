// What still belongs to an address behind the place where a rule or the model stopped, and what it took along too much.

import { wordsOf } from '#main/entities/dictionary.ts';
import { isPlausibleShortName } from '#main/entities/people/surnames.ts';
import type { TextSpan } from '#shared/entities/pii-match.ts';
import { REGION_NAMES } from '#shared/entities/region-names.ts';
import { isFunctionWord } from './name-span.ts';

const SHORTEST = 5;

// 8号的房屋, 四川省眉山市，公民身份号码
const TAIL =
  /(?:的[\u4e00-\u9fa5]{0,3}|[，,、；;。](?!\d{1,4}(?:单元|[房幢户])$)[^路街巷弄号室楼层栋座村组]{0,4})$/;

// 青州市云岭县暑期, 青州市云岭县支教暑期社会: what somebody did there in the holidays
const HOLIDAY =
  /(?<=[省市区县旗镇乡村])(?:(?!村(?!官)|[省市区县旗镇乡])[\u4e00-\u9fa5]){0,10}(?:暑[期假]?|寒假?)(?:社会|实践|团队?)*$/;

// 二期 + 7F, 3层 + 305-07
const DOOR =
  /^(?:[A-Za-z]?\d{1,5}(?:[-－][A-Za-z\d]{1,6}){0,3}[A-Za-z]?(?!\d|[-－]\d)|[A-Za-z](?=[\s，,。；;、）)]|$))(?:号|室|房|层|楼|栋|幢|座|单元|铺)?/;
/**
 * 1203室 + 62345678: nothing else hides a telephone without its area code that is written right behind the door. Of
 * 0536-62345678 the model may have taken the beginning along. In 9层 + 9050536-62345678 nobody knows where the door ends.
 */
const GLUED_NUMBER =
  /^(?:[-－]\d{7,8}|\d{1,4}0\d{2,3}[-－]\d{7,8}|(?!1[3-9]\d{9}(?!\d)|0\d{9,11}(?!\d)|\d{17}[\dXx])\d{6,20})(?![\dA-Za-z])/;
/** 8号院 + （云帆广场-东区）2号楼B座5层 */
const NOTE_AND_ROOMS =
  /^[（(][^（()）\n]{2,20}[）)](?:[A-Za-z\d]{1,5}(?:号楼|单元|[栋幢座层楼号室])){1,6}(?:\d{3,6}(?!\d))?/;
const PLACE_AT_DOOR =
  /^(?:交汇处|交叉口|交界处|路口|居委会|村委会|村民委员会|对面|附近|旁边?|门口|院内|项目部|工地|营业厅|门店)+/;
// 中山路181号\n16栋2单元402室: a wrapped line
const NEXT_LINE = /^\r?\n(?:\d{1,5}(?:号楼|号院|栋|幢|单元|室|号|层)){1,5}/;
/** 12楼1201-1203 + 、1207-1209房, 17层01、02 + 、08单元 */
const MORE_ROOMS = /^(?:[、,，]\d{2,4}(?:[-－]\d{2,4})?){1,12}(?:[室房]|单元)/;
// 鲁迅中路237号老台门三进院, 海宁路8号听雨斋（邮编
const NAMED_HOUSE =
  /^(?![开经从用租作内里购出转过])[\u4e00-\u9fa5]{1,7}(?:院|楼|厅|馆|店|铺|室|场|城|园|门|大厦|中心|[斋阁轩苑堂塔寓])(?=[，。；、\s（()）]|$)/;
// 安徽省淮南市 + 凤台县, but not 淮南市 + 凤台县人民法院
const DISTRICT =
  /^(?![各全辖])[\u4e00-\u9fa5]{1,4}?[区县旗](?![域内外级]|[\u4e00-\u9fa5]{0,8}(?:[局院委所队厂站]|政府|公司|中心))/;
const REACH = 24;
const LONGEST_WORD = 6;

export function settleAddressEnd(text: string, { start, end }: TextSpan): number {
  const found = text.slice(start, end);
  const rooms = /\d{2}$/.test(found) ? MORE_ROOMS.exec(text.slice(end, end + REACH)) : null;
  if (rooms) return end + rooms[0].length;
  const tail = (TAIL.exec(found) ?? HOLIDAY.exec(found))?.[0].length ?? 0;
  if (tail > 0) return end - start - tail < SHORTEST ? end : end - tail;
  const noted = /[\d号院路]$/.test(found) ? NOTE_AND_ROOMS.exec(text.slice(end, end + 2 * REACH)) : null;
  if (noted) return end + noted[0].length;
  const cut = districtBehind(text, end) || lastCharacter(text, end) || cutWordRest(text, end);
  const rest = text.slice(end + cut, end + cut + REACH);
  const wrapped = NEXT_LINE.exec(rest);
  if (wrapped) return end + cut + wrapped[0].length;
  const glued = /[\d号室层楼栋幢座元]/.test(text.charAt(end - 1)) ? GLUED_NUMBER.exec(rest) : null;
  if (glued) return end + cut + glued[0].length;
  const door = /[\u4e00-\u9fa5\d]/.test(text.charAt(end - 1)) ? (DOOR.exec(rest)?.[0].length ?? 0) : 0;
  const place =
    PLACE_AT_DOOR.exec(rest.slice(door)) ?? (hasDoor(text, start, end) && namedHouse(rest.slice(door)));
  return end + cut + door + (place ? place[0].length : 0);
}

function hasDoor(text: string, start: number, end: number): boolean {
  return /\d(?:号|弄|巷)$/.test(text.slice(start, end));
}

/** 听雨斋, but not 沈雨轩, who gets the parcel there */
function namedHouse(rest: string): RegExpExecArray | null {
  const house = NAMED_HOUSE.exec(rest);
  return house && /[斋阁轩苑堂塔寓]$/.test(house[0]) && isPlausibleShortName(house[0]) ? null : house;
}

/** 安徽省淮南市凤 + 台县: the model may stop within the district's name as well. */
const BEGUN_DISTRICT = /(?<=[省市州盟])(?:(?![省市州盟区县旗镇乡村路街内外的])[\u4e00-\u9fa5]){0,3}$/;

function districtBehind(text: string, end: number): number {
  const begun = BEGUN_DISTRICT.exec(text.slice(Math.max(0, end - 4), end))?.[0].length;
  if (begun === undefined) return 0;
  const district = DISTRICT.exec(text.slice(end - begun, end + REACH))?.[0].length ?? 0;
  return Math.max(0, district - begun);
}

/** 巴彦胡舒嘎 + 查: the model likes to stop one character before the end, but not behind a door. */
function lastCharacter(text: string, end: number): number {
  if (/\d[号室层楼栋幢座]$/.test(text.slice(end - 2, end)) && !/[院房室楼栋幢座铺]/.test(text.charAt(end)))
    return 0;
  return /^(?![时后前第]|甲[、，]乙)[\u4e00-\u9fa5](?![\u4e00-\u9fa5])/.test(text.slice(end, end + 2)) &&
    !isFunctionWord(text, end)
    ? 1
    : 0;
}

/** How much of a region's name stands behind the place that cuts it. */
function restOf(region: string, text: string, end: number): number {
  const reach = region.length - 1;
  const at = text.slice(Math.max(0, end - reach), end + reach).indexOf(region);
  if (at < 0) return 0;
  const last = Math.max(0, end - reach) + at + region.length;
  return last - end + (text[last] === '市' ? 1 : 0);
}

/** 果品市 + 场: the rest of the word that the end cuts in two. */
function cutWordRest(text: string, end: number): number {
  if (!/[\u4e00-\u9fa5]{2}/.test(text.slice(end - 1, end + 1))) return 0;
  const from = Math.max(0, end - LONGEST_WORD);
  const cut = wordsOf(text.slice(from, end + LONGEST_WORD)).find(
    ({ word, index }) => from + index < end && from + index + word.length > end,
  );
  const rest = cut ? from + cut.index + cut.word.length - end : 0;
  // 河南省三 + 门峡
  return Math.max(rest, ...REGION_NAMES.map((name) => restOf(name, text, end)));
}
