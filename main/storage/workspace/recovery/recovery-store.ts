import { stat } from 'node:fs/promises';
import type {
  OpenedProject,
  PartGroup,
  RecoveryItem,
  RecoverySaveRequest,
  RecoverySaveResult,
} from '#bridge/contract/workspace.ts';
import { inDataFolder } from '#main/base/data-folder.ts';
import { oneAtATime } from '#main/base/one-at-a-time.ts';
import { pathExists } from '#main/base/path-exists.ts';
import type { KeyHierarchy } from '#main/storage/keys/key-hierarchy.ts';
import { ProtectedObjectStore } from '#main/storage/protected-object-store.ts';
import { codeOf } from '#shared/errors.ts';
import { isOneOf } from '#shared/unknown-values.ts';
import type { WorkspaceSnapshotV2 } from '#shared/workspace/snapshot.ts';
import {
  normalizeWorkspaceSnapshot,
  validateWorkspaceSnapshotV2,
} from '#shared/workspace/validate-snapshot.ts';
import type { WorkspaceSource } from '../container-zip.ts';
import { matchesItsSnapshot, type OpenDocuments, sourceIdsOf } from '../document-sources.ts';
import { demand } from '../v1/layout.ts';
import {
  markSession,
  newSession,
  ProjectFolder,
  projectFolders,
  type SessionMark,
  unmarkSession,
} from './folders.ts';
import { gatherParts, NO_PARTS, partsIn, writeParts } from './parts.ts';
import { itemOf, lockedItem, type RecoveryPoint, readPoint, readWholeSnapshot, writePoint } from './point.ts';
import {
  openSource,
  referenceFingerprint,
  registerSources,
  type SourceNotes,
  type SourceServices,
  sourceFile,
  writeSources,
} from './sources.ts';

const MAX_POINTS = 20;
/** The point is missing or damaged, or its key is. */
const UNREADABLE_CODES = [
  'WORKSPACE_RECOVERY_INVALID',
  'KEY_HIERARCHY_SLOT_INVALID',
  'KEY_HIERARCHY_AUTH_FAILED',
  'KEY_HIERARCHY_INVALID',
];

/** Before there is a password, points are written as well; the first one that the user sets opens them. */
const NEEDS_PASSWORD_CODES = ['KEY_HIERARCHY_LOCKED', 'KEY_HIERARCHY_NOT_CONFIGURED'];

type StoredPoint = Pick<RecoveryPoint, 'meta' | 'parts'>;

interface ListedPoint {
  item: RecoveryItem;
  /** Worth offering to a page that has just loaded. */
  isUnfinished: boolean;
}

/** One autosaved, encrypted point for each project, so that a review survives a crash. */
export class WorkspaceRecoveryStore {
  readonly #root: string;
  readonly #services: SourceServices;
  /** Two saves that overlap would both pass the test of their revisions, and delete each other's sources. */
  readonly #inTurn = oneAtATime();
  readonly #openedSources = new Map<string, { ids: string[]; notes: SourceNotes }>();
  /** Of each project the point that this run wrote last, without what is long in it. */
  readonly #written = new Map<string, StoredPoint>();
  /** For the next point of one project. Only in memory, so that the last one stays whole until that is written. */
  #sentAhead: { projectId: string; parts: Map<string, Uint8Array> } | undefined;
  #session: SessionMark | undefined;
  #isSessionMarked = false;

  constructor(root: string, keys: KeyHierarchy, documents: OpenDocuments) {
    this.#root = root;
    this.#services = { objects: new ProtectedObjectStore(keys), documents };
  }

