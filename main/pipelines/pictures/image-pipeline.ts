// The road of one JPG or PNG file: upright, read, searched for text findings and for marks.

import type { PdfOcrOutcome } from '#bridge/contract/pdf-detection.ts';
import { fromImageCanonicalText } from '#main/canonical/sidecar/from-image.ts';
import { finalizeOutputMatches } from '#main/engine/finishing/match-finalisation.ts';
import type { DocumentTypeDetection } from '#main/engine/routing/document-type-router.ts';
import { buildMaterialRoute, type MaterialRoute } from '#main/engine/routing/material-route.ts';
import { DetectionResultCache } from '#main/ocr/pages/detection-result-cache.ts';
import { setOcrCache } from '#main/ocr/pages/page-cache.ts';
import { buildOcrCachePage } from '#main/ocr/pages/page-records.ts';
import { throwIfOcrAborted } from '#main/ocr/runner/ocr-abort.ts';
import { Pseudonymizer } from '#main/office/pseudonyms/pseudonymizer.ts';
import { renderMaskedImage } from '#main/visual/masks/image-preview.ts';
import { openPicture } from '#main/visual/masks/picture-canvas.ts';
import { codeOf, messageOf } from '#shared/errors.ts';
import { hasUnverifiedLocation } from '#shared/geometry/pdf-mask-geometry.ts';
import type { ImageOptions } from '../document-options.ts';
import type { ImageResult } from '../document-results.ts';
import type { EngineServices } from '../engine-services.ts';
import { persistCanonicalDocumentSidecar } from '../sidecar-debug.ts';
import { cleanImageOcrEntityText } from './image-ocr-text.ts';
import { findPictureMarks, type VisualSwitches } from './picture-marks.ts';
import {
  detectPictureText,
  type PictureTextEngine,
  type PictureTextFindings,
} from './picture-text-detector.ts';
import { ImageProcessor, type TextDetector, type UprightPicture } from './reading/image-processor.ts';

/**
 * Copied by the spread in `routeOf`, where the entry of the one chosen type is then set to 1. The
 * scores therefore name a single type and rank nothing among the others.
 */
const NO_SCORES = { complaint: 0, reply: 0, judgment: 0, contract: 0, official_letter: 0, other: 0 };

const TEXTS = {
  starting: '正在启动OCR引擎，首次识别可能稍慢…',
  ocrOff: '未启用OCR，图片已标记但未识别文字',
  ocrUnavailable: '文字识别无法启动，图片未识别：请重启应用后重试，仍不行请重新安装',
  plainTable: '明文假名表导出已停用',
  unlocated: '存在已识别但未定位的实体，已停止图片导出；请先在审查页补框或取消该实体。',
  turnedWebp: '这张图片实际是带旋转信息的 WebP 格式，请另存为 JPG、PNG 后重试',
  failed: '图片处理失败',
};

/**
 * One object serves both searches: its text side goes to `detectPictureText`, its switches to
 * `findPictureMarks`.
 */
export type ImageEngine = PictureTextEngine & VisualSwitches;

export interface ReadImageResult extends ImageResult {
  /** Of a picture that is too blurred to be read: it is then its only page, and an unread one. */
  pdfOcrOutcome?: PdfOcrOutcome;
}

/**
 * Page 1 stands among the targets and the failures but not among the completed pages. Results
 * share this one object, so it must not be changed in place.
 */
const POORLY_READ: PdfOcrOutcome = {
  targetPageNumbers: [1],
  completedPageNumbers: [],
  failures: [{ pageNumber: 1, reason: 'recognition' }],
};

export interface ImagePipeline {
  /** Never fails outright: every failure, also a cancellation, is a result without success. */
  processImage(
    bytes: Uint8Array,
    useOcr?: boolean,
    fileName?: string,
    options?: ImageOptions,
  ): Promise<ReadImageResult>;
}

