// Recognition of a workbook, chunk by chunk. Each finished chunk goes into the progress record, so that a later run of
// the same input goes on where this one was stopped.
import { createHash } from 'node:crypto';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { sha256 } from '#main/base/sha256.ts';
import { valueKey } from '#main/entities/user-rules/match-values.ts';
import { throwIfAborted } from '#shared/abort-error.ts';
import { isTextType } from '#shared/entities/entity-type.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { codeOf } from '#shared/errors.ts';
import type {
  ExcelRecognitionProgress,
  PackedMatches,
  RecognitionRange,
  RecognitionUpdate,
} from '#shared/tables/recognition-progress.ts';
import { RecognitionPublisher } from '#shared/tables/recognition-updates.ts';
import type { TableEntity } from '#shared/tables/table-entities.ts';
import type { TableBook } from '#shared/tables/workbook.ts';
import {
  inMebibytes,
  RECOGNITION_CANCELLED_TEXT,
  recognitionLimit,
  TABLE_STREAM_LIMITS,
} from '../table-limits.ts';
import { offeredMatches, packFindings, reusableFindings, unpackFindings } from './checkpoint.ts';
import { WHOLE_CHUNKS } from './field-memo.ts';
import { ModelResultCache } from './model-cache.ts';
import {
  buildExcelRecognitionChunks,
  type RecognitionChunk,
  recognitionRangeOf,
} from './recognition-chunks.ts';
import type { UserRuleContext } from './reconcile.ts';
import { RunFindings } from './run-findings.ts';

const { rangeText, checkpointBytes } = TABLE_STREAM_LIMITS;
const ROW_TOO_LONG = '单行文本超过自动识别上限，请人工审查并补录敏感内容';
const CHECKPOINT_FULL = `识别断点达到 ${inMebibytes(checkpointBytes)} 保护上限，请拆分文件或继续人工审查；已完成范围和人工修改可保存`;

/** `hasOnlyRules`: the name model has failed. */
export type Recognize = (text: string) => Promise<{ matches: PIIMatch[]; hasOnlyRules?: boolean }>;

export interface RecognitionContext extends UserRuleContext {
  /** What else the engine was told to find: a run of other rules does not go on with the findings of this one. */
  engineRules?: readonly unknown[];
  resumeProgress?: ExcelRecognitionProgress;
  incrementalProgress?: boolean;
}

export interface RecognitionTiming {
  phase: 'prepare' | 'chunk' | 'complete' | 'failed' | 'canceled';
  index: number;
  cells: number;
  characters: number;
  entities: number;
  cache: 'checkpoint' | 'identical' | 'none';
  recognizeMs: number;
  reconcileMs: number;
  publishMs: number;
  totalMs: number;
  modelCharacters?: number;
  reusedCells?: number;
  ruleCells?: number;
}

export interface RecognitionHooks {
  onProgress?(update: RecognitionUpdate, entities: TableEntity[]): void;
  onTiming?(timing: RecognitionTiming): void;
}

/** Gives the chunks in the order of their ranges, anew at each call. */
export type ChunkSource = () => AsyncIterable<RecognitionChunk> | Iterable<RecognitionChunk>;

export function recognitionTiming(
  phase: RecognitionTiming['phase'],
  startedAt: number,
  figures: Partial<RecognitionTiming>,
): RecognitionTiming {
  const none = {
    index: 0,
    cells: 0,
    characters: 0,
    entities: 0,
    recognizeMs: 0,
    reconcileMs: 0,
    publishMs: 0,
  };
  return { phase, ...none, cache: 'none', totalMs: performance.now() - startedAt, ...figures };
}

const cellsOf = (ranges: readonly RecognitionRange[]) =>
  ranges.reduce((sum, { cellCount }) => sum + cellCount, 0);

/** For a book that holds all its cells. */
export async function detectExcelEntities(
  book: TableBook,
  enabledTypes: Iterable<string>,
  recognize: Recognize,
  signal?: AbortSignal,
  context: RecognitionContext = {},
  hooks: RecognitionHooks = {},
): Promise<TableEntity[]> {
  const startedAt = performance.now();
  const chunks = buildExcelRecognitionChunks(book);
  const ranges = chunks.map(recognitionRangeOf);
  const hash = createHash('sha256');
  for (const chunk of chunks) hash.update(JSON.stringify(chunk));
  hooks.onTiming?.(recognitionTiming('prepare', startedAt, { index: chunks.length, cells: cellsOf(ranges) }));
  const source = () => chunks;
  return detectExcelChunkSource(
    book,
    ranges,
    source,
    hash.digest('hex'),
    enabledTypes,
    recognize,
    signal,
    context,
    hooks,
  );
}

