// Pseudonyms of overlapping entities are written one after the other, over the text that they cover together. A
// restore meets that joined text, so the table needs it as a key of its own.
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { leavesAsPseudonym } from '#shared/entities/pseudonym-marks.ts';
import { groupBy } from '#shared/group-by.ts';
import { type MaskedPart, maskedParts, overlappingRuns } from '#shared/masked-parts.ts';
import type { Replacement } from '#shared/replace-spans.ts';

export interface RestoreGroup {
  token: string;
  original: string;
}

const originalOf = (match: PIIMatch): string => match.original || match.text || '';

function isPlaced(match: PIIMatch): boolean {
  if (!match.masked || !match.position) return false;
  const { start, end } = match.position;
  return Number.isInteger(start) && start >= 0 && end > start && end - start === originalOf(match).length;
}

const isPseudonym = (match: PIIMatch): boolean => leavesAsPseudonym(match) && !!match.meta.pseudonym;

export function buildMarkdownRestoreGroups(text: string, matches: readonly PIIMatch[]): RestoreGroup[] {
  const marks = matches
    .filter((match) => isPlaced(match) && text.startsWith(originalOf(match), match.position.start))
    .map((match) => ({
      start: match.position.start,
      end: match.position.end,
      replacement: match.masked,
      isPseudonym: isPseudonym(match),
    }));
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

type Part = MaskedPart<Replacement & { isPseudonym: boolean }>;

/** Stars between pseudonyms lead nowhere. */
function pseudonymRuns(parts: readonly Part[]): Part[][] {
  const runs: Part[][] = [[]];
  for (const part of parts) {
    if (part.mark.isPseudonym) runs[runs.length - 1].push(part);
    else runs.push([]);
  }
  return runs.filter((run) => run.length > 0);
}

/** The same without the document: the covered text is put together from the matches' own. */
export function buildOverlappingPseudonymGroups(matches: readonly PIIMatch[]): RestoreGroup[] {
  const placed = matches.filter((match) => isPlaced(match) && !match.meta.no_text_replace);
  return [...groupBy(placed, ({ meta }) => meta.sourceFile ?? '').values()]
    .flatMap(overlapClusters)
    .flatMap(groupsOfCluster);
}

function overlapClusters(matches: readonly PIIMatch[]): PIIMatch[][] {
  const placed = matches.map((match) => ({ ...match.position, match }));
  return overlappingRuns(placed)
    .filter((run) => run.length > 1)
    .map((run) => run.map(({ match }) => match));
}

function groupsOfCluster(cluster: readonly PIIMatch[]): RestoreGroup[] {
  const offset = cluster[0].position.start;
  const shifted = cluster.map((match) => ({
    ...match,
    position: { start: match.position.start - offset, end: match.position.end - offset },
  }));
  let text = '';
  for (const match of shifted) {
    const original = originalOf(match);
    const shared = text.slice(match.position.start, match.position.end);
    if (!original.startsWith(shared)) return [];
    text += original.slice(shared.length);
  }
  return buildMarkdownRestoreGroups(text, shifted);
}
