// 跑步 骑行 under 爱好, 教授级高工 under 职称, 设计院院长 under 职务: of such words the name model takes one for somebody or a firm.

import { hasOrgSuffix } from '#shared/entities/org-suffix.ts';
import { isWrongInField } from './field-values.ts';

/** But below 主讲人/职称 and 导师及职称 stand the people as well. */
const HOLDS_WORDS = /^(?!.*(?:姓名|[人员师家]\s?[/／、及和与])).*(?:爱好|兴趣|特长|专长|职称|政治面貌)$/;
/** What somebody is may also say where and for whom: 北大教授, 李明的助理 */
const HOLDS_TITLES = /(?:职务|职位|岗位)$/;
const OF_TITLES = /^(?:高工|(?:勘[察测]|规划)?设计院)$/;

export const headsWords = (heading: string): boolean =>
  HOLDS_WORDS.test(heading) || HOLDS_TITLES.test(heading);

/** 师从安然、江河, 和高峰爬山: the cell speaks of somebody else, who may be called like a word. */
const OF_OTHERS = /师从|老师|(?:^|[\s、，,；;（(])曾?(?:[跟与为由给]|和(?![平声])|同(?!声))/;
const ENDS_ITEM = /(?:^|[\s、，,。；;/／和及（()）])$/;
const BEGINS_NEXT = /^(?:$|[\s、，,。；;/／和及（()）])/;

/** 骑行 in 跑步、骑行, whereas with 石磊 in 师从石磊 somebody is meant. */
const isItemOf = (text: string, original: string): boolean =>
  text
    .split(original)
    .some((behind, at, parts) => at > 0 && BEGINS_NEXT.test(behind) && ENDS_ITEM.test(parts[at - 1]));

/** Of what was found in the text of a cell below such a heading; 青禾大学 stays a school there, and 王建国 somebody. */
export function isListedWord(
  heading: string,
  text: string,
  match: { type: string; original: string },
): boolean {
  const { type, original } = match;
  if (HOLDS_TITLES.test(heading)) return OF_TITLES.test(original);
  if (!HOLDS_WORDS.test(heading) || OF_OTHERS.test(text)) return false;
  if (!(OF_TITLES.test(original) || isItemOf(text, original))) return false;
  const isShortFirm = type === 'org_name' && original.length < 4 && !hasOrgSuffix(original);
  return (type === 'name_cn' || isShortFirm) && isWrongInField('无', match);
}
