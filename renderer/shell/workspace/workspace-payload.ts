import type { ProjectContent } from '#bridge/contract/workspace.ts';
import { withEncodedJson } from '#shared/encoded-json.ts';
import { doAtOnce, type LongWork } from '#shared/long-work.ts';
import { isObject } from '#shared/unknown-values.ts';
import type { WorkspaceSnapshotV2 } from '#shared/workspace/snapshot.ts';
import type { SourceRefs, Sources } from './open-project.ts';

const MAX_DEPTH = 64;
/**
 * These are nearly all of a project's bulk. They are replaced, never changed in place, so a write after one decision
 * need not encode the whole batch again.
 */
const LARGE_SCHEMAS = new Set<unknown>(['canonical-document', 'docx-structured-input']);
const LARGE_FIELDS = new Set([
  'entities',
  'ocrCachePages',
  'markdownSourceSidecar',
  'chunks',
  'pseudonymEntries',
  'inheritedPseudonymProfile',
  'reviewDecisionEvents',
  'workspaceCorrections',
]);
const encodedParts = new WeakMap<object, object>();
/** How many of its members were. A set of all members would stop the page whenever it grows. */
const checkedMembers = new WeakMap<object, number>();

/** What every write sends: a plain copy that later edits cannot reach. */
export function buildWorkspacePayload(
  snapshot: WorkspaceSnapshotV2,
  sources: Sources,
  sourceRefs: SourceRefs,
): Required<ProjectContent> {
  return {
    projectId: snapshot.projectId,
    revision: snapshot.contentRevision,
    snapshot: plainCopy(snapshot, []) as WorkspaceSnapshotV2,
    sources: { ...sources },
    sourceRefs: Object.fromEntries(
      Object.entries(sourceRefs).map(([documentId, { id, fileName }]) => [documentId, { id, fileName }]),
    ),
    // The page never writes the plain layout; the back end moves on to "v3" where the content needs it.
    format: 'v2',
  };
}

/** What JSON would keep of a value. `path` holds the objects around it. */
function plainCopy(value: unknown, path: object[]): unknown {
  if (typeof value === 'bigint') throw new Error('Workspace snapshot cannot contain BigInt');
  if (typeof value === 'number') return Number.isFinite(value) ? value : null;
  if (!isObject(value)) return value ?? null;
  if (path.includes(value)) throw new Error('Workspace snapshot cannot contain a circular reference');
  if (path.length > MAX_DEPTH) throw new Error('WORKSPACE_SNAPSHOT_TOO_DEEP');
  path.push(value);
  const copy = Array.isArray(value) ? value.map((item) => plainCopy(item, path)) : copyFields(value, path);
  path.pop();
  return copy;
}

function copyFields(record: object, path: object[]): object {
  const copy: [string, unknown][] = [];
  for (const [field, value] of Object.entries(record)) {
    if (value === undefined) continue;
    const isOnce = isObject(value) && isLarge(field, record);
    copy.push([field, isOnce ? encodedOnce(value, path) : plainCopy(value, path)]);
  }
  return Object.fromEntries(copy);
}

const isLarge = (field: string, record: object) =>
  LARGE_FIELDS.has(field) || (field === 'data' && 'schemaId' in record && LARGE_SCHEMAS.has(record.schemaId));

function encodedOnce(value: object, path: object[]): object {
  let known = encodedParts.get(value);
  // The list of a recognition that runs grows in place.
  if (!known || (Array.isArray(value) && value.length !== (known as unknown[]).length)) {
    doAtOnce(checkMembers(value, path.length + 1));
    known = withEncodedJson(value);
    encodedParts.set(value, known);
  }
  return known;
}

/** Before the copy, which has to be made in one go: to look at all marks of a large table takes a while. */
export function* checkAhead(value: object, depth = 1): LongWork<void> {
  if (depth > MAX_DEPTH) return;
  for (const [field, member] of Object.entries(value)) {
    if (!isObject(member)) continue;
    yield* isLarge(field, value) ? checkMembers(member, depth + 1) : checkAhead(member, depth + 1);
  }
}

function* checkMembers(value: object, depth: number): LongWork<void> {
  const members = Object.values(value);
  for (let at = checkedMembers.get(value) ?? 0; at < members.length; at++) {
    if (isObject(members[at])) checkDepth(members[at], depth);
    yield;
  }
  checkedMembers.set(value, members.length);
}

/** A circle ends here too, as too deep. */
function checkDepth(value: object, depth: number): void {
  if (depth > MAX_DEPTH) throw new Error('WORKSPACE_SNAPSHOT_TOO_DEEP');
  for (const item of Object.values(value)) if (isObject(item)) checkDepth(item, depth + 1);
}
