// Review may need the text of pages that no detection has read.

import { inWorkFolder } from '#main/base/work-folders.ts';
import { resolveActiveOcrQualityPlan } from '#main/ocr/engines/engine-service.ts';
import type { OcrServices } from '#main/ocr/ocr-services.ts';
import { recognizePageImage } from '#main/ocr/pages/page-recognition.ts';
import { buildOcrCachePage } from '#main/ocr/pages/page-records.ts';
import { buildScannedPdfOcrPageText } from '#main/ocr/pages/page-text.ts';
import { isTooSmallToRead, oneAhead, renderPageImages } from '#main/pdf/render/page-images.ts';
import type { PipelinePageCallback } from '../pipeline-events.ts';

const DEFAULT_DPI = 150;

/** Pages that look blank too. It ends at the first page that can't be read. */
export async function recognizePdfPages(
  { runner, engine }: OcrServices,
  bytes: Uint8Array,
  pageNumbers: number[],
  onPage: PipelinePageCallback,
): Promise<void> {
  const dpi = (await resolveActiveOcrQualityPlan(engine))?.dpi ?? DEFAULT_DPI;
  const images = renderPageImages(bytes, { pageNumbers, dpi, omitWatermarks: true, mayShrink: true });
  await inWorkFolder(async (tempDir) => {
    for await (const image of oneAhead(images)) {
      const read = await recognizePageImage(runner, image, { tempDir, skipBlankPageHeuristic: true });
      if (!read.success || isTooSmallToRead(image, dpi)) return;
      const { text } = buildScannedPdfOcrPageText(read.texts);
      const ocrCachePage = buildOcrCachePage(image, read.texts, text);
      await onPage({ pageNumber: image.pageNumber, matches: [], ocrCachePage });
    }
  });
}
