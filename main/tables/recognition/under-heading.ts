// 池塘2031-1 under 班级, 晨光计划 07:00-08:30 under 班次 and 7-0815 under 箱号 look like a person, a firm and a certificate.
// What stands over their column says what they are.
import { isDictionaryWord, wordsOf } from '#main/entities/dictionary.ts';
import { isWrongInField } from '#main/entities/fields/field-values.ts';
import { isListedWord } from '#main/entities/fields/listed-words.ts';
import { WELL_KNOWN_ORG_NAMES } from '#main/entities/organisations/org-lists.ts';
import { hasOrgSuffix } from '#shared/entities/org-suffix.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { NOTHING } from './header-fields.ts';
import { hasOtherSurname } from './other-surnames.ts';
import type { RecognitionSpan } from './recognition-text.ts';

/** 行政班级, 专业年级; but not 早班, under which stands who works then, nor 就业方向 */
const OF_STUDIES = /(?:专业|班级|行政班|教学班|年级|学科|(?:^|专业|研究|培养|学习)方向)(?:名称)?$/;
/** Of 喻理2031-1 and 喻理203班; but 钮静班 may be called after its teacher. */
const YEAR_AND_CLASS = /^\s*\d{2,4}(?:-\d{1,2}|[（(]\d{1,2}[）)])?级?班?\s*$/;
const CLASS = /^班\s*$/;
const OF_SHIFTS = /(?:班[次制]|排班|时段)(?:名称)?$/;
/** 论文题目, 选题, 课题名称: they speak of Silent Memory and of history, and of a firm by more than a word. */
const OF_TITLES = /(?:[选课论]题|题目|论文)(?:名称)?$/;
/** The 安妮 of 论《安妮的花园》中的意象; but a whole title in such marks, a film 《我的外婆陈桂兰》 and a case speak of somebody. */
const IN_WORK = /(?:^|[^分])[论析评]《[^》]*$/;
const OF_CASE = /^[^》]*(?:案|诉)/;
/** 飞翔 under 团队名称; but a team may be called after 高峰, whom the list names. */
const OF_TEAMS = /(?:团队|队伍|战队|参赛队|小组)名称?$/;
const LATIN = /^[A-Za-z][A-Za-z' -]*$/;
/** The Impact of Silent Memory on Time */
const IN_ENGLISH = /(?<![A-Za-z'-])(?:[A-Za-z'-]+[ ,:]+){3}[A-Za-z]/;
const OF_FIRM_IN_ENGLISH =
  /\b(?:Inc|Ltd|Limited|Co|Corp|Company|Group|Bank|LLC|Holdings?|Technologies|Motors?|Airlines?)\b/i;
const OF_BOXES = /箱号$/;
/** 7, 7-0815: the number of a box and the day on which it was packed; but not TEMU1234567 */
const NUMBER_OF_BOX = /^\s*\d{1,4}(?:-\d{1,4})?\s*$/;

export function isWrongUnderHeading({ heading, value, start }: RecognitionSpan, match: PIIMatch): boolean {
  if (!heading) return false;
  const { type, position } = match;
  const original = match.original.trim();
  if (isListedWord(heading, value, match)) return true;
  const isInWork = () =>
    type === 'name_cn' &&
    IN_WORK.test(value.slice(0, position.start - start)) &&
    !OF_CASE.test(value.slice(position.end - start));
  if (OF_TITLES.test(heading) && (isWordOfTitle(value, type, original) || isInWork())) return true;
  if (type === 'name_cn' && OF_TEAMS.test(heading) && !LATIN.test(original) && isDictionaryWord(original))
    return true;
  if (type === 'cert_no') return OF_BOXES.test(heading) && NUMBER_OF_BOX.test(value);
  if (type === 'org_name')
    return (OF_STUDIES.test(heading) || OF_SHIFTS.test(heading)) && !hasOrgSuffix(original);
  if (type !== 'name_cn' || !OF_STUDIES.test(heading)) return false;
  const rest = value.slice(position.end - start);
  if (original.length === 2 && YEAR_AND_CLASS.test(rest)) return true;
  return !CLASS.test(rest) && !hasOtherSurname(original) && isWrongInField(NOTHING, { type, original });
}

function isWordOfTitle(title: string, type: string, found: string): boolean {
  if (type === 'name_cn') return !LATIN.test(found) && isDictionaryWord(found);
  if (type !== 'org_name' || hasOrgSuffix(found)) return false;
  if (LATIN.test(found)) return IN_ENGLISH.test(title) && !OF_FIRM_IN_ENGLISH.test(found);
  if (WELL_KNOWN_ORG_NAMES.has(found)) return false;
  const words = wordsOf(found);
  return words.length > 1 && words.every(({ word }) => word.length > 1) && !/业$/.test(found);
}
