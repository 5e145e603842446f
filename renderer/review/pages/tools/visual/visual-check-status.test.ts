import { expect, onTestFinished, test } from 'vitest';
import { effectScope } from 'vue';
import type { VisualCheckMatrix, VisualPageStatus } from '#bridge/contract/visual-check.ts';
import { startPage } from '#tests/helpers/workbench-page.ts';
import { visualCheckBarView } from './bar-view.ts';
import { useVisualCheckStatus } from './visual-check-status.ts';

const STATUSES: Record<string, VisualPageStatus> = {
  o: { status: 'ok', hits: 0 },
  f: { status: 'failed', reasonCode: 'render-failed', hits: 0 },
  s: { status: 'skipped', reasonCode: 'no-model', hits: 0 },
  c: { status: 'skipped', reasonCode: 'type-cancelled', hits: 0 },
};

/** A letter for each page. */
function matrixOf(seal: string, face = 'ooo'): VisualCheckMatrix {
  const record = (letters: string) => ({
    pages: Object.fromEntries([...letters].map((letter, index) => [index + 1, STATUSES[letter]])),
    summary: { okPages: 0, failedPages: 0, skippedPages: 0 },
  });
  return { docId: '', types: { seal: record(seal), face: record(face) } };
}

test.each([
  ['ooo', 'ooo', ''],
  ['ofo', 'ofo', '2/3 页完成，1 页读取失败'],
  ['ooo', 'oss', '1/3 页完成，0 页读取失败'],
  ['occ', 'ofo', '已取消 1 类视觉识别，已完成结果保留。可稍后通过“补充检查”继续。'],
])('seals %s and faces %s', (seal, face, message) =>
  expect(visualCheckBarView(matrixOf(seal, face)).message).toBe(message),
);

test('a repeated check starts at nothing done', () => {
  const run = { types: ['seal' as const], matrix: matrixOf('off') };
  expect(['off', 'oof'].map((now) => visualCheckBarView(matrixOf(now), run).overallPercent)).toEqual([0, 50]);
});

test.each([
  ['ooo', '全文检查完成，新增 3 处候选。'],
  ['oof', '2/3 页完成，1 页读取失败'],
])('after a repeated check that ends in %s', async (after, message) => {
  let matrix = matrixOf('off');
  const page = startPage({
    'visual-check:matrix:get': () => ({ success: true, found: true, active: false, matrix }),
  });
  const bytes = new TextEncoder().encode('abc');
  const scope = effectScope();
  onTestFinished(() => scope.stop());
  const status = scope.run(() =>
    useVisualCheckStatus({ pdfBuffer: () => bytes, absorbMergedCandidates: () => 3 }),
  )!;
  await expect.poll(() => status.barView.value.kind).toBe('partial');
  status.dismissNotice();
  expect(status.barView.value.kind).toBe('idle');

  const running = status.runSupplement(['seal', 'face']);
  const { request, answer } = await page.next('visual-check:retry');
  expect(request).toMatchObject({ docId: 'vc_ba7816bf8f01cfea', types: ['seal'], pages: [2, 3] });
  matrix = matrixOf(after);
  answer({
    success: true,
    matrix,
    newCandidateCount: 5,
    mergedMatches: [],
    detectorCalls: 2,
    renderedPages: [2, 3],
  });
  await running;
  expect(status.barView.value.message).toBe(message);
});

test('findings that come after the view has gone are handed back', async () => {
  const matrix = matrixOf('ofo');
  const page = startPage({
    'visual-check:matrix:get': () => ({ success: true, found: true, active: false, matrix }),
  });
  const bytes = new Uint8Array(1);
  const scope = effectScope();
  const status = scope.run(() =>
    useVisualCheckStatus({ pdfBuffer: () => bytes, absorbMergedCandidates: () => 0 }),
  )!;
  await expect.poll(() => status.barView.value.kind).toBe('partial');
  const running = status.runSupplement(['seal']);
  const { answer } = await page.next('visual-check:retry');
  scope.stop();
  const position = { start: 0, end: 0 };
  const mergedMatches = [
    { type: 'seal' as const, original: '印章', masked: '', confidence: 1, position, meta: {} },
  ];
  answer({
    success: true,
    matrix,
    newCandidateCount: 1,
    mergedMatches,
    detectorCalls: 1,
    renderedPages: [2],
  });
  expect(await running).toEqual(mergedMatches);
});
