// The seal check alone, for the pages that a paused or broken one has left.
import type { SealCheckResult } from '#bridge/contract/detection.ts';
import { rethrowCancellation, throwIfOcrAborted } from '#main/ocr/runner/ocr-abort.ts';
import { detectFromPdfBuffer } from '#main/pdf/embedded-seals.ts';
import { getPdfTargetPageNumbers } from '#main/pdf/library/pdf-document.ts';
import { dpiOf, renderPageImages } from '#main/pdf/render/page-images.ts';
import { detectSealMatchesViaModel } from '#main/pipelines/pictures/visual-marks.ts';
import { isSealModelActive, type VisualServices } from '#main/visual/visual-services.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import type { VisualSwitches } from './text/visual/visual-stage.ts';

const SCREENING_DPI = 72;
const SEARCH_DPI = 150;
const UNFINISHED = '印章补检未完成，已保留完成页面与结果；请重试补检或人工核查';

export interface SealRecheck {
  engine: Pick<VisualSwitches, 'sealTask' | 'sealDetectionEnabled'>;
  visual: VisualServices;
  bytes: Uint8Array;
  completedPages: readonly number[];
  excludedPages: readonly number[];
  /** All pages when none is named. */
  pageNumbers?: number[];
  cancelSignal?: AbortSignal;
  onStatus?: (message: string) => void;
}

/** Throws only when it is cancelled; any other failure keeps what was found until then. */
export async function recheckSeals(request: SealRecheck): Promise<SealCheckResult> {
  const { engine, cancelSignal } = request;
  const matches: PIIMatch[] = [];
  let sealWarning: string | undefined;
  throwIfOcrAborted(cancelSignal);
  try {
    await setTargets(request);
    await searchOpenPages(request, matches);
  } catch (error) {
    rethrowCancellation(error, cancelSignal);
    engine.sealTask.pause();
    sealWarning = UNFINISHED;
  }
  throwIfOcrAborted(cancelSignal);
  const sealProgress = engine.sealTask.snapshot(engine.sealDetectionEnabled);
  return { success: true, matches, sealProgress, ...(sealWarning && { sealWarning }) };
}

async function setTargets({
  engine,
  bytes,
  pageNumbers,
  completedPages,
  excludedPages,
}: SealRecheck): Promise<void> {
  const targets = new Set(await getPdfTargetPageNumbers(bytes, pageNumbers));
  for (const page of excludedPages) targets.delete(page);
  engine.sealTask.setTargets(targets);
  for (const page of completedPages) if (targets.has(page)) engine.sealTask.completedPages.add(page);
}

async function searchOpenPages(request: SealRecheck, found: PIIMatch[]): Promise<void> {
  const { visual, bytes, cancelSignal, onStatus } = request;
  const task = request.engine.sealTask;
  let isWhole = true;
  const complete = (pageNumber: number, matches: readonly PIIMatch[], isSearched = true) => {
    found.push(...matches);
    if (!isSearched) isWhole = false;
    else if (!task.oversizePages.has(pageNumber)) task.completedPages.add(pageNumber);
  };
  async function* draw(pageNumbers: number[], dpi: number) {
    // An empty list would stand for all pages.
    if (pageNumbers.length === 0) return;
    const images = renderPageImages(bytes, { pageNumbers, dpi, cancelSignal, mayShrink: true });
    for await (const image of task.whileActive(images)) {
      if (image.isOversize) task.oversizePages.add(image.pageNumber);
      yield image;
    }
  }
  const openPages = () => task.targetPages.filter((page) => !task.completedPages.has(page));

  // The model looks at every page: a photocopied seal has no colour that a screening could find.
  if (isSealModelActive(visual)) {
    const open = openPages();
    let done = 0;
    for await (const page of draw(open, SEARCH_DPI)) {
      throwIfOcrAborted(cancelSignal);
      onStatus?.(`正在补检印章：第 ${page.pageNumber} 页（${++done}/${open.length}）`);
      complete(page.pageNumber, await detectSealMatchesViaModel(visual, page, dpiOf(page)));
    }
    if (!isWhole) throw new Error(UNFINISHED);
    return;
  }

  onStatus?.('正在检查内嵌印章');
  const embedded = await detectFromPdfBuffer(bytes, cancelSignal, {
    shouldPause: () => task.paused,
    skipPages: task.completedPages,
    targetPages: new Set(task.targetPages),
  });
  for (const seal of embedded) complete(seal.pageNumber!, [seal]);

  const candidates: number[] = [];
  for await (const { pageNumber, buffer } of draw(openPages(), SCREENING_DPI)) {
    onStatus?.(`正在初筛印章：第 ${pageNumber} 页`);
    if (await visual.sealDetector.mayContainSealInk(buffer)) candidates.push(pageNumber);
    else complete(pageNumber, []);
  }
  if (task.paused) return;

  await visual.sealDetector.detectSealsBatch(draw(candidates, SEARCH_DPI), dpiOf, {
    cancelSignal,
    totalPages: candidates.length,
    onPageComplete: complete,
    onPrepared: (page, done, total) => onStatus?.(`正在准备印章：第 ${page} 页（${done}/${total}）`),
    onProgress: (page, done, total) => onStatus?.(`正在补检印章：第 ${page} 页（${done}/${total}）`),
  });
  if (!isWhole) throw new Error(UNFINISHED);
}
