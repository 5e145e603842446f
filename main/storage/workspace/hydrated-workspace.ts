/*
 * Holds an open review file together with its snapshot, and lends the documents' sources to a
 * registry that reads them from the file on demand. The constructor joins the manifest's list of
 * documents with the snapshot. `checkSources` then reads each source once and marks the damaged
 * ones, and `registerSources` hands out only those that are neither marked nor lost, so a check
 * has to come first to have an effect there. From then on the registry decides the lifetime: when
 * its last provider is closed, the reader is closed too.
 */
import type { Readable } from 'node:stream';
import { finished } from 'node:stream/promises';
import type { LegacyOfficeOrigin, SourceRef } from '#bridge/contract/sources.ts';
import type { DamagedDocument } from '#bridge/contract/workspace.ts';
import type { WorkspaceSnapshotV2 } from '#shared/workspace/snapshot.ts';
import type { QavReader } from './container-manager.ts';
import { isDamage } from './qav-format.ts';
import { QavV2HydrationError } from './v2/document-check.ts';

/** A document's source inside the open file. */
export interface HydratedSource {
  documentId: string;
  fileName: string;
  size: number;
  legacyOffice?: LegacyOfficeOrigin;
  openReadStream(): Promise<Readable>;
  openRange(start: number, length: number): Promise<Readable>;
}

/** What an opened workspace needs of the source registry. */
export interface ProviderRegistry {
  registerProvider(input: {
    fileName: string;
    size: number;
    legacyOffice?: LegacyOfficeOrigin;
    provider: {
      openReadStream(): Promise<Readable>;
      readRange(start: number, length: number): Promise<Uint8Array>;
      close(): Promise<void>;
    };
  }): Promise<{ sourceRef: SourceRef }>;
  release(ids: readonly string[]): Promise<unknown>;
}

/** An opened file. It owns its reader, from which the sources are read when they are needed. */
export class HydratedWorkspace {
  readonly reader: QavReader;
  readonly snapshot: WorkspaceSnapshotV2;
  readonly sources: readonly HydratedSource[];
  readonly format: 'v2' | 'v3';
  readonly #lost: ReadonlySet<string>;
  readonly #damagedSources = new Set<string>();
  #closed = false;

  /** @param lost The documents that the snapshot lacks, because they are damaged. */
  constructor(reader: QavReader, snapshot: WorkspaceSnapshotV2, lost: readonly string[] = []) {
    this.#lost = new Set(lost);
    this.reader = reader;
    this.snapshot = snapshot;
    this.format = reader.manifest.schemaVersion === 3 ? 'v3' : 'v2';
    // The manifest also names lost documents. They have no entry in the snapshot, so their
    // `legacyOffice` is undefined.
    const origins = new Map(snapshot.documents.map(({ id, legacyOffice }) => [id, legacyOffice]));
    this.sources = reader.manifest.documents.map(({ id, fileName, sourceBytes }) => ({
      documentId: id,
      fileName,
      size: sourceBytes,
      legacyOffice: origins.get(id) as LegacyOfficeOrigin | undefined,
      // `async` turns an error thrown at once by the reader into a rejection, which the `then`
      // chain in `checkSources` needs.
      openReadStream: async () => reader.openDocumentSource(id),
      openRange: async (start, length) => reader.openDocumentSourceRange(id, start, length),
    }));
  }

  get damagedDocuments(): DamagedDocument[] {
    return this.sources
      .filter((source) => !this.#isWhole(source))
      .map(({ documentId: id, fileName, size }) => ({
        id,
        fileName,
        size,
        isReviewLost: this.#lost.has(id),
      }));
  }

  get closed(): boolean {
    return this.#closed;
  }

  /**
   * Answers the references by document id. When the registry has released the last of them, the workspace closes
   * itself and calls `afterRelease`.
   */
  async registerSources(
    registry: ProviderRegistry,
    afterRelease?: () => void | Promise<void>,
  ): Promise<Record<string, SourceRef>> {
    if (this.#closed) throw new QavV2HydrationError('QAV_V2_HYDRATION_CLOSED', 'V2 工作区已经关闭');
    const held = new Set<HydratedSource>();
    // Holds back the closing while sources are still being added: if the first were released
    // before the second is registered, `held` would be empty for a moment and the reader would be
    // closed too early.
    let isRegistering = true;
    let isFinished = false;
    const finishIfUnused = async () => {
      if (isRegistering || isFinished || held.size > 0) return;
      isFinished = true;
      await this.close();
      await afterRelease?.();
    };

    const references: Record<string, SourceRef> = {};
    try {
      for (const source of this.sources.filter((source) => this.#isWhole(source))) {
        const { fileName, size, legacyOffice, openReadStream } = source;
        const provider = {
          openReadStream,
          readRange: (start: number, length: number) => readRange(source, start, length),
          close() {
            held.delete(source);
            return finishIfUnused();
          },
        };
        // Before the call, so that a `close` arriving while the registration is under way finds
        // the source to remove.
        held.add(source);
        references[source.documentId] = (
          await registry.registerProvider({ fileName, size, legacyOffice, provider })
        ).sourceRef;
      }
    } catch (error) {
      // Only finished registrations are in `references`; the one that failed is still in `held`,
      // hence the `clear`. Errors of the cleanup are dropped so that the caller gets the first
      // one.
      await registry.release(Object.values(references).map(({ id }) => id)).catch(() => undefined);
      held.clear();
      isRegistering = false;
      await finishIfUnused().catch(() => undefined);
      throw error;
    }
    isRegistering = false;
    // Without a single whole source no provider would ever call `close`, so the workspace closes
    // here.
    await finishIfUnused();
    return references;
  }

  /** Damage to a source would else show only when the project is saved, and take all work since the opening with it. */
  async checkSources(): Promise<void> {
    try {
      for (const { documentId, openReadStream } of this.sources) {
        // `resume` discards the bytes, so a large source is read to its end without being held in
        // memory.
        const check = openReadStream().then((stream) => finished(stream.resume()));
        await check.catch((error) => {
          // Damage costs one document. After any other error the workspace is closed and can't be
          // used further.
          if (!isDamage(error)) throw error;
          this.#damagedSources.add(documentId);
        });
      }
    } catch (error) {
      await this.close().catch(() => undefined);
      throw error;
    }
  }

  #isWhole({ documentId }: HydratedSource): boolean {
    return !this.#lost.has(documentId) && !this.#damagedSources.has(documentId);
  }

  async close(): Promise<void> {
    if (this.#closed) return;
    // Set before the wait, so that a second call doesn't close the reader again. That call returns
    // at once, even if the first is still closing.
    this.#closed = true;
    await this.reader.close();
  }
}

async function readRange(source: HydratedSource, start: number, length: number): Promise<Buffer> {
  const bytes = Buffer.concat(await (await source.openRange(start, length)).toArray());
  // A range that runs past the end comes back short: 100 bytes asked where 60 are left give 60,
  // which is an error and not a partial result.
  if (bytes.length === length) return bytes;
  throw new QavV2HydrationError('QAV_V2_SOURCE_RANGE_INVALID', `文档 ${source.documentId} 范围读取不完整`);
}
