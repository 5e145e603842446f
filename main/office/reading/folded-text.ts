// Detection reads a cleaned-up text, the document holds what was typed: spaces inside names, full-width
// punctuation, a dozen kinds of dash. Both sides are compared in this folded form.
import { normalizeForMatch } from '#main/entities/normalize-for-match.ts';

const IGNORED = /[\s\u0085\u00ad\u200b-\u200d\u2060]/;
const ELLIPSIS = '…'.charCodeAt(0);

/**
 * For each character code the code it is compared by; 0 for a character that doesn't count. It is made from the
 * cleaning itself, so that a character which detection changes is never one that masking doesn't know.
 */
const FOLDED_CODES: Uint16Array = Uint16Array.from({ length: 0x10000 }, (_, code) => {
  const character = String.fromCharCode(code);
  if (IGNORED.test(character)) return 0;
  return (character === '：' ? ':' : normalizeForMatch(character)).charCodeAt(0);
});

/** The code that a place of a text is compared by. Of a row of ellipses only the first counts. */
export function foldedCodeAt(text: string, index: number): number {
  const code = FOLDED_CODES[text.charCodeAt(index)];
  return code === ELLIPSIS && FOLDED_CODES[text.charCodeAt(index - 1)] === ELLIPSIS ? 0 : code;
}

export function normalizeText(text: string): string {
  let out = '';
  for (let index = 0; index < text.length; index++) {
    const code = foldedCodeAt(text, index);
    if (code) out += String.fromCharCode(code);
  }
  return out;
}
