// 眼科丁, 内科 孟, 口腔吴，宋, 夜访皮肤孟，泌尿丁拜访: whoever visits doctors notes them by their departments.
import { isLoneSurname, matchSurname } from '#main/entities/people/surnames.ts';
import type { TextSpan } from '#shared/entities/pii-match.ts';

const VISIT = '(?:[早晨上午下晚夜日家协拜探陪随]访)';
const DEPARTMENT =
  '(?:\\p{Script=Han}{1,5}科|急诊|门诊|口腔|皮肤|五官|放射|检验|麻醉|中医|普外|肛肠|烧伤|泌尿|耳鼻喉|内分泌|库房|药[房库剂])';
/** Each says what it can: 夜访 | 皮肤 | 孟 | 拜访 */
const PART = new RegExp(
  `^(?<visit>${VISIT}?)(?<department>${DEPARTMENT}?)(?<doctor>(?:(?![师楼])\\p{Script=Han})?)(?<visited>${VISIT}?)$`,
  'u',
);
const BEGINS = new RegExp(`^\\s*${VISIT}?${DEPARTMENT}`, 'u');
const PARTS = /[^，,、；;\s]+/g;
const LONGEST = 40;
/** Where no visit is noted, the others are mostly words. */
const MORE_SURNAMES = '高夏林龙武毛曾';

/** Their places in a cell that says nothing else. */
export function doctorsIn(value: string): TextSpan[] {
  if (value.length > LONGEST || !BEGINS.test(value)) return [];
  const parts = [...value.matchAll(PARTS)].map(({ 0: part, index }) => ({
    index,
    groups: PART.exec(part)?.groups,
  }));
  const isOfVisit = parts.some(({ groups }) => groups?.visit || groups?.visited);
  const isDoctor = (text: string) =>
    matchSurname(text) === text || MORE_SURNAMES.includes(text) || (isOfVisit && isLoneSurname(text));
  if (!parts.every(({ groups }) => groups && (!groups.doctor || isDoctor(groups.doctor)))) return [];
  return parts.flatMap(({ index, groups }) => {
    const { visit = '', department = '', doctor = '' } = groups ?? {};
    const start = index + visit.length + department.length;
    return doctor ? [{ start, end: start + doctor.length }] : [];
  });
}
