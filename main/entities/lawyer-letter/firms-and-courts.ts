import { addApart, type LetterFinding } from './letter-finding.ts';

/** 星河（青禾）律师事务所 */
const LAW_FIRM = /[一-龥（）()]{2,30}律师事务所/g;
const LETTERHEAD_LENGTH = 100;

/** 青禾市人民法院： */
const ADDRESSED_COURT = /([一-龥]{2,20}人民法院)\s*[：:]/g;
const FILE_NUMBER_WORDS = /律字第|律函字第|晋存律|粤深律/;
/** 律函字第12号 青禾市人民法院 */
const COURT_BEHIND_NUMBER = /律函字第[\s\d]*号\s*([一-龥]{2,15}人民法院)/g;
const COURT_IN_ITS_LINE = /^([一-龥]{3,15}人民法院)(?=[\s：:]|$)/gm;
const ANY_COURT = /([一-龥]{2,15}人民法院)/g;
const PREPOSITION = /^[由向在到从自至经往去来]/;

export function findLawFirms(text: string): LetterFinding[] {
  return [...text.matchAll(LAW_FIRM)].map(({ 0: firm, index }) => ({
    type: 'org_name',
    pattern: 'law_firm_name',
    confidence: 0.92,
    start: index,
    end: index + firm.length,
    // A name in the letterhead is set so large that its mask has to reach higher.
    meta: { verticalOffset: index < LETTERHEAD_LENGTH ? -3 : 0 },
  }));
}

export function findCourts(text: string): LetterFinding[] {
  const courtsBy = (pattern: string, confidence: number, expression: RegExp): LetterFinding[] =>
    [...text.matchAll(expression)].map(({ 0: found, 1: court = '', index }) => {
      const start = index + found.indexOf(court);
      return { type: 'org_name', pattern, confidence, start, end: start + court.length };
    });

  const addressed = courtsBy('court_name_with_colon', 0.92, ADDRESSED_COURT).filter(
    ({ start, end }) => !FILE_NUMBER_WORDS.test(text.slice(start, end)),
  );
  const courts = addApart(text, addressed, [
    ...courtsBy('court_name_after_file_number', 0.88, COURT_BEHIND_NUMBER),
    ...courtsBy('court_name_standalone', 0.85, COURT_IN_ITS_LINE),
  ]);
  if (courts.length > 0) return courts;
  return courtsBy('court_name_fallback', 0.8, ANY_COURT)
    .filter(({ start }) => !PREPOSITION.test(text.charAt(start)))
    .slice(0, 1);
}
