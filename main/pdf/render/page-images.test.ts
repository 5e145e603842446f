/*
 * Checks the page stream's requests and errors against a fake render client, and the making of a
 * PDF against the real libraries. The stream's messages go through `request`, which records them
 * and answers from variables that a test may change beforehand. They are set back before each
 * test, because the fake reads them at the time of the call.
 */
import { PDFDocument } from '@cantoo/pdf-lib';
import sharp from 'sharp';
import { beforeEach, describe, expect, test, vi } from 'vitest';
import { buildPdfFromImages, renderPageImages } from './page-images.ts';
import type { PdfRenderRequest } from './render-protocol.ts';

const bytes = new Uint8Array([1]);
const dispose = vi.fn();
const createRenderClient = vi.fn();
let requests: PdfRenderRequest[];
let pageCount: number;
/** Pages on which the analysis fails. */
let unreadable: number[];
/** Fields of a page image that come back wrong. */
let fault: object;

/**
 * One fingerprint is the same on all pages and one differs from page to page, so a test can tell
 * that only the repeated one comes back as a hint.
 */
async function request(message: Exclude<PdfRenderRequest, { method: 'compareReadings' }>): Promise<unknown> {
  requests.push(message);
  if (message.method === 'open') return pageCount;
  const { pageNumber } = message;
  if (message.method === 'analyze') {
    if (unreadable.includes(pageNumber)) throw new Error('unreadable');
    return { watermarkEvidence: [{ fingerprint: 'every page' }, { fingerprint: `only ${pageNumber}` }] };
  }
  const cropBox = { cropBoxX: 0, cropBoxY: 0, cropBoxWidthPts: 1, cropBoxHeightPts: 1 };
  // `fault` is spread last, so its fields replace the good ones: { cropBoxWidthPts: 0 } spoils the
  // width of the box and nothing else.
  return { pageNumber, buffer: new Uint8Array(1), width: 1, height: 1, ...cropBox, ...fault };
}

beforeEach(() => {
  vi.clearAllMocks();
  requests = [];
  pageCount = 5;
  unreadable = [];
  fault = {};
  createRenderClient.mockReturnValue({ request, dispose });
});

async function drawnPages(
  pageNumbers?: number[],
  dpi = 150,
  cancelSignal?: AbortSignal,
  omitWatermarks?: boolean,
) {
  const pages: number[] = [];
  const stream = renderPageImages(
    bytes,
    { pageNumbers, dpi, cancelSignal, omitWatermarks },
    createRenderClient,
  );
  for await (const { pageNumber } of stream) pages.push(pageNumber);
  return pages;
}

describe('the stream of page images', () => {
  test('draws the wanted pages that the document has', async () => {
    // Of these, 0 and 9 lie outside the five pages, 2.5 is no whole number, and the second 3 adds
    // nothing.
    expect(await drawnPages([3, 3, 0, 2.5, 9])).toEqual([3]);
    expect(await drawnPages([])).toEqual([1, 2, 3, 4, 5]);
    expect(dispose).toHaveBeenCalledTimes(2);
  });

  test('does nothing before its first page and nothing after its last reader', async () => {
    const stream = renderPageImages(bytes, { dpi: 300 }, createRenderClient);
    expect(createRenderClient).not.toHaveBeenCalled();
    // Leaving the loop calls the generator's `return`, which runs its `finally`, so the client is
    // disposed of and page 2 is never requested.
    for await (const _page of stream) break;
    expect(requests).toEqual([
      { method: 'open', buffer: bytes },
      { method: 'render', pageNumber: 1, dpi: 300 },
    ]);
    expect(dispose).toHaveBeenCalled();
  });

  test('leaves out what stands on most pages, where the page can be analysed', async () => {
    // Page 2 isn't among the sampled pages 1, 3 and 5, so it fails at its own turn: it is still
    // drawn, but without `omitWatermarks`.
    unreadable = [2];
    await drawnPages([1, 2], 150, undefined, true);
    const [, ...rest] = requests;
    const watermarkHints = ['every page'];
    expect(rest).toEqual([
      ...[1, 3, 5].map((pageNumber) => ({ method: 'analyze', pageNumber })),
      { method: 'analyze', pageNumber: 1, watermarkHints },
      { method: 'render', pageNumber: 1, dpi: 150, omitWatermarks: true },
      { method: 'analyze', pageNumber: 2, watermarkHints },
      { method: 'render', pageNumber: 2, dpi: 150 },
    ]);
  });

  test('ends with an error for a document without pages, a bad image and a cancelled task', async () => {
    await expect(drawnPages([1], 150, AbortSignal.abort())).rejects.toMatchObject({ code: 'TASK_CANCELLED' });
    expect(createRenderClient).not.toHaveBeenCalled();
    pageCount = 0;
    await expect(drawnPages()).rejects.toThrow('未能从 PDF 读取到任何页面');
    pageCount = 1;
    // The loop assigns to the shared variable itself, so the fake answers with each fault in turn.
    for (fault of [{ pageNumber: 2 }, { buffer: new Uint8Array() }, { cropBoxWidthPts: 0 }]) {
      await expect(drawnPages()).rejects.toMatchObject({ code: 'PDF_RENDER_FAILED' });
    }
    // One for the empty document and three for the faults; the cancelled call never made a client.
    expect(dispose).toHaveBeenCalledTimes(4);
  });
});

test('pictures become pages of their size', async () => {
  const sizes = [
    { width: 30, height: 20 },
    { width: 5, height: 8 },
  ];
  const images = sizes.map(async (size) => {
    const create = { ...size, channels: 3 as const, background: 'white' };
    return { ...size, buffer: await sharp({ create }).png().toBuffer() };
  });
  const pdf = await buildPdfFromImages(await Promise.all(images));
  const document = await PDFDocument.load(pdf);
  expect(document.getPages().map((page) => page.getSize())).toEqual(sizes);
});