/**
 * What an outcome brings along itself. The four fields left out here are filled in by `resultOf`,
 * for successes and failures alike.
 */
type Findings = Omit<ReadImageResult, 'fileName' | 'fileType' | 'success' | 'processingTime'>;

/** Without services there is no OCR. */
export function createImagePipeline(engine: ImageEngine, services: EngineServices | null): ImagePipeline {
  return {
    async processImage(bytes, useOcr = true, fileName = 'image.jpg', options = {}) {
      const startedAt = Date.now();
      // The time is taken when this is called. On success `examine` has already been awaited as
      // its argument, so the duration covers the whole work.
      const resultOf = (success: boolean, findings: Findings): ReadImageResult => ({
        fileName,
        fileType: 'image',
        success,
        ...findings,
        processingTime: Date.now() - startedAt,
      });
      try {
        // Inside the `try`, so that a cancellation before the start also becomes a result and
        // doesn't reject.
        throwIfOcrAborted(options.cancelSignal);
        // Leaves before the bytes are opened. This is a success that still carries a text in
        // `error`, so callers must go by `success` and not by whether `error` is set.
        if (!useOcr) return resultOf(true, { matches: [], error: TEXTS.ocrOff });
        // Refused before the picture is opened or read, so that no work is spent on a request that
        // can't be fulfilled. A mapping asked for without pseudonymization passes.
        if (options.enablePseudonymization && (options.exportMapping || options.mappingOutputPath)) {
          throw new Error(TEXTS.plainTable);
        }
        // Comes before the check of the OCR engine: a file that can't be opened as a picture is
        // reported as such, whatever state the engine is in.
        const picture = await uprightPictureOf(bytes);
        // From here on it can be looked at, also where nothing can read it.
        options.onProgress?.({ type: 'page', stage: 'warmup', percent: 0, message: TEXTS.starting });
        // Missing services and an engine that can't start end in the same message. The `!services`
        // test must come first, since the second half reads from them.
        if (!services || !(await services.ocr.runner.checkAvailability(options.cancelSignal)))
          throw new Error(TEXTS.ocrUnavailable);
        return resultOf(true, await examine(engine, services, { bytes, picture }, fileName, options));
      } catch (error) {
        // `||` and not `??`, so that an empty message also gives way to the general text.
        return resultOf(false, {
          matches: [],
          error: messageOf(error) || TEXTS.failed,
          errorCode: codeOf(error),
        });
      }
    },
  };
}

/**
 * The order matters: the marks need the lines that reading found, finalising needs text findings
 * and marks together, and painting needs the final list. Whatever is thrown here, `processImage`
 * turns into a result without success.
 */
