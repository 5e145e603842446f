import { isFullNameOfAlias } from '#shared/entities/org-alias.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';

/** Whether a text in the document is the name itself or a short form that the document defines for it. */
export function restoreBasisOf({ meta }: Pick<PIIMatch, 'meta'>, text: string): 'definedAlias' | 'original' {
  const fullName = meta?.fullName?.trim();
  return fullName && isFullNameOfAlias(text, fullName) ? 'definedAlias' : 'original';
}
