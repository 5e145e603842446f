// LIN Qing-he, Lin Q H and Q.H. Lin beside 林青禾: papers and letters call people by the sound of their characters, of which the model
// finds some pieces only. The surname and the first letters together tell that somebody of the document is meant.

import { initialsOfSyllables, isPinyinPlace } from '#main/entities/people/pinyin.ts';
import { initialsOf, spellingsOf } from '#main/entities/people/pinyin-initials.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { asIntroduced, CONFIDENCE, nameMatch } from '../named-by-text/named-people.ts';
import { withWholeFindings } from './whole-findings.ts';

const CHINESE_NAME = /^[\u4e00-\u9fa5]{2,3}$/;
const LATIN_WORD = /(?<![A-Za-z])(?:[A-Z][a-z]{1,6}|[A-Z]{2,7})(?![A-Za-z])/g;
const REACH = 24;
const GAP = '[ \\t]?\\r?\\n?';
/** Qing-he, QING HE, Q.-H., Q H; Qinghe, Q. */
const GIVEN = ['[A-Z][A-Za-z]*(?:\\.[ -]{0,2}|[ -])(?:[A-Z]\\.|[A-Za-z]+)', '(?:[A-Z][A-Za-z]+|[A-Z]\\.)'];
/** In LIN, Q. Lin the longer one counts first, on both sides of the surname. */
const FORMS = GIVEN.flatMap((given) => [
  { isBefore: false, form: new RegExp(`^(?:, ?|${GAP})(?<given>${given})(?![A-Za-z])`, 'd') },
  { isBefore: true, form: new RegExp(`(?<![A-Za-z.-])(?<given>${given})${GAP}$`, 'd') },
]);

/** For each surname in Latin letters the initials of those who bear it: lin → qh */
function spelledNamesOf(matches: readonly PIIMatch[]): Map<string, Set<string>> {
  const found = new Map<string, Set<string>>();
  for (const { type, original } of matches) {
    if (type !== 'name_cn' || !CHINESE_NAME.test(original)) continue;
    for (const surname of spellingsOf(original[0]))
      found.set(surname, (found.get(surname) ?? new Set()).add(initialsOf(original.slice(1))));
  }
  return found;
}

function isGivenName(written: string, people: ReadonlySet<string>): boolean {
  const letters = written.toLowerCase().replace(/[^a-z]/g, '');
  if (written.length === 2 && written.endsWith('.'))
    return [...people].some((initials) => initials.startsWith(letters));
  return people.has(letters) || initialsOfSyllables(letters).some((initials) => people.has(initials));
}

export function withSpelledPeople(
  text: string,
  matches: readonly PIIMatch[],
  canJoin: (start: number, end: number) => boolean = () => true,
): PIIMatch[] {
  const people = spelledNamesOf(matches);
  if (people.size === 0) return [...matches];
  const found: TextSpan[] = [];
  for (const { 0: surname, index: start } of text.matchAll(LATIN_WORD)) {
    const bearers = people.get(surname.toLowerCase());
    if (!bearers) continue;
    const end = start + surname.length;
    const from = Math.max(0, start - REACH);
    const isMeant = (given: string) => isGivenName(given, bearers) && !isPinyinPlace(`${surname} ${given}`);
    const place = FORMS.flatMap(({ isBefore, form }) => {
      const offset = isBefore ? from : end;
      const given = form.exec(isBefore ? text.slice(from, start) : text.slice(end, end + REACH));
      if (!given || !isMeant(given.groups!.given!)) return [];
      const [first, last] = given.indices!.groups!.given!;
      return { start: Math.min(start, offset + first), end: Math.max(end, offset + last) };
    }).find((span) => canJoin(span.start, span.end));
    if (place) found.push(place);
  }
  return withWholeFindings(
    matches,
    found.map((span) => asIntroduced(nameMatch(text, span, CONFIDENCE.bounded, 'nickname'))),
  );
}
