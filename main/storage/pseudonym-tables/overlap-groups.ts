// Pseudonyms of overlapping entities are written one after the other, over the text that they cover together. A
// restore meets that joined text, so the table needs it as a key of its own.
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { leavesAsPseudonym } from '#shared/entities/pseudonym-marks.ts';
import { groupBy } from '#shared/group-by.ts';
import { joinedPseudonyms, type RestoreGroup } from '#shared/joined-pseudonyms.ts';
import { overlappingRuns } from '#shared/masked-parts.ts';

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
      replacement: match.masked ?? '',
      isPseudonym: isPseudonym(match),
    }));
  return joinedPseudonyms(text, marks);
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
