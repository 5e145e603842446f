// Takes the pages one after the other from picture to findings, then goes over them again with what all have taught.

import { basename, join } from 'node:path';
import { turnTaker } from '#main/base/long-work.ts';
import { getSafeTempDir } from '#main/base/paths.ts';
import { taskPowerState } from '#main/base/task-power-state.ts';
import { splitMatchToGranular } from '#main/engine/granular-split/granular-split.ts';
import { detectDocumentType } from '#main/engine/granular-split/split-document-type.ts';
import { matchesToMaskRegions } from '#main/ocr/pages/match-location.ts';
import { throwIfOcrAborted } from '#main/ocr/runner/ocr-abort.ts';
import { oneAhead, renderPageImages } from '#main/pdf/render/page-images.ts';
import type { PdfPageImage } from '#main/pdf/render/render-protocol.ts';
import type { VisualCheckHandle } from '#main/visual/checks/visual-check-registry.ts';
import { environment } from '#platform/environment.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { codedError } from '#shared/errors.ts';
import { rectsShouldMerge } from '#shared/geometry/box-math.ts';
import { assertMasksPlaced } from '#shared/geometry/pdf-mask-geometry.ts';
import { applyMasksToImage, exportDebugOverlay, type MaskRegion, mergeMaskRegions } from './image-masking.ts';
import { chooseStrategy, detectScannedPage, supplementScannedPage } from './page-detection.ts';
import { detectPageMarks, markRegions } from './page-marks.ts';
import type { ScannedPageReader } from './page-reader.ts';
import { createOcrBoxMapper, dropNestedMatches } from './placing/map-match-to-ocr-boxes.ts';
import { offerPage, reportPageStage, type ScannedPage, type ScannedRun, sendPage } from './scanned-run.ts';

const EXPORT_STOPPED = '未完整定位，已阻止不完整 PDF 导出；请在审查页校准或取消该实体。';

export function splitAll(matches: readonly PIIMatch[], text: string): PIIMatch[] {
  const documentType = detectDocumentType(text);
  return matches.flatMap((match) => splitMatchToGranular(match, text, documentType));
}

export async function scanPages(
  run: ScannedRun,
  reader: ScannedPageReader,
  dpi: number,
): Promise<ScannedPage[]> {
  const { cancelSignal } = run.options;
  const docId = `vc_${run.bufferHash}`;
  const checks = run.visual.checks.startVisualCheckTask({
    docId,
    parentSignal: cancelSignal,
    pageNumbers: run.targetPages,
  });
  const images = renderPageImages(run.bytes, {
    pageNumbers: run.targetPages,
    dpi,
    cancelSignal,
    omitWatermarks: true,
  });
  const pages: ScannedPage[] = [];
  try {
    for await (const image of oneAhead(images)) {
      throwIfOcrAborted(cancelSignal);
      pages.push(await scanPage(run, { reader, checks }, image, pages));
    }
    return pages;
  } finally {
    checks.finish();
  }
}

