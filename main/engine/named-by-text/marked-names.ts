// 王某某(甲), 李某（大）: a judgment that hides its people tells two of one surname apart by what stands in brackets.

import { matchSurname } from '#main/entities/people/surnames.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { asIntroduced, CONFIDENCE, nameMatch } from './named-people.ts';

const MARKED_NAME = /[\u4e00-\u9fa5]某{1,2}\s?[(（][甲乙丙丁戊己庚辛大小\d]{1,2}[)）]/g;

/** 欧 of 欧阳某某（甲） */
const startOf = (text: string, index: number): number =>
  matchSurname(text.slice(Math.max(0, index - 1), index + 1), 'full')?.length === 2 ? index - 1 : index;

export function findMarkedNames(text: string): PIIMatch[] {
  return [...text.matchAll(MARKED_NAME)].map(({ 0: name, index }) => {
    const span = { start: startOf(text, index), end: index + name.length };
    return asIntroduced(nameMatch(text, span, CONFIDENCE.bounded, 'role_line'));
  });
}
