// Tokens that nobody new may be given, since a restore could not tell two people apart.
import { normalizeEntityIdentityText } from '#shared/entities/identity-text.ts';
import type { IssuedPseudonyms } from '#shared/workspace/pseudonyms.ts';

/** An earlier round leaves 【联系001】 in a text, and whoever works on it may make it [联系 001]. */
const SQUARE = /[【⟦〔〖[［]([^【】⟦⟧〔〕〖〗[\]［］\n]{1,60})[】⟧〕〗\]］]/g;
/** Round ones hold all kinds of remarks, but few that end in a number. */
const ROUND = /[（(《<＜「『]([^（）()《》<>＜＞「」『』\n]{1,60}[\d０-９])\s*[）)》>＞」』]/g;

export function tokensInText(text: string): Set<string> {
  const found = [...text.matchAll(SQUARE), ...text.matchAll(ROUND)];
  return new Set(found.map(([, inner]) => `【${normalizeEntityIdentityText(inner)}】`));
}

export function reservedTokensOf(documentText = '', issued: IssuedPseudonyms = []): Set<string> {
  const tokens = tokensInText(documentText);
  for (const [, token] of issued) tokens.add(token);
  return tokens;
}
