// The review works on recognised pages without detecting again: it searches them, reads a part of them, and has
// missing ones recognised.

import { extname } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import type {
  ImageReviewRequests,
  OcrPageRequest,
  OcrPagesRequest,
  OcrRegionRequest,
  OcrSearchRequest,
} from '#bridge/contract/image-review.ts';
import { handle } from '#main/base/channels.ts';
import type { StoredOcrPage } from '#main/ocr/pages/ocr-data-cache.ts';
import type { PipelinePageCallback, PipelinePageEvent } from '#main/pipelines/pipeline-events.ts';
import type { PageBox } from '#shared/geometry/boxes.ts';
import type { OcrPage } from '#shared/ocr-page.ts';
import type { ServiceState } from '../service-state.ts';
import { type SourceOcrServices, sourceIdOfKey } from '../sources/source-ocr-pages.ts';
import { toBuffer } from '../sources/source-registry.ts';
import { handleLongTask } from '../tasks/long-tasks.ts';
import { readOcrRegion } from './ocr-region-text.ts';
import { searchOcrPages } from './ocr-text-search.ts';

type Answer<Channel extends keyof ImageReviewRequests> = ReturnType<ImageReviewRequests[Channel]>;

export interface ImageReviewState extends Pick<ServiceState, 'registry' | 'ocrLoads'> {
  ocr: Pick<SourceOcrServices, 'pages'>;
  /** Tells of each page as it is recognised, and answers all that are known of the document by then. */
  recognizePdf(
    bytes: Uint8Array,
    pageNumbers: number[],
    onPage: PipelinePageCallback,
  ): Promise<StoredOcrPage[] | null>;
}

const POLL_MS = 250;

function keyOf({ ocrCacheKey, fileName }: { ocrCacheKey?: string; fileName?: string }): string {
  return ocrCacheKey || fileName || '';
}

function pagesOf({ ocr }: Pick<ImageReviewState, 'ocr'>, request: Partial<OcrPagesRequest>) {
  const key = keyOf(request);
  if (!ocr.pages.get(key)?.length && request.keptPages?.length) ocr.pages.set(key, [...request.keptPages]);
  return ocr.pages.get(key) ?? request.keptPages;
}

export function searchPages(
  state: ImageReviewState,
  request: Partial<OcrSearchRequest>,
): Answer<'image-review:batch-search'> {
  const { fileName, searchText, pageIndex } = request;
  if (!fileName || !searchText) return { success: false, error: '缺少必要参数' };
  const pages = pagesOf(state, request);
  if (!pages?.length) {
    const error = 'OCR数据不存在，请重新识别文档后重试';
    return { success: false, error, errorCode: 'OCR_PAGES_MISSING' };
  }
  const searched =
    typeof pageIndex === 'number' ? pages.filter(({ pageNumber }) => pageNumber === pageIndex + 1) : pages;
  return {
    success: true,
    results: searchOcrPages(searched, searchText),
    checkedPageNumbers: searched.map(({ pageNumber }) => pageNumber),
  };
}

interface PageLoad {
  key: string;
  /** The page that the request needs; the load may bring more. */
  pageNumber: number;
  pageNumbers: number[];
  readPdf(): Promise<Buffer | undefined>;
}

/** Has a missing page recognised and waits for it, but not for the pages behind it. */
async function loadPage(state: ImageReviewState, wanted: PageLoad): Promise<void> {
  const { ocr, ocrLoads } = state;
  const { key, pageNumber } = wanted;
  // Requests for the same document share one recognition.
  let load = ocrLoads.get(key);
  if (!load) {
    // A released source takes its load out of the table; what still comes belongs to nobody.
    const isWanted = () => ocrLoads.get(key) === started;
    const started: Promise<unknown> = recognizePages(state, wanted, isWanted).finally(() => {
      if (isWanted()) ocrLoads.delete(key);
    });
    ocrLoads.set(key, started);
    load = started;
  }
  let isRunning = true;
  const settled = load
    .catch(() => undefined)
    .then(() => {
      isRunning = false;
    });
  const isThere = () => ocr.pages.get(key)?.some((page) => page.pageNumber === pageNumber);
  while (isRunning && !isThere()) await Promise.race([settled, pause(POLL_MS)]);
}

async function recognizePages(
  { ocr, recognizePdf }: ImageReviewState,
  { key, pageNumbers, readPdf }: PageLoad,
  isWanted: () => boolean,
): Promise<void> {
  const bytes = await readPdf();
  if (!bytes?.length) return;
  const keepPage = ({ ocrCachePage }: PipelinePageEvent) => {
    if (ocrCachePage && isWanted()) ocr.pages.put(key, ocrCachePage as OcrPage);
  };
  const pages = await recognizePdf(bytes, pageNumbers, keepPage);
  if (pages?.length && isWanted()) ocr.pages.set(key, pages);
}

