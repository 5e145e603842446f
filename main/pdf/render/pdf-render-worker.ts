// Inside a render process: one document, of which one page at a time is analysed or drawn.
import { getCanvasModule, isCanvasAvailable } from '#main/base/pictures/native-canvas.ts';
import { quickPng } from '#main/base/pictures/png.ts';
import { operatorsBeside } from '#shared/pdf/backdrops.ts';
import type { PdfPageStructure } from '#shared/pdf/page-structure.ts';
import type { PageReadingHints } from '#shared/pdf/read-page-structure.ts';
import { GlyphCheck, type GlyphReading, type GlyphReport } from '../glyphs/glyph-check.ts';
import { analyzePdfPage } from '../library/analyze-page.ts';
import { drawPdfPage } from '../library/draw-page.ts';
import { keepLibraryPictures } from '../library/jpeg-decoder.ts';
import { openPdfDocument } from '../library/pdf-document.ts';
import {
  getPdfDecoderFolder,
  loadPdfLibrary,
  type PdfDocument,
  type PdfPage,
} from '../library/pdf-library.ts';
import { RoundingCanvasFactory } from '../library/soft-mask-canvas.ts';
import { readRuledTables } from '../ruled-tables/table-hints.ts';
import { photoDetailOf } from './photo-detail.ts';
import { PromptInflate } from './prompt-inflate.ts';
import type { AnalyzedPdfPage, PdfPageImage, PdfRenderReply, PdfRenderRequest } from './render-protocol.ts';

const POINTS_PER_INCH = 72;
const MAX_DPI = 600;
/** A4 at 600 dpi fits, A3 doesn't. */
const MAX_PIXELS = 64_000_000;
/** In pixels. To press a page quickly takes copies of them, which for a drawing as large as a wall would fill the memory. */
const MOST_COPIED = 16_000_000;
/** In points: A0. On a larger one, the models no longer see a seal of the usual size. */
const LARGEST_SHEET = 2400 * 3400;

/** The clean-up of the document also drops its fonts, and reading those again costs more than a page itself. */
const PAGES_PER_CLEANUP = 50;
/** From here on pictures that stand on several pages weigh more than the fonts. */
const ROOMY_BYTES = 600_000_000;

export interface RenderParent {
  postMessage(reply: PdfRenderReply): void;
  onMessage(listener: (message: unknown) => void): unknown;
}

type RenderRequest = Extract<PdfRenderRequest, { method: 'render' }>;

/** In pixels for a point. */
async function fittingScale(page: PdfPage, asked: number): Promise<{ scale: number; isOversize?: boolean }> {
  const { width, height } = page.getViewport({ scale: 1 });
  // A little less than fits: each side is rounded up to a whole pixel.
  const largest = 0.999 * Math.sqrt(MAX_PIXELS / (width * height));
  if (width * height <= LARGEST_SHEET) return { scale: Math.min(asked, largest) };
  const photoDetail = await photoDetailOf(page);
  return { scale: Math.min(asked, photoDetail ?? largest), isOversize: photoDetail === undefined };
}

class RenderedDocument {
  readonly #document: PdfDocument;
  #analyzed: { page: PdfPage; structure?: PdfPageStructure } | undefined;
  #pagesDone = 0;
  #rssBytes = 0;
  readonly #garbledFontIds = new Set<string>();
  readonly #glyphs = new GlyphCheck();

  constructor(document: PdfDocument) {
    this.#document = document;
  }

