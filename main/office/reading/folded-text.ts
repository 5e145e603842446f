// Detection reads a cleaned-up text, the document holds what was typed: spaces inside names, full-width
// punctuation, a dozen kinds of dash. Both sides are compared in this folded form.
import { normalizeForMatch } from '#main/entities/normalize-for-match.ts';
import { NARROW_MARK_OF } from '#shared/narrow-marks.ts';
import { UNSEEN } from '#shared/unseen.ts';

const IGNORED = new RegExp(`[\\s\\u0085${UNSEEN}]`);
const ELLIPSIS = '…'.charCodeAt(0);

/**
 * For each character code the code it is compared by; 0 for a character that doesn't count. It is made from the
 * cleaning itself, so that a character which detection changes is never one that masking doesn't know. A text has few
 * of all characters, and the program that masks would spend a good part of its start on the others.
 */
const FOLDED_CODES = new Int32Array(0x10000).fill(-1);

function foldedCode(code: number): number {
  const known = FOLDED_CODES[code];
  if (known >= 0) return known;
  const character = String.fromCharCode(code);
  const cleaned = NARROW_MARK_OF[character] ?? normalizeForMatch(character);
  FOLDED_CODES[code] = IGNORED.test(character) ? 0 : cleaned.charCodeAt(0);
  return FOLDED_CODES[code];
}

/** The code that a place of a text is compared by. Of a row of ellipses only the first counts. */
export function foldedCodeAt(text: string, index: number): number {
  const code = foldedCode(text.charCodeAt(index));
  return code === ELLIPSIS && foldedCode(text.charCodeAt(index - 1)) === ELLIPSIS ? 0 : code;
}

export function foldedText(text: string): string {
  let out = '';
  for (let index = 0; index < text.length; index++) {
    const code = foldedCodeAt(text, index);
    if (code) out += String.fromCharCode(code);
  }
  return out;
}
