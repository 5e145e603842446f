import type { MatchDocumentKind } from '#main/entities/matches/match-integrity.ts';
import { maskableKindOf } from '#shared/file-kinds.ts';

/** How the places of findings in a file are checked. */
export function integrityDocumentKind(fileName: string): MatchDocumentKind {
  const kind = maskableKindOf(fileName);
  return !kind || kind === 'markdown' ? 'other' : kind;
}