/** The answer is the whole list: what an update has brought may since have given way to a longer finding. */
export async function detectExcelChunkSource(
  book: Pick<TableBook, 'sourceFingerprint' | 'storage'>,
  ranges: readonly RecognitionRange[],
  chunks: ChunkSource,
  chunkFingerprint: string,
  enabledTypes: Iterable<string>,
  recognize: Recognize,
  signal?: AbortSignal,
  context: RecognitionContext = {},
  hooks: RecognitionHooks = {},
): Promise<TableEntity[]> {
  throwIfAborted(signal, RECOGNITION_CANCELLED_TEXT);
  const types = new Set([...enabledTypes].filter(isTextType));
  const { ruleSetSnapshot = null, workspaceCorrections = [], engineRules = [] } = context;
  const rules = {
    rules: ruleSetSnapshot,
    // The other documents of a batch teach new texts to mask all the time, and those are searched for in every chunk.
    corrections: workspaceCorrections.filter(({ kind }) => kind !== 'forceDetect'),
    ...(engineRules.length > 0 && { engineRules }),
  };
  const fingerprint = sha256(
    [
      'excel-recognition-v5',
      JSON.stringify([...types].sort()),
      book.sourceFingerprint,
      JSON.stringify(rules),
      chunkFingerprint,
    ].join(''),
  );
  const storage = book.storage ?? 'memory';
  return new RecognitionRun({ ranges, fingerprint, storage, types, recognize, signal, context, hooks }).run(
    chunks,
  );
}

interface RunInput {
  ranges: readonly RecognitionRange[];
  fingerprint: string;
  storage: 'memory' | 'disk';
  types: ReadonlySet<string>;
  recognize: Recognize;
  signal?: AbortSignal;
  context: RecognitionContext;
  hooks: RecognitionHooks;
}

type EngineAnswer = { found: PIIMatch[] } & Partial<RecognitionTiming>;

interface Reading {
  chunk: RecognitionChunk;
  index: number;
  startedAt: number;
  reading: Promise<EngineAnswer>;
}

class RecognitionRun {
  readonly #input: RunInput;
  readonly #progress: ExcelRecognitionProgress;
  readonly #publisher: RecognitionPublisher<TableEntity>;
  readonly #findings: RunFindings;
  readonly #offered: ReturnType<typeof offeredMatches>;
  readonly #learned: ReadonlySet<string>;
  readonly #stored: { index: number; matches: PackedMatches }[] = [];
  readonly #cache = new ModelResultCache();
  #storedBytes = 0;
  /** The next run may have the name model again, and then reads anew what this one has read without it. */
  #hasOnlyRules = false;
  /** In the order of their chunks. */
  readonly #readings: Reading[] = [];
  /** What the last chunk still needs that no reading waits for. */
  #finishLast: (() => void) | undefined;

