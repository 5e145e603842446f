// Pseudonyms of overlapping entities are written one after the other, over the text that they cover together. A
// restore meets that joined text, so the table needs it as a key of its own.
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { leavesAsPseudonym } from '#shared/entities/pseudonym-marks.ts';
import { groupBy } from '#shared/group-by.ts';
import { planReviewedTextEdits } from '#shared/reviewed-edits.ts';

export interface RestoreGroup {
  token: string;
  original: string;
}

const originalOf = (match: PIIMatch): string => match.original || match.text || '';

function isPlacedPseudonym(match: PIIMatch): boolean {
  if (!leavesAsPseudonym(match) || !match.meta.pseudonym || !match.masked || !match.position) return false;
  const { start, end } = match.position;
  return Number.isInteger(start) && start >= 0 && end > start && end - start === originalOf(match).length;
}

export function buildMarkdownRestoreGroups(text: string, matches: readonly PIIMatch[]): RestoreGroup[] {
  const edits = matches
    .filter((match) => isPlacedPseudonym(match) && text.startsWith(originalOf(match), match.position.start))
    .map(({ position: { start, end }, masked, type }, index) => ({
      id: String(index),
      start,
      end,
      replacement: masked,
      type,
    }));
  return planReviewedTextEdits(text, edits)
    .filter(({ effectiveIds }) => effectiveIds.length > 1)
    .map(({ replacement, start, end }) => ({ token: replacement, original: text.slice(start, end) }));
}

/** The same without the document: the covered text is put together from the matches' own. */
export function buildOverlappingPseudonymGroups(matches: readonly PIIMatch[]): RestoreGroup[] {
  const placed = matches.filter((match) => isPlacedPseudonym(match) && !match.meta.no_text_replace);
  return [...groupBy(placed, ({ meta }) => meta.sourceFile ?? '').values()]
    .flatMap(overlapClusters)
    .flatMap(groupsOfCluster);
}

function overlapClusters(matches: PIIMatch[]): PIIMatch[][] {
  const clusters: PIIMatch[][] = [];
  let end = 0;
  for (const match of matches.sort(
    ({ position: a }, { position: b }) => a.start - b.start || b.end - a.end,
  )) {
    if (match.position.start < end) clusters[clusters.length - 1].push(match);
    else clusters.push([match]);
    end = Math.max(end, match.position.end);
  }
  return clusters.filter((cluster) => cluster.length > 1);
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