async function scanPage(
  run: ScannedRun,
  { reader, checks }: { reader: ScannedPageReader; checks: VisualCheckHandle },
  image: PdfPageImage,
  earlier: readonly ScannedPage[],
): Promise<ScannedPage> {
  const startedAt = taskPowerState.awakeNow();
  const { pageNumber } = image;
  const ordinal = earlier.length + 1;
  const event = () => ({
    pageNumber,
    streamProcessedPages: ordinal,
    processingTime: taskPowerState.awakeNow() - startedAt,
  });
  const reading = await reader.read(image, ordinal);
  throwIfOcrAborted(run.options.cancelSignal);
  if ('error' in reading) {
    await offerPage(run, {
      ...event(),
      ocrText: '',
      matches: [],
      confidence: 0,
      ocrFailureReason: 'recognition',
    });
    if (environment.MORVEK_OCR_CONTINUE_ON_PAGE_FAILURE !== '1') {
      const where = `第 ${pageNumber} 页，共 1/${run.targetPages.length} 页`;
      throw codedError(
        'OCR_PAGE_FAILED',
        `OCR识别失败（${where}），已停止处理以避免静默漏敏：${reading.error}`,
      );
    }
    return { pageNumber, text: '', matches: [], visualMatches: [], ...(run.isExport && { output: image }) };
  }

  const { context, record, confidence } = reading;
  const { text } = context;
  chooseStrategy(run, earlier, context);
  reportPageStage(run, ordinal, 'mask', `分析并匹配敏感信息（第 ${pageNumber} 页）`);
  const located = (await detectScannedPage(run, context)).map(createOcrBoxMapper(context));
  const matches = dropNestedMatches(located).map((match) => ({
    ...match,
    meta: { ...match.meta, ocrTextStart: match.position.start, ocrTextEnd: match.position.end },
  }));
  // Also on a page without text: it may be a photograph, or hold nothing but a seal.
  const visualMatches = await detectPageMarks(run, checks, image, context);
  const regions = [
    ...matchesToMaskRegions(matches, image).regions,
    ...mergeMaskRegions(markRegions(visualMatches, image), rectsShouldMerge),
  ];
  await writeDebugOverlay(run, image, regions);
  const page: ScannedPage = { pageNumber, text, matches, visualMatches, context, record };
  if (run.isExport) {
    if (matches.some(isPartlyCovered)) throw new Error(`跨行实体${EXPORT_STOPPED}`);
    assertMasksPlaced(matches);
    reportPageStage(run, ordinal, 'render', `渲染遮挡（第 ${pageNumber} 页）`);
    page.output = await masked(image, regions);
  }
  const found = [...splitAll(located, text), ...visualMatches];
  await offerPage(run, { ...event(), ocrText: text, matches: found, confidence, ocrCachePage: record });
  reportPageStage(
    run,
    ordinal,
    'page-done',
    `完成第 ${pageNumber} 页（${ordinal}/${run.targetPages.length}）`,
  );
  return page;
}

function isPartlyCovered({ meta }: PIIMatch): boolean {
  return meta.ocrSpanCoverage?.complete === false;
}

async function masked(image: PdfPageImage, regions: readonly MaskRegion[]): Promise<PdfPageImage> {
  return { ...image, buffer: await applyMasksToImage(image.buffer, regions) };
}

async function writeDebugOverlay(
  run: ScannedRun,
  image: PdfPageImage,
  regions: readonly MaskRegion[],
): Promise<void> {
  const { DEBUG_OVERLAY, DEBUG_OVERLAY_DIR, DEBUG_PAGES = '' } = environment;
  const chosen = DEBUG_PAGES.split(',')
    .map(Number)
    .filter((page) => Number.isInteger(page) && page > 0);
  if (DEBUG_OVERLAY !== '1' || (chosen.length > 0 && !chosen.includes(image.pageNumber))) return;
  const root = DEBUG_OVERLAY_DIR || join(getSafeTempDir(), 'tavrix-debug-overlays');
  const name = basename(run.fileName).replace(/\.pdf$/i, '') || 'document';
  await exportDebugOverlay(image, regions, join(root, name), `overlay_p${image.pageNumber}`);
}

/** Names that were only confirmed on a later page reach the earlier ones. Masks that are painted stay. */
export async function supplementPages(run: ScannedRun, pages: readonly ScannedPage[]): Promise<void> {
  const takeTurn = turnTaker();
  for (const page of pages) {
    await takeTurn();
    throwIfOcrAborted(run.options.cancelSignal);
    if (!page.context || !page.text.trim()) continue;
    const { kept, added } = supplementScannedPage(run, page.context, page.matches);
    page.matches = [...kept, ...added];
    if (added.length === 0) continue;
    if (page.output) {
      const { regions, unmapped } = matchesToMaskRegions(added, page.output);
      if (unmapped.length > 0) throw new Error(`同名回填实体${EXPORT_STOPPED}`);
      page.output = await masked(page.output, regions);
      throwIfOcrAborted(run.options.cancelSignal);
    }
    await sendPage(run, {
      pageNumber: page.pageNumber,
      totalPages: run.documentPages,
      ocrText: page.text,
      matches: splitAll(added, page.text),
      ocrCachePage: page.record,
      phase: 'supplement',
      streamKind: 'supplement',
      streamProcessedPages: run.targetPages.length,
      streamStatusText: '正在补齐重复实体',
    });
  }
}
