/*
 * Drives findRegionAmounts with a faked render client and recogniser, while sharp makes a real PNG
 * that can really be cropped. Each test sets the shared items and imagePlan before it calls ask,
 * because the fake client reads them only when 'analyze' arrives. The order of the client's
 * methods shows whether the page had to be drawn. The later tests cover cancelling, refused
 * requests and a failing renderer.
 */
import sharp from 'sharp';
import { beforeEach, describe, expect, it, vi } from 'vitest';
import type { AppPage } from '#platform/types.ts';
import { codedError } from '#shared/errors.ts';
import { serviceStateWith } from '#tests/helpers/service-state.ts';
import { findRegionAmounts, type RegionAmountState } from './pdf-region-amounts.ts';

// A page of 200 by 100 points, drawn with two pixels a point
const PAGE = { width: 200, height: 100 };
const IMAGE = { width: 400, height: 200 };

/**
 * Takes y from the top of the page and turns it into the upward PDF coordinate, which
 * viewportTransform below turns back. With y = 30 the transform holds 70. Width is six points a
 * character, so '1,234.50' is 48 points wide.
 */
const textItem = (str: string, x: number, y: number, role = 'body') => ({
  str,
  transform: [10, 0, 0, 10, x, PAGE.height - y],
  width: str.length * 6,
  height: 10,
  fontName: 'f',
  sourceId: 's',
  role,
});

let items: unknown[];
let imagePlan: unknown;
let state: RegionAmountState;
let leave: (() => void)[];
const request = vi.fn();
const dispose = vi.fn();
const recognizeImage = vi.fn();

/**
 * push returns the new length, which is truthy, so onGone hands back a stop function as the caller
 * expects. That function removes nothing: listeners of finished requests stay in leave.
 */
const page = { id: 7, onGone: (listener: () => void) => leave.push(listener) && (() => undefined) };
const ask = (fields: object = {}) =>
  findRegionAmounts(state, page as unknown as AppPage, {
    requestId: 'r1',
    ocrCacheKey: 'a.pdf',
    pageNumber: 1,
    region: { x: 0, y: 0, width: 1, height: 0.5 },
    pdfBuffer: new Uint8Array([1]),
    ...fields,
  });

beforeEach(async () => {
  // The reset also drops implementations, so request needs its answer again before each test.
  vi.resetAllMocks();
  items = [textItem('1,234.50', 20, 30)];
  imagePlan = null;
  leave = [];
  state = { ...serviceStateWith(), recognizeImage, createRenderClient: () => ({ request, dispose }) };
  const buffer = await sharp({ create: { ...IMAGE, channels: 3, background: 'white' } })
    .png()
    .toBuffer();
  request.mockImplementation(async ({ method }: { method: string }) => {
    if (method === 'render') return { pageNumber: 1, buffer, ...IMAGE };
    const viewportTransform = [1, 0, 0, -1, 0, PAGE.height];
    return { pageNumber: 1, ...PAGE, viewportTransform, styles: {}, items, imagePlan };
  });
});

it('answers from the text of the page when that leaves no doubt', async () => {
  const answer = await ask();
  expect(answer).toMatchObject({
    success: true,
    result: { pageWidth: 200, usedCropOcr: false, candidates: [{ text: '1,234.50', source: 'native' }] },
  });
  expect(answer).not.toHaveProperty('result.warning');
  // No 'render' call: the native text alone settled the answer.
  expect(request.mock.calls.map(([{ method }]) => method)).toEqual(['open', 'analyze']);
  expect(dispose).toHaveBeenCalledOnce();
  expect(state.regionAmountTasks.size).toBe(0);
});

describe('over a picture', () => {
  beforeEach(() => {
    items = [];
    imagePlan = { mode: 'full-page', regions: [] };
  });

  it('reads the rectangle in the drawn page and leaves out watermarks', async () => {
    // The crop begins at the top left corner of the page.
    const word = (text: string, y: number) => {
      // In pixels of the drawn page. At half a point a pixel, 100, 10, 96, 20 becomes the 50, 5,
      // 48, 10 expected below.
      const bbox = { x: 100, y, width: 96, height: 20 };
      return { text, confidence: 0.99, bbox };
    };
    items = [textItem('8888.00', 50, 29, 'watermark')];
    const echo = { text: '8888.00', confidence: 1, bbox: { x: 100, y: 40, width: 84, height: 20 } };
    recognizeImage.mockResolvedValue({ success: true, texts: [word('56,000元', 10), echo] });
    expect(await ask()).toMatchObject({
      success: true,
      result: {
        usedCropOcr: true,
        candidates: [{ text: '56,000元', source: 'crop', bbox: { x: 50, y: 5, width: 48, height: 10 } }],
      },
    });
  });

  it('keeps what is known when the recognition fails, and says why', async () => {
    // The native amount alone would do, but the full-page picture still forces the recognition
    // that fails here.
    items = [textItem('500元', 20, 30)];
    recognizeImage.mockResolvedValue({
      success: false,
      error: 'OCR 组件未安装',
      error_type: 'OCR_RUNTIME_UNAVAILABLE',
    });
    expect(await ask()).toMatchObject({
      success: true,
      result: {
        usedCropOcr: false,
        candidates: [{ text: '500元' }],
        warning: 'ocr_unavailable',
        failureCode: 'OCR_UNAVAILABLE',
      },
    });
  });

  it('gives up for the next rectangle and for a closed window', async () => {
    // Settles only through the abort signal, so both requests hang until something cancels them.
    recognizeImage.mockImplementation(
      (_path, { cancelSignal }: { cancelSignal: AbortSignal }) =>
        new Promise((_resolve, reject) => {
          cancelSignal.addEventListener('abort', () => reject(new Error('aborted')));
        }),
    );
    const first = ask();
    // The first request must already be inside the recognition, or the second would cancel it at
    // an earlier step.
    await expect.poll(() => recognizeImage).toHaveBeenCalledTimes(1);
    const second = ask({ requestId: 'r2' });
    expect(await first).toEqual({ success: false, code: 'CANCELLED' });
    // The first request has cleaned up by now and must have left its successor's entry in place.
    expect(state.regionAmountTasks.get(7)?.requestId).toBe('r2');
    await expect.poll(() => recognizeImage).toHaveBeenCalledTimes(2);
    for (const listener of leave) listener();
    expect(await second).toEqual({ success: false, code: 'CANCELLED' });
  });
});

// The first region ends at 1.002, just past the tolerance of 1.001. The last case has neither a
// registered source nor bytes of its own.
it.each([
  [{ region: { x: 0.5, y: 0, width: 0.502, height: 0.5 } }, 'INVALID_REGION'],
  [{ pageNumber: 0 }, 'INVALID_REGION'],
  [{ requestId: 5 }, 'INVALID_REGION'],
  [{ ocrCacheKey: 'source:gone', pdfBuffer: undefined }, 'SOURCE_UNAVAILABLE'],
])('refuses %j', async (fields, code) => {
  expect(await ask(fields)).toEqual({ success: false, code });
});

it('names a page that takes too long', async () => {
  // Already 'open' rejects, so the code has to survive the wrapping in analyzePage.
  request.mockRejectedValue(codedError('PDF_TIMEOUT', 'PDF 图片准备超时'));
  expect(await ask()).toEqual({ success: false, code: 'PDF_TIMEOUT' });
});
