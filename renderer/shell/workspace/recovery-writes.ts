import type { Envelope } from '#bridge/contract/envelope.ts';
import type { PartGroup, RecoverySaveRequest, RecoverySaveResult } from '#bridge/contract/workspace.ts';
import { CodedError } from '#shared/errors.ts';
import { cutSnapshot, groupsOf, type Parts } from '#shared/workspace/snapshot-parts.ts';
import { validateWorkspaceSnapshotV2 } from '#shared/workspace/validate-snapshot.ts';
import { dataOf, pelno, toCodedError } from '../back-end.ts';
import { createSlices, doInSlices } from '../yield-to-page.ts';
import { type Project, pickDocuments, type SourceRefs, type Sources } from './open-project.ts';
import { buildWorkspacePayload, checkAhead } from './workspace-payload.ts';

export type RecoverySourceProvider = (
  documentId: string,
  projectId: string,
) => Uint8Array | null | Promise<Uint8Array | null>;

type FullRequest = Required<Omit<RecoverySaveRequest, keyof PartGroup>>;

/** The background writes from which a review comes back after a crash. They never make the project clean. */
export function createRecoveryWrites(project: Project) {
  const { snapshot, sources, sourceRefs } = project;
  let provider: RecoverySourceProvider | null = null;
  let latest = Promise.resolve(true);
  let waiting: Promise<boolean> | null = null;
  /** The ids of those that the back end has in the last point. */
  let storedParts: ReadonlySet<string> = new Set();

  function setRecoverySourceProvider(next: RecoverySourceProvider | null): void {
    provider = next;
  }

  /** One that waits for its turn will write the newest state, and no other is queued behind it. */
  async function saveRecovery(): Promise<boolean> {
    if (!snapshot.value) return false;
    waiting ??= latest.then(() => {
      waiting = null;
      return project.attempt(write);
    });
    latest = waiting;
    return latest;
  }

  async function write(): Promise<boolean> {
    if (snapshot.value) await doInSlices(checkAhead(snapshot.value));
    if (!snapshot.value) return false;
    const payload = buildWorkspacePayload(snapshot.value, sources.value, sourceRefs.value);
    const formalFilePath = project.filePath.value;
    const { outline, gaps, parts } = await cutSnapshot(payload.snapshot, createSlices());
    // The back end sees only what is new of it, and a point that can't be read must not replace one that can.
    if (gaps.length > 0) validateWorkspaceSnapshotV2(payload.snapshot);
    const request: FullRequest = { ...payload, formalFilePath, snapshot: outline, gaps };
    const unreferenced = pickDocuments(request.sources, (id) => !request.sourceRefs[id]);
    const answer = await send({ ...request, sources: unreferenced }, parts);
    if (!answer.success) {
      const isMended =
        answer.error.code === 'WORKSPACE_SOURCE_MISSING' && (await retryWithBytes(request, parts));
      if (!isMended) throw toCodedError(answer.error);
    } else if (answer.data.stale) {
      // One that should have gone with its review and could not be removed, so that nobody was asked about it.
      throw new CodedError(
        'WORKSPACE_RECOVERY_STALE',
        '上次意外退出留下的恢复记录尚未处理，当前修改未自动保存',
      );
    }
    project.lastError.value = null;
    return true;
  }

  async function send(request: FullRequest, parts: Parts): Promise<Envelope<RecoverySaveResult>> {
    let answer = await sendWith(request, groupsOf(parts, storedParts));
    // Its last point is gone, or holds much that is no longer needed.
    if (!answer.success && answer.error.code === 'WORKSPACE_RECOVERY_PART_MISSING')
      answer = await sendWith(request, groupsOf(parts));
    if (answer.success) storedParts = new Set(parts.keys());
    return answer;
  }

  /** Each group waits for the answer to the one before, so that the page and its other requests get their turn. */
  async function sendWith(
    request: FullRequest,
    groups: Iterable<PartGroup>,
  ): Promise<Envelope<RecoverySaveResult>> {
    const { sendRecoveryParts, saveRecovery: save } = pelno().workspace;
    let last: PartGroup | undefined;
    for (const group of groups) {
      if (last) await dataOf(sendRecoveryParts({ projectId: request.projectId, ...last }));
      last = group;
    }
    return save({ ...request, ...last });
  }

  /** The back end has lost a source: hand it again all that the page can still find. */
  async function retryWithBytes(request: FullRequest, parts: Parts): Promise<boolean> {
    const found: Sources = {};
    const renewed: SourceRefs = {};
    for (const { id, fileName } of request.snapshot.documents) {
      const bytes =
        request.sourceRefs[id] && (request.sources[id] ?? (await provider?.(id, request.projectId)));
      if (!bytes?.length) continue;
      found[id] = bytes;
      // Without a new reference the bytes themselves travel.
      const answer = await pelno()
        .desensitization.registerSource({ fileName, fileBuffer: bytes })
        .catch(() => null);
      if (answer?.success) renewed[id] = answer.sourceRef;
    }
    if (Object.keys(found).length === 0) return false;

    await dataOf(
      send(
        {
          ...request,
          sources: pickDocuments({ ...request.sources, ...found }, (id) => !renewed[id]),
          sourceRefs: { ...request.sourceRefs, ...renewed },
        },
        parts,
      ),
    );
    if (snapshot.value?.projectId === request.projectId) {
      const taken = pickDocuments(renewed, (id) => sourceRefs.value[id]?.id === request.sourceRefs[id]?.id);
      sourceRefs.value = { ...sourceRefs.value, ...taken };
      if (project.format.value !== 'v1') sources.value = pickDocuments(sources.value, (id) => !taken[id]);
    }
    return true;
  }

  return { saveRecovery, setRecoverySourceProvider, settled: () => latest };
}