  async beginSession(): Promise<void> {
    for (const folder of await projectFolders(this.#root)) {
      const isNeeded = !(await folder.isDiscarded()) && !(await folder.isAbandoned());
      if (!isNeeded) await folder.remove().catch(() => undefined);
    }
    this.#session = await newSession(this.#root);
    // A full disk must not keep the user from his documents. The first save tries again.
    await this.#markSession().catch(() => undefined);
  }

  async markSessionClean(): Promise<void> {
    if (!this.#session) return;
    await unmarkSession(this.#root, this.#session);
    // The application may stay open after all, when an update doesn't start. The next save marks it again.
    this.#isSessionMarked = false;
  }

  takeParts({ projectId, ...group }: PartGroup & { projectId: string }): void {
    if (this.#sentAhead?.projectId !== projectId) this.#sentAhead = { projectId, parts: new Map() };
    for (const [id, bytes] of partsIn(group)) this.#sentAhead.parts.set(id, bytes);
  }

  save(request: RecoverySaveRequest): Promise<RecoverySaveResult> {
    const ahead = this.#sentAhead?.projectId === request.projectId ? this.#sentAhead.parts : [];
    this.#sentAhead = undefined;
    const sent = new Map([...ahead, ...partsIn(request)]);
    return this.#inTurn(() => inDataFolder(() => this.#save(request, sent)));
  }

  /** Newest first. */
  async list(): Promise<RecoveryItem[]> {
    return (await this.#listAll(false)).slice(0, MAX_POINTS).map(({ item }) => item);
  }

  async listPromptCandidates(): Promise<RecoveryItem[]> {
    const unfinished = (await this.#listAll(false)).filter(({ isUnfinished }) => isUnfinished);
    return unfinished.slice(0, MAX_POINTS).map(({ item }) => item);
  }

  /** The references stay good until the point is opened again or discarded. */
  open(projectId: string): Promise<OpenedProject> {
    return this.#inTurn(async () => {
      const folder = new ProjectFolder(this.#root, projectId);
      demand(
        (await pathExists(folder.point.filePath)) || !(await pathExists(folder.plainPointPath)),
        'WORKSPACE_RECOVERY_LEGACY_MIGRATION_REQUIRED',
        '这是旧版明文临时记录；请从原版本恢复后重新保存为加密审查文件',
      );
      const point = await this.readCurrent(projectId);
      const { meta } = point;
      const { snapshot, lost } = await readWholeSnapshot(this.#services.objects, folder, point);
      await this.#releaseOpenedSources(projectId);
      const { sourceRefs, damagedDocuments, notes } = await registerSources(
        { meta, snapshot },
        folder,
        this.#services,
      );
      this.#openedSources.set(projectId, { ids: sourceIdsOf(sourceRefs), notes });
      for (const { id, fileName } of lost) {
        const size = meta.sources?.[id]?.plaintextBytes ?? 0;
        damagedDocuments.push({ id, fileName, size, isReviewLost: true });
      }
      return {
        snapshot,
        sources: {},
        sourceRefs,
        ...(damagedDocuments.length > 0 && { damagedDocuments }),
        format: meta.format === 'v3' ? 'v3' : 'v2',
      };
    });
  }

  discard(projectId: string): Promise<void> {
    return this.#inTurn(() => this.#discard(projectId));
  }

  /**
   * A point older than the saved file goes: the next start would offer it before the file. So does one of an earlier run,
   * whose revisions say nothing of this one's: the user has gone on without it.
   */
  discardSaved(projectId: string, savedRevision: number): Promise<void> {
    return this.#inTurn(async () => {
      const point = await this.readCurrent(projectId, true).catch(() => undefined);
      if (!point) return;
      const { lastAutosavedRevision, sessionId } = point.meta;
      const isOlder = lastAutosavedRevision <= savedRevision || sessionId !== this.#session?.sessionId;
      if (isOlder) await this.#discard(projectId);
    });
  }

  /** The copies that were made of these sources, by document. No password is needed, since they are only stored again. */
  async copiesOf({
    projectId,
    sourceRefs = {},
  }: Pick<RecoverySaveRequest, 'projectId' | 'sourceRefs'>): Promise<Record<string, WorkspaceSource>> {
    const { objects } = this.#services;
    const folder = new ProjectFolder(this.#root, projectId);
    const point = await this.readCurrent(projectId, true).catch(() => undefined);
    const copies: Record<string, WorkspaceSource> = {};
    for (const [id, note] of Object.entries(point?.meta.sources ?? {})) {
      const { fingerprint, plaintextBytes } = note;
      if (fingerprint !== referenceFingerprint(sourceRefs[id]?.id, plaintextBytes)) continue;
      copies[id] = {
        uncompressedBytes: plaintextBytes,
        open: () => openSource(sourceFile(folder, id, note), objects),
      };
    }
    return copies;
  }

  async readCurrent(projectId: string, protectedWrite = false): Promise<RecoveryPoint> {
    return readPoint(this.#services.objects, new ProjectFolder(this.#root, projectId), protectedWrite);
  }

  /** Without its mark, nobody would be offered the points of a session that breaks off. */
  async #markSession(): Promise<void> {
    if (!this.#session || this.#isSessionMarked) return;
    await markSession(this.#root, this.#session);
    this.#isSessionMarked = true;
  }

  async #save(
    request: RecoverySaveRequest,
    sent: ReadonlyMap<string, Uint8Array>,
  ): Promise<RecoverySaveResult> {
    demand(
      matchesItsSnapshot(request),
      'WORKSPACE_REVISION_MISMATCH',
      '自动恢复请求与 workspace revision 不一致',
    );
    const { projectId, revision, gaps = [] } = request;
    // It will be read as one of the second schema, and a point that can't be read must not replace one that can.
    const snapshot =
      gaps.length > 0
        ? (request.snapshot as WorkspaceSnapshotV2)
        : normalizeWorkspaceSnapshot(request.snapshot);
    if (snapshot !== request.snapshot) validateWorkspaceSnapshotV2(snapshot);
    const folder = new ProjectFolder(this.#root, projectId);
    const stored = await this.#pointToReplace(folder);
    if (stored && stored.meta.lastAutosavedRevision > revision) {
      return {
        projectId,
        savedRevision: stored.meta.lastAutosavedRevision,
        savedAt: stored.meta.savedAt,
        stale: true,
      };
    }

    const gathered = await gatherParts(request, sent, stored?.parts ?? NO_PARTS, folder);
    // Until the new point stands, nobody knows which one a failure leaves.
    this.#written.delete(projectId);
    await this.#markSession();
    const notes = { stored: stored?.meta.sources, opened: this.#openedSources.get(projectId)?.notes };
    const sources = await writeSources(request, folder, notes, this.#services);
    const parts = await writeParts(gathered, folder, this.#services.objects);
    const { projectName, updatedAt, documents } = snapshot;
    const meta: RecoveryPoint['meta'] = {
      schemaVersion: 2,
      projectId,
      projectName,
      updatedAt,
      savedAt: new Date().toISOString(),
      lastAutosavedRevision: revision,
      formalFilePath: request.formalFilePath ?? null,
      documentCount: documents.length,
      documentNames: documents.map(({ fileName }) => fileName),
      sources,
      sessionId: this.#session?.sessionId,
      format: request.format === 'v3' ? 'v3' : 'v2',
    };
    await writePoint(this.#services.objects, folder, { schemaVersion: 3, meta, snapshot, gaps, parts });
    this.#written.set(projectId, { meta, parts });
    await folder.keepOnly([
      ...Object.keys(parts.packs).map((name) => folder.pack(name).filePath),
      ...Object.entries(sources).map(([id, note]) => sourceFile(folder, id, note).filePath),
    ]);
    await this.#prune(projectId);
    return { projectId, savedRevision: revision, savedAt: meta.savedAt, stale: false };
  }

  async #pointToReplace(folder: ProjectFolder): Promise<StoredPoint | undefined> {
    if (await folder.isDiscarded()) return undefined;
    const { filePath, objectType, objectId } = folder.point;
    const written = this.#written.get(folder.projectId);
    // Under keys that have changed since, what lies there is as good as lost.
    const check = written && this.#services.objects.checkAccess(filePath, objectType, objectId);
    const isStanding = await check?.then(
      () => true,
      () => false,
    );
    if (isStanding) return written;
    return this.readCurrent(folder.projectId, true).catch((error) => {
      // A point that nobody can read must not stop every later autosave of its project.
      if (isOneOf(codeOf(error), UNREADABLE_CODES)) return undefined;
      throw error;
    });
  }

  /** The point just saved stays whatever the clock says. */
  async #prune(savedId: string): Promise<void> {
    // Listing decrypts every point, and an autosave comes every few seconds.
    if ((await projectFolders(this.#root)).length <= MAX_POINTS) return;
    const others = (await this.#listAll(true)).filter(({ item }) => item.projectId !== savedId);
    for (const { item } of others.slice(MAX_POINTS - 1)) await this.#discard(item.projectId);
  }

  async #listAll(protectedWrite: boolean): Promise<ListedPoint[]> {
    const listed: ListedPoint[] = [];
    for (const folder of await projectFolders(this.#root)) {
      const point = !(await folder.isDiscarded()) && (await this.#describe(folder, protectedWrite));
      if (point) listed.push(point);
    }
    return listed.sort((a, b) => b.item.updatedAt.localeCompare(a.item.updatedAt));
  }

  async #describe(
    { projectId, point: { filePath } }: ProjectFolder,
    protectedWrite: boolean,
  ): Promise<ListedPoint | undefined> {
    try {
      const point = await this.readCurrent(projectId, protectedWrite);
      // A page asks only once, when it loads: what this run has stored by then was left by a page that crashed.
      const { sessionId, brokenOffBefore = [] } = this.#session ?? {};
      const wasCutOff = isOneOf(point.meta.sessionId, [...brokenOffBefore, sessionId]);
      const lacksPages = point.snapshot.documents.some(
        ({ fileKind, detection }) => fileKind === 'pdf' && detection.pdfOcrProgress?.status === 'incomplete',
      );
      return { item: itemOf(point), isUnfinished: wasCutOff || lacksPages };
    } catch (error) {
      if (!isOneOf(codeOf(error), NEEDS_PASSWORD_CODES)) return undefined;
      const status = await stat(filePath).catch(() => undefined);
      return status && { item: lockedItem(projectId, status.mtime), isUnfinished: true };
    }
  }

  async #discard(projectId: string): Promise<void> {
    const folder = new ProjectFolder(this.#root, projectId);
    this.#written.delete(projectId);
    await this.#releaseOpenedSources(projectId);
    await folder.discard();
  }

  async #releaseOpenedSources(projectId: string): Promise<void> {
    await this.#services.documents.release(this.#openedSources.get(projectId)?.ids ?? []);
    this.#openedSources.delete(projectId);
  }
}
