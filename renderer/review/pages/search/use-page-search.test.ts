/*
 * Runs the page search against a fake page surface and a stubbed `window.ipc`, so that the merging
 * of hits, the stepping, the notices and the dropping of late answers are checked without a PDF.
 * One helper wires both fakes to the composable; the tests then drive the returned handle and read
 * its computed values. One test skips the composable and builds hits from findings alone. The
 * stubbed global is shared state and is removed after each test.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { effectScope } from 'vue';
import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import { buildPageHits } from './find-hits.ts';
import { usePageSearch } from './use-page-search.ts';

const PAGE = { width: 600, height: 800 };
const box = (y: number, pageNumber = 1) => ({ x: 100, y, width: 24, height: 12, pageNumber });
const finding = (text: string, y: number, meta = {}): ReviewEntity => ({
  id: `at-${y}`,
  type: 'name_cn',
  text,
  startOffset: -1,
  endOffset: -1,
  meta: { bbox: box(y), ...meta },
});
const corrected = (recognizedText: string, correctedText: string) => ({
  ocrTextCorrection: {
    recognizedText,
    correctedText,
    originalType: 'name_cn',
    correctedType: 'name_cn',
    source: 'manual-draw',
  },
});

/**
 * The fake text layer finds places at y 100, 200 and 300 on page 1. OCR answers in pixels of an
 * image twice the page size, so its places come to y 100 and 112 on page 1 and y 50 on page 2; the
 * first coincides with a text place.
 */
function setUp(entities: ReviewEntity[], failedPages = 0) {
  const results = [box(100), box(112), box(50, 2)].map(({ x, y, pageNumber }) => ({
    x: 2 * x,
    y: 2 * y,
    width: 48,
    height: 24,
    pageNumber,
    ocrImageWidth: 1200,
    ocrImageHeight: 1600,
    matchedLine: '张三',
    matchedLineSearchStart: 0,
    matchedLineSearchEnd: 2,
  }));
  vi.stubGlobal('window', {
    ipc: { invoke: async () => ({ success: true, results, checkedPageNumbers: [1, 2] }) },
  });
  const surface = {
    measurePages: async () => ({ 1: PAGE, 2: PAGE }),
    searchTextLayer: async () => ({
      places: [100, 200, 300].map((y) => ({ pageNumber: 1, boxes: [box(y)] })),
      searchedPages: 2,
      failedPages,
    }),
    scrollToBox: vi.fn(async () => {}),
  };
  const needs = {
    surface: () => surface,
    ocrSource: () => ({ fileName: 'a.pdf' }),
    ocrPages: () => [2, 3],
    context: () => ({ entities }),
  };
  // The composable registers watchers and a dispose hook, which need an active effect scope
  // outside a component.
  return { surface, search: effectScope().run(() => usePageSearch(needs))! };
}
afterEach(() => vi.unstubAllGlobals());

test('a place counts once, the next line counts too, and a correction holds over what was read', async () => {
  const { search } = setUp([
    finding('张三', 200),
    finding('张山', 300, corrected('张三', '张山')),
    finding('张三', 400, corrected('张二', '张三')),
  ]);
  await search.searchFor('张 三', 'out');
  // The text place at 300 is missing because its finding was corrected to another text; the
  // finding at 400 is a hit by its corrected text alone.
  expect(search.hits.value.map(({ boxes, source, inEntity }) => [boxes[0].y, source, inEntity])).toEqual([
    [100, 'text', false],
    [200, 'text', true],
    [112, 'ocr', false],
    [400, 'entity', true],
    [50, 'ocr', false],
  ]);
  // Scope `out` holds indexes 0, 2 and 4. Going back from 0 wraps to 4, the third of three, and
  // `next` wraps to 0 again.
  search.previous();
  expect([search.currentDisplay.value, search.total.value, search.activeHit.value?.pageNumber]).toEqual([
    3, 3, 2,
  ]);
  search.next();
  expect(search.currentDisplay.value).toBe(1);
});

test('in a picture whose recognition is gone, the texts of the findings are still found', () => {
  const found = { text: [], ocr: [] };
  const entities = [finding('张三', 100), finding('李四', 200)];
  const hitsIn = (isPicture: boolean) =>
    buildPageHits('三', found, { entities, isPicture }, { 1: PAGE }).map(({ boxes }) => boxes[0]);
  // The query is the second of two characters, so the hit is the right half of the 24 wide box: x
  // 112, width 12.
  expect(hitsIn(true)).toMatchObject([{ ...box(100), x: 112, width: 12 }]);
  expect(hitsIn(false)).toEqual([]);
});

test('an incomplete search says so', async () => {
  const { search } = setUp([], 1);
  await search.searchFor('张三', 'in');
  expect(search.scope.value).toBe('all');
  // OCR is needed for pages 2 and 3 but checked 1 and 2, hence 1 of 2.
  expect(search.notice.value).toBe('1 页搜索失败，结果可能不完整；仅检查了 1/2 页；其余页面尚未就绪');
});

test('the answer to a query that was cleared meanwhile is dropped', async () => {
  const { search } = setUp([]);
  const running = search.searchFor('张三');
  // Runs while the search still waits for the page sizes.
  search.clear();
  await running;
  expect([search.count.value, search.searching.value]).toEqual([0, false]);
});

test('a query from a stored review finds its hits, but takes nobody away from where they were', async () => {
  const { search, surface } = setUp([]);
  search.restoreQuery('张三');
  await expect.poll(() => search.count.value).toBeGreaterThan(0);
  expect(surface.scrollToBox).not.toHaveBeenCalled();
  search.next();
  expect(surface.scrollToBox).toHaveBeenCalledOnce();
});
