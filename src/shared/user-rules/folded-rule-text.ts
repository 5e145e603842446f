import { foldFullWidth } from '../entities/identity-text.ts';
import type { TextSpan } from '../entities/pii-match.ts';
import { ruleFormOf } from './rule-match-text.ts';

const LETTER = /[a-z\u00c0-\u1fff]/;
/** "A B－2031": recognition sets wide letters apart, and "A Bill" is two words. With a character before and behind. */
const SPACED_LETTERS = /^(?:[^A-Za-z]?[A-Z] [A-Z][^a-z]?|[^a-z]?[A-Z] [A-Z][^A-Za-z]?)$/;
/** "三、本合同": the line begins anew, whatever the one above ends in. */
const LIST_NUMBER = /[一二三四五六七八九十]{1,3}[、.．]/y;

/** A text in the form in which rules are compared, with the way back. */
export interface FoldedRuleText {
  form: string;
  /** Where each character of the form stood. */
  offsets: number[];
  /** The characters of the form before which a blank parts two words. */
  wordStarts: Set<number>;
  /** Those that begin a numbered line. */
  lineStarts: Set<number>;
}

function isSpacedOut(text: string, last: number, next: number): boolean {
  const around = `${text.slice(Math.max(0, last - 1), last + 1)} ${text.slice(next, next + 2)}`;
  return SPACED_LETTERS.test(foldFullWidth(around));
}

export function foldRuleText(text: string): FoldedRuleText {
  const chars: string[] = [];
  const offsets: number[] = [];
  const wordStarts = new Set<number>();
  const lineStarts = new Set<number>();
  let isNewLine = false;
  for (let at = 0; at < text.length; at += 1) {
    const char = text.charAt(at);
    const form = ruleFormOf(char);
    if (!form) {
      isNewLine ||= char === '\n';
      continue;
    }
    const last = offsets.at(-1) ?? at;
    const isBetweenLetters = last < at - 1 && LETTER.test(form) && LETTER.test(chars[chars.length - 1]);
    if (isBetweenLetters && !isSpacedOut(text, last, at)) wordStarts.add(chars.length);
    LIST_NUMBER.lastIndex = at;
    if (isNewLine && LIST_NUMBER.test(text)) lineStarts.add(chars.length);
    isNewLine = false;
    chars.push(form);
    offsets.push(at);
  }
  return { form: chars.join(''), offsets, wordStarts, lineStarts };
}

/**
 * Where a place of the form stands in the text, unless that only looks like the rule: a text may lack the blanks of a
 * rule, but where it parts two Latin words the rule has to do so as well. "ann" doesn't stand in "an note".
 */
export function rulePlace(
  { offsets, wordStarts, lineStarts }: FoldedRuleText,
  rule: FoldedRuleText,
  start: number,
): TextSpan | undefined {
  const end = start + rule.form.length;
  for (let at = start + 1; at < end; at += 1) {
    if (lineStarts.has(at) || (wordStarts.has(at) && !rule.wordStarts.has(at - start))) return undefined;
  }
  return { start: offsets[start], end: offsets[end - 1] + 1 };
}
