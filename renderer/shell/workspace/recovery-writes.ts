import type { RecoverySaveRequest } from '#bridge/contract/workspace.ts';
import { CodedError } from '#shared/errors.ts';
import { dataOf, pelno, toCodedError } from '../back-end.ts';
import { type Project, pickDocuments, type SourceRefs, type Sources } from './open-project.ts';
import { buildWorkspacePayload } from './workspace-payload.ts';

export type RecoverySourceProvider = (
  documentId: string,
  projectId: string,
) => Uint8Array | null | Promise<Uint8Array | null>;

type FullRequest = Required<RecoverySaveRequest>;

/** The background writes from which a review comes back after a crash. They never make the project clean. */
export function createRecoveryWrites(project: Project) {
  const { snapshot, sources, sourceRefs } = project;
  let provider: RecoverySourceProvider | null = null;
  let latest = Promise.resolve(true);

  function setRecoverySourceProvider(next: RecoverySourceProvider | null): void {
    provider = next;
  }

  async function saveRecovery(): Promise<boolean> {
    if (!snapshot.value) return false;
    latest = latest.then(() => project.attempt(write));
    return latest;
  }

  async function write(): Promise<boolean> {
    if (!snapshot.value) return false;
    const request: FullRequest = {
      ...buildWorkspacePayload(snapshot.value, sources.value, sourceRefs.value),
      formalFilePath: project.filePath.value,
    };
    const unreferenced = pickDocuments(request.sources, (id) => !request.sourceRefs[id]);
    const answer = await pelno().workspace.saveRecovery({ ...request, sources: unreferenced });
    if (!answer.success) {
      const isMended = answer.error.code === 'WORKSPACE_SOURCE_MISSING' && (await retryWithBytes(request));
      if (!isMended) throw toCodedError(answer.error);
    } else if (answer.data.stale) {
      // The user has left it undecided, and opened the review file that it goes back to.
      throw new CodedError(
        'WORKSPACE_RECOVERY_STALE',
        '上次意外退出留下的恢复记录尚未处理，当前修改未自动保存',
      );
    }
    project.lastError.value = null;
    return true;
  }

  /** The back end has lost a source: hand it again all that the page can still find. */
  async function retryWithBytes(request: FullRequest): Promise<boolean> {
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
      pelno().workspace.saveRecovery({
        ...request,
        sources: pickDocuments({ ...request.sources, ...found }, (id) => !renewed[id]),
        sourceRefs: { ...request.sourceRefs, ...renewed },
      }),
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
