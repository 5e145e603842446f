import type { OcrPageRecord } from '#main/pipelines/detection-result-cache.ts';
import type { PipelinePageEvent } from '#main/pipelines/pipeline-services.ts';
import { normalizeRotation } from '#shared/geometry/rotation.ts';
import { type DetectionRunResult, type DetectionTask, documentOptions } from './detection-run.ts';

export async function detectPdf(task: DetectionTask): Promise<DetectionRunResult> {
  const { engine, events, fileName, bytes, request } = task;
  const recognizedPages = new Set<number>();
  events.progress({ fileName, type: 'start', stage: 'init', percent: 0, message: '开始分析PDF…' });
  const result = await engine.processPdf(
    bytes,
    false,
    fileName,
    (progress) => events.progress({ ...progress, fileName }),
    {
      ...documentOptions(task),
      mode: 'detect-only',
      pageNumbers: request.pageNumbers,
      manualPageRotations: request.manualPageRotations,
      onPageProcessed: (page) => {
        try {
          passPageOn(task, page, recognizedPages);
        } catch {
          // The page's findings come with the answer as well.
        }
      },
    },
  );
  const { failures } = (result.pdfOcrOutcome ?? {}) as { failures?: unknown[] };
  events.progress({
    fileName,
    type: 'done',
    stage: 'finalize',
    percent: 100,
    message: failures?.length ? '部分图片页未完成，请查看失败页并重试' : 'PDF分析完成',
  });
  await keepRecognizedPages(task);
  return { result, recognizedPages };
}

function passPageOn(task: DetectionTask, event: PipelinePageEvent, recognizedPages: Set<number>): void {
  const { rules, events, fileName, ocr, ocrPagesKey } = task;
  const { ocrCachePage, ...page } = event as PipelinePageEvent & { ocrCachePage?: OcrPageRecord };
  const matches = rules.applyToStreamed(page.matches);
  if (ocrCachePage && page.ocrMode === 'required') {
    const pageNumber = Number(page.pageNumber ?? ocrCachePage.pageNumber);
    if (pageNumber > 0) recognizedPages.add(Math.floor(pageNumber));
  }
  // Page by page, so that a cancelled run keeps what it has recognised.
  if (typeof ocrCachePage?.pageNumber === 'number') ocr?.pages.put(ocrPagesKey, ocrCachePage);
  events.page({
    ...page,
    fileName,
    matches,
    ocrCompleted: ocrCachePage !== undefined,
    ...(ocrCachePage && { ocrCachePage }),
  });
}

/** The engine knows the pages of this run; a run over part of a document must not forget the others. */
async function keepRecognizedPages({
  engine,
  bytes,
  request,
  ocr,
  ocrPagesKey,
}: DetectionTask): Promise<void> {
  if (!ocr) return;
  try {
    const pages = await engine.lookupOcrPagesForBuffer(bytes);
    if (!pages?.length) return;
    const rotations = Object.values(request.manualPageRotations ?? {});
    const isPartial =
      Boolean(request.pageNumbers?.length) || rotations.some((rotation) => normalizeRotation(rotation) !== 0);
    const stored = isPartial ? (ocr.pages.get(ocrPagesKey) ?? []) : [];
    const byNumber = new Map([...pages, ...stored].map((page) => [page.pageNumber, page]));
    ocr.pages.set(
      ocrPagesKey,
      isPartial ? [...byNumber.values()].sort((a, b) => a.pageNumber - b.pageNumber) : pages,
    );
  } catch {
    // Review then recognises what is missing.
  }
}
