// What recognition answers for one image, whichever engine read it, and what a caller may ask of it.
import type { OcrEngineFallback } from '#bridge/contract/ocr.ts';
import type { PdfOcrFailureReason } from '#bridge/contract/pdf-detection.ts';
import { type CodedError, codedError, codeOf } from '#shared/errors.ts';
import type { Point } from '#shared/geometry/boxes.ts';

/** Four corners in pixels of the image: top left, top right, bottom right, bottom left. */
export type OcrQuad = Point[];

export interface OcrCharBox {
  char: string;
  bbox: OcrQuad;
}

interface OcrWord {
  text: string;
  bbox: OcrQuad;
  confidence?: number;
}

export interface OcrLine {
  text: string;
  confidence: number;
  bbox: OcrQuad;
  /** One for each code point of the text. */
  charBoxes?: OcrCharBox[];
  /** Only from the optional engines. */
  words?: OcrWord[];
}

export interface OcrResultMeta {
  total_chars: number;
  total_lines: number;
  avg_confidence: number;
  effectiveEngine?: string;
  qualityTier?: string;
  qualityDpi?: number;
  qualityLayout?: boolean;
  mineruMode?: 'image';
  mineruTier?: string;
}

export interface OcrImageResult {
  success: boolean;
  image_path: string;
  /** In reading order. */
  texts: OcrLine[];
  meta: OcrResultMeta;
  error?: string;
  error_type?: string;
  /** The chosen engine failed, and the built-in one read the image: such a result is not cached. */
  engineFallback?: OcrEngineFallback;
}

export interface OcrProgress {
  stage?: string;
  currentPage?: number;
  totalPages?: number;
  percent?: number;
  message?: string;
  texts?: OcrLine[];
}

export interface OcrRecognizeOptions {
  timeoutMs?: number;
  /** Unless given, they are asked of every script that can make them. */
  charBoxes?: boolean;
  lang?: string;
  cancelSignal?: AbortSignal;
  /** A call with this can't use the daemon, and so loads the models anew. */
  onProgress?: (progress: OcrProgress) => void;
  /** For `recognizeImages`: how many at a time. */
  concurrency?: number;
}

export function ocrMetaOf(texts: readonly OcrLine[]): OcrResultMeta {
  const confidence = texts.reduce((sum, line) => sum + line.confidence, 0) / Math.max(1, texts.length);
  return {
    total_chars: texts.reduce((sum, line) => sum + [...line.text].length, 0),
    total_lines: texts.length,
    avg_confidence: Math.round(confidence * 10_000) / 10_000,
  };
}

const UNAVAILABLE: readonly unknown[] = ['OCR_RUNTIME_UNAVAILABLE', 'OCR_FALLBACK_UNAVAILABLE', 'ENOENT'];

/** From a failed result to an error. */
export function ocrError(
  { error, error_type }: Pick<OcrImageResult, 'error' | 'error_type'>,
  text = 'OCR识别失败',
): CodedError {
  return codedError(error_type || 'OCR_FAILED', error || text);
}

/** As the page tells it. */
export function ocrFailureReason(error: unknown): Exclude<PdfOcrFailureReason, 'render'> {
  const code = codeOf(error);
  if (code === 'OCR_TIMEOUT' || code === 'PDF_TIMEOUT') return 'timeout';
  return UNAVAILABLE.includes(code) ? 'unavailable' : 'recognition';
}

export function failedOcrResult(imagePath: string, error: string, errorType?: string): OcrImageResult {
  return {
    success: false,
    image_path: imagePath,
    texts: [],
    meta: ocrMetaOf([]),
    error,
    ...(errorType && { error_type: errorType }),
  };
}
