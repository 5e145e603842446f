/*
 * Opens, saves, profiles and lists review files, and sends each to the plain archive or to the
 * encrypted container by what the file or the request says. Opening registers the sources of the
 * documents and hands out references, which a later save can send instead of the bytes. Saves take
 * turns: each compares the seal of the file with the one noted when this run last opened or wrote
 * it, writes, and notes the new one. The recent list is brought up to date afterwards, and its
 * failure spoils neither an open nor a save.
 */
import { randomUUID } from 'node:crypto';
import { basename } from 'node:path';
import { Readable } from 'node:stream';
import type { LegacyOfficeOrigin, SourceRef } from '#bridge/contract/sources.ts';
import type {
  OpenedProject,
  OpenedWorkspace,
  QavMigrationResult,
  RecentWorkspaceItem,
  ReusableCounts,
  ReviewProfile,
  WorkspaceSaveRequest,
  WorkspaceSaveResult,
} from '#bridge/contract/workspace.ts';
import { oneAtATime } from '#main/base/one-at-a-time.ts';
import { pathExists } from '#main/base/path-exists.ts';
import { codedError, codeOf } from '#shared/errors.ts';
import type { WorkspaceFormat, WorkspaceSnapshot } from '#shared/workspace/snapshot.ts';
import { peekSecureContainerHeader } from '../container/secure-container.ts';
import type { QavContainerManager, QavReader } from './container-manager.ts';
import { registerOpened, type SourceCopies, saveV2 } from './container-save.ts';
import {
  keepStoredOcrPages,
  matchesItsSnapshot,
  type OpenDocuments,
  sourceIdsOf,
} from './document-sources.ts';
import type { HydratedWorkspace } from './hydrated-workspace.ts';
import { QavHydrator } from './hydrator.ts';
import { sniffQavFormat, withAdvice } from './qav-format.ts';
import type { RecentWorkspaceIndex } from './recent-index.ts';
import { buildReviewProfile } from './review-profile/review-profile.ts';
import type { WorkspaceArchive } from './v1/workspace-archive.ts';

export interface WorkspaceServiceParts {
  archive: WorkspaceArchive;
  manager: QavContainerManager;
  recent: RecentWorkspaceIndex;
  documents: OpenDocuments;
  recovery: SourceCopies;
  appVersion: string;
}

/** The one door to review files of every layout. */
export class WorkspaceService {
  readonly #parts: WorkspaceServiceParts;
  readonly #hydrator: QavHydrator;
  /**
   * Kept in memory only, so a path has counts once this run has opened, saved or profiled its
   * file.
   */
  readonly #countsByPath = new Map<string, ReusableCounts>();
  /** Else a slow save of an older state could replace the file after a newer one. */
  readonly #inTurn = oneAtATime();
  /** By path, of the file as this run has opened or written it. */
  readonly #seals = new Map<string, string | undefined>();

  constructor(parts: WorkspaceServiceParts) {
    this.#parts = parts;
    this.#hydrator = new QavHydrator(parts.manager);
  }

