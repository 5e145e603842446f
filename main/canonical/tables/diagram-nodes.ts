// What the boxes of an ownership diagram can say: whom they name, a share, or neither.
import { normalizeEntityIdentityText } from '../../../src/shared/entities/identity-text.ts';
import { NameDetector } from '../../engine/validators/person-name.ts';
import { BlacklistManager } from '../../entities/word-lists.ts';
import { endsWithAny, words } from '../../entities/word-matching.ts';
import { bottomOf, centreXOf } from './box-geometry.ts';
import type { LayoutToken } from './layout-tokens.ts';

/** A token, or several joined into one, with its text without white space. */
export interface DiagramNode {
  token: LayoutToken;
  text: string;
}

const OWNERSHIP_TITLE = /股权结构|股东结构|控制关系|组织架构|组织结构|实际控制人|产权关系|出资关系/;
// 三、历史沿革, but not 3.5
const NUMBERED_HEADING = /^(?:\d+|[一二三四五六七八九十]+)[、.．]\D/;

export const isOwnershipChartTitle = (text: string): boolean => OWNERSHIP_TITLE.test(text);
/**
 * The whole text must be the share: 51% and 33.5% pass, 约51% doesn't.
 */
export const isPercentText = (text: string): boolean => /^-?\d+(?:\.\d+)?%$/.test(text);
export const isNumberedHeading = (text: string): boolean => NUMBERED_HEADING.test(text);

/**
 * Wider than the suffix list, since a single 局 or 院 at the end is enough.
 */
export const ORG_NAME_ENDING_PATTERN =
  /(?:公司|集团|银行|证券|基金|事务所|中心|委员会|合伙企业|研究院|大学|医院|政府|局|院)$/;

const ORG_SUFFIXES = words(`
  公司 集团 有限合伙 合伙企业 人民政府 人民法院 人民检察院 律师事务所 法律服务所 会计师事务所 税务师事务所 仲裁委 委员会 管理局
  公安局 司法局 分局 派出所 公证处 交易所 商会 联合会 协会 中心 研究院 研究所 医院 大学 学院 学校 银行 支行 分行 信用社
`);
/**
 * The global flag lets one replace strip the quotes at both ends.
 */
const QUOTES_AROUND = /^["'“”‘’「『]+|["'“”‘’」』]+$/g;
const NOTE_AT_END = /\([^()]{1,12}\)$/; // 甲投资中心(有限合伙)
const SHORTEST_ORG = 4;

export function hasOrgSuffix(text: string): boolean {
  const name = normalizeEntityIdentityText(text).replace(QUOTES_AROUND, '');
  // Measured without quotes but with the note, so a bare suffix such as 公司 isn't a name.
  if (name.length < SHORTEST_ORG) return false;
  // The name is tried whole and then without its note, so 甲投资中心(有限合伙) passes by 中心.
  return endsWithAny(name, ORG_SUFFIXES) || endsWithAny(name.replace(NOTE_AT_END, ''), ORG_SUFFIXES);
}

export const SHAREHOLDER_TABLE_WORDS: ReadonlySet<string> = new Set(
  words(`
    合计 总计 其他 其中 自然人 法人 股东 股东名称 控股股东 实际控制人 一致行动人 社会公众股东 公众股东 持股比例 持股数量
  `),
);

const ABOVE_BOTTOM = 12;
const BELOW_BOTTOM = 95;
const MIN_CENTRE_DISTANCE = 46;

/** A person is only believed with a share below the name: short words stand everywhere on a page. */
export function classifyRelationDiagramNode(
  { token, text }: DiagramNode,
  percentages: readonly DiagramNode[],
): 'org_name' | 'name_cn' | undefined {
  // An organisation is recognised by its ending alone and needs no share nearby.
  if (hasOrgSuffix(text) || (text.length >= SHORTEST_ORG && ORG_NAME_ENDING_PATTERN.test(text))) {
    return 'org_name';
  }
  // Two to four Han characters or middle dots can be a person, unless the word is blacklisted.
  if (!/^[\u3400-\u9fff·]{2,4}$/.test(text) || BlacklistManager.getInstance().isNameBlacklistedStrict(text)) {
    return undefined;
  }
  // A text the validator rejects still goes on if it has at most three characters and isn't a
  // table word; one of four needs the validator.
  if (!NameDetector.isValidPersonName(text) && (text.length > 3 || SHAREHOLDER_TABLE_WORDS.has(text))) {
    return undefined;
  }
  return percentages.some((percentage) => standsJustBelow(percentage.token, token)) ? 'name_cn' : undefined;
}

/**
 * A name 60 wide whose bottom is at 120 and a share 30 wide that starts at 130 are 10 apart. The
 * reach is the largest of 46, 48 and 45, so their centres may differ by 48. The share may also
 * begin up to 12 above the bottom of the name.
 */
function standsJustBelow({ bbox: share }: LayoutToken, { bbox: name }: LayoutToken): boolean {
  const distance = share.y - bottomOf(name);
  const reach = Math.max(MIN_CENTRE_DISTANCE, 0.8 * name.width, 1.5 * share.width);
  return (
    distance >= -ABOVE_BOTTOM &&
    distance <= BELOW_BOTTOM &&
    Math.abs(centreXOf(share) - centreXOf(name)) <= reach
  );
}
