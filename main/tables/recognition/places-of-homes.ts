// 位置 may head shelves and seats. Beside 户型 and 租金 it says where the flats are that somebody looks at.
import type { SheetRegion } from '#shared/tables/workbook.ts';
import { headsOfColumns, NOTHING } from './header-fields.ts';

const PLACE = /^(?:大[致概]|所在)?(?:位置|地段)$/;
const OF_HOMES =
  /^(?:户型|房型|(?:房屋|建筑|使用)面积|(?:房屋|每?月)?(?:租金|房租)|房东.{0,4}|朝向|楼层|层数|看房.{0,3}|装修.{0,2})(?:[（(].*)?$/;
const FEWEST = 2;

export function addPlacesOfHomes(region: SheetRegion): void {
  const heads = headsOfColumns(region);
  const places = heads.filter(({ header }) => PLACE.test(header));
  if (places.length === 0 || heads.filter(({ header }) => OF_HOMES.test(header)).length < FEWEST) return;
  for (const { col } of places)
    if ((region.fields[col] ?? NOTHING) === NOTHING) region.fields[col] = '联系地址';
}