  async open(filePath: string): Promise<OpenedWorkspace> {
    // Taken before the reading. If another program replaces the file meanwhile, the older seal is
    // noted and the next save in place is refused, instead of overwriting what was never shown. A
    // file whose header can't be read has no seal.
    const seal = await sealOf(filePath).catch(() => undefined);
    const isPlain = (await sniffQavFormat(filePath)) === 'v1';
    const opened = await withAdvice(async () =>
      isPlain ? this.#openPlain(filePath) : this.#adopt(await this.#hydrator.open(filePath)),
    );
    const { snapshot, format, sourceRefs } = opened;
    try {
      // Built for its counts, and it can throw. The caller then never gets the references, so the
      // sources must be released here.
      this.#profileOf(snapshot, filePath, format);
    } catch (error) {
      await this.#parts.documents.release(sourceIdsOf(sourceRefs));
      throw error;
    }
    this.#seals.set(filePath, seal);
    await this.#remember(filePath, (stored) => ({
      ...describe(snapshot, filePath),
      lastOpenedAt: new Date().toISOString(),
      lastSavedAt: stored ? stored.lastSavedAt : snapshot.updatedAt,
    }));
    return { filePath, ...opened };
  }

  /** For a transfer copy: nothing is written, and it doesn't enter the recent list. */
  async openTransientV2Reader(reader: QavReader): Promise<OpenedProject> {
    return this.#adopt(await this.#hydrator.openReader(reader));
  }

  async save(request: WorkspaceSaveRequest): Promise<WorkspaceSaveResult> {
    if (!matchesItsSnapshot(request))
      throw codedError('WORKSPACE_REVISION_MISMATCH', '保存请求与 workspace revision 不一致');
    const { projectId, filePath, revision, snapshot } = request;
    const written = await this.#inTurn(async () => {
      // Inside the turn, not before it: a waiting save must compare with the seal that the save
      // ahead of it leaves behind, or it would take that file for a foreign one.
      await this.#checkOwnFile(request);
      try {
        return await this.#write(request);
      } finally {
        // Also when a step behind the replacement has failed: the file is ours.
        this.#seals.set(filePath, await sealOf(filePath).catch(() => undefined));
      }
    });
    const savedAt = new Date().toISOString();
    try {
      this.#profileOf(snapshot, filePath, written.format);
    } catch {
      // The file is saved, and the page must learn that.
    }
    await this.#remember(filePath, () => ({
      ...describe(snapshot, filePath),
      lastOpenedAt: savedAt,
      lastSavedAt: savedAt,
    }));
    return { projectId, filePath, savedRevision: revision, savedAt, ...written };
  }

  async readReviewProfile(filePath: string): Promise<ReviewProfile> {
    const { snapshot, format } = await withAdvice(() => this.#readSnapshot(filePath));
    const profile = this.#profileOf(snapshot, filePath, format);
    // Reading a profile isn't saving, and the number of documents isn't counted here. A file that
    // is new to the list gets null for both.
    await this.#remember(filePath, (stored) => ({
      displayName: buildRecentDisplayName(snapshot, filePath),
      lastOpenedAt: new Date().toISOString(),
      lastSavedAt: stored ? stored.lastSavedAt : null,
      documentCount: stored?.documentCount ?? null,
      aiJobId: snapshot.aiJobId,
    }));
    return profile;
  }

  async listRecent(): Promise<RecentWorkspaceItem[]> {
    return (await this.#parts.recent.list()).map((entry) => {
      const counts = this.#countsByPath.get(entry.filePath);
      // Tells a file without reusable content from one that this run hasn't looked into. Both
      // would otherwise show no counts.
      return { ...entry, ...counts, reusableContentKnown: !!counts };
    });
  }

  forgetRecent(filePath: string): Promise<void> {
    return this.#parts.recent.forget(filePath);
  }

  migrateV1ToV2(sourcePath: string, targetPath: string): Promise<QavMigrationResult> {
    return this.#parts.manager.migrateLegacy(sourcePath, targetPath);
  }

  /** A file that was opened or saved counts, whether the list can be written or not. */
  async #remember(...entry: Parameters<RecentWorkspaceIndex['remember']>): Promise<void> {
    await this.#parts.recent.remember(...entry).catch(() => undefined);
  }

  async #adopt(opened: HydratedWorkspace): Promise<OpenedProject> {
    await opened.checkSources();
    const sourceRefs = await registerOpened(opened, this.#parts.documents);
    const { snapshot, format, damagedDocuments } = opened;
    return {
      snapshot,
      sources: {},
      sourceRefs,
      format,
      ...(damagedDocuments.length > 0 && { damagedDocuments }),
    };
  }

  /**
   * The archive is read whole into memory, and each source is then served from there, so the file
   * itself isn't needed after this. An empty or absent source gets no reference, while its
   * document stays in the snapshot.
   */
  async #openPlain(filePath: string): Promise<OpenedProject> {
    const { archive, documents } = this.#parts;
    const { snapshot, sources } = await archive.readV2(filePath);
    const sourceRefs: Record<string, SourceRef> = {};
    try {
      for (const { id, fileName, legacyOffice } of snapshot.documents) {
        const bytes = sources[id];
        if (!bytes?.length) continue;
        const provider = {
          openReadStream: async () => Readable.from([bytes]),
          readRange: async (start: number, length: number) =>
            Buffer.from(bytes.subarray(start, start + length)),
          close: async () => undefined,
        };
        const origin = legacyOffice as LegacyOfficeOrigin | undefined;
        sourceRefs[id] = (
          await documents.registerProvider({ fileName, size: bytes.length, legacyOffice: origin, provider })
        ).sourceRef;
      }
    } catch (error) {
      // Those registered before the failure would stay, since nobody receives their ids.
      await documents.release(sourceIdsOf(sourceRefs));
      throw error;
    }
    keepStoredOcrPages(snapshot, sourceRefs, documents);
    return { snapshot, sources, sourceRefs, format: 'v1' };
  }

  async #readSnapshot(filePath: string): Promise<Pick<OpenedProject, 'snapshot' | 'format'>> {
    if ((await sniffQavFormat(filePath)) === 'v1') {
      return { snapshot: (await this.#parts.archive.readV2(filePath)).snapshot, format: 'v1' };
    }
    const opened = await this.#hydrator.open(filePath);
    // Only the snapshot is wanted, so the container isn't held open and no source is registered.
    await opened.close();
    return opened;
  }

  /** What a synchronising program has put there may be a colleague's newer review. */
  async #checkOwnFile({ filePath, sourceFilePath = filePath }: WorkspaceSaveRequest): Promise<void> {
    const seal = this.#seals.get(filePath);
    // Nothing is compared for a file without a noted seal, for a save that comes from another
    // file, or where the target has gone. A request without sourceFilePath counts as a save in
    // place.
    if (!seal || sourceFilePath !== filePath || !(await pathExists(filePath))) return;
    // A header that can't be read throws its own error here, which stops the save just as a
    // different seal does.
    if ((await sealOf(filePath)) !== seal)
      throw codedError('WORKSPACE_FILE_CHANGED', '原审查文件已被其他程序更改，未被覆盖；请另存为其他名称');
  }

  async #write(request: WorkspaceSaveRequest): Promise<Pick<WorkspaceSaveResult, 'format' | 'sourceRefs'>> {
    const { archive, manager, documents, recovery, appVersion } = this.#parts;
    const { filePath, snapshot, sources = {}, format } = request;
    // A plain file never takes the place of an encrypted one, whatever the request forgot to say.
    const isOverEncrypted = (await sniffQavFormat(filePath).catch(() => undefined)) === 'v2';
    if (format !== 'v2' && format !== 'v3' && !isOverEncrypted) {
      try {
        await archive.write({ filePath, snapshot, sources, appVersion });
        return { format: 'v1' };
      } catch (error) {
        // The archive refuses some content with this code, and then the save goes on to the
        // encrypted container. Other errors end it.
        if (codeOf(error) !== 'WORKSPACE_V1_REQUIRES_V2') throw error;
      }
    }
    const sent = Object.entries(request.sourceRefs ?? {}).filter(([, reference]) => reference);
    // The page may still name ids from before an earlier save. With saves 1 and 2 under way
    // together, save 2 holds the ids that save 1 has replaced, and they are looked up only now,
    // when its turn has come.
    const sourceRefs = Object.fromEntries(
      sent.map(([id, reference]) => [id, { ...reference, id: documents.latestId(reference.id) }]),
    );
    return saveV2({ ...request, sourceRefs }, manager, documents, recovery);
  }

  /** Also notes the counts that the recent list shows. */
  #profileOf(snapshot: WorkspaceSnapshot, filePath: string, format: WorkspaceFormat): ReviewProfile {
    const profile = buildReviewProfile(snapshot, filePath, format, randomUUID);
    this.#countsByPath.set(filePath, {
      reusableCorrectionCount: profile.corrections.length,
      reusablePseudonymCount: profile.pseudonyms.entries.length,
    });
    return profile;
  }
}

