// An open PDF: the one place in the page that speaks to the PDF library. Pages are only painted; their scripts,
// forms and links get no layer and so stay inert.
import type { PDFDocumentProxy, PDFPageProxy, PDFWorker } from 'pdfjs-dist/legacy/build/pdf.mjs';
import workerUrl from 'pdfjs-dist/legacy/build/pdf.worker.min.mjs?url';
import type { PageMetrics } from '#renderer/review/pages/surface-contract.ts';
import { withTimeLimit } from '#renderer/review/pages/time-limit.ts';
import { throwIfAborted } from '#shared/abort-error.ts';
import { watermarkOperatorFilter } from '#shared/geometry/mask-geometry.ts';
import { addRotations } from '#shared/geometry/rotation.ts';
import { withOperatorsAsListed } from '#shared/pdf/listed-operators.ts';
import type { PdfOperatorCodes } from '#shared/pdf/operator-list.ts';
import type { PdfPageStructure } from '#shared/pdf/page-structure.ts';
import { readPdfPageStructure, sampleWatermarks } from '#shared/pdf/read-page-structure.ts';
import type { PageWatermarkFingerprint } from '#shared/pdf/source-page.ts';
import { buildPageWatermarkFingerprint } from '#shared/pdf/watermark-fingerprint.ts';
import { withoutWatermarkTextItems } from '#shared/pdf/watermark-record.ts';
import { logPdfLoading } from './loading-log.ts';
import { nativePageText, needsMeasuring, type PageText } from './text/page-text.ts';
import { measureText } from './text/text-layer.ts';

const LOAD_LIMIT_MS = 45_000;
const PAGE_LIMIT_MS = 20_000;
const CLOSE_LIMIT_MS = 3000;
const SPARE_AFTER_MS = 1000;
const MOST_PIXELS = 2 ** 24;
const LONGEST_EDGE = 16_000;
const LOAD_TIMED_OUT = 'PDF 首次加载超过 45 秒，已停止本轮预览；可重试预览，人工审查结果未清除';
const PAGE_TIMED_OUT = '页面读取超时';

export interface PageDrawing {
  /** Pixels of the canvas for a page unit. */
  scale: number;
  rotation: number;
  watermark?: PageWatermarkFingerprint;
  signal?: AbortSignal;
}

/** Starting a worker takes longer than drawing a page, so one waits for the next document. Each serves only one. */
let spareWorker: PDFWorker | undefined;

const besidePage = (folder: string) => new URL(`${folder}/`, document.baseURI).href;

/** The file is open until the signal ends. Rejects with a text for the user. */
export async function openPdfFile(bytes: Uint8Array | ArrayBuffer, signal: AbortSignal): Promise<PdfFile> {
  const library = await import('pdfjs-dist/legacy/build/pdf.mjs').catch((cause) => {
    throw new Error('预览组件未能加载', { cause });
  });
  throwIfAborted(signal);
  library.GlobalWorkerOptions.workerSrc = workerUrl;
  const startWorker = () => library.PDFWorker.create({ verbosity: library.VerbosityLevel.ERRORS });
  const worker = spareWorker ?? startWorker();
  spareWorker = undefined;
  setTimeout(() => (spareWorker ??= startWorker()), SPARE_AFTER_MS);
  logPdfLoading('[PDF-INIT] start getDocument');
  const task = library.getDocument({
    worker,
    // The library takes the bytes that it gets away from their owner.
    data: bytes instanceof Uint8Array ? new Uint8Array(bytes) : bytes.slice(0),
    cMapUrl: besidePage('pdfjs-cmaps'),
    cMapPacked: true,
    standardFontDataUrl: besidePage('pdfjs-standard-fonts'),
    wasmUrl: besidePage('pdfjs-wasm'),
    iccUrl: besidePage('pdfjs-iccs'),
    // As in the export, so that both draw the same letters.
    useSystemFonts: false,
    isEvalSupported: false,
    verbosity: library.VerbosityLevel.ERRORS,
  });
  signal.addEventListener('abort', () => {
    // A worker that is stuck in a bad file never answers.
    const end = () => worker.destroy();
    withTimeLimit(task.destroy(), CLOSE_LIMIT_MS, PAGE_TIMED_OUT).then(end, end);
  });
  const opening = task.promise.catch((cause: Error) => {
    throw new Error(cause.name === 'PasswordException' ? '文件受密码保护' : '文件已损坏或不是有效的 PDF', {
      cause,
    });
  });
  const opened = await withTimeLimit(opening, LOAD_LIMIT_MS, LOAD_TIMED_OUT);
  logPdfLoading(`[PDF-INIT] document loaded, pdfjs=${library.version}`);
  return new PdfFile(opened, library.OPS);
}

function metricsOf(page: PDFPageProxy): PageMetrics {
  const { width, height, transform } = page.getViewport({ scale: 1 });
  return { width, height, transform };
}

const placeKey = ({ str, transform }: { str: string; transform: readonly number[] }): string =>
  `${transform.join()} ${str}`;

export class PdfFile {
  readonly #document: PDFDocumentProxy;
  readonly #operators: PdfOperatorCodes;
  readonly #watermarks = new Map<number, PageWatermarkFingerprint>();
  #hints: Promise<string[]> | undefined;

  constructor(document: PDFDocumentProxy, operators: PdfOperatorCodes) {
    this.#document = document;
    this.#operators = operators;
  }

  get pageCount(): number {
    return this.#document.numPages;
  }

