// Joins the channels of the PDF and picture views to what draws and recognises pages.
import type { OcrServices } from '#main/ocr/ocr-services.ts';
import { createPdfRenderClient } from '#main/pdf/render/pdf-render-client.ts';
import type { ServiceState } from '../service-state.ts';
import type { SourceOcrServices } from '../sources/source-ocr-pages.ts';
import { registerImageReviewChannels } from './image-review.ts';
import { registerRegionAmountChannels } from './pdf-region-amounts.ts';

export function registerReviewChannels(
  { registry, engines, ocrLoads, regionAmountTasks }: ServiceState,
  ocr: SourceOcrServices,
  runner: OcrServices['runner'],
): void {
  registerRegionAmountChannels({
    registry,
    ocr,
    regionAmountTasks,
    createRenderClient: createPdfRenderClient,
    recognizeImage: (path, options) => runner.recognizeImage(path, options),
  });
  registerImageReviewChannels({
    registry,
    ocr,
    ocrLoads,
    async recognizePdf(bytes, pageNumbers, onPage) {
      const engine = await engines.forTask();
      // Where it fails, an earlier run may know the pages still.
      await engine.recognizePdfPages(bytes, pageNumbers, onPage).catch(() => undefined);
      return engine.lookupOcrPagesForBuffer(bytes);
    },
  });
}
