// Where somebody was picked up and set down on the statement of a ride: mostly a home and an office, by names of estates and
// gates that no rule for addresses knows. 云湖湾-西门 stands between the city and the distance, and that tells what it is.

import type { MustRedactRule } from './findings.ts';

/** 起点 终点 over the columns; most texts have none. */
const HEADING = /起点[ \t|]{0,8}终点|(?:起点|出发地|上车地点)\s?[:：]/;
/** 02-05 08:41周二 青州市 云湖湾-西门 海宁路12号 5.7 18.40; an app of maps leaves the distance out. */
const ROW =
  /\d{1,2}:\d{2}\s?(?:周[一二三四五六日天])?\s?[\u4e00-\u9fa5]{2,7}?(?:[市州盟县]|地区)\s?(?<places>[^\n]{2,160}?(?:\n(?!\s?\d{1,3}\s?[\u4e00-\u9fa5])[^\n]{1,80}?)??)(?=\s\d{1,4}(?:\.\d{1,2})?(?:\s\d{1,5}\.\d{1,2})?\s*(?:\n|$))/dg;
/** 起点：海宁路云湖湾西南 终点：青禾科技园 */
const FIELD =
  /(?:起点|终点|出发地|到达地|目的地|[上下]车地点)\s?[:：]\s?(?<places>[\u4e00-\u9fa5][^\s，,。；;：:]{2,40}?)(?=[\s，,。；;]|起点|终点|到达地|目的地|$)/dg;
/** The two places of a row, with blanks between them */
const PLACE = /\S{2,}/g;

export const findPlacesOfRides: MustRedactRule = (text, findings) => {
  if (!HEADING.test(text)) return;
  for (const { indices } of [ROW, FIELD].flatMap((pattern) => [...text.matchAll(pattern)])) {
    const [from, to] = indices!.groups!.places!;
    for (const { 0: original, index } of text.slice(from, to).matchAll(PLACE)) {
      if (!/[\u4e00-\u9fa5]/.test(original) || /之日|日起|届满/.test(original)) continue;
      const finding = { rule: 'address_of_ride', ruleId: 'address', type: 'address', confidence: 0.95 };
      findings.add({ ...finding, original, start: from + index });
    }
  }
};