  async metrics(pageNumber: number): Promise<PageMetrics> {
    return metricsOf(await this.#page(pageNumber));
  }

  async text(pageNumber: number, watermark?: PageWatermarkFingerprint): Promise<PageText> {
    const page = await this.#page(pageNumber);
    const { items, styles } = await withTimeLimit(page.getTextContent(), PAGE_LIMIT_MS, PAGE_TIMED_OUT);
    const own = withoutWatermarkTextItems(
      items.filter((item) => 'str' in item),
      watermark,
    );
    const advances = own.some(({ str }) => needsMeasuring(str))
      ? await this.#advances(pageNumber).catch(() => undefined)
      : undefined;
    const measured = own.map((item) => ({ ...item, advances: advances?.get(placeKey(item)) }));
    return nativePageText(pageNumber, metricsOf(page), { items: measured, styles }, measureText);
  }

  /** How far each character of a text moves on, as the page draws it. To learn that takes as long as to draw it. */
  async #advances(pageNumber: number): Promise<Map<string, readonly number[]>> {
    const { items } = await this.#analyze(pageNumber);
    this.release(pageNumber);
    return new Map(items.flatMap((item) => (item.advances ? [[placeKey(item), item.advances]] : [])));
  }

  async draw(
    pageNumber: number,
    { scale, rotation, watermark, signal }: PageDrawing,
  ): Promise<HTMLCanvasElement> {
    const page = await this.#page(pageNumber);
    throwIfAborted(signal);
    const { width, height } = metricsOf(page);
    const viewport = page.getViewport({
      scale: Math.min(
        scale,
        Math.sqrt(MOST_PIXELS / (width * height)),
        LONGEST_EDGE / Math.max(width, height),
      ),
      rotation: addRotations(page.rotate, rotation),
    });
    const canvas = document.createElement('canvas');
    canvas.width = Math.max(1, Math.round(viewport.width));
    canvas.height = Math.max(1, Math.round(viewport.height));
    const operationsFilter = watermarkOperatorFilter(watermark);
    const start = () => page.render({ canvas, viewport, operationsFilter });
    const task = operationsFilter ? withOperatorsAsListed(page, start) : start();
    const cancel = () => task.cancel();
    // The library draws in animation frames, of which a covered window gets none: that time doesn't count.
    let secondsLeft = PAGE_LIMIT_MS / 1000;
    const watchdog = setInterval(() => !document.hidden && --secondsLeft === 0 && cancel(), 1000);
    signal?.addEventListener('abort', cancel);
    try {
      await task.promise;
      return canvas;
    } catch (error) {
      releaseCanvas(canvas);
      throw error;
    } finally {
      clearInterval(watchdog);
      signal?.removeEventListener('abort', cancel);
    }
  }

  /** Gives back the page's decoded pictures and operators. */
  release(pageNumber: number): void {
    this.#document.getPage(pageNumber).then(
      (page) => page.cleanup(),
      () => {},
    );
  }

  /** For a page that detection hasn't reached yet. */
  async findWatermark(pageNumber: number): Promise<PageWatermarkFingerprint> {
    this.#hints ??= sampleWatermarks((number) => this.#analyze(number), this.pageCount);
    let found = this.#watermarks.get(pageNumber);
    if (!found) {
      found = buildPageWatermarkFingerprint(await this.#analyze(pageNumber, await this.#hints));
      this.#watermarks.set(pageNumber, found);
      this.release(pageNumber);
    }
    return found;
  }

  /** false: most of its text is the invisible layer of a scan, or the page can't be read. */
  async hasVisibleTextRendering(pageNumber: number): Promise<boolean> {
    const reading = this.#page(pageNumber).then((page) => page.getOperatorList());
    const list = await withTimeLimit(reading, PAGE_LIMIT_MS, PAGE_TIMED_OUT).catch(() => null);
    const { setTextRenderingMode, showText, showSpacedText, nextLineShowText, nextLineSetSpacingShowText } =
      this.#operators;
    const showing = [showText, showSpacedText, nextLineShowText, nextLineSetSpacingShowText];
    let isInvisible = false;
    let lead = 0;
    list?.fnArray.forEach((operator, index) => {
      if (operator === setTextRenderingMode) isInvisible = [3, 7].includes(list.argsArray[index][0]);
      else if (showing.includes(operator)) lead += isInvisible ? -1 : 1;
    });
    return list !== null && lead >= 0;
  }

  async #analyze(pageNumber: number, watermarkHints?: string[]): Promise<PdfPageStructure> {
    const page = await this.#page(pageNumber);
    const reading = readPdfPageStructure(page, this.#operators, { watermarkHints });
    return withTimeLimit(reading, PAGE_LIMIT_MS, PAGE_TIMED_OUT);
  }

  #page(pageNumber: number): Promise<PDFPageProxy> {
    return withTimeLimit(this.#document.getPage(pageNumber), PAGE_LIMIT_MS, PAGE_TIMED_OUT);
  }
}

/** Its pixels would otherwise wait for the garbage collector. */
export function releaseCanvas(canvas: HTMLCanvasElement | null | undefined): void {
  if (!canvas) return;
  canvas.width = canvas.height = 0;
  canvas.remove();
}

/** No ink at all: a page with one short line isn't blank, or its text would be shown twice. */
export function isBlankCanvas(canvas: HTMLCanvasElement): boolean {
  const side = 240;
  const sample = new OffscreenCanvas(side, side).getContext('2d', { willReadFrequently: true })!;
  sample.drawImage(canvas, 0, 0, side, side);
  return sample.getImageData(0, 0, side, side).data.every((value) => value >= 248);
}
