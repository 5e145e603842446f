// 毛泽东思想, 青桥杯, 黎曼几何, 云边协同式: a theory, a contest or a technique whose name begins as somebody's does. The words behind it tell.

import { isIntroducedPerson } from '#main/entities/matches/sure-finding.ts';
import { matchSurname } from '#main/entities/people/surnames.ts';
import { words } from '#main/entities/word-matching.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { withoutSpace } from '#shared/without-space.ts';

const REACH = 12;
const STATESMEN: ReadonlySet<string> = new Set(words('毛泽东 邓小平 习近平 马克思 恩格斯 列宁 孙中山'));
/** Also where a narrow column or recognition breaks the line */
const THEORY = /^.?(?:思想|理论|主义|新时代|总书记|主席|同志)/;
/** 青桥杯大赛, but not 沈岚杯子 */
const CONTEST = /^杯(?![子中里盖垫具酒水])/;
/** 施密特正交化, 黎曼几何, 费马小⟧定理, but not 沈岚定理赔方案 */
const TERM =
  /^(?:定理(?![赔发解顺财疗由])|定律(?![师所])|几何(?!时)|正交化|方程[组式]|级数|不等式|效应|矩阵|滤波)/;
/** 沈岚几何老师, 沈岚架构师: what somebody teaches or builds */
const OCCUPATION = /^[\u4e00-\u9fa5]{2,8}?(?:老师|[师员])/;
/** Below this the model takes any two characters for a name. */
const LIKELY = 0.7;
const TECHNIQUE = /^(?:协同式|一体化|融合|耦合|(?:架构|算法|模型)(?!.{0,2}师))/;
/** 機台虎：A00123, 機台號 as recognition reads it */
const NUMBER_BEHIND = /^[：:][A-Z]{0,2}\d{3}/;

export function isNamesake(text: string, match: PIIMatch): boolean {
  const { original, position, meta } = match;
  // The next cell or line may begin with such a word as well.
  const directlyBehind = text.slice(position.end, position.end + REACH);
  const behind = withoutSpace(directlyBehind);
  if (STATESMEN.has(original)) return THEORY.test(behind);
  if (OCCUPATION.test(directlyBehind)) return false;
  if (CONTEST.test(directlyBehind) || TERM.test(directlyBehind)) return !isIntroducedPerson(match);
  if (/^\S{2,3}[虎號]$/.test(original) && matchSurname(original, 'full') === undefined)
    return NUMBER_BEHIND.test(behind);
  return original.length === 2 && (meta?.ner?.score ?? 1) < LIKELY && TECHNIQUE.test(directlyBehind);
}
