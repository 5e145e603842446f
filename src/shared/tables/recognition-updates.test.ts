import { expect, onTestFinished, test, vi } from 'vitest';
import {
  assertExcelRecognitionProgress,
  type CheckpointMatch,
  type ExcelRecognitionProgress,
  type RecognitionUpdate,
} from './recognition-progress.ts';
import { mergeRecognitionProgress, RecognitionPublisher } from './recognition-updates.ts';

/** A run over three rows of two cells. */
function startRun(storage: 'memory' | 'disk' = 'memory') {
  const progress: ExcelRecognitionProgress = {
    schemaVersion: 1,
    status: 'running',
    processedCells: 0,
    totalCells: 6,
    ranges: [0, 1, 2].map((row) => ({
      sheetId: 's',
      range: { r1: row, r2: row, c1: 0, c2: 1 },
      cellCount: 2,
      status: 'pending',
    })),
    checkpoint: { fingerprint: 'a'.repeat(64), chunks: [] },
  };
  const updates: RecognitionUpdate[] = [];
  const found: string[][] = [];
  const publisher = new RecognitionPublisher(progress, {
    storage,
    incrementalProgress: true,
    onProgress(update, entities) {
      updates.push(update);
      found.push(entities.map(({ id }) => id));
    },
  });
  publisher.publishRecognitionProgress([], true);
  function finish(index: number) {
    progress.ranges[index].status = 'complete';
    progress.processedCells += 2;
    progress.checkpoint!.chunks.push({
      index,
      matches: [{ type: 'name_cn', text: '张三', start: 1, end: 3 }],
    });
    if (index === 2) progress.status = 'complete';
    publisher.markRangeChanged(index);
    publisher.publishRecognitionProgress([{ id: `e${index}` }], index === 2);
  }
  return { progress, updates, found, finish };
}

const matchesIn = ({ chunks }: NonNullable<ExcelRecognitionProgress['checkpoint']>) =>
  chunks[0].matches as CheckpointMatch[];
const HALF = { textHash: '', names: ['phone'], numbers: [0, 1, 3] };

const mergeAll = (updates: RecognitionUpdate[]) =>
  updates.reduce<ExcelRecognitionProgress | null>(mergeRecognitionProgress, null);

test.each([
  { storage: 'memory', sent: [3, 1, 1, 1], entities: [[], ['e0'], ['e1'], ['e2']] },
  { storage: 'disk', sent: [3, 3], entities: [[], ['e0', 'e1', 'e2']] },
] as const)(
  'from $storage only changes travel, and add up to the record of the run',
  ({ storage, sent, entities }) => {
    vi.useFakeTimers();
    onTestFinished(() => void vi.useRealTimers());
    const { progress, updates, found, finish } = startRun(storage);
    [0, 1, 2].forEach(finish);
    expect([updates.map(({ ranges }) => ranges.length), found]).toEqual([sent, entities]);
    expect(mergeAll(updates)).toStrictEqual(progress);
  },
);

test.each<[string, (update: Required<RecognitionUpdate>) => unknown]>([
  ['follows a lost one', ({ delta }) => Object.assign(delta, { baseRevision: 2, revision: 3 })],
  [
    'takes a range back',
    ({ delta, ranges }) => {
      delta.rangeStart = 0;
      ranges.unshift({ ...ranges[0], range: { r1: 0, r2: 0, c1: 0, c2: 1 }, status: 'running' });
    },
  ],
  ['miscounts', (update) => update.processedCells++],
  ['is of another run', ({ checkpoint }) => Object.assign(checkpoint, { fingerprint: 'b'.repeat(64) })],
  ['has a misplaced match', ({ checkpoint }) => Object.assign(matchesIn(checkpoint)[0], { end: 9 })],
  ['has half a packed match', ({ checkpoint }) => Object.assign(checkpoint.chunks[0], { matches: HALF })],
])('an update that %s is refused and changes nothing', (_name, spoil) => {
  const { progress, updates, finish } = startRun();
  finish(0);
  const held = mergeAll(updates);
  finish(1);
  const spoiled = JSON.parse(JSON.stringify(updates[2]));
  spoil(spoiled);
  expect(() => mergeRecognitionProgress(held, spoiled)).toThrow(
    'Excel incremental recognition progress is invalid',
  );
  expect(mergeRecognitionProgress(held, updates[2])).toEqual(progress);
});

test.each<[string, (progress: Required<ExcelRecognitionProgress>) => unknown]>([
  ['recognition progress is invalid', (progress) => Object.assign(progress, { delta: {} })],
  ['range is invalid', ({ ranges }) => ranges[1].range.r1--],
  ['coverage is inconsistent', (progress) => progress.processedCells++],
  ['coverage is inconsistent', (progress) => Object.assign(progress, { status: 'complete' })],
  ['checkpoint range is invalid', ({ checkpoint }) => checkpoint.chunks.push({ index: 1, matches: [] })],
  [
    'checkpoint match is invalid',
    ({ checkpoint }) => Object.assign(matchesIn(checkpoint)[0], { confidence: 2 }),
  ],
])('a stored record is refused: %s', (message, spoil) => {
  const { progress, finish } = startRun();
  finish(0);
  spoil(progress as Required<ExcelRecognitionProgress>);
  expect(() => assertExcelRecognitionProgress(progress)).toThrow(message);
});
