// 同⟦航远⟧沟通, 带⟦航远⟧的人: the name model takes the verb or the preposition in front of a firm's short name for its first character,
// and then finds the longer text everywhere. Where the text calls the firm without that word as well, the word is none of the name.

import { isForcedFinding } from '#main/entities/matches/sure-finding.ts';
import { matchSurname } from '#main/entities/people/surnames.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { orgMatch } from '../named-by-text/named-organisations.ts';
import { asIntroduced, nameMatch } from '../named-by-text/named-people.ts';
import { ROLES } from '../named-by-text/person-roles.ts';

const LEAD =
  /^(?:[和与跟同向从由对给被让请带接去到找帮催叫陪把将]|联系|通知|协助|配合|帮助|支持|协调|催促|感谢|插上|等待|貌似|[我你您妳他她]们)(?=[\u4e00-\u9fa5]{2})/;
/** No name begins so, however seldom the text calls the firm without it: 主要因报告期子公司航远物流有限公司 */
const SURE_LEAD =
  /^(?:秉[承持]|遵照|依照|(?:主要(?:因|系(?!统)|由于)|报告期(?:内(?!蒙))?|上年同期|公司下属|子公司)(?:报告期|上年同期|公司|下属|子公司|取得|[联合]营企业)*)(?=[\u4e00-\u9fa5]{4})/;
/** 举报人沈兰与青禾精密产业有限公司: two parties, of which the model makes one */
const PERSON_AND_FIRM = new RegExp(
  `^(?<role>举报人|投诉人|${ROLES.join('|')})(?<name>[\\u4e00-\\u9fa5]{2,3})[与和及](?=.{4,}(?:公司|集团|事务所|医院|学校|大学|银行)$)`,
);
/** 航远侧, 航远那边: who of two sides is meant */
const SIDE = /(?<=[\u4e00-\u9fa5]{2})(?:侧|[这那]边)$/;

export const withoutSureLead = (name: string): string => name.replace(SURE_LEAD, '');

/** Short names without the words that lead to them. */
export function withoutLeads(text: string, matches: readonly PIIMatch[]): PIIMatch[] {
  const places = new Map<string, number>();
  for (const { type, original } of matches)
    if (type === 'org_name') places.set(original, (places.get(original) ?? 0) + 1);
  return matches.flatMap((match) => {
    const { type, original, position, confidence, meta } = match;
    // Its box in a picture would stay as it is.
    if (type !== 'org_name' || isForcedFinding(match) || meta?.visualTable) return match;
    const both = PERSON_AND_FIRM.exec(original);
    const { role = '', name = '' } = both?.groups ?? {};
    if (both && matchSurname(name, 'full') && text.startsWith(original, position.start)) {
      const start = position.start + role.length;
      return [
        asIntroduced(nameMatch(text, { start, end: start + name.length }, confidence, 'nickname')),
        orgMatch(text, { ...position, start: position.start + both[0].length }, confidence, meta),
      ];
    }
    const sureLead = SURE_LEAD.exec(original)?.[0].length ?? 0;
    const lead = LEAD.exec(original)?.[0].length ?? sureLead;
    const side = SIDE.exec(original)?.[0].length ?? 0;
    if (lead + side === 0 || !text.startsWith(original, position.start)) return match;
    // 和信 is a name as well, and 同方: the shorter text has to be the usual one.
    const isUsual = (name: string) => (places.get(name) ?? 0) >= 2 * (places.get(original) ?? 0);
    const [start, end] = [position.start + lead, position.end - side];
    const isFound = [original.slice(lead), original.slice(lead, original.length - side)].some(isUsual);
    return isFound || sureLead > 0 ? orgMatch(text, { start, end }, confidence, meta) : match;
  });
}
