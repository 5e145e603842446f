// ⟦苕溪路10号⟧，⟦青禾仪器公司⟧师大办公楼509室: behind the firm at an address, or a comma, the way goes on to its door, which neither the rules
// nor the model take for a place any more.

import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { addressAt } from '../consistency/estates.ts';
import { withShownFindings } from '../consistency/whole-findings.ts';
import { placesOf } from '../text/span-index.ts';

const GAP = /^[\s，,、]{0,2}$/;
const ROOM = '\\d{3,4}室';
const FLOOR = '(?:\\d{1,2}|[一二三四五六七八九十]{1,3})[楼层](?![\\u4e00-\\u9fa5]?高|写字楼|厂房|楼房|别墅)';
/** But neither the 18层 that a house has nor the 3层 that somebody has bought */
const WAY =
  '(?:(?!(?:管理|售)[\\d一二三四五六七八九十]|出售|[共有在于至到由的为高主裙建租占购买及和与或签电话联系年月日])[\\u4e00-\\u9fa5A-Z]|\\d{1,3}(?=号[楼院]|[栋幢座]|单元)){0,10}?';
const BEHIND_FIRM = new RegExp(`^${WAY}(?:${FLOOR}(?:${ROOM})?|${ROOM})`);
const BEHIND_ADDRESS = new RegExp(
  `^[，,]\\s?(?:${WAY}${ROOM}|${WAY}(?:..[台院馆厦]|大学|中心|广场|公司|酒店)${FLOOR}(?:${ROOM})?)`,
);
const REACH = 24;

/** 住青州市海宁路⟧青禾学院，: behind this word the way goes on to the comma, whatever house stands at its end. */
const LIVES = /(?:^|[，,。；;\s现家])住(?:址|所地?)?[:：]?\s?在?$/;
const HOUSE_WHERE_HE_LIVES =
  /^(?:(?![与和及或在的至到由向并该了]|期间|就读|购买)[\u4e00-\u9fa5]\s?){1,14}(?:学|公司|(?<!法|法\s|检察|检察\s)院|[校厂矿园区楼舍苑庭城寓厦场店])(?=[，,。；;])/;

export function withRoomsBehind(text: string, matches: readonly PIIMatch[]): PIIMatch[] {
  const addresses = matches.filter(({ type }) => type === 'address');
  if (addresses.length === 0) return [...matches];
  const firms = new Map(
    matches.flatMap(({ type, position }) =>
      type === 'org_name' ? [[position.start, position.end] as const] : [],
    ),
  );
  const people = placesOf(matches.filter(({ type }) => type === 'name_cn'));
  const rooms = addresses.flatMap((address) => {
    const { end } = address.position;
    const firmAt = [0, 1, 2].find((gap) => firms.has(end + gap) && GAP.test(text.slice(end, end + gap)));
    const from = firmAt === undefined ? end : firms.get(end + firmAt)!;
    const pattern = firmAt === undefined ? BEHIND_ADDRESS : BEHIND_FIRM;
    const following = text.slice(from, from + REACH);
    const isHome = LIVES.test(text.slice(Math.max(0, address.position.start - 6), address.position.start));
    const way = ((isHome && HOUSE_WHERE_HE_LIVES.exec(following)) || pattern.exec(following))?.[0];
    if (!way) return [];
    const whole = { start: from + /^(?:[，,]\s?)?/.exec(way)![0].length, end: from + way.length };
    // 青禾公司⟦林舟⟧三楼
    const position = { ...whole, start: people.firstOverlapping(whole)?.end ?? whole.start };
    if (position.start >= position.end) return [];
    return addressAt(text.slice(position.start, position.end), position.start);
  });
  return withShownFindings(matches, rooms);
}