export async function readRegion(
  state: ImageReviewState,
  request: Partial<OcrRegionRequest>,
): Promise<Answer<'image-review:ocr-region'>> {
  const nothing = { success: false, text: '' } as const;
  const { fileName, pageNumber } = request;
  if (!fileName) return nothing;
  const key = keyOf(request);
  const pages = () => pagesOf(state, request);
  if (!pages()?.length && typeof pageNumber === 'number') {
    const sourceRef = state.registry.get(sourceIdOfKey(key));
    if (sourceRef && extname(sourceRef.fileName).toLowerCase() === '.pdf') {
      const readPdf = async () => (await state.registry.resolve({ sourceRef })).buffer;
      await loadPage(state, { key, pageNumber, pageNumbers: [pageNumber], readPdf });
    }
  }
  const page = pages()?.find((candidate) => candidate.pageNumber === pageNumber);
  if (!page?.pageWidth || !page.pageHeight) return nothing;
  return { success: true, ...readCanvasRegion(page, request as OcrRegionRequest) };
}

/** The page is drawn in another size than it was recognised in. */
function readCanvasRegion(page: StoredOcrPage, request: OcrRegionRequest) {
  const { canvasX, canvasY, canvasW, canvasH } = request;
  const scaleX = page.pageWidth! / request.canvasWidth;
  const scaleY = page.pageHeight! / request.canvasHeight;
  const { text, bounds } = readOcrRegion(page, {
    x: canvasX * scaleX,
    y: canvasY * scaleY,
    width: canvasW * scaleX,
    height: canvasH * scaleY,
  });
  const ocrBbox: PageBox | null = bounds
    ? {
        x: bounds.x / scaleX,
        y: bounds.y / scaleY,
        width: bounds.width / scaleX,
        height: bounds.height / scaleY,
      }
    : null;
  return { text, ocrBbox };
}

export async function getOcrPage(
  state: ImageReviewState,
  request: Partial<OcrPageRequest>,
): Promise<Answer<'image-review:get-ocr-page'>> {
  const pageNumber = Number(request.pageNumber);
  if (!request.fileName || !Number.isFinite(pageNumber) || pageNumber <= 0) {
    return { success: false, page: null };
  }
  const key = keyOf(request);
  const find = () => state.ocr.pages.get(key)?.find((page) => Number(page.pageNumber) === pageNumber);
  if (!find() && request.pdfBuffer) {
    const bytes = toBuffer(request.pdfBuffer);
    const load = { key, pageNumber, pageNumbers: pagesToLoad(request, pageNumber) };
    if (bytes.length > 0) await loadPage(state, { ...load, readPdf: async () => bytes });
  }
  const page = find();
  return page ? { success: true, page: toOcrPage(page) } : { success: false, page: null };
}

function pagesToLoad({ pageNumbers, totalPages }: Partial<OcrPageRequest>, pageNumber: number): number[] {
  const chosen = (Array.isArray(pageNumbers) ? pageNumbers : []).filter(
    (page) => Number.isFinite(page) && page > 0,
  );
  if (chosen.length > 0) return [...new Set(chosen)];
  const count = Math.floor(Number(totalPages));
  return count > 0 ? Array.from({ length: count }, (_, index) => index + 1) : [pageNumber];
}

function toOcrPage({ pageNumber, pageWidth, pageHeight, lines = [] }: StoredOcrPage): OcrPage {
  return {
    pageNumber,
    pageWidth,
    pageHeight,
    lines: lines.map(({ text, confidence, bbox, charBoxes }) => ({
      text,
      confidence,
      bbox: bbox as PageBox | undefined,
      charBoxes: charBoxes?.map(({ char, bbox: corners }) => ({ char, bbox: corners ?? [] })),
    })),
  };
}

export function registerImageReviewChannels(state: ImageReviewState): void {
  handleLongTask('image-review:batch-search', (_page, request) => searchPages(state, request ?? {}));
  handleLongTask('image-review:ocr-region', (_page, request) => readRegion(state, request ?? {}));
  handleLongTask('image-review:get-ocr-page', (_page, request) => getOcrPage(state, request ?? {}));
  handle('image-review:clear-ocr-cache', (_page, ocrCacheKey) => {
    if (ocrCacheKey) state.ocr.pages.delete(ocrCacheKey);
    return { success: true };
  });
}
