import { MatchList } from '#main/entities/matches/match-list.ts';
import { normalizeEntityType } from '#shared/entities/entity-type.ts';
import { maskBesideOthers } from '#shared/entities/masked-text.ts';
import { partsOfNames } from '#shared/entities/name-parts.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { starsFor } from '#shared/entities/type-masks.ts';

const PERSONAL_CONTEXT = /出生|住址|地址|户籍|居住地/;
const CONTEXT_LENGTH = 50;

/** Beside a birth date or an address even the last four digits of an identity number tell whose it is. */
export function identityNumbersToHide(matches: readonly PIIMatch[], text: string): ReadonlySet<PIIMatch> {
  const isOfType = (type: string) => (match: PIIMatch) => normalizeEntityType(match.type) === type;
  const numbers = matches.filter(isOfType('id_card'));
  if (numbers.length === 0) return new Set();
  const addresses = new MatchList(text.length);
  for (const match of matches.filter(isOfType('address'))) addresses.addMatch(match);
  const standsBesideOne = ({ position }: PIIMatch): boolean => {
    // What was found in a picture may have no place.
    const { start, end } = position ?? { start: 0, end: 0 };
    const around = { start: Math.max(0, start - CONTEXT_LENGTH), end: end + CONTEXT_LENGTH };
    const words = text.slice(around.start, around.end);
    return addresses.overlapping(around).length > 0 || PERSONAL_CONTEXT.test(words);
  };
  return new Set(numbers.filter(standsBesideOne));
}

/** For those that have none yet: a pseudonym stays, and what a caller has chosen. */
export function withMasks(matches: readonly PIIMatch[], text: string): PIIMatch[] {
  const hidden = identityNumbersToHide(matches, text);
  const findings = matches.map((match) => {
    const { type, original } = match;
    return { type, text: original, ...(hidden.has(match) && { masked: starsFor(original) }) };
  });
  const parts = partsOfNames(findings);
  return matches.map((match, at) => ({
    ...match,
    masked: match.masked || maskBesideOthers(findings[at], (key) => parts.has(key)),
  }));
}
