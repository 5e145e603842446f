// The main thread's end of a large table. It keeps the encrypted source, so a worker that is lost can be replaced by one
// that parses it again.
import { mkdtemp, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { Readable } from 'node:stream';
import { entryFile } from '#main/base/app-entry.ts';
import { asDataFolderError } from '#main/base/data-folder.ts';
import { getSafeTempDir } from '#main/base/paths.ts';
import { inWorkFolder, makeWorkFolder, removeWorkFolder } from '#main/base/work-folders.ts';
import { type RequestOptions, WorkerClient } from '#main/base/worker-client.ts';
import { createAbortError, throwIfAborted } from '#shared/abort-error.ts';
import type { KnownName } from '#shared/entities/known-names.ts';
import { codedError, codeOf } from '#shared/errors.ts';
import type { MaskedPlaces } from '#shared/tables/readable-cells.ts';
import type { TableEntity } from '#shared/tables/table-entities.ts';
import type { TableReadQuery, TableScope } from '#shared/tables/table-queries.ts';
import type { SheetNameMarks, TableBook, TableOutputFormat } from '#shared/tables/workbook.ts';
import { EncryptedSourceSpool, sourcePieces } from '../disk/source-spool.ts';
import type { RestoreMappings, TableRestoreOptions } from '../output/restore.ts';
import type { RecognitionContext, RecognitionHooks, Recognize } from '../recognition/detect-table.ts';
import { RECOGNITION_CANCELLED_TEXT, TABLE_CANCELLED_TEXT } from '../table-limits.ts';
import type { TableOperationTask } from '../table-task.ts';
import { answeringPort } from './port-calls.ts';
import type { SourceRange, TableCalls } from './table-calls.ts';

const WORKER_EXIT = 'TABLE_WORKER_EXIT';
/** Cells live for one block only. In a small nursery many would outlive a collection, and be copied for nothing. */
const THREAD = {
  resourceLimits: {
    maxYoungGenerationSizeMb: 24,
    // A table needs a tenth of it. Under a limit above 2 GB the engine lets the memory grow fourfold before it clears it.
    maxOldGenerationSizeMb: 2000,
  },
};

type Entities = readonly TableEntity[];

interface Opening {
  fileName: string;
  csvDelimiter: string | undefined;
  workerPath: string;
  cacheRoot: string;
  source: EncryptedSourceSpool;
}

interface Thread {
  client: WorkerClient<TableCalls>;
  /** Settles when it has opened the table. */
  ready: Promise<void>;
}

export class TableWorkerClient {
  /** With the first page of cells only. */
  book!: TableBook;
  readonly #opening: Opening;
  #thread: Thread | undefined;
  #disposal: Promise<void> | undefined;

  private constructor(opening: Opening) {
    this.#opening = opening;
  }

  static open(
    fileName: string,
    bytes: Uint8Array,
    csvDelimiter?: string,
    workerPath?: string,
    task?: TableOperationTask,
  ): Promise<TableWorkerClient> {
    const { length } = bytes;
    return TableWorkerClient.openStream(
      fileName,
      Readable.from([bytes]),
      length,
      csvDelimiter,
      workerPath,
      task,
    );
  }

  /** Uses up the stream. After a failure nothing is left on disk. */
  static async openStream(
    fileName: string,
    stream: Readable,
    size: number,
    csvDelimiter?: string,
    workerPath = entryFile('main/workers/table'),
    task?: TableOperationTask,
  ): Promise<TableWorkerClient> {
    // An early failure would end the process; reading the stream throws it later.
    stream.on('error', () => undefined);
    let cacheRoot: string | undefined;
    let client: TableWorkerClient | undefined;
    try {
      cacheRoot = await makeWorkFolder();
      const source = await EncryptedSourceSpool.spool(join(cacheRoot, 'source'), stream, size, task);
      client = new TableWorkerClient({ fileName, csvDelimiter, workerPath, cacheRoot, source });
      await client.#running(task).ready;
      return client;
    } catch (error) {
      if (client) await client.dispose();
      else if (cacheRoot) await removeWorkFolder(cacheRoot);
      throw asDataFolderError(error, getSafeTempDir());
    } finally {
      stream.destroy();
    }
  }

  /** The one request that is repeated after the loss of the worker: the user has only scrolled. */
  async read(query: TableReadQuery = {}) {
    try {
      return await this.call('read', query);
    } catch (error) {
      if (codeOf(error) !== WORKER_EXIT) throw error;
      return this.call('read', query);
    }
  }

  search(
    entities: Entities,
    query: string,
    preview?: boolean,
    task?: TableOperationTask,
    scope?: TableScope,
  ) {
    return this.call('search', { entities, query, preview, scope }, task);
  }

  audit(entities: Entities, text: string, type: string, scope?: TableScope, task?: TableOperationTask) {
    return this.call('audit', { entities, text, type, scope }, task);
  }

  findReadable(masked: MaskedPlaces, texts: readonly KnownName[], task?: TableOperationTask) {
    return this.call('find-readable', { masked, texts }, task);
  }

  formulaPlan(entities: Entities, task?: TableOperationTask) {
    return this.call('formula-plan', { entities }, task);
  }

  validateOutput(entities: Entities, format: TableOutputFormat, consent: boolean, task?: TableOperationTask) {
    return this.call('validate-output', { entities, format, consent }, task);
  }

  writeOutput(
    filePath: string,
    entities: Entities,
    format: TableOutputFormat,
    consent: boolean,
    csvUtf8?: boolean,
    task?: TableOperationTask,
    sheetNameMarks?: SheetNameMarks,
  ) {
    const request = { filePath, entities, format, consent, csvUtf8, sheetNameMarks };
    return this.call('write-output', request, task);
  }

  writeRestore(filePath: string, mappings: RestoreMappings, options?: TableRestoreOptions) {
    return this.call('write-restore', { filePath, mappings, options });
  }

  /** Answers the file itself, too. For callers outside the application. */
  restore(mappings: RestoreMappings, options?: TableRestoreOptions) {
    return inWorkFolder(async (folder) => {
      const path = join(folder, 'restored');
      const counts = await this.writeRestore(path, mappings, options);
      return { ...counts, buffer: await readFile(path) };
    });
  }

  tokenCounts(tokens: readonly string[]) {
    return this.call('token-counts', tokens);
  }

  /** A recognition that is stopped still reports its last progress, from which a later one resumes. */
  async detect(
    enabledTypes: readonly string[],
    recognize: Recognize,
    signal?: AbortSignal,
    context: RecognitionContext = {},
    onProgress?: RecognitionHooks['onProgress'],
    onTiming?: RecognitionHooks['onTiming'],
  ): Promise<TableEntity[]> {
    throwIfAborted(signal, RECOGNITION_CANCELLED_TEXT);
    const { port, close } = answeringPort(recognize);
    signal?.addEventListener('abort', close);
    try {
      return await this.call(
        'detect',
        { enabledTypes, context, port },
        {
          transfer: [port],
          onProgress: (event) =>
            'timing' in event ? onTiming?.(event.timing) : onProgress?.(event.update, event.entities),
        },
      );
    } finally {
      signal?.removeEventListener('abort', close);
      close();
    }
  }

  sourceStream(): Readable {
    const { source } = this.#opening;
    return Readable.from(
      sourcePieces((start, length) => source.read(start, length), 0, source.size),
      { objectMode: false },
    );
  }

  /** Up to 1 MB. For callers outside the application. */
  sourceRange(start: number, length: number): Promise<Uint8Array> {
    return this.#opening.source.read(start, length);
  }

  /** Resolves when a worker has the table open: a new one, if the last has been lost. */
  async recover(): Promise<void> {
    if (this.#disposal) throw codedError('TABLE_SESSION_CLOSED', '表格会话已结束');
    await this.#running().ready;
  }

  /** Open requests fail as if the worker had been lost. */
  async restart(): Promise<void> {
    await this.#endThread();
    await this.recover();
  }

  /** The worker's keys and files end with its thread. */
  dispose(): Promise<void> {
    this.#disposal ??= this.#endThread()
      .then(() => this.#opening.source.close())
      .finally(() => removeWorkFolder(this.#opening.cacheRoot));
    return this.#disposal;
  }

  /** Any request by its name. */
  async call<Method extends keyof TableCalls>(
    method: Method,
    input: TableCalls[Method]['input'],
    options?: RequestOptions<TableCalls[Method]['progress']>,
  ): Promise<TableCalls[Method]['result']> {
    throwIfAborted(options?.signal, TABLE_CANCELLED_TEXT);
    const { client, ready } = this.#running();
    await ready;
    return client.request(method, input, options).catch((error) => inTableWords(error, options?.signal));
  }

  /** All who find the worker gone wait for the same new one. */
  #running(task?: TableOperationTask): Thread {
    if (this.#disposal) throw codedError('TABLE_SESSION_CLOSED', '表格后台会话已关闭');
    if (this.#thread) return this.#thread;
    const end = async () => {
      if (this.#thread?.client === client) await this.#endThread();
    };
    const client: Thread['client'] = new WorkerClient(this.#opening.workerPath, {
      thread: THREAD,
      onLost: end,
    });
    const ready = this.#openIn(client, task).catch(async (error) => {
      await end();
      inTableWords(error, task?.signal);
    });
    this.#thread = { client, ready };
    return this.#thread;
  }

  async #openIn(client: Thread['client'], task?: TableOperationTask): Promise<void> {
    const { fileName, csvDelimiter, cacheRoot, source } = this.#opening;
    const { size, fingerprint } = source;
    const root = await mkdtemp(join(cacheRoot, 'index-'));
    // It closes with the worker's thread.
    const { port } = answeringPort(({ start, length }: SourceRange) => source.read(start, length));
    this.book = await client.request(
      'open-stream',
      { fileName, size, fingerprint, csvDelimiter, root, port },
      { ...task, transfer: [port] },
    );
  }

  async #endThread(): Promise<void> {
    const thread = this.#thread;
    this.#thread = undefined;
    await thread?.client.dispose();
  }
}

function inTableWords(cause: unknown, signal?: AbortSignal): never {
  if (signal?.aborted) throw createAbortError(TABLE_CANCELLED_TEXT);
  if (!codeOf(cause)?.startsWith('WORKER_')) throw cause;
  throw codedError(WORKER_EXIT, '表格后台处理已结束，请保存进度后重新打开', { cause });
}
