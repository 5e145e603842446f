// The account of every reviewed text: where it was masked, or why not.
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import type { SanitizationLedger, SanitizationLedgerEntry } from '../records/sanitization.ts';
import { isVisualOnlyMatch, type ReviewedMatch } from '../review/reviewed-operations.ts';
import type { OccurrenceGroup } from './occurrence-groups.ts';

type Status = SanitizationLedgerEntry['status'];

const REPLACED: ReadonlySet<Status> = new Set(['applied', 'merged-overlap']);
/**
 * A text that is not present has nothing to mask and still counts as accounted for. Other
 * statuses, such as 'visual-only', add to neither count.
 */
const ACCOUNTED: ReadonlySet<Status> = new Set([...REPLACED, 'not-present']);

export function replacementEntry(
  { occurrences, anchors }: OccurrenceGroup,
  replacementText: string,
): SanitizationLedgerEntry {
  // An operation may stand in a group several times, so its id is taken once: occurrences of a, a
  // and b give [a, b] and 'merged-overlap', while a and a give [a] and stay 'applied'.
  const operationIds = [...new Set(occurrences.map(({ operation }) => operation.operationId))];
  return {
    operationIds,
    status: operationIds.length > 1 ? 'merged-overlap' : 'applied',
    anchors,
    replacementText,
  };
}

export function unplacedEntry(operationId: string, status: Status, reason: string): SanitizationLedgerEntry {
  return { operationIds: [operationId], status, anchors: [], reason };
}

/** Seals and signatures, which have no text in the copy. */
export function visualEntries(matches: readonly PIIMatch[]): SanitizationLedgerEntry[] {
  return matches.flatMap((match: ReviewedMatch, index) => {
    if (!isVisualOnlyMatch(match)) return [];
    // The index runs over all matches, not just the visual ones, so two seals without an id still
    // get different ones. An id of 0 is kept as '0', since only undefined is replaced.
    const id = match.id === undefined ? `${match.type || 'visual'}:${index}` : String(match.id);
    return unplacedEntry(id, 'visual-only', 'visual-entity-not-emitted-to-markdown');
  });
}

export function buildLedger(
  operationCount: number,
  entries: SanitizationLedgerEntry[],
  durationMs: number,
): SanitizationLedger {
  // Counts operations, not entries: one that was masked in three groups has three entries but adds
  // 1.
  const countOf = (counts: (entry: SanitizationLedgerEntry) => boolean) =>
    new Set(entries.filter(counts).flatMap(({ operationIds }) => operationIds)).size;
  return {
    operationCount,
    accountedOperationCount: countOf(({ status }) => ACCOUNTED.has(status)),
    appliedOperationCount: countOf(({ status }) => REPLACED.has(status)),
    overRedactedOperationCount: countOf(({ overRedacted }) => !!overRedacted),
    entries,
    durationMs,
  };
}
