// ⟦桂花巷⟧小学, ⟦杭州市学军⟧路中学: a school that is called after its road. The model and the address rules read the road alone, and the rest
// tells which school it is.

import { isForcedFinding } from '#main/entities/matches/sure-finding.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { orgMatch } from './named-organisations.ts';

const ROAD = '[路街巷弄道]';
/** But not the pupil of 学军路小学生 */
const SCHOOL =
  '(?:第[一二三四五六七八九十]{1,2}|实验|中心)?(?:[中小]学|初中|高中|幼儿园|(?:高等|中等)?(?:职业|专科)(?:技术)?学[院校])(?!生)';
const REST = new RegExp(`(?:(?<=..${ROAD})|(?<=[\\u4e00-\\u9fa5]{2})${ROAD})${SCHOOL}`, 'y');
const CONFIDENCE = 0.9;

export function withWholeSchools(text: string, matches: readonly PIIMatch[]): PIIMatch[] {
  return matches.map((match) => {
    const { type, position, confidence } = match;
    if ((type !== 'address' && type !== 'org_name') || isForcedFinding(match)) return match;
    REST.lastIndex = position.end;
    const rest = REST.exec(text)?.[0];
    if (!rest) return match;
    const span = { start: position.start, end: position.end + rest.length };
    return orgMatch(text, span, Math.max(confidence, CONFIDENCE), { source: 'role_line_org' });
  });
}