  constructor(input: RunInput) {
    const { ranges, fingerprint, storage, context, hooks } = input;
    this.#input = input;
    this.#progress = {
      schemaVersion: 1,
      status: 'running',
      processedCells: 0,
      totalCells: cellsOf(ranges),
      ranges: ranges.map((range) => ({ ...range, status: 'pending' })),
      checkpoint: { fingerprint, chunks: this.#stored },
    };
    this.#publisher = new RecognitionPublisher(this.#progress, {
      storage,
      incrementalProgress: context.incrementalProgress === true,
      onProgress: (update, entities) => hooks.onProgress?.(update, entities),
    });
    this.#findings = new RunFindings(input.types, context);
    this.#offered = offeredMatches(context.resumeProgress, fingerprint, ranges.length);
    this.#learned = new Set(
      (context.workspaceCorrections ?? []).flatMap(({ kind, enabled, entityType, pattern }) =>
        kind === 'forceDetect' && enabled ? valueKey(entityType, pattern) : [],
      ),
    );
  }

  async run(chunks: ChunkSource): Promise<TableEntity[]> {
    const startedAt = performance.now();
    const report = (phase: RecognitionTiming['phase'], entities: number) => {
      const figures = { index: this.#stored.length, cells: this.#progress.processedCells, entities };
      this.#input.hooks.onTiming?.(recognitionTiming(phase, startedAt, figures));
    };
    try {
      this.#publisher.publishRecognitionProgress([], true);
      await this.#forEach(chunks, (chunk, index) => this.#recogniseChunk(chunk, index))
        .then(() => this.#settleReadings(0))
        .finally(() => this.#finishEarlier());
      // Once more, so that what a later chunk has shown reaches the earlier ones.
      const result: TableEntity[] = [];
      await this.#forEach(chunks, (chunk, index) => {
        const own = unpackFindings(chunk, this.#stored[index].matches);
        const found = this.#findings.withOrganisations(chunk, own, index);
        for (const entity of this.#findings.toTableEntities(chunk, found)) result.push(entity);
      });
      this.#progress.status = 'complete';
      const late = result.filter(({ id }) => !this.#publisher.publishedIds.has(id));
      this.#publisher.publishRecognitionProgress(late, true);
      report('complete', result.length);
      return result;
    } catch (error) {
      report(this.#publishFailure(error), this.#findings.entityCount);
      throw error;
    }
  }

  async #forEach(
    chunks: ChunkSource,
    work: (chunk: RecognitionChunk, index: number) => void | Promise<void>,
  ) {
    let index = 0;
    for await (const chunk of chunks()) {
      throwIfAborted(this.#input.signal, RECOGNITION_CANCELLED_TEXT);
      await work(chunk, index++);
      await nextTurn();
    }
  }

  /**
   * While the engine reads one chunk, the one before it is finished. In a long table it has the next one by then as well: what this
   * one teaches would hardly spare it a cell more, and the model would have to wait.
   */
  async #recogniseChunk(chunk: RecognitionChunk, index: number): Promise<void> {
    const startedAt = performance.now();
    const reading = this.#read(chunk, index);
    // Nobody waits for it when the chunk before fails.
    reading.catch(() => undefined);
    this.#readings.push({ chunk, index, startedAt, reading });
    // An engine in this thread gives the model its texts first.
    await nextTurn();
    await this.#settleReadings(index < WHOLE_CHUNKS ? 0 : 1);
  }

  async #settleReadings(ahead: number): Promise<void> {
    while (this.#readings.length > ahead) {
      this.#finishEarlier();
      const { chunk, index, startedAt, reading } = this.#readings.shift()!;
      this.#setStatus(index, 'running');
      this.#publisher.publishRecognitionProgress();
      const { found, ...figures } = await reading;
      throwIfAborted(this.#input.signal, RECOGNITION_CANCELLED_TEXT);
      const readAt = performance.now();
      // Later texts depend on what this teaches.
      const own = this.#findings.settle(chunk, found);
      const [recognizeMs, reconcileMs] = [readAt - startedAt, performance.now() - readAt];
      const timing = recognitionTiming('chunk', startedAt, { ...figures, index, recognizeMs, reconcileMs });
      this.#finishLast = () => this.#finishChunk(chunk, own, timing);
    }
  }

  #finishEarlier(): void {
    const finish = this.#finishLast;
    this.#finishLast = undefined;
    finish?.();
  }

  #finishChunk(chunk: RecognitionChunk, own: PIIMatch[], timing: RecognitionTiming): void {
    const { index } = timing;
    const finishedFrom = performance.now();
    // What it adds waits for the second pass, when all organisations are known.
    this.#findings.withOrganisations(chunk, own, index);
    const entities = this.#findings.toTableEntities(chunk, own);
    this.#store({ index, matches: packFindings(chunk, own, !this.#hasOnlyRules) });
    const reconcileMs = performance.now() - finishedFrom;

    const { cellCount } = this.#progress.ranges[index];
    this.#setStatus(index, 'complete');
    this.#progress.processedCells += cellCount;
    this.#publisher.publishRecognitionProgress(entities, index === 0);
    const ownMs = performance.now() - finishedFrom;
    this.#input.hooks.onTiming?.({
      ...timing,
      cells: cellCount,
      characters: chunk.text.length,
      entities: entities.length,
      reconcileMs: timing.reconcileMs + reconcileMs,
      publishMs: ownMs - reconcileMs,
      totalMs: timing.totalMs + ownMs,
    });
  }

  /** From the checkpoint, from an equal text of this run, or from the engine. */
  async #read(chunk: RecognitionChunk, index: number): Promise<EngineAnswer> {
    const { types, recognize } = this.#input;
    if (chunk.text.length > rangeText) recognitionLimit('TABLE_RECOGNITION_TEXT_LIMIT', ROW_TOO_LONG);
    const offered = reusableFindings(chunk, this.#offered.get(index), types, this.#learned);
    if (offered)
      return { found: offered, cache: 'checkpoint', modelCharacters: 0, reusedCells: 0, ruleCells: 0 };
    const { text, map, ...counts } = this.#findings.prepare(chunk);
    const cached = this.#cache.get(text);
    if (cached) return { ...counts, found: map(cached), cache: 'identical', modelCharacters: 0 };
    const { matches, hasOnlyRules } = text.trim() ? await recognize(text) : { matches: [] };
    this.#hasOnlyRules ||= hasOnlyRules === true;
    this.#cache.add(text, matches);
    return { ...counts, found: map(matches), modelCharacters: text.length };
  }

  #store(chunk: { index: number; matches: PackedMatches }): void {
    this.#storedBytes += Buffer.byteLength(JSON.stringify(chunk));
    if (this.#storedBytes > checkpointBytes) recognitionLimit('TABLE_MARK_LIMIT', CHECKPOINT_FULL);
    this.#stored.push(chunk);
  }

  #setStatus(index: number, status: RecognitionRange['status']): void {
    this.#progress.ranges[index].status = status;
    this.#publisher.markRangeChanged(index);
  }

  #publishFailure(error: unknown): 'canceled' | 'failed' {
    const isCancelled = this.#input.signal?.aborted;
    const status = isCancelled ? 'canceled' : 'failed';
    this.#progress.status = status;
    this.#progress.failureCode = isCancelled ? 'TASK_CANCELLED' : (codeOf(error) ?? 'TABLE_MODEL_FAILED');
    const running = this.#progress.ranges.findIndex((range) => range.status === 'running');
    if (running >= 0) this.#setStatus(running, isCancelled ? 'pending' : 'failed');
    this.#publisher.publishRecognitionProgress([], true);
    return status;
  }
}
