/*
 * Builds the object through which the pictures of a page are read. A full reading goes through the
 * runner's normal call and notes whether a fallback engine answered; a sample goes through its CPU
 * call. Both hand recognizePdfRegionForTools a small adapter and pass the cancel signal on to the
 * engine. The namespace joins engine scope, runtime and preparation, so a change in one of them
 * gives another key.
 */
import { resolveOcrCacheScopeSuffix } from '#main/ocr/engines/engine-service.ts';
import type { OcrServices } from '#main/ocr/ocr-services.ts';
import { type ImageRecognizer, recognizePdfRegionForTools } from '#main/ocr/pages/page-recognition.ts';
import { throwIfOcrAborted } from '#main/ocr/runner/ocr-abort.ts';
import type { RegionRecognizer } from './page-pictures.ts';

/** Names how a region is prepared for recognition; lines of another preparation are not reused. */
const PREPROCESSING = 'robust-2200-4mp-v2';

export function createRegionRecognizer(
  { runner, engine }: OcrServices,
  cancelSignal?: AbortSignal,
): RegionRecognizer {
  return {
    async cacheNamespace() {
      const engineScope = await resolveOcrCacheScopeSuffix(engine);
      return JSON.stringify({ engineScope, runtime: runner.getRuntimeInfo(), preprocessing: PREPROCESSING });
    },
    async recognize(png, { width, height }) {
      throwIfOcrAborted(cancelSignal);
      let isFallback = false;
      const ofTask: ImageRecognizer = {
        async recognizeImage(path, options) {
          throwIfOcrAborted(cancelSignal);
          const result = await runner.recognizeImage(path, { ...options, cancelSignal });
          // Sticky: if a region takes several engine calls, one answer by a fallback marks all its
          // lines.
          isFallback ||= result.engineFallback !== undefined;
          return result;
        },
      };
      const lines = await recognizePdfRegionForTools(ofTask, png, width, height);
      return { lines, isFallback };
    },
    async recognizeSample(png, { width, height }) {
      // Undefined says that no reading was possible; an empty list would say that nothing was
      // found.
      if (!runner.canRecognize()) return undefined;
      const builtIn: ImageRecognizer = {
        recognizeImage: (path, options) => runner.recognizeImageCpu(path, { ...options, cancelSignal }),
      };
      return recognizePdfRegionForTools(builtIn, png, width, height);
    },
  };
}
