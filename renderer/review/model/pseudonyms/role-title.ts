// Where the text says 原告 already, the token doesn't say it again: 原告【张某】诉称.
import { partyDirectoryOf } from './parties/party-directory.ts';
import { roleAtName } from './parties/role-terms.ts';
import { innerTextOf } from './token-forms.ts';

export interface TokenMention {
  nameStart: number;
  name: string;
  token: string;
  subjectKey: string;
}

/** `isTaken`: of a shortened token that would make two people read alike. */
export function stripRoleTitleFromToken(
  documentText: string,
  offset: number,
  name: string,
  token: string,
  isTaken = (_short: string) => false,
): string {
  const title = partyDirectoryOf(documentText).of(name)?.mainTitle;
  const inner = innerTextOf(token);
  const words = inner ?? token;
  if (!title || !words.startsWith(title) || words === title || !roleAtName(documentText, offset))
    return token;
  const rest = words.slice(title.length);
  const stripped = inner === null ? rest : `【${rest}】`;
  return isTaken(stripped) ? token : stripped;
}

/** The tokens, whole or shortened, that would stand for more than one subject. */
export function findSharedRoleTokens(mentions: readonly TokenMention[], documentText: string): Set<string> {
  const ownerOf = new Map<string, string>();
  const shared = new Set<string>();
  for (const { nameStart, name, token, subjectKey } of mentions) {
    for (const form of [token, stripRoleTitleFromToken(documentText, nameStart, name, token)]) {
      if (!ownerOf.has(form)) ownerOf.set(form, subjectKey);
      else if (ownerOf.get(form) !== subjectKey) shared.add(form);
    }
  }
  return shared;
}