  async analyze(pageNumber: number, hints: PageReadingHints): Promise<AnalyzedPdfPage> {
    const start = performance.now();
    const page = await this.#page(pageNumber);
    if (this.#analyzed && this.#analyzed.page !== page) {
      await this.#release(this.#analyzed.page);
    }
    this.#analyzed = { page };
    const structure = await analyzePdfPage(page, {
      ...hints,
      garbledFontIds: this.#garbledFontIds,
      layers: await this.#document.getOptionalContentConfig(),
    });
    for (const fontId of structure.garbledFontIds) this.#garbledFontIds.add(fontId);
    this.#analyzed.structure = structure;
    const library = await loadPdfLibrary();
    const items = await this.#glyphs.measure(page, library.OPS, structure);
    const ruledTables = await readRuledTables(page, library);
    this.#rssBytes = process.memoryUsage.rss();
    const diagnostics = { elapsedMs: performance.now() - start, rssBytes: this.#rssBytes };
    return { ...structure, items, ruledTables, diagnostics };
  }

  async checkGlyphs(pageNumber: number): Promise<GlyphReport> {
    const { page, structure } = this.#analyzed ?? {};
    if (!page || !structure || structure.pageNumber !== pageNumber) throw new Error('Not analysed.');
    return this.#glyphs.check(page, (await loadPdfLibrary()).OPS, structure);
  }

  compareReadings(readings: readonly GlyphReading[]): string[] {
    return readings.filter((reading) => this.#glyphs.confirmsReading(reading)).map(({ id }) => id);
  }

  async render(request: RenderRequest): Promise<PdfPageImage> {
    const { pageNumber, dpi, omitWatermarks, mayShrink, onlyOperator } = request;
    const start = performance.now();
    const page = await this.#page(pageNumber);
    if (!(Number.isFinite(dpi) && dpi > 0 && dpi <= MAX_DPI)) throw new RangeError('No such resolution.');
    const asked = dpi / POINTS_PER_INCH;
    const { scale, isOversize } = mayShrink ? await fittingScale(page, asked) : { scale: asked };
    const viewport = page.getViewport({ scale });
    const width = Math.ceil(viewport.width);
    const height = Math.ceil(viewport.height);
    if (!(width >= 1 && height >= 1 && width * height <= MAX_PIXELS)) throw new RangeError('No such size.');

    const canvases = new RoundingCanvasFactory();
    const sheet = canvases.create(width, height);
    try {
      sheet.context.fillStyle = '#ffffff';
      sheet.context.fillRect(0, 0, width, height);
      const analyzed = omitWatermarks === true && this.#analyzed?.page === page ? this.#analyzed : undefined;
      const omitted =
        onlyOperator !== undefined
          ? operatorsBeside(onlyOperator, await page.getOperatorList(), (await loadPdfLibrary()).OPS)
          : analyzed?.structure?.watermarkOperators;
      await drawPdfPage(page, sheet.context, viewport, omitted);
      const [left, bottom, right, top] = page.view;
      return {
        pageNumber,
        buffer: await (width * height <= MOST_COPIED
          ? quickPng(sheet.canvas.data(), { width, height })
          : sheet.canvas.encode('png')),
        width,
        height,
        cropBoxX: left,
        cropBoxY: bottom,
        cropBoxWidthPts: right - left,
        cropBoxHeightPts: top - bottom,
        // The library passes over such a picture in silence, and keeps null in its place.
        lacksPicture: [...page.objs].some(([, decoded]) => decoded === null),
        isOversize,
        renderElapsedMs: performance.now() - start,
      };
    } finally {
      canvases.destroy(sheet);
      this.#rssBytes = process.memoryUsage.rss();
      await this.#release(page);
    }
  }

  #page(pageNumber: number): Promise<PdfPage> {
    if (!Number.isInteger(pageNumber) || pageNumber < 1 || pageNumber > this.#document.numPages) {
      throw new RangeError('No such page.');
    }
    return this.#document.getPage(pageNumber);
  }

  async #release(page: PdfPage): Promise<void> {
    const isDue = ++this.#pagesDone % PAGES_PER_CLEANUP === 0 || this.#rssBytes > ROOMY_BYTES;
    try {
      page.cleanup();
      if (isDue) await this.#document.cleanup();
    } catch {
      // What stays behind goes with the process.
    }
  }
}

/** Answers the parent's requests strictly in the order of their arrival. */
export function startPdfRenderWorker(parent: RenderParent | undefined): void {
  if (!parent) throw new Error('PDF renderer requires a parent process');
  Object.assign(globalThis, { DecompressionStream: PromptInflate });
  keepLibraryPictures();
  let opened: RenderedDocument | undefined;

  const serve = async (request: PdfRenderRequest): Promise<unknown> => {
    if (request.method === 'open') {
      if (opened) throw new Error('A document is open already.');
      getCanvasModule();
      if (!isCanvasAvailable() || !getPdfDecoderFolder()) throw new Error('Pages cannot be drawn here.');
      const document = await openPdfDocument(request.buffer);
      opened = new RenderedDocument(document);
      return document.numPages;
    }
    if (!opened) throw new Error('No document is open.');
    switch (request.method) {
      case 'analyze':
        return opened.analyze(request.pageNumber, request);
      case 'checkGlyphs':
        return opened.checkGlyphs(request.pageNumber);
      case 'compareReadings':
        return opened.compareReadings(request.readings);
      case 'render':
        return opened.render(request);
    }
  };

  let queue = Promise.resolve();
  parent.onMessage((message) => {
    const request = message as PdfRenderRequest & { id: number };
    const { id, method } = request;
    queue = queue.then(async () => {
      try {
        parent.postMessage({ type: 'result', id, result: await serve(request) });
      } catch {
        const code = method === 'open' ? 'PDF_LOAD_FAILED' : 'PDF_RENDER_FAILED';
        parent.postMessage({ type: 'error', id, code });
      }
    });
  });
  parent.postMessage({ type: 'ready' });
}
