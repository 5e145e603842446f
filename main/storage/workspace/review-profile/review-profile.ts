import { basename } from 'node:path';
import type { ReviewProfile } from '#bridge/contract/workspace.ts';
import type { WorkspaceFormat, WorkspaceSnapshot } from '#shared/workspace/snapshot.ts';
import { reusableCorrections } from './corrections.ts';
import { reusablePseudonyms } from './pseudonyms.ts';

/** What an earlier review lends a new one: the same texts are treated alike, the same people get the same tokens. */
export function buildReviewProfile(
  snapshot: WorkspaceSnapshot,
  filePath: string,
  format: WorkspaceFormat,
  newId: () => string,
): ReviewProfile {
  const sourceWorkspaceId = snapshot.projectId;
  return {
    filePath,
    sourceName: snapshot.projectName || basename(filePath) || '以前的审查',
    sourceWorkspaceId,
    format,
    corrections: reusableCorrections(snapshot).map((correction) => ({
      ...correction,
      origin: 'imported',
      sourceWorkspaceId,
    })),
    ...reusablePseudonyms(snapshot, newId),
  };
}
