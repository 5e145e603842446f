// A recognition of a large workbook reports thousands of times, so only what has changed travels: the run publishes,
// and whoever holds the record merges.

import { demand, isIntegerIn, isList } from '../demand.ts';
import { isOneOf } from '../unknown-values.ts';
import {
  assertExcelRecognitionProgress,
  type ExcelRecognitionProgress,
  matchCountOf,
  RANGE_STATUSES,
  RECOGNITION_STATUSES,
  type RecognitionRange,
  type RecognitionUpdate,
} from './recognition-progress.ts';
import { TABLE_LIMITS } from './table-limits.ts';

const DISK_INTERVAL_MS = 1000;
/** A run that goes on from a checkpoint finds tens of thousands a second, and the page has to read them. */
const MOST_PENDING = 5000;
const INVALID = 'Excel incremental recognition progress is invalid';
const BOUNDS = ['r1', 'r2', 'c1', 'c2'] as const;

export interface PublisherOptions<Entity> {
  /** Where the workbook's cells are kept. */
  storage: 'memory' | 'disk';
  incrementalProgress: boolean;
  onProgress(update: RecognitionUpdate, entities: Entity[]): void;
}

/** The run changes `progress` in place, and says which ranges it has touched. */
export class RecognitionPublisher<Entity extends { id: string }> {
  /**
   * Ids are added when entities are queued, so it can name some that onProgress has not received
   * yet.
   */
  readonly publishedIds = new Set<string>();
  readonly #progress: ExcelRecognitionProgress;
  readonly #options: PublisherOptions<Entity>;
  #pending: Entity[] = [];
  /**
   * The last revision handed over; -1 before the first, which mergeRecognitionProgress takes as a
   * start from nothing.
   */
  #revision = -1;
  /**
   * Half-open window of the ranges to send, at first the whole list. With ten ranges, marking 3
   * and then 7 after a publication gives 3 to 8, so the untouched ones between them travel too.
   */
  #changedFrom = 0;
  #changedTo: number;
  #publishedChunks = 0;
  #publishedAt = Number.NEGATIVE_INFINITY;

  constructor(progress: ExcelRecognitionProgress, options: PublisherOptions<Entity>) {
    this.#progress = progress;
    this.#options = options;
    this.#changedTo = progress.ranges.length;
  }

  markRangeChanged(index: number): void {
    this.#changedFrom = Math.min(this.#changedFrom, index);
    this.#changedTo = Math.max(this.#changedTo, index + 1);
  }

