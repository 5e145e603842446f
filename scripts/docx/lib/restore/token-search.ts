// Editors and assistants put spaces into tokens, so the search looks past white space. All tokens are found in the
// text as it came: an original that looks like a token is never replaced in its turn.

import { pseudonymSpelling, tokenSpellings } from '#main/entities/pseudonym-spelling.ts';
import { removeEntityTextSpaces } from '#shared/entities/identity-text.ts';
import { groupBy } from '#shared/group-by.ts';
import { findPatternMatches } from '#shared/literal-finder.ts';

/** No XML text holds it, so no hit reaches from one text into the next. */
const BETWEEN_TEXTS = '\0';
/** 【姓名001】, and the older ⟦姓名001⟧ */
const TOKEN_FORM = /【[^】\0]{1,256}】|⟦[^⟧\0]{1,256}⟧/g;

export interface TokenHit {
  token: string;
  start: number;
  end: number;
  isExact: boolean;
}

/** The hits of each text from left to right. Where two overlap, the longer token has the place. */
export function findTokens(texts: readonly string[], tokens: readonly string[]): TokenHit[][] {
  const compactTexts = texts.map(removeEntityTextSpaces);
  const joined = compactTexts.join(BETWEEN_TEXTS);
  const byCompact = groupBy(tokens, removeEntityTextSpaces);
  const { spellings, tokenAt } = tokenSpellings(byCompact.keys());
  const longestFirst = spellings.sort((a, b) => b.length - a.length);
  const isTaken = new Uint8Array(joined.length);
  const places = findPatternMatches(pseudonymSpelling(joined), longestFirst);
  const found = [...places.values()].flat().filter(({ start, end }) => {
    if (isTaken.subarray(start, end).includes(1)) return false;
    isTaken.fill(1, start, end);
    return true;
  });
  found.sort((a, b) => a.start - b.start);

  let next = 0;
  let base = 0;
  return texts.map((text, index) => {
    const compact = compactTexts[index];
    const hits: TokenHit[] = [];
    let offsets: number[] | undefined;
    for (; next < found.length && found[next].start < base + compact.length; next += 1) {
      offsets ??= offsetsIn(text, compact);
      const start = offsets[found[next].start - base];
      const end = offsets[found[next].end - base - 1] + 1;
      const candidates = byCompact.get(tokenAt(joined, found[next]) ?? '');
      if (!candidates) continue;
      const exact = candidates.find((token) => token === text.slice(start, end));
      hits.push({ token: exact ?? candidates[0], start, end, isExact: exact !== undefined });
    }
    base += compact.length + BETWEEN_TEXTS.length;
    return hits;
  });
}

/** Where each character of the compact form stands in the text. */
function offsetsIn(text: string, compact: string): number[] {
  const offsets: number[] = [];
  for (let at = 0; at < text.length; at += 1) if (text[at] === compact[offsets.length]) offsets.push(at);
  return offsets;
}

/** How many of the tokens stand in the texts in their usual, bracketed form. */
export function countTokensPresent(texts: readonly string[], tokens: readonly string[]): number {
  const spelled = (text: string) => pseudonymSpelling(removeEntityTextSpaces(text));
  const present = new Set(spelled(texts.join(BETWEEN_TEXTS)).match(TOKEN_FORM));
  return [...new Set(tokens.map(spelled))].filter((token) => present.has(token)).length;
}
