// Counterparties in Hong Kong or Taiwan convert a whole document, and its pseudonyms with it: 【機構001】 is 【机构001】.
import type { TextSpan } from '#shared/entities/pii-match.ts';
import { toSimplified } from '#shared/entities/traditional-script.ts';
import { groupBy } from '#shared/group-by.ts';

/** What converters make of 账, 岳, 锺, 妫 and 贠, as `toSimplified` leaves it. */
const VARIANTS: Readonly<Record<string, string>> = { 帐: '账', 嶽: '岳', 锺: '钟', 嬀: '妫', 貟: '贠' };
const VARIANT = new RegExp(`[${Object.keys(VARIANTS).join('')}]`, 'g');

/** The same for both scripts, with every character in its place. */
export function pseudonymSpelling(text: string): string {
  return toSimplified(text).replace(VARIANT, (character) => VARIANTS[character]);
}

export interface TokenSpellings {
  /** To be looked for in the `pseudonymSpelling` of a text. */
  spellings: string[];
  /** None where two tokens differ in their script alone and neither stands there: it may be either of two people. */
  tokenAt(text: string, place: TextSpan): string | undefined;
}

export function tokenSpellings(tokens: Iterable<string>): TokenSpellings {
  const bySpelling = groupBy(tokens, pseudonymSpelling);
  return {
    spellings: [...bySpelling.keys()],
    tokenAt(text, { start, end }) {
      const written = text.slice(start, end);
      const own = bySpelling.get(pseudonymSpelling(written)) ?? [];
      return own.length === 1 ? own[0] : own.find((token) => token === written);
    },
  };
}
