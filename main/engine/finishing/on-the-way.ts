// 海桐大道⟦乘31路⟧, 到南山广场⟦转乘205路⟧: where one gets on or changes leads to nobody; where one gets off may.

import type { PIIMatch } from '#shared/entities/pii-match.ts';

const LINE = '(?:换|转|改)?乘坐?\\s?\\d{1,4}';
/** Neither 翠湖小区乘12路, where somebody may live, nor 海桐路15号乘12路 */
const GETS_ON = new RegExp(`^[\\u4e00-\\u9fa5]{2,8}(?:大道|[路街站]|公园|广场|机场)${LINE}路?$`);
const PUBLIC = /^[\u4e00-\u9fa5]{2,8}(?:大道|[路街站]|公园|广场|机场)$/;
const LINE_BEHIND = new RegExp(`^站?\\s?${LINE}\\s?[路号]`);
const CHANGES_BEHIND = /^站?\s?[换转改]乘(?!站)/;
/** 家住翠湖路乘12路, 公司在南山广场转乘205路 */
const STAYS_BEFORE = /(?:住|[家址店厂]|公司|单位|学校|位于|坐落)[在于是为]?[：:]?\s?$/;

export function isStopOnWay({ type, original, position: { start, end } }: PIIMatch, text: string): boolean {
  if (type !== 'address') return false;
  if (STAYS_BEFORE.test(text.slice(Math.max(0, start - 6), start))) return false;
  const behind = text.slice(end, end + 12);
  if (GETS_ON.test(original)) return true;
  return PUBLIC.test(original) && (CHANGES_BEHIND.test(behind) || LINE_BEHIND.test(behind));
}
