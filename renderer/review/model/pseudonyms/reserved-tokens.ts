import { tokensInText } from '#shared/entities/tokens-in-text.ts';
import type { IssuedPseudonyms } from '#shared/workspace/pseudonyms.ts';

/** Tokens that nobody new may be given, since a restore could not tell two people apart. */
export function reservedTokensOf(documentText = '', issued: IssuedPseudonyms = []): Set<string> {
  const tokens = tokensInText(documentText);
  for (const [, token] of issued) tokens.add(token);
  return tokens;
}
