// Pages of a PDF as pictures, and pictures as the pages of a PDF.

import { pdfSafeNumber } from '#main/visual/masks/pdf-safe-number.ts';
import { isAbortError, TASK_CANCELLED_TEXT, throwIfAborted } from '#shared/abort-error.ts';
import { codedError } from '#shared/errors.ts';
import { sampleWatermarks } from '#shared/pdf/read-page-structure.ts';
import { chooseTargetPages } from '../library/pdf-document.ts';
import { createPdfRenderClient, type PdfRenderer } from './pdf-render-client.ts';
import type { PdfPageImage } from './render-protocol.ts';

const POINTS_PER_INCH = 72;

export interface PageImageRequest {
  /** All pages when none is named. */
  pageNumbers?: readonly number[] | null;
  dpi: number;
  /** Asked when it is the page's turn. */
  isNeeded?(pageNumber: number): boolean;
  cancelSignal?: AbortSignal;
  /** Leaves the watermarks out, so that they don't cover the text. */
  omitWatermarks?: boolean;
  /** Draws a page that is too large for the resolution smaller, instead of failing. */
  mayShrink?: boolean;
}

/** Draws a page when it is asked for. The process that draws ends with the stream, unless later stages share it. */
export async function* renderPageImages(
  bytes: Uint8Array,
  {
    pageNumbers,
    dpi,
    isNeeded = () => true,
    cancelSignal,
    omitWatermarks = false,
    mayShrink = false,
  }: PageImageRequest,
  createRenderClient = createPdfRenderClient,
): AsyncGenerator<PdfPageImage, void, undefined> {
  throwIfAborted(cancelSignal, TASK_CANCELLED_TEXT);
  const client = createRenderClient(cancelSignal);
  try {
    const pageCount = await client.request({ method: 'open', buffer: bytes });
    if (!Number.isInteger(pageCount) || pageCount < 1) throw new Error('未能从 PDF 读取到任何页面');
    const watermarkHints = omitWatermarks ? await findRepeatedWatermarks(client, pageCount) : [];
    for (const pageNumber of chooseTargetPages(pageCount, pageNumbers)) {
      if (!isNeeded(pageNumber)) continue;
      const found =
        omitWatermarks && (await findWatermarks(client, pageNumber, watermarkHints, cancelSignal));
      const image = await client.request({
        method: 'render',
        pageNumber,
        dpi,
        ...(found && { omitWatermarks: true }),
        ...(mayShrink && { mayShrink }),
      });
      yield checkedImage(image, pageNumber);
    }
  } finally {
    client.dispose();
  }
}

/** The next page is drawn while this one is read. */
export async function* oneAhead<Page>(pages: AsyncIterable<Page>): AsyncGenerator<Page, void, undefined> {
  const source = pages[Symbol.asyncIterator]();
  try {
    let next = await source.next();
    while (!next.done) {
      const coming = source.next();
      // Its failure counts when its turn comes, and not at all when the reader ends before.
      coming.catch(() => undefined);
      yield next.value;
      next = await coming;
    }
  } finally {
    await source.return?.().catch(() => undefined);
  }
}

/** Measured, since a very large page is drawn smaller than was asked. */
export function dpiOf({ width, height, cropBoxWidthPts, cropBoxHeightPts }: PdfPageImage): number {
  return POINTS_PER_INCH * Math.sqrt((width * height) / (cropBoxWidthPts * cropBoxHeightPts));
}

/** Whether text of the usual size may have been lost. */
export const isTooSmallToRead = (image: PdfPageImage, askedDpi: number): boolean =>
  image.isOversize === true && dpiOf(image) < askedDpi / 2;

export function findRepeatedWatermarks(client: PdfRenderer, pageCount: number): Promise<string[]> {
  return sampleWatermarks((pageNumber) => client.request({ method: 'analyze', pageNumber }), pageCount);
}

/** The drawing process keeps what it finds and leaves it out of the page's picture. */
async function findWatermarks(
  client: PdfRenderer,
  pageNumber: number,
  watermarkHints: string[],
  cancelSignal: AbortSignal | undefined,
): Promise<boolean> {
  try {
    await client.request({ method: 'analyze', pageNumber, watermarkHints });
    return true;
  } catch (error) {
    if (cancelSignal?.aborted || isAbortError(error)) throw error;
    return false;
  }
}

function checkedImage(image: PdfPageImage, pageNumber: number): PdfPageImage {
  const positive = [image.width, image.height, image.cropBoxWidthPts, image.cropBoxHeightPts];
  const complete =
    image.pageNumber === pageNumber &&
    image.buffer instanceof Uint8Array &&
    image.buffer.length > 0 &&
    positive.every((value) => Number.isFinite(value) && value > 0) &&
    Number.isFinite(image.cropBoxX) &&
    Number.isFinite(image.cropBoxY);
  if (!complete) throw codedError('PDF_RENDER_FAILED', 'PDF 后台图片结果无效');
  return image;
}

/** One page for each picture, as large as the picture, a pixel taken as a point. */
export async function buildPdfFromImages(
  images: readonly Pick<PdfPageImage, 'buffer' | 'width' | 'height'>[],
): Promise<Uint8Array> {
  // Loaded here: the library is large, and most tasks write no PDF.
  const { PDFDocument } = await import('@cantoo/pdf-lib');
  const document = await PDFDocument.create();
  for (const { buffer, ...size } of images) {
    const width = pdfSafeNumber(size.width, 'buildPdfFromImages.addPage:width');
    const height = pdfSafeNumber(size.height, 'buildPdfFromImages.addPage:height');
    const page = document.addPage([width, height]);
    page.drawImage(await document.embedPng(buffer), { x: 0, y: 0, width, height });
  }
  return document.save();
}
