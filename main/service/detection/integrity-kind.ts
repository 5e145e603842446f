import { extname } from 'node:path';
import type { MatchDocumentKind } from '#main/entities/matches/match-integrity.ts';
import { resolveInputDocumentKind } from '#shared/file-kinds.ts';

const OTHER_IMAGES = new Set(['.gif', '.bmp', '.webp']);

/** How the places of findings in a file are checked. */
export function integrityDocumentKind(fileName: string): MatchDocumentKind {
  const kind = resolveInputDocumentKind(fileName);
  if (kind === 'docx' || kind === 'pdf' || kind === 'image') return kind;
  return OTHER_IMAGES.has(extname(fileName).toLowerCase()) ? 'image' : 'other';
}