async function examine(
  engine: ImageEngine,
  { ocr, visual }: EngineServices,
  { bytes, picture }: { bytes: Uint8Array; picture: UprightPicture },
  fileName: string,
  options: ImageOptions,
): Promise<Findings> {
  const { cancelSignal } = options;
  // Parts of a long picture are searched first, the whole text last.
  let latest: PictureTextFindings | undefined;
  // Handed to the reader, which calls it with text as it goes. A call without `senders` returns
  // its matches but leaves `latest` alone, so such a call has no say in the route. An empty list
  // of senders still counts, because an array is truthy.
  const detect: TextDetector = async (text, senders) => {
    const found = await detectPictureText(engine, text, fileName, options, senders);
    if (senders) latest = found;
    return found.matches;
  };
  const read = await new ImageProcessor(ocr.runner, engine.nameSearch).processImage(picture, detect, options);
  const { canonicalText } = read;
  const [page] = canonicalText.pages;
  const marks = await findPictureMarks(visual, engine, picture, { page, cancelSignal });
  // `findPictureMarks` looks at the signal before each of its searches but not after the last one.
  // Without this line, a cancellation during that one would still lead to caching and painting.
  throwIfOcrAborted(cancelSignal);

  // Taken from the bytes as they came in, not from `picture.bytes`: a turned photo has been
  // encoded anew there, and its hash would no longer belong to the file.
  const bufferHash = DetectionResultCache.shared().calculateBufferHash(bytes);
  // The record is filed under `ocr.engine`, so a reading marked as a fallback isn't stored there,
  // and neither is one without lines.
  if (page.lines.length > 0 && !read.ocrEngineFallback) {
    const ocrText = page.lines.map(({ text }) => text).join('\n');
    const record = buildOcrCachePage({ pageNumber: 1, ...picture }, page.lines, ocrText);
    // Without it, review reads the picture once more.
    await setOcrCache(ocr.engine, bufferHash, fileName, [record]).catch(() => undefined);
  }

  // Works on the text findings alone; the marks join afterwards and get no pseudonyms here.
  const named = options.enablePseudonymization ? new Pseudonymizer().apply(read.matches) : read.matches;
  const matches = cleanImageOcrEntityText(finalizeOutputMatches([...named, ...marks.matches]));
  // A missing mode counts as an export too.
  const isExport = options.mode !== 'detect-only';
  // One such match stops the whole export, before anything is painted, since a mask needs a place.
  // In detect-only mode the same match is returned, so that it can be given a box first.
  if (isExport && matches.some(hasUnverifiedLocation)) throw new Error(TEXTS.unlocated);
  const canonicalDocument = fromImageCanonicalText({ fileName, canonicalText });
  // Spreading `false` adds no key, so the optional fields are absent, not undefined, where they
  // don't apply.
  return {
    matches,
    originalText: page.fullText,
    desensitizedText: page.fullText,
    // Nobody looks at the masked picture of a detection, and painting it costs seconds for a photo.
    ...(isExport && { pdfBuffer: await renderMaskedImage(picture.bytes, matches) }),
    route: routeOf(latest, fileName, options),
    canonicalDocument,
    canonicalDocumentDebug: await persistCanonicalDocumentSidecar(canonicalDocument, bufferHash),
    ...(read.isPoorlyRead && { pdfOcrOutcome: POORLY_READ }),
    ...(marks.unchecked.length > 0 && { uncheckedVisualTypes: marks.unchecked }),
  };
}

/**
 * Orientation 1, or none at all, means upright, and the incoming bytes are passed on without loss.
 * Above 1 the picture is encoded anew as JPEG, whatever format it had, so that its pixels and the
 * boxes found in them agree without a turning tag.
 */
async function uprightPictureOf(bytes: Uint8Array): Promise<UprightPicture> {
  const { image, width, height } = await openPicture(bytes);
  const { orientation = 1, format } = await image.metadata();
  // The window doesn't turn a WebP, whatever it is called: a box drawn there would be painted somewhere else.
  if (orientation > 1 && format === 'webp') throw new Error(TEXTS.turnedWebp);
  return { width, height, bytes: orientation > 1 ? await image.jpeg({ quality: 95 }).toBuffer() : bytes };
}

/**
 * A detected type `contract` with confidence 0.9 gives `contract: 1` and zeros elsewhere, with the
 * 0.9 kept beside the scores.
 */
function routeOf(
  findings: PictureTextFindings | undefined,
  fileName: string,
  { overrideDocType, hint }: ImageOptions,
): MaterialRoute {
  // The defaults apply when no findings were kept: an override of `reply` then gives type `reply`
  // with confidence 0, and without an override the type is `other`.
  const { type = overrideDocType ?? 'other', confidence = 0 } = findings?.detection ?? {};
  const detection: DocumentTypeDetection = { type, confidence, scores: { ...NO_SCORES, [type]: 1 } };
  // A screenshot recognised in the text outranks the caller's hint, which otherwise goes through
  // unchanged.
  return buildMaterialRoute(detection, {
    fileName,
    overrideDocType,
    hint: findings?.isScreenshot ? 'screenshot' : hint,
  });
}
