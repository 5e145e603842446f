// The spreadsheets that pages have open. A page sees only its own, and they end with it.
import { randomUUID } from 'node:crypto';
import type { TableSessionInfo } from '#bridge/contract/excel.ts';
import type { RegisterSourceRequest, SourceRef } from '#bridge/contract/sources.ts';
import { TABLE_CANCELLED_TEXT } from '#main/tables/table-limits.ts';
import type { AppPage, Unsubscribe } from '#platform/types.ts';
import { createAbortError } from '#shared/abort-error.ts';
import { codedError } from '#shared/errors.ts';
import { isExcelInput } from '#shared/tables/table-format.ts';
import type { SourceServices } from '../sources/source-channels.ts';
import { type OpenOptions, openTable } from './open-table.ts';
import type { TableHandle } from './table-handle.ts';

export interface RunningRecognition {
  controller: AbortController;
  /** Never rejects. */
  ended: Promise<unknown>;
  /** Once a newer one has taken its place or its session is closed, the page hears no more of it. */
  isSilenced?: boolean;
}

export interface TableSession {
  readonly id: string;
  readonly owner: AppPage;
  readonly fileName: string;
  readonly size: number;
  /** The user's file, which no output may replace. */
  readonly sourcePath?: string;
  table: TableHandle;
  /** Its own registration, under which a review file reads the source. */
  sourceRef: SourceRef;
  recognition?: RunningRecognition;
  readonly stopWatching: Unsubscribe;
}

export function sessionInfoOf({ id, fileName, sourceRef, table }: TableSession): TableSessionInfo {
  return { sessionId: id, fileName, sourceRef, book: table.book };
}

function abort(recognition: RunningRecognition, silently: boolean): void {
  recognition.isSilenced ||= silently;
  recognition.controller.abort();
}

type Sources = Pick<SourceServices, 'registry' | 'unlockedSourcePaths'>;

export class TableSessions {
  readonly #sessions = new Map<string, TableSession>();
  readonly #sources: Sources;

  constructor(sources: Sources) {
    this.#sources = sources;
  }

  require(page: AppPage, sessionId: string): TableSession {
    const session = this.#sessions.get(sessionId);
    if (session?.owner.id !== page.id)
      throw codedError('TABLE_SESSION_CLOSED', '表格会话已结束，请先保存审查进度，再重新打开');
    return session;
  }

  /** The reference stays the caller's. */
  async open(page: AppPage, reference: SourceRef, options: OpenOptions = {}): Promise<TableSession> {
    const { registry, unlockedSourcePaths } = this.#sources;
    const sourceId = registry.latestId(reference.id);
    const record = registry.get(sourceId);
    if (!record || !isExcelInput(record.fileName)) throw new Error('表格源引用已失效，或文件不是 XLSX / CSV');
    const { fileName, size, filePath = unlockedSourcePaths.get(sourceId) } = record;
    const id = randomUUID();
    let isPageGone = false;
    const stopWatching = page.onGone(() => {
      isPageGone = true;
      const session = this.#sessions.get(id);
      // Nobody is left to hear of a failure.
      if (session) this.close(session).catch(() => undefined);
    });
    let table: TableHandle | undefined;
    try {
      table = await openTable(page, registry, record, options);
      if (isPageGone) throw createAbortError(TABLE_CANCELLED_TEXT);
      const sourceRef = await this.#register({ fileName, size, table });
      const session = {
        id,
        owner: page,
        fileName,
        size,
        sourcePath: filePath,
        table,
        sourceRef,
        stopWatching,
      };
      this.#sessions.set(id, session);
      return session;
    } catch (error) {
      stopWatching();
      await table?.dispose();
      throw error;
    }
  }

  /** From a path or from bytes. */
  async openFile(page: AppPage, file: RegisterSourceRequest, options?: OpenOptions): Promise<TableSession> {
    const { sourceRef, created } = await this.#sources.registry.register(file);
    try {
      return await this.open(page, sourceRef, options);
    } finally {
      if (created) await this.#sources.registry.release([sourceRef.id]);
    }
  }

  /** A review file that the page saved with the reference has released it. */
  async liveSourceRef(session: TableSession): Promise<SourceRef> {
    if (!this.#sources.registry.get(session.sourceRef.id)) session.sourceRef = await this.#register(session);
    return session.sourceRef;
  }

  abortRecognition(page: AppPage, { silently = false } = {}): void {
    for (const { owner, recognition } of this.#sessions.values()) {
      if (owner.id === page.id && recognition) abort(recognition, silently);
    }
  }

  async close(session: TableSession): Promise<void> {
    if (!this.#sessions.delete(session.id)) return;
    session.stopWatching();
    if (session.recognition) abort(session.recognition, true);
    await Promise.all([session.table.dispose(), this.#sources.registry.release([session.sourceRef.id])]);
  }

  async #register({
    fileName,
    size,
    table,
  }: Pick<TableSession, 'fileName' | 'size' | 'table'>): Promise<SourceRef> {
    const provider = { openReadStream: () => table.sourceStream() };
    return (await this.#sources.registry.registerProvider({ fileName, size, provider })).sourceRef;
  }
}
