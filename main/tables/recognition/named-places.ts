// 广兴花园 under 项目名称 and 青禾记面馆门店 under 渠道 tell where somebody lives and shops. 老旧小区 and 大型超市 are a kind of
// place, and made of words only.
import { wordsOf } from '#main/entities/dictionary.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { CITY_NAMES, PROVINCE_NAMES } from '#shared/entities/region-names.ts';
import { SHOP_KINDS } from './goods-columns.ts';
import { GOODS, NOTHING } from './header-fields.ts';
import type { RecognitionSpan } from './recognition-text.ts';
import { tableMatch } from './table-match.ts';

/** 广兴花园二期 */
const RESIDENCE =
  /^\s*(\p{Script=Han}{2,10}?)(?:花园|家园|小区|公寓|公馆|新邨|大厦|广场|山庄|新村|豪庭|华庭|雅苑|[苑邸])(?=\s*(?:$|[（(\d一二三四五六七八九十]))/u;
/** 青禾健身房柳桥店 */
const BRANCH = '(?:[房馆院吧]|中心|会所|超市|餐厅|酒楼)';
const SHOP = new RegExp(
  `^\\s*(\\p{Script=Han}{2,12}?)(?:(?:${SHOP_KINDS})(?:\\d{1,3}号店?)?|(?<=..${BRANCH}.{1,4})店)\\s*$`,
  'u',
);
/** Under 运输方式 as well: it tells as much as under 快递公司. */
const COURIER = /^\s*(\p{Script=Han}{2,4})(?:速运|快[递运]|速递)\s*$/u;
const REGIONS = [...PROVINCE_NAMES, ...CITY_NAMES];
const ANY_COURIER =
  /^(?:普通|一般|其他|国[内际]|同城|上门|自[寄取提]|顾客|客户|买家|卖家|商家|公司|市内|航空|铁路|[空陆海][运派]|经济|标准|加急|[收发寄取送拿退拆签]|到付|未知|平台|指定)/;
/** 三楼餐厅, 各大超市, 线下门店 */
const GENERAL = /^(?:[一二三四五六七八九十各每某本该自]|第.方|线[上下])/;

export function isNamed(front: string): boolean {
  if (GENERAL.test(front)) return false;
  return (
    wordsOf(front).some(({ word }) => word.length === 1) || REGIONS.some((name) => front.startsWith(name))
  );
}

/** Of a whole cell, whose column says nothing more. */
export function namedPlaceIn({ field, value, start, target, isUnderHeader }: RecognitionSpan): PIIMatch[] {
  if (target !== 'value' || !isUnderHeader) return [];
  const courier = COURIER.exec(value);
  if (courier && !ANY_COURIER.test(courier[1])) return [placeIn(value, start, courier[0], 'org_name')];
  const isAddress = field === '联系地址';
  const [pattern, type] =
    isAddress || field === GOODS || !field
      ? ([RESIDENCE, 'address'] as const)
      : ([SHOP, 'org_name'] as const);
  if (type === 'org_name' && field !== NOTHING && field !== '机构名称') return [];
  const found = pattern.exec(value);
  if (!found || !(isAddress || isNamed(found[1]))) return [];
  return [placeIn(value, start, found[0], type)];
}

function placeIn(value: string, start: number, found: string, type: string): PIIMatch {
  const original = found.trim();
  const from = start + value.indexOf(original);
  const position = { start: from, end: from + original.length };
  return tableMatch(type, original, position);
}
