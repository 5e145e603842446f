// What the log may say of an export: places and counts, never a text.
import { canonicalUnitPageNumber } from '#main/canonical/sidecar/canonical-pages.ts';
import type { MarkdownCandidateDiagnostics, MarkdownExportDiagnostics } from '../records/export-request.ts';
import type { CanonicalSanitization } from '../records/sanitization.ts';
import { unresolvedOperationIds } from './masked-document.ts';
import type { Evaluation } from './trials.ts';

/**
 * The cap applies separately to the unresolved records, the missing units and the errors of a
 * candidate. The full number of missing units survives in missingUnitCount, and
 * unresolvedOperationIndexes is not cut.
 */
const MOST_RECORDS = 32;

/** Other reasons may quote the document. */
const NAMED_REASONS = ['multiple-canonical-occurrences', 'reviewed-source-missing-from-canonical'];

type OperationIndexes = ReadonlyMap<string, number>;

/**
 * The position in the list stands in the log for the operation id. If an id occurred twice, the
 * later position would win.
 */
export function operationIndexesOf({ operations }: CanonicalSanitization): OperationIndexes {
  return new Map(operations.map(({ operationId }, index) => [operationId, index]));
}

/**
 * The indexes must come from this same sanitization, because they are used below to look into its
 * operations.
 */
export function startDiagnostics(
  sanitization: CanonicalSanitization,
  indexes: OperationIndexes,
): MarkdownExportDiagnostics {
  const { operations, ledger } = sanitization;
  // A ledger entry that covers several operations yields one record for each of their ids.
  const unresolved = ledger.entries
    .filter(({ status }) => status === 'unresolved')
    .flatMap(({ operationIds, reason = '' }) =>
      operationIds.map((operationId) => {
        // An id that the map doesn't know becomes -1. There is no operations[-1], so the empty
        // object leaves page, start and end undefined instead of throwing.
        const operationIndex = indexes.get(operationId) ?? -1;
        const { pageNumber, sourceStart: start, sourceEnd: end } = operations[operationIndex] ?? {};
        const named = NAMED_REASONS.includes(reason) ? reason : 'canonical-anchor-unresolved';
        return { operationIndex, pageNumber, start, end, reason: named };
      }),
    );
  return {
    unresolvedOperationIndexes: unresolvedOperationIds(sanitization).map((id) => indexes.get(id) ?? -1),
    unresolved: unresolved.slice(0, MOST_RECORDS),
    candidates: [],
  };
}

/**
 * The candidate may stem from a later masking than the one the indexes were made from, so errors
 * are matched by operation id. Unit indexes, however, point into the document given here.
 */
export function describeCandidate(
  { candidate, structure, safety }: Evaluation,
  { document }: CanonicalSanitization,
  indexes: OperationIndexes,
): MarkdownCandidateDiagnostics {
  const missingUnitIndexes = structure.missingUnitIndexes.slice(0, MOST_RECORDS);
  return {
    renderer: candidate.renderer,
    contentCoverage: structure.unitCoverage,
    missingUnitIndexes,
    missingUnitCount: structure.missingUnitIndexes.length,
    missingUnits: missingUnitIndexes.map((index) => {
      const unit = document.units[index];
      return {
        index,
        pageNumber: canonicalUnitPageNumber(unit),
        start: unit.globalStart,
        end: unit.globalEnd,
      };
    }),
    errors: safety.errors.slice(0, MOST_RECORDS).map(({ code, pageNumber, operationId }) => ({
      code,
      ...(pageNumber !== undefined && { pageNumber }),
      ...(operationId !== undefined && { operationIndex: indexes.get(operationId) ?? -1 }),
    })),
  };
}
