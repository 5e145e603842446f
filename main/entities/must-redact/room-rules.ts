import { isRoomNumber, ROOM_LABEL } from '../fields/room-numbers.ts';
import type { MustRedactRule } from './findings.ts';

const ROOM_PATTERNS = [
  // 房号：5-2203, 门牌号为3栋1102室, but not 门牌号2023年更换
  new RegExp(
    `${ROOM_LABEL}[:：为是]{0,2}[ \\u3000]{0,4}(?<room>[A-Za-z]?[\\d０-９][A-Za-z\\d０-９#栋幢座号楼层单元室房－—-]{1,18}(?<![－—-]|(?<!单)元))(?![\\dA-Za-z０-９年月日元间套户个])`,
    'dg',
  ),
  // 5-2203室
  /(?<![\dA-Za-z.－—-])(?<room>[A-Za-z]?\d{1,3}(?:[－—-]\d{1,2})?[－—-]\d{3,4}室)(?![内外])/dg,
  // 修缮82号5楼之一, of which neighbours know the street, but not 5月12号3楼停水
  /(?<![\dA-Za-z.－—-]|第|编号|月\s?)(?<room>\d{1,4}号\d{1,2}楼(?:之[\d一二三四五六七八九十]{1,2})?)(?![\dA-Za-z])/dg,
  // 住8-602，
  /(?<=住在?|家在|业主|[我他她你]家)(?<room>\d{1,2}(?:[－—-]\d{1,2})?[－—-]\d{3,4})(?![\d.－—-]|[年月日天元号平米㎡])/dg,
  // 业主常乐（7-2-1203）, but not 图号（7-2-1203）
  /(?<=[\u4e00-\u9fa5][（(])(?<![图表号款条节章项目见][（(])(?<room>\d{1,2}[－—-]\d{1,2}[－—-](?!\d{1,2}00)\d{3,4})(?=[）)])/dg,
  // 入住1609房
  /(?<=入住|住在?)[ \u3000]?(?<room>(?!\d{1,2}00)\d{3,4} ?(?:号房|房))(?![屋产租款间源客])/dg,
  // 楼下1602的水阿姨, but not 楼下3000家企业
  /(?<=楼[上下]|隔壁|对门)[ \u3000]?(?<room>(?!\d{1,2}00)\d{3,4})(?=[ \u3000]?(?:的|住户|业主|家))/dg,
  // 同一单元1804室, 住601室
  /(?<=[同一本该]单元|住在?|承租|业主|邻居)(?<room>\d{3,4}室)/dg,
];

/** In the middle of a sentence only the label or the form of such a number says what it is. */
export const findRooms: MustRedactRule = (text, findings) => {
  for (const { indices } of ROOM_PATTERNS.flatMap((pattern) => [...text.matchAll(pattern)])) {
    const [start, end] = indices!.groups!.room!;
    const original = text.slice(start, end);
    if (!isRoomNumber(original)) continue;
    findings.add({
      rule: 'room_number',
      ruleId: 'address',
      type: 'address',
      original,
      start,
      confidence: 0.9,
    });
  }
};
