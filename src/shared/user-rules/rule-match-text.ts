import { foldFullWidth } from '../entities/identity-text.ts';
import { UNSEEN } from '../unseen.ts';

// The text of a document has been normalised, and its blanks are guesses in a PDF or a scan. What the user types is
// neither. So both are compared in a form without blanks, case, widths and the variants of a sign.

/** The first character stands for the others. */
const VARIANTS = [
  '-\u2010\u2011\u2012\u2013\u2014\u2015\u2212\ufe58\ufe63',
  '\u00b7\u2022\u2027\u2219\u22c5\u30fb\uff65',
  "'\u2018\u2019",
  '"\u201c\u201d',
];
const FORM_OF_VARIANT = new Map(VARIANTS.flatMap(([form, ...others]) => others.map((sign) => [sign, form])));
const BLANK = new RegExp(`[\\s${UNSEEN}]`);
const [FIRST_IDEOGRAPH, LAST_IDEOGRAPH] = [0x3400, 0x9fff];

/** Case is folded only where the length stays, so that offsets stay comparable. */
function foldCase(char: string): string {
  const folded = char.toUpperCase().toLowerCase();
  return folded.length === char.length ? folded : char;
}

/** By character code: a table has millions of digits. */
const knownForms: string[] = [];

/** The form of one character; empty for a blank. */
export function ruleFormOf(char: string): string {
  const code = char.charCodeAt(0);
  if (code >= FIRST_IDEOGRAPH && code <= LAST_IDEOGRAPH) return char;
  knownForms[code] ??= BLANK.test(char) ? '' : (FORM_OF_VARIANT.get(char) ?? foldCase(foldFullWidth(char)));
  return knownForms[code];
}

/** Two rule texts, or a rule text and a match, mean the same when these forms are equal. */
export function normalizeRuleMatchText(text: string): string {
  let form = '';
  for (let at = 0; at < text.length; at += 1) form += ruleFormOf(text.charAt(at));
  return form;
}
