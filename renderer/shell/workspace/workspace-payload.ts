import type { ProjectContent } from '#bridge/contract/workspace.ts';
import { isObject } from '#shared/unknown-values.ts';
import type { WorkspaceSnapshotV2 } from '#shared/workspace/snapshot.ts';
import type { SourceRefs, Sources } from './open-project.ts';

const MAX_DEPTH = 64;

/** What every write sends: a plain copy that later edits cannot reach. */
export function buildWorkspacePayload(
  snapshot: WorkspaceSnapshotV2,
  sources: Sources,
  sourceRefs: SourceRefs,
): Required<ProjectContent> {
  return {
    projectId: snapshot.projectId,
    revision: snapshot.contentRevision,
    snapshot: plainCopy(snapshot),
    sources: { ...sources },
    sourceRefs: Object.fromEntries(
      Object.entries(sourceRefs).map(([documentId, { id, fileName }]) => [documentId, { id, fileName }]),
    ),
    // The page never writes the plain layout; the back end moves on to "v3" where the content needs it.
    format: 'v2',
  };
}

function plainCopy<Value>(root: Value): Value {
  const path: unknown[] = [];
  const text = JSON.stringify(root, function (this: unknown, _key, value: unknown) {
    if (typeof value === 'bigint') throw new Error('Workspace snapshot cannot contain BigInt');
    if (!isObject(value)) return value;
    while (path.length > 0 && path.at(-1) !== this) path.pop();
    if (path.includes(value)) throw new Error('Workspace snapshot cannot contain a circular reference');
    if (path.length > MAX_DEPTH) throw new Error('WORKSPACE_SNAPSHOT_TOO_DEEP');
    path.push(value);
    return value;
  });
  return JSON.parse(text);
}
