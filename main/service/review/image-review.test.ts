import { beforeEach, expect, it, vi } from 'vitest';
import type { StoredOcrPage } from '#main/ocr/pages/ocr-data-cache.ts';
import { serviceStateWith } from '#tests/helpers/service-state.ts';
import type { ServiceState } from '../service-state.ts';
import { releaseSources } from '../sources/source-channels.ts';
import type { SourceOcrServices } from '../sources/source-ocr-pages.ts';
import { getOcrPage, type ImageReviewState, readRegion, searchPages } from './image-review.ts';

const recognizePdf = vi.fn<ImageReviewState['recognizePdf']>();
let state: ServiceState & ImageReviewState;
let stored: Map<string, StoredOcrPage[]>;

beforeEach(() => {
  vi.resetAllMocks();
  stored = new Map();
  const put = (key: string, page: StoredOcrPage) => stored.set(key, [...(stored.get(key) ?? []), page]);
  const remove = (key: string) => stored.delete(key);
  const ocr = {
    pages: { get: (key: string) => stored.get(key), put, delete: remove },
    results: { clear: () => 0 },
  } as unknown as SourceOcrServices;
  state = { ...serviceStateWith(), ocr, recognizePdf };
});

const recognised = (pageNumber: number) => ({
  pageNumber,
  pageWidth: 200,
  pageHeight: 100,
  lines: [{ text: `第${pageNumber}页`, bbox: { x: 20, y: 10, width: 60, height: 20 } }],
});

/** Recognises page after page; each comes when the test lets it. */
function recognisePages() {
  const release: (() => void)[] = [];
  recognizePdf.mockImplementation(async (_bytes, pageNumbers, onPageProcessed) => {
    for (const pageNumber of pageNumbers) {
      await new Promise<void>((resolve) => release.push(resolve));
      await onPageProcessed({ pageNumber, matches: [], ocrCachePage: recognised(pageNumber) });
    }
    return null;
  });
  const next = async () => {
    await expect.poll(() => release.length).toBeGreaterThan(0);
    release.shift()!();
  };
  return { next };
}

it('has the missing pages of a document recognised once, and answers each as soon as it is there', async () => {
  const { next } = recognisePages();
  const ask = (pageNumber: number) =>
    getOcrPage(state, { fileName: 'a.pdf', pageNumber, totalPages: 3, pdfBuffer: new Uint8Array([1]) });
  const answers = [ask(1), ask(2)];
  await next();
  expect(await answers[0]).toMatchObject({ success: true, page: { pageNumber: 1 } });
  await next();
  expect(await answers[1]).toMatchObject({ success: true, page: { lines: [{ text: '第2页' }] } });
  expect(recognizePdf).toHaveBeenCalledOnce();
  await next();
  await expect.poll(() => state.ocrLoads.size).toBe(0);
});

it('reads the text under a rectangle of the canvas, of a PDF that was never recognised too', async () => {
  const { sourceRef } = await state.registry.register({ fileName: 'a.PDF', fileBuffer: Buffer.from('x') });
  const { next } = recognisePages();
  const canvas = { canvasX: 10, canvasY: 0, canvasW: 20, canvasH: 20, canvasWidth: 100, canvasHeight: 50 };
  const ocrCacheKey = `source:${sourceRef.id}`;
  const answer = readRegion(state, { fileName: 'a.PDF', ocrCacheKey, pageNumber: 1, ...canvas });
  await next();
  expect(await answer).toEqual({
    success: true,
    text: '第1',
    ocrBbox: { x: 10, y: 5, width: 20, height: 10 },
  });
});

it('finds a name behind digits, which take half its width, in a line whose characters have no places', async () => {
  const line = { text: '电话 13812345678，欧阳建国到场', bbox: { x: 0, y: 0, width: 240, height: 10 } };
  stored.set('a.pdf', [{ pageNumber: 1, pageWidth: 240, pageHeight: 100, lines: [line] }]);
  const canvas = { canvasY: 0, canvasH: 10, canvasWidth: 240, canvasHeight: 100 };
  const region = { fileName: 'a.pdf', pageNumber: 1, canvasX: 143, canvasW: 66, ...canvas };
  expect(await readRegion(state, region)).toEqual({
    success: true,
    text: '欧阳建国',
    ocrBbox: { x: 143, y: 0, width: 66, height: 10 },
  });
});

it('keeps nothing of a document that was released while it was recognised', async () => {
  const { sourceRef } = await state.registry.register({ fileName: 'a.pdf', fileBuffer: Buffer.from('x') });
  const { next } = recognisePages();
  const ocrCacheKey = `source:${sourceRef.id}`;
  const request = { fileName: 'a.pdf', ocrCacheKey, pageNumber: 1, pdfBuffer: new Uint8Array([1]) };
  const answer = getOcrPage(state, request);
  await expect.poll(() => recognizePdf).toHaveBeenCalled();
  await releaseSources([sourceRef.id], state);
  await next();
  expect(await answer).toEqual({ success: false, page: null });
  expect(stored.size).toBe(0);
});

it('answers from what is there when nothing can be recognised', async () => {
  recognizePdf.mockRejectedValue(new Error('no OCR'));
  const request = { fileName: 'a.pdf', pageNumber: 1 };
  expect(await getOcrPage(state, { ...request, pdfBuffer: new Uint8Array([1]) })).toMatchObject({
    page: null,
  });
  expect(await readRegion(state, request)).toEqual({ success: false, text: '' });
  expect(searchPages(state, { fileName: 'a.pdf', searchText: '甲' })).toMatchObject({
    error: 'OCR数据不存在，请重新识别文档后重试',
  });
  stored.set('a.pdf', [recognised(1), recognised(2)]);
  expect(searchPages(state, { fileName: 'a.pdf', searchText: '页', pageIndex: 1 })).toMatchObject({
    results: [{ pageNumber: 2 }],
    checkedPageNumbers: [2],
  });
  expect(searchPages(state, { fileName: 'a.pdf', searchText: '页', pageIndex: 8 })).toMatchObject({
    results: [],
    checkedPageNumbers: [],
  });
});
