// Detection reads a cleaned-up text, the document holds what was typed: spaces inside names, full-width
// punctuation, a dozen kinds of dash. Both sides are compared in this folded form.

const IGNORED =
  '\t\n\v\f\r \u0085\u00a0\u1680\u2000\u2001\u2002\u2003\u2004\u2005\u2006\u2007\u2008\u2009\u200a\u2028\u2029' +
  '\u202f\u205f\u3000\u200b\u200c\u200d\u2060\ufeff\u00ad';
const FOLDED: Record<string, string> = { '（': '(', '）': ')', '：': ':' };
const DASHES = '\u2010\u2011\u2012\u2013\u2014\u2015\u2212\ufe58\ufe63\uff0d';

/** For each character code the code it is compared by; 0 for a character that doesn't count. */
export const FOLDED_CODES: Uint16Array = buildFoldedCodes();

function buildFoldedCodes(): Uint16Array {
  const codes = Uint16Array.from({ length: 0x10000 }, (_, code) => code);
  for (const character of IGNORED) codes[character.charCodeAt(0)] = 0;
  for (const dash of DASHES) codes[dash.charCodeAt(0)] = '-'.charCodeAt(0);
  for (const [wide, narrow] of Object.entries(FOLDED)) codes[wide.charCodeAt(0)] = narrow.charCodeAt(0);
  return codes;
}

export function normalizeText(text: string): string {
  let out = '';
  for (let index = 0; index < text.length; index++) {
    const code = FOLDED_CODES[text.charCodeAt(index)];
    if (code) out += String.fromCharCode(code);
  }
  return out;
}