/** No two files have the same one, since each is written under a key of its own. */
async function sealOf(filePath: string): Promise<string> {
  return (await peekSecureContainerHeader(filePath)).headerAuth.tagBase64;
}

function describe(snapshot: WorkspaceSnapshot, filePath: string) {
  return {
    displayName: buildRecentDisplayName(snapshot, filePath),
    documentCount: snapshot.documents.length,
    aiJobId: snapshot.aiJobId,
  };
}

/** Names that a save proposes by itself: 批量审查（3份）, 脱敏审查文件 2 */
const PROPOSED_NAME = /^(?:批量审查（\d+份）|(?:脱敏审查文件|表格审查)[ \d()（）]*|mvj_[0-9a-f]{32})$/;

/** The user finds a review by the name that he gave it. What else it is called says which documents it holds. */
function buildRecentDisplayName({ documents, projectName }: WorkspaceSnapshot, filePath: string): string {
  const name = basename(filePath).replace(/\.qav$/i, '');
  // A name equal to that of the project says nothing new either, and is treated like a proposal.
  if (name !== projectName && !PROPOSED_NAME.test(name)) return name;
  const first = documents[0]?.fileName.trim();
  // With one document its file name is shown, with two the first and the number, as in a.pdf 等 2
  // 份文档. Where the first name is blank, a single document falls back on the project and then on
  // the file, and several on their number alone.
  if (documents.length <= 1) return first || projectName || name;
  return first ? `${first} 等 ${documents.length} 份文档` : `批量审查（${documents.length}份文档）`;
}
