// 联系了航远的同事, 从航远那边借用: the name model finds the short name of a partner at one place of a report and isn't sure of it.
// Where the text speaks of his people, he is one, and his name is hidden everywhere.

import { isDictionaryWord } from '#main/entities/dictionary.ts';
import { findPatternMatches } from '#main/entities/literal-finder.ts';
import { isPlausibleShortName } from '#main/entities/people/surnames.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { isModelMatch } from '../named-by-text/model-match.ts';
import { orgMatch } from '../named-by-text/named-organisations.ts';
import { SpanIndex } from '../text/span-index.ts';
import { isWholeWord } from './firm-short-names.ts';

const SHORT_NAME = /^[\u4e00-\u9fa5]{2,4}$/;
/** Not 质检人员 nor 测试工程师, whose work is meant. */
const STAFF_BEHIND = /^(?:的(?:同事|工程师|客服|售后)|那边)/;
const FEWEST_PLACES = 2;
const CONFIDENCE = 0.88;

export function findFirmsByStaff(text: string, matches: readonly PIIMatch[]): PIIMatch[] {
  const guesses = matches.filter(
    (match) => match.type === 'org_name' && isModelMatch(match) && SHORT_NAME.test(match.original),
  );
  const names = new Set(guesses.map(({ original }) => original));
  const speaksOfStaff = ({ end }: TextSpan) => STAFF_BEHIND.test(text.slice(end, end + 6));
  const taken = new SpanIndex();
  for (const { position } of matches) taken.add(position, position);
  return [...findPatternMatches(text, [...names])].flatMap(([name, places]) => {
    if (isDictionaryWord(name) || isPlausibleShortName(name)) return [];
    const whole = places.filter((place) => isWholeWord(text, place));
    if (whole.filter(speaksOfStaff).length < FEWEST_PLACES) return [];
    return whole
      .filter((place) => !taken.overlaps(place))
      .map((place) => orgMatch(text, place, CONFIDENCE, { source: 'org_short_form' }));
  });
}
