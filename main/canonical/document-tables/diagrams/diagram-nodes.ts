// What the boxes of an ownership diagram can say: whom they name, a share, or neither.

import { TRADES_ONLY } from '#main/engine/names/bounds/org-name-start.ts';
import { NameDetector } from '#main/engine/validators/person-name.ts';
import { BlacklistManager } from '#main/entities/word-lists.ts';
import { words } from '#main/entities/word-matching.ts';
import { hasOrgSuffix } from '#shared/entities/org-suffix.ts';
import { bottomOf, centreXOf } from '#shared/geometry/box-math.ts';
import type { LayoutToken } from '../layout/layout-tokens.ts';

/** A token, or several joined into one, with its text without white space. */
export interface DiagramNode {
  token: LayoutToken;
  text: string;
}

const OWNERSHIP_TITLE = /股权结构|股东结构|控制关系|组织架构|组织结构|实际控制人|产权关系|出资关系/;
// 三、历史沿革, but not 3.5
const NUMBERED_HEADING = /^(?:\d+|[一二三四五六七八九十]+)[、.．]\D/;

export const isOwnershipChartTitle = (text: string): boolean => OWNERSHIP_TITLE.test(text);
export const isPercentText = (text: string): boolean => /^-?\d+(?:\.\d+)?%$/.test(text);
export const isNumberedHeading = (text: string): boolean => NUMBERED_HEADING.test(text);

const ORG_NAME_ENDING_PATTERN =
  /(?:公司|集团|银行|证券|基金|事务所|中心|委员会|合伙企业|研究院|大学|医院|政府|局|院)$/;

const SHORTEST_ORG = 4;

const SHAREHOLDER_TABLE_WORDS: ReadonlySet<string> = new Set(
  words(`
    合计 总计 其他 其中 自然人 法人 股东 股东名称 控股股东 实际控制人 一致行动人 社会公众股东 公众股东 持股比例 持股数量
  `),
);

const ABOVE_BOTTOM = 12;
const BELOW_BOTTOM = 95;
const MIN_CENTRE_DISTANCE = 46;

/** A short name is only believed with a share below it: short words stand everywhere on a page. */
export function classifyRelationDiagramNode(
  { token, text }: DiagramNode,
  percentages: readonly DiagramNode[],
): 'org_name' | 'name_cn' | undefined {
  if (hasOrgSuffix(text) || (text.length >= SHORTEST_ORG && ORG_NAME_ENDING_PATTERN.test(text))) {
    return 'org_name';
  }
  if (!/^[\u3400-\u9fff·]{2,4}$/.test(text) || BlacklistManager.getInstance().isNameBlacklistedStrict(text)) {
    return undefined;
  }
  const isBelieved = () => percentages.some((percentage) => standsJustBelow(percentage.token, token));
  // 高测股份 has the surname and the length of a person.
  if (text.length === SHORTEST_ORG && TRADES_ONLY.test(text.slice(-2)))
    return isBelieved() ? 'org_name' : undefined;
  if (!NameDetector.isValidPersonName(text) && (text.length > 3 || SHAREHOLDER_TABLE_WORDS.has(text))) {
    return undefined;
  }
  return isBelieved() ? 'name_cn' : undefined;
}

function standsJustBelow({ bbox: share }: LayoutToken, { bbox: name }: LayoutToken): boolean {
  const distance = share.y - bottomOf(name);
  const reach = Math.max(MIN_CENTRE_DISTANCE, 0.8 * name.width, 1.5 * share.width);
  return (
    distance >= -ABOVE_BOTTOM &&
    distance <= BELOW_BOTTOM &&
    Math.abs(centreXOf(share) - centreXOf(name)) <= reach
  );
}
