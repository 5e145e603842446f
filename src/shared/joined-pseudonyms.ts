import { type MaskedPart, maskedParts, overlappingRuns } from './masked-parts.ts';
import type { Replacement } from './replace-spans.ts';

/** Pseudonyms that are written one after the other, over a text that they cover together. */
export interface RestoreGroup {
  token: string;
  original: string;
}

export interface PseudonymMark extends Replacement {
  isPseudonym: boolean;
}

/** A restore meets them joined: each by itself would bring back the letters that they share once more. */
export function joinedPseudonyms(text: string, marks: readonly PseudonymMark[]): RestoreGroup[] {
  return overlappingRuns(marks)
    .filter((run) => run.length > 1)
    .flatMap((run) => pseudonymRuns(maskedParts(text, run)))
    .flatMap((run): RestoreGroup[] => {
      const token = run.map(({ replacement }) => replacement).join('');
      // A pseudonym by itself is in the table already.
      if (run.length === 1 && token === run[0].mark.replacement) return [];
      return [{ token, original: text.slice(run[0].start, run[run.length - 1].end) }];
    });
}

/** Stars between pseudonyms lead nowhere. */
function pseudonymRuns(parts: readonly MaskedPart<PseudonymMark>[]): MaskedPart<PseudonymMark>[][] {
  const runs: MaskedPart<PseudonymMark>[][] = [[]];
  for (const part of parts) {
    if (part.mark.isPseudonym) runs[runs.length - 1].push(part);
    else runs.push([]);
  }
  return runs.filter((run) => run.length > 0);
}
