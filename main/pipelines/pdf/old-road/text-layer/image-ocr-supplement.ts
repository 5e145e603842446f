// The text layer says nothing of a photographed identity card or a scanned last page: their text is recognised here.

import type { OcrWorkProgress, PdfOcrOutcome } from '#bridge/contract/pdf-detection.ts';
import { taskPowerState } from '#main/base/task-power-state.ts';
import { inWorkFolder } from '#main/base/work-folders.ts';
import type { StrategySelection } from '#main/engine/routing/document-type-router.ts';
import { type OcrEngineService, resolveActiveOcrQualityPlan } from '#main/ocr/engines/engine-service.ts';
import { toOcrRect } from '#main/ocr/pages/ocr-items.ts';
import { getOcrCache, setOcrCache } from '#main/ocr/pages/page-cache.ts';
import type { ImageRecognizer } from '#main/ocr/pages/page-recognition.ts';
import { buildOcrCachePage } from '#main/ocr/pages/page-records.ts';
import { buildScannedPdfOcrPageText } from '#main/ocr/pages/page-text.ts';
import { renderPageImages } from '#main/pdf/render/page-images.ts';
import { type TextPdfRun, throwIfCancelled } from '#main/pipelines/pdf/text/text-pdf-run.ts';
import type { PipelinePageEvent } from '#main/pipelines/pipeline-events.ts';
import { environment } from '#platform/environment.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import type { OcrPage } from '#shared/ocr-page.ts';
import type { TextPdfImageOcrPlan } from '#shared/pdf/image-ocr-plan.ts';
import type { PdfSourcePage } from '#shared/pdf/source-page.ts';
import type { RecognizedPage } from './picture-boxes.ts';
import { PictureDetection } from './picture-detection.ts';
import { PictureReader, type PictureReading } from './picture-reader.ts';
import { summarizeTextPdfImageOcrPlans } from './picture-work.ts';

const DEFAULT_DPI = 150;
/** A page with less text of its own is a picture with a caption or a page number. */
const MIN_OWN_TEXT = 20;

export interface SupplementOcr {
  runner: ImageRecognizer;
  engine: Pick<OcrEngineService, 'resolveOcrCacheScope' | 'resolveActiveQualityPlan'>;
}

export interface SupplementRequest {
  bufferHash: string;
  pages: readonly PdfSourcePage[];
  plans: readonly TextPdfImageOcrPlan[];
  selection: StrategySelection;
  /** Their recognised text is wanted however much text they have of their own. */
  corruptPages: ReadonlySet<number>;
  seeds: readonly PIIMatch[];
}

export interface Supplement {
  /** With positions in the recognised text of their page, and boxes in pixels of its picture. */
  matches: PIIMatch[];
  pdfOcrOutcome: PdfOcrOutcome;
  /** Of the pages whose own text is of no use. */
  ocrTextByPage: Map<number, RecognizedPage>;
  ocrWorkProgress?: OcrWorkProgress;
}

export function planFieldsOf(plans: readonly TextPdfImageOcrPlan[]) {
  const { planKind, estimatedWorkUnits, plannedRegions } = summarizeTextPdfImageOcrPlans(plans);
  return {
    ocrMode: 'supplement',
    ocrTargetPageNumbers: plans.map(({ pageNumber }) => pageNumber),
    ocrPlanKind: planKind,
    ocrEstimatedWorkUnits: estimatedWorkUnits,
    ocrPlannedRegionCount: plannedRegions,
  } as const;
}

/** The findings come with the result as well. */
export async function sendQuietly({ options }: TextPdfRun, event: PipelinePageEvent): Promise<void> {
  try {
    await options.onPageProcessed?.(event);
  } catch {}
}

