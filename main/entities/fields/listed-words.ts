// 跑步 骑行 under 爱好, 教授级高工 under 职称, 设计院院长 under 职务: of such words the name model takes one for somebody or a firm.

import { hasOrgSuffix } from '#shared/entities/org-suffix.ts';
import { isWrongInField } from './field-values.ts';

const HOLDS_WORDS = /(?:爱好|兴趣|特长|专长|职称|政治面貌)$/;
/** What somebody is may also say where and for whom: 北大教授, 李明的助理 */
const HOLDS_TITLES = /(?:职务|职位|岗位)$/;
const OF_TITLES = /^(?:高工|(?:勘[察测]|规划)?设计院)$/;

export const headsWords = (heading: string): boolean =>
  HOLDS_WORDS.test(heading) || HOLDS_TITLES.test(heading);

/** Of what was found below such a heading; 青禾大学 stays a school there, and 王建国 somebody. */
export function isListedWord(heading: string, match: { type: string; original: string }): boolean {
  const { type, original } = match;
  if (HOLDS_TITLES.test(heading)) return OF_TITLES.test(original);
  if (!HOLDS_WORDS.test(heading)) return false;
  const isShortFirm = type === 'org_name' && original.length < 4 && !hasOrgSuffix(original);
  return (type === 'name_cn' || isShortFirm) && isWrongInField('无', match);
}
