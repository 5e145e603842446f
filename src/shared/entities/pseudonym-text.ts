// Which text takes the place of a finding, and which one comes back when the document is restored.

import { trimmedTextOf } from '../unknown-values.ts';
import type { PIIMatch } from './pii-match.ts';

type MatchTexts = Partial<Pick<PIIMatch, 'original' | 'text' | 'masked' | 'meta'>>;

const WHOLE_TOKEN = /^【.+】$/s;
const ONLY_ASTERISKS = /^\*+$/;
const INVISIBLE = /[\s\u200b-\u200d\ufeff]+/g;

/** Empty when the finding is masked without a pseudonym. */
export function pseudonymOf({ masked = '', meta }: MatchTexts): string {
  if (WHOLE_TOKEN.test(masked)) return masked;
  const pseudonym = meta?.pseudonym;
  if (typeof pseudonym === 'string') return pseudonym;
  return pseudonym === true ? masked.trim() : '';
}

export function restoreOriginalOf({ original, text, meta }: MatchTexts): string {
  const chosen = trimmedTextOf(meta?.restoreOriginal);
  if (chosen && !ONLY_ASTERISKS.test(chosen)) return chosen;
  return trimmedTextOf(original ?? text);
}

/** The form in which restore texts are compared. */
export function compactRestoreText(text: string): string {
  return text.replace(INVISIBLE, '').replaceAll('（', '(').replaceAll('）', ')');
}

/** Every text under which the finding may stand in the document, the most trusted one first. */
export function restoreCandidates({ original, text, meta }: MatchTexts): string[] {
  const candidates = new Map<string, string>();
  for (const candidate of [meta?.restoreOriginal, original, text].map(trimmedTextOf)) {
    if (!candidate || ONLY_ASTERISKS.test(candidate)) continue;
    const compact = compactRestoreText(candidate);
    if (!candidates.has(compact)) candidates.set(compact, candidate);
  }
  return [...candidates.values()];
}