  publishRecognitionProgress(entities: readonly Entity[] = [], forced = false): void {
    for (const entity of entities) {
      this.#pending.push(entity);
      this.publishedIds.add(entity.id);
    }
    const { storage, incrementalProgress, onProgress } = this.#options;
    const isDue = this.#pending.length >= MOST_PENDING || Date.now() - this.#publishedAt >= DISK_INTERVAL_MS;
    // Nothing is lost here: entities stay queued and the window keeps growing. No timer sends them
    // later, so the last call of a run has to be forced to be sure of going out.
    if (storage === 'disk' && !forced && !isDue) return;

    const { ranges, checkpoint } = this.#progress;
    const delta = {
      baseRevision: this.#revision,
      revision: this.#revision + 1,
      rangeStart: this.#changedFrom,
      checkpointStart: this.#publishedChunks,
    };
    const update = incrementalProgress
      ? { ...this.#slice(delta.rangeStart, this.#changedTo, delta.checkpointStart), delta }
      : this.#slice(0, ranges.length, 0);
    // State moves on only after the receiver returns. If it throws, the next publication offers
    // the same revision, window and entities again.
    onProgress(update, this.#pending);
    this.#revision += 1;
    // An empty window: the next marked index replaces both ends through Math.min and Math.max.
    this.#changedFrom = ranges.length;
    this.#changedTo = 0;
    this.#publishedChunks = checkpoint?.chunks.length ?? 0;
    this.#publishedAt = Date.now();
    // A new list rather than an emptied one, because the receiver may have kept the array it was
    // given.
    this.#pending = [];
  }

  /** Copies, since a receiver in the same process must not see the run's later changes. */
  #slice(rangeStart: number, rangeEnd: number, chunkStart: number): ExcelRecognitionProgress {
    const { ranges, checkpoint } = this.#progress;
    return {
      ...this.#progress,
      ranges: ranges.slice(rangeStart, rangeEnd).map((range) => ({ ...range })),
      ...(checkpoint && { checkpoint: { ...checkpoint, chunks: checkpoint.chunks.slice(chunkStart) } }),
    };
  }
}

/** Beside the records, because these are stored as they are. */
const mergeStates = new WeakMap<ExcelRecognitionProgress, { revision: number; matchCount: number }>();

/** While the run goes on, the lists of `held` are reused. A refused update leaves them as they were. */
export function mergeRecognitionProgress(
  held: ExcelRecognitionProgress | null | undefined,
  update: RecognitionUpdate,
): ExcelRecognitionProgress {
  const { delta, ...fields } = update;
  // A whole record gets no merge state, so no later delta can build on it.
  if (!delta) {
    assertExcelRecognitionProgress(update);
    return update;
  }
  const { baseRevision, revision, rangeStart, checkpointStart } = delta;
  demand(
    [revision, rangeStart, checkpointStart].every((value) => isIntegerIn(value, 0)),
    INVALID,
  );
  if (baseRevision === -1) {
    demand(revision === 0 && rangeStart === 0 && checkpointStart === 0, INVALID);
    assertExcelRecognitionProgress(fields);
    const matchCount = (fields.checkpoint?.chunks ?? []).reduce(
      (sum, { matches }) => sum + matchCountOf(matches),
      0,
    );
    mergeStates.set(fields, { revision, matchCount });
    return fields;
  }

  // Found by object identity: only the very record that a merge returned can go on, not a copy or
  // one read back from storage.
  const state = held && mergeStates.get(held);
  // Revisions follow without gaps: a record at 4 takes only base 4 with revision 5.
  demand(held?.checkpoint && state?.revision === baseRevision && revision === baseRevision + 1, INVALID);
  const { checkpoint } = fields;
  demand(
    fields.schemaVersion === 1 &&
      isOneOf(fields.status, RECOGNITION_STATUSES) &&
      fields.totalCells === held.totalCells &&
      isList(fields.ranges) &&
      rangeStart + fields.ranges.length <= held.ranges.length &&
      checkpoint?.fingerprint === held.checkpoint.fingerprint &&
      isList(checkpoint.chunks) &&
      checkpointStart === held.checkpoint.chunks.length,
    INVALID,
  );

  // The total is worked out again from the ranges that newly become complete. With 100 cells held
  // and a range of 40 finishing, the update must say 140; a range already complete adds nothing.
  let { processedCells } = held;
  for (const [offset, range] of fields.ranges.entries()) {
    const before = held.ranges[rangeStart + offset];
    demand(continues(range, before), INVALID);
    if (range.status === 'complete' && before.status !== 'complete') processedCells += range.cellCount;
  }
  demand(processedCells === fields.processedCells, INVALID);

  let { matchCount } = state;
  for (const [offset, chunk] of checkpoint.chunks.entries()) {
    const index = checkpointStart + offset;
    // Chunk i belongs to range i. The update's version comes first because nothing is merged yet;
    // an index before rangeStart is negative there and falls back to the held range.
    const range = fields.ranges[index - rangeStart] ?? held.ranges[index];
    demand(chunk?.index === index && range?.status === 'complete', INVALID);
    matchCount += matchCountOf(chunk.matches);
  }
  demand(matchCount <= TABLE_LIMITS.marks, INVALID);

  const isRunning = fields.status === 'running';
  // Writing starts only after the checks above. A finished run works on copies, since the full
  // assertion below can still refuse the result.
  const ranges = isRunning ? held.ranges : [...held.ranges];
  const chunks = isRunning ? held.checkpoint.chunks : [...held.checkpoint.chunks];
  for (const [offset, range] of fields.ranges.entries()) ranges[rangeStart + offset] = range;
  for (const chunk of checkpoint.chunks) chunks.push(chunk);
  const merged = { ...fields, ranges, checkpoint: { ...held.checkpoint, chunks } };
  if (!isRunning) assertExcelRecognitionProgress(merged);
  mergeStates.set(merged, { revision, matchCount });
  return merged;
}

/**
 * A range keeps its sheet, bounds and cell count, and complete is final. A null range fails at the
 * first comparison.
 */
function continues(range: RecognitionRange | null, before: RecognitionRange): boolean {
  return (
    range?.sheetId === before.sheetId &&
    range.cellCount === before.cellCount &&
    BOUNDS.every((bound) => range.range?.[bound] === before.range[bound]) &&
    isOneOf(range.status, RANGE_STATUSES) &&
    (before.status !== 'complete' || range.status === 'complete')
  );
}
