// 王某某(甲), 李某（大）: a judgment that hides its people tells two of one surname apart by what stands in brackets.
// 青州市沈某涉及三人: the name model takes it for the rest of the place.

import { matchSurname } from '#main/entities/people/surnames.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { asIntroduced, CONFIDENCE, nameMatch, SENTENCE_SURNAMES } from './named-people.ts';

const MARKED_NAME = /[\u4e00-\u9fa5]某{1,2}\s?[(（][甲乙丙丁戊己庚辛大小\d]{1,2}[)）]/g;
/** But neither 青州市沈某路, 青州市管某些 nor 青州市区某酒吧 */
const BEHIND_PLACE =
  /(?<=[\u4e00-\u9fa5]{2}[省市县区镇乡村])(?!(?<=市)区)(?<surname>[\u4e00-\u9fa5])某{1,2}(?![某些个種种一项天日次年月时地处位人家户区县市镇乡村街路巷道号楼栋小大中公商饭酒工农学医银集局院校厂店司所部门机场])/g;

/** 欧 of 欧阳某某（甲） */
const startOf = (text: string, index: number): number =>
  matchSurname(text.slice(Math.max(0, index - 1), index + 1), 'full')?.length === 2 ? index - 1 : index;

export function findMarkedNames(text: string): PIIMatch[] {
  const behindPlaces = [...text.matchAll(BEHIND_PLACE)].filter(({ groups }) => {
    const surname = groups!.surname!;
    return matchSurname(surname, 'full') === surname && !SENTENCE_SURNAMES.includes(surname);
  });
  return [...text.matchAll(MARKED_NAME), ...behindPlaces].map(({ 0: name, index }) => {
    const span = { start: startOf(text, index), end: index + name.length };
    return asIntroduced(nameMatch(text, span, CONFIDENCE.bounded, 'role_line'));
  });
}