export async function runTextPdfImageOcrSupplement(
  run: TextPdfRun,
  ocr: SupplementOcr,
  request: SupplementRequest,
): Promise<Supplement> {
  const { bufferHash, plans } = request;
  if (environment.TEXT_PDF_IMAGE_OCR === '0' || plans.length === 0) {
    const pdfOcrOutcome = { targetPageNumbers: [], completedPageNumbers: [], failures: [] };
    return { matches: [], pdfOcrOutcome, ocrTextByPage: new Map() };
  }
  const { cancelSignal } = run.options;
  const entry = await getOcrCache(ocr.engine, bufferHash, run.fileName);
  const records = new Map(entry?.pages.map((page) => [page.pageNumber, page]));
  const knownPages = records.size;
  const dpi = (await resolveActiveOcrQualityPlan(ocr.engine))?.dpi ?? DEFAULT_DPI;
  const renderPage = async (pageNumber: number) => {
    for await (const image of renderPageImages(run.bytes, { pageNumbers: [pageNumber], dpi, cancelSignal })) {
      return image;
    }
    return undefined;
  };
  return inWorkFolder(async (tempDir) => {
    const reader = new PictureReader(plans, new Map(records), {
      runner: ocr.runner,
      renderPage,
      tempDir,
      cancelSignal,
    });
    const supplement = await readPages(run, request, reader, records);
    if (records.size > knownPages && !reader.usedFallback) {
      const pages = [...records.values()].sort((a, b) => a.pageNumber - b.pageNumber);
      await setOcrCache(ocr.engine, bufferHash, run.fileName, pages);
    }
    return supplement;
  });
}

/** Adds the pages that it recognises to `records`. */
async function readPages(
  run: TextPdfRun,
  { pages, plans, selection, corruptPages, seeds }: SupplementRequest,
  reader: PictureReader,
  records: Map<number, OcrPage>,
): Promise<Supplement> {
  const planFields = planFieldsOf(plans);
  const outcome: PdfOcrOutcome = {
    targetPageNumbers: planFields.ocrTargetPageNumbers,
    completedPageNumbers: [],
    failures: [],
  };
  const detection = new PictureDetection(run, selection, seeds);
  const ownTexts = new Map(pages.map(({ pageNumber, text }) => [pageNumber, text.trim()]));
  const ocrTextByPage = new Map<number, RecognizedPage>();
  for (const [index, plan] of plans.entries()) {
    throwIfCancelled(run);
    const { pageNumber } = plan;
    const startedAt = taskPowerState.awakeNow();
    const reading = await reader.read(plan, () =>
      run.report({
        totalPages: pages.length,
        currentPage: pageNumber,
        stage: 'ocr',
        pdfType: 'hybrid',
        percent: 70 + Math.floor((index / plans.length) * 8),
        message: `正在识别第 ${pageNumber} 页图片文字`,
      }),
    );
    const { failure } = reading;
    if (failure) outcome.failures.push({ pageNumber, reason: failure });
    else outcome.completedPageNumbers.push(pageNumber);

    const page = toRecognizedPage(reading);
    const record = page && !failure ? buildOcrCachePage(page.frame, page.lines, page.text) : undefined;
    if (record && !records.has(pageNumber)) records.set(pageNumber, record);
    const lacksText = corruptPages.has(pageNumber) || (ownTexts.get(pageNumber) ?? '').length < MIN_OWN_TEXT;
    if (lacksText && page?.text.trim()) ocrTextByPage.set(pageNumber, page);
    const matches = page ? await detection.add(page) : [];
    const done = index + 1;
    await sendQuietly(run, {
      ...planFields,
      pageNumber,
      totalPages: pages.length,
      ocrText: '',
      matches,
      processingTime: taskPowerState.awakeNow() - startedAt,
      phase: 'supplement',
      streamKind: 'supplement',
      streamProcessedPages: done,
      streamTotalPages: plans.length,
      ...(record && { ocrCachePage: record }),
      ...(failure && { ocrFailureReason: failure }),
      ocrDocumentTotalPages: pages.length,
      ocrWorkProgress: structuredClone(reader.progress),
      ocrCompleted: !failure,
      streamStatusText:
        done < plans.length ? `文本层识别已完成，正在补充识别图片层内容 ${done} / ${plans.length} 页` : '',
    });
  }
  return {
    matches: detection.finish(),
    pdfOcrOutcome: outcome,
    ocrTextByPage,
    ocrWorkProgress: reader.progress,
  };
}

function toRecognizedPage({ frame, lines: items }: PictureReading): RecognizedPage | undefined {
  if (!frame) return undefined;
  const lines = items.flatMap(({ text, confidence = 0, charBoxes, bbox: box }) => {
    const bbox = toOcrRect(box);
    return bbox && text.trim() !== '' ? [{ text, confidence, bbox, charBoxes }] : [];
  });
  return { frame, lines, ...buildScannedPdfOcrPageText(lines) };
}
