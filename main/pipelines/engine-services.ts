import type { OcrServices } from '#main/ocr/ocr-services.ts';
import type { VisualServices } from '#main/visual/visual-services.ts';

/** What looks at pictures. It lives as long as the application, and all engines share it. */
export interface EngineServices {
  ocr: OcrServices;
  visual: VisualServices;
}
