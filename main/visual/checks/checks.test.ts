import { expect, test } from 'vitest';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { SealCheckTask } from './seal-check-task.ts';
import { replaceVisualMatchesOnPages } from './visual-check-matrix.ts';
import { VisualCheckRegistry } from './visual-check-registry.ts';

const docId = 'vc_1';

test('a page counts by its last status, and only the latest task of a document writes', () => {
  const checks = new VisualCheckRegistry();
  const stale = checks.startVisualCheckTask({ docId });
  const task = checks.startVisualCheckTask({ docId });
  task.ok('seal', 1, 2.7);
  task.ok('seal', 3, 2);
  task.failed('seal', 3);
  task.ok('seal', 0, 1);
  stale.ok('face', 1, 1);
  stale.finish();
  expect(checks.getVisualCheckMatrix(docId)!.types).toEqual({
    seal: {
      pages: { 1: { status: 'ok', hits: 2 }, 3: { status: 'failed', reasonCode: 'detect-error', hits: 0 } },
      summary: { okPages: 1, failedPages: 1, skippedPages: 0 },
    },
  });
  expect([stale, task].map((handle) => handle.hasRecorded('seal', 2))).toEqual([true, false]);
  expect(checks.isVisualCheckActive(docId)).toBe(true);
  task.finish();
  expect(checks.isVisualCheckActive(docId)).toBe(false);
  // A run over some pages forgets what was recorded of those alone.
  checks.startVisualCheckTask({ docId, pageNumbers: [1] });
  expect(checks.getVisualCheckMatrix(docId)!.types.seal).toMatchObject({
    pages: { 3: { status: 'failed' } },
    summary: { okPages: 0, failedPages: 1 },
  });
});

test('a type is stopped alone, all stop with their parent, and one can start again', () => {
  const checks = new VisualCheckRegistry();
  const parent = new AbortController();
  const task = checks.startVisualCheckTask({ docId, parentSignal: parent.signal });
  const stopped = () => [task.signalFor('face')!.aborted, task.signalFor('qr')!.aborted];
  expect(checks.cancelVisualCheckTypes(docId, ['face'])).toEqual({ success: true, aborted: ['face'] });
  expect(stopped()).toEqual([true, false]);
  parent.abort();
  checks.resetVisualCheckType(docId, 'face');
  expect(stopped()).toEqual([false, true]);
  expect(checks.startVisualCheckTask({ docId, parentSignal: parent.signal }).signalFor('seal')!.aborted).toBe(
    true,
  );
});

test('a second look replaces its own type on its own pages, each mark once', () => {
  const mark = (type: string, pageNumber: number, x: number) =>
    ({ type, pageNumber, meta: { bbox: { x, y: 0, width: 10, height: 10 } } }) as PIIMatch;
  const others = [mark('qr_code', 1, 50), mark('seal', 2, 50)];
  const fresh = [mark('qr_code', 2, 50), mark('qr_code', 2, 51)];
  const merged = replaceVisualMatchesOnPages([mark('qr_code', 2, 0), ...others], fresh, {
    type: 'qr',
    pages: [2],
  });
  expect(merged).toEqual([...others, fresh[0]]);

  const drawn = (match: PIIMatch, size: number) =>
    ({ ...match, meta: { ...match.meta, ocrImageWidth: size, ocrImageHeight: size } }) as PIIMatch;
  const earlier = [drawn(mark('face', 1, 50), 1000)];
  const elsewhere = drawn(mark('face', 1, 50), 100);
  expect(replaceVisualMatchesOnPages(earlier, [elsewhere], { type: 'face', pages: [] })).toHaveLength(2);
});

test('the seal check is complete only with all its pages, switched on and not paused', () => {
  const task = new SealCheckTask();
  task.setTargets([1, 2, 3]);
  task.completedPages.add(3).add(1);
  expect(task.snapshot(true)).toEqual({ status: 'deferred', completedPageNumbers: [1, 3] });
  task.completedPages.add(2);
  expect([task.snapshot(true).status, task.snapshot(false).status]).toEqual(['complete', 'deferred']);
  task.pause();
  expect(task.snapshot(true).status).toBe('deferred');
});

test.each([
  { keepGoing: false, passed: [1, 'closed'] },
  { keepGoing: true, passed: [1, 2, 'closed'] },
])('a pause passes on $passed', async ({ keepGoing, passed }) => {
  const task = new SealCheckTask();
  const seen: unknown[] = [];
  async function* pages() {
    try {
      yield 1;
      task.pause();
      yield 2;
    } finally {
      seen.push('closed');
    }
  }
  for await (const page of task.whileActive(pages(), keepGoing)) seen.push(page);
  expect(seen).toEqual(passed);
});
