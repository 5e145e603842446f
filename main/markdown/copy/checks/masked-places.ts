// At how many places the ledger of a masked document knows each reviewed text to be gone.

import { countBefore } from '#shared/count-before.ts';
import { findPatternMatches } from '#shared/literal-finder.ts';
import type { SanitizationLedger } from '../records/sanitization.ts';
import type { GateSubject } from './gate-subject.ts';

interface MaskedText {
  original: string;
  count: number;
}

interface MaskedGroup {
  texts: MaskedText[];
  mask: string;
}

/**
 * Counts the places inside longer texts too: a company's short name goes with its full one. If they didn't count, as
 * many short names could stay in the output unnoticed.
 */
export function countMaskedPlaces(
  subject: GateSubject,
  formOf: (text: string) => string,
  forms: readonly string[],
): ReadonlyMap<string, number> {
  const total = new Map<string, number>();
  if (!subject.ledger) return total;
  const groups = maskedGroups(subject.ledger, subject, formOf);
  const written = groups.flatMap(({ texts, mask }) => [...texts.map(({ original }) => original), mask]);
  const heldBy = countWithinEach([...new Set(written)], forms);
  for (const { texts, mask } of groups) {
    const own = new Map<string, number>();
    const most = new Map<string, number>();
    for (const { original, count } of texts) {
      add(own, original, count);
      // Texts that overlap may share a place: only the most that one of them holds is certain.
      for (const [form, times] of heldBy.get(original)!) {
        most.set(form, Math.max(most.get(form) ?? 0, times * count));
      }
    }
    for (const [form, count] of most) {
      const shown = heldBy.get(mask)!.get(form) ?? 0;
      add(total, form, Math.max(own.get(form) ?? 0, count - shown));
    }
  }
  return total;
}

/** Texts that overlapped went together, behind one mask. */
function maskedGroups(
  { entries }: SanitizationLedger,
  { operations, withoutPseudonyms }: GateSubject,
  formOf: (text: string) => string,
): MaskedGroup[] {
  const originals = new Map(operations.map(({ operationId, original }) => [operationId, formOf(original)]));
  return entries
    .filter(({ status }) => status === 'applied' || status === 'merged-overlap')
    .map(({ resolvedOccurrences = [], replacementText = '' }) => ({
      texts: resolvedOccurrences.map(({ operationId, count }) => ({
        original: originals.get(operationId) ?? '',
        count,
      })),
      mask: formOf(withoutPseudonyms(replacementText)),
    }));
}

/** For each text, how often it holds each of the forms, where it does. */
function countWithinEach(
  texts: readonly string[],
  forms: readonly string[],
): Map<string, Map<string, number>> {
  const ends: number[] = [];
  for (const text of texts) ends.push((ends.at(-1) ?? 0) + text.length + 1);
  const counts = new Map(texts.map((text) => [text, new Map<string, number>()]));
  for (const [form, matches] of findPatternMatches(texts.join('\0'), forms)) {
    for (const { end } of matches) add(counts.get(texts[countBefore(ends, end, Number)])!, form, 1);
  }
  return counts;
}

function add(counts: Map<string, number>, key: string, count: number): void {
  counts.set(key, (counts.get(key) ?? 0) + count);
}
