import { doAtOnce } from '#shared/long-work.ts';
import { recordsOf, textOf } from '#shared/unknown-values.ts';
import { deriveWorkspaceCorrections } from '#shared/workspace/review-corrections.ts';
import type { StoredCorrection, WorkspaceSnapshot } from '#shared/workspace/snapshot.ts';

/** The rules that a review lends to another: its own, and those that it had taken over. */
export function reusableCorrections({
  documents,
  workspaceCorrections,
}: WorkspaceSnapshot): StoredCorrection[] {
  const stored = recordsOf(workspaceCorrections)
    .filter(({ pattern, entityType }) => textOf(pattern) && textOf(entityType))
    .map(
      (correction): StoredCorrection => ({
        ...correction,
        // Older files don't tell where a correction comes from.
        origin: correction.origin === 'automatic' ? 'automatic' : 'imported',
        sourceDecisionIds: correction.sourceDecisionIds ?? [],
      }),
    );
  return doAtOnce(deriveWorkspaceCorrections({ documents, workspaceCorrections: stored })).filter(
    ({ enabled }) => enabled,
  );
}
