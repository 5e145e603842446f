// Which pictures the pages of a PDF paint.
import { turnTaker } from '#main/base/long-work.ts';
import { openPdfDocument } from '#main/pdf/library/pdf-document.ts';
import { loadPdfLibrary, type PdfLibrary, type PdfPage } from '#main/pdf/library/pdf-library.ts';
import { unplannedPage } from '#main/pipelines/pdf/text/road-reading.ts';
import { normalizePageNumberList } from '#shared/geometry/mask-geometry.ts';
import { buildTextPdfImageOcrPagePlan, type TextPdfImageOcrPlan } from '#shared/pdf/image-ocr-plan.ts';

/** What can't be planned is recognised whole. `pageNumbers` serve only for a file that does not open. */
export async function detectTextPdfImageOcrPlans(
  bytes: Uint8Array,
  pageNumbers: readonly number[],
  onProgress?: (pageNumber: number, pageCount: number) => void,
  corruptPages: ReadonlySet<number> = new Set(),
): Promise<TextPdfImageOcrPlan[]> {
  const { OPS } = await loadPdfLibrary();
  const document = await openPdfDocument(bytes).catch(() => undefined);
  if (!document) return normalizePageNumberList(pageNumbers).map(unplannedPage);
  try {
    const letOthersIn = turnTaker();
    const plans: TextPdfImageOcrPlan[] = [];
    for (let pageNumber = 1; pageNumber <= document.numPages; pageNumber++) {
      const plan = await document
        .getPage(pageNumber)
        .then((page) => planPage(page, OPS, corruptPages.has(pageNumber)).finally(() => page.cleanup()))
        .catch(() => unplannedPage(pageNumber));
      if (plan) plans.push(plan);
      onProgress?.(pageNumber, document.numPages);
      await letOthersIn();
    }
    return plans;
  } finally {
    await document.destroy().catch(() => undefined);
  }
}

async function planPage(page: PdfPage, ops: PdfLibrary['OPS'], isCorrupt: boolean) {
  const { pageNumber, view } = page;
  const viewport = page.getViewport({ scale: 1 });
  const operatorList = await page.getOperatorList();
  const plan = buildTextPdfImageOcrPagePlan({ pageNumber, viewport, pageView: view, operatorList, ops });
  if (!isCorrupt) return plan;
  const [left, bottom, right, top] = view;
  return asCorruptPage({
    ...unplannedPage(pageNumber),
    pageWidth: viewport.width,
    pageHeight: viewport.height,
    cropBoxX: left,
    cropBoxY: bottom,
    cropBoxWidthPts: right - left,
    cropBoxHeightPts: top - bottom,
    detectedImageCount: plan?.detectedImageCount ?? 0,
  });
}

export function asCorruptPage(plan: TextPdfImageOcrPlan): TextPdfImageOcrPlan {
  return { ...plan, mode: 'full-page', reason: 'corrupt-native-text', regions: [] };
}
