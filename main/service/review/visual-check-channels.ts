// The page shows which pages of a PDF were searched for seals, signatures, faces and QR codes. Here it stops one of
// these searches, and has pages searched again.

import type {
  VisualCheckRequests,
  VisualPageStatus,
  VisualRetryAnswer,
  VisualRetryRequest,
  VisualType,
} from '#bridge/contract/visual-check.ts';
import { handle } from '#main/base/channels.ts';
import { dpiOf, renderPageImages } from '#main/pdf/render/page-images.ts';
import type { PdfPageImage } from '#main/pdf/render/render-protocol.ts';
import {
  detectSealMatchesViaModel,
  suppressSealMatchesInsideQrCodes,
  withPagePicture,
} from '#main/pipelines/pictures/visual-marks.ts';
import {
  isPageNumber,
  matchTypeOf,
  recordVisualPageStatus,
  replaceVisualMatchesOnPages,
  VISUAL_CHECK_TYPES,
  visualCheckId,
} from '#main/visual/checks/visual-check-matrix.ts';
import type { VisualCheckRegistry } from '#main/visual/checks/visual-check-registry.ts';
import { signatureLabel } from '#main/visual/visual-matches.ts';
import { isSealModelActive, type VisualServices } from '#main/visual/visual-services.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { CodedError, messageOf } from '#shared/errors.ts';
import { isOneOf, trimmedTextOf } from '#shared/unknown-values.ts';
import { toBuffer } from '../sources/source-registry.ts';
import { handleLongTask } from '../tasks/long-tasks.ts';

/** Seals and codes need more detail than signatures and faces. */
const FINE_DPI = 150;
const COARSE_DPI = 96;

const TYPE_CANCELLED: VisualPageStatus = { status: 'skipped', reasonCode: 'type-cancelled', hits: 0 };
const DETECT_ERROR: VisualPageStatus = { status: 'failed', reasonCode: 'detect-error', hits: 0 };

export function visualTypesOf(value: unknown): VisualType[] {
  if (!Array.isArray(value)) return [];
  return [...new Set(value)].filter((type): type is VisualType => isOneOf(type, VISUAL_CHECK_TYPES));
}

function pagesOf(value: unknown): number[] {
  if (!Array.isArray(value)) return [];
  const pages: number[] = value.filter(isPageNumber);
  return [...new Set(pages)].sort((a, b) => a - b);
}

function docIdOf(request: { docId?: unknown } | null | undefined): string {
  return trimmedTextOf(request?.docId);
}

class VisualCheckTaskNotFoundError extends CodedError<'VISUAL_CHECK_TASK_NOT_FOUND'> {
  override readonly name = 'VisualCheckTaskNotFoundError';

  constructor(docId: string) {
    super('VISUAL_CHECK_TASK_NOT_FOUND', `未找到文档 ${docId} 的视觉检查记录（需先完成一次检测）`);
  }
}

type Detector = (page: PdfPageImage) => Promise<PIIMatch[]>;

function createDetectors(visual: VisualServices): Record<VisualType, Detector> {
  const { faceDetector, qrCodeDetector, signatureDetector, sealDetector } = visual;
  let signatureCount = 0;
  return {
    face: async ({ buffer, pageNumber, width, height }) =>
      faceDetector.toMatches(await faceDetector.detect(buffer), pageNumber, width, height),
    qr: async ({ buffer, pageNumber, width, height }) => {
      if (!qrCodeDetector.isAvailable()) throw new Error('二维码检测不可用');
      return qrCodeDetector.toMatches(await qrCodeDetector.detect(buffer), pageNumber, width, height);
    },
    signature: async ({ buffer, pageNumber, width, height }) => {
      const { signatures, modelDegraded } = await signatureDetector.detectDetailed(buffer);
      // Nothing else finds signatures: without the model the page is unchecked, not clean.
      if (modelDegraded || !signatureDetector.isAvailable()) throw new Error('签名检测不可用');
      return signatureDetector
        .toMatches(signatures, pageNumber, width, height)
        .map((match) => ({ ...match, original: signatureLabel(++signatureCount) }));
    },
    seal: async (page) => {
      const dpi = dpiOf(page);
      return isSealModelActive(visual)
        ? detectSealMatchesViaModel(visual, page, dpi)
        : suppressSealMatchesInsideQrCodes(visual, await sealDetector.detectHoughSeals(page, dpi), page, dpi);
    },
  };
}

export interface VisualRetry {
  docId: string;
  types: VisualType[];
  pages: number[];
  detectors: Record<VisualType, Detector>;
  render(pages: number[]): AsyncIterable<PdfPageImage>;
  /** What earlier searches found, of any type. */
  candidates?: readonly PIIMatch[];
  signal?: AbortSignal;
}

export async function retryVisualCheck(checks: VisualCheckRegistry, retry: VisualRetry) {
  const { docId, types, pages, detectors, candidates = [], signal } = retry;
  const matrix = checks.liveVisualCheckMatrix(docId);
  if (!matrix) throw new VisualCheckTaskNotFoundError(docId);
  // A search that the user stopped before may run again now.
  for (const type of types) checks.resetVisualCheckType(docId, type);
  const found = new Map<VisualType, PIIMatch[]>(types.map((type) => [type, []]));
  const renderedPages: number[] = [];
  let detectorCalls = 0;
  try {
    for await (const page of retry.render(pages)) {
      const { pageNumber } = page;
      renderedPages.push(pageNumber);
      for (const type of types) {
        const record = (status: VisualPageStatus) => recordVisualPageStatus(matrix, type, pageNumber, status);
        if (signal?.aborted || checks.visualCheckTypeSignal(docId, type)?.aborted) {
          record(TYPE_CANCELLED);
          continue;
        }
        detectorCalls += 1;
        try {
          const matches = await detectors[type](page);
          // A seal's box is in points; with the size of the picture beside it, it would be read as pixels.
          const placed = type === 'seal' ? matches : matches.map((match) => withPagePicture(match, page));
          found.get(type)!.push(...placed);
          // On an oversize page there may be more.
          record(page.isOversize ? DETECT_ERROR : { status: 'ok', hits: matches.length });
        } catch (error) {
          record(DETECT_ERROR);
          throw error;
        }
      }
    }
  } catch (error) {
    // A refusal carries no findings, so a page that has some must stay one to search again.
    for (const [type, matches] of found) {
      for (const { pageNumber = 0 } of matches)
        recordVisualPageStatus(matrix, type, pageNumber, DETECT_ERROR);
    }
    throw error;
  }
  const ofOtherTypes = candidates.filter((match) => !types.some((type) => match.type === matchTypeOf(type)));
  const ofTypes = [...found].flatMap(([type, fresh]) => {
    const earlier = candidates.filter((match) => match.type === matchTypeOf(type));
    // Elsewhere the search missed what an earlier one may have found.
    const searched = renderedPages.filter((page) => matrix.types[type]?.pages[page]?.status === 'ok');
    return replaceVisualMatchesOnPages(earlier, fresh, { type, pages: searched });
  });
  const mergedMatches = [...ofOtherTypes, ...ofTypes];
  return { newMatches: [...found.values()].flat(), mergedMatches, detectorCalls, renderedPages };
}

function refusal(errorCode: string, error: string): Extract<VisualRetryAnswer, { success: false }> {
  return { success: false, errorCode, error };
}

export async function retryVisualTypes(
  visual: VisualServices,
  request: Partial<VisualRetryRequest>,
): Promise<VisualRetryAnswer> {
  const { checks } = visual;
  const docId = docIdOf(request);
  const types = visualTypesOf(request.types);
  const pages = pagesOf(request.pages);
  if (!docId || types.length === 0 || pages.length === 0) {
    return refusal('INVALID_REQUEST', '需要 docId 与至少一种类型、一页补检范围');
  }
  const bytes = toBuffer(request.pdfBuffer);
  if (bytes.length === 0) {
    return refusal('PDF_BUFFER_REQUIRED', '缺少文档内容（pdfBuffer），无法渲染补检页');
  }
  if (docId !== visualCheckId(bytes)) {
    return refusal('VISUAL_CHECK_DOC_MISMATCH', '文档内容与视觉检查记录不一致，请重新识别后再补充检查');
  }
  try {
    if (!checks.getVisualCheckMatrix(docId)) throw new VisualCheckTaskNotFoundError(docId);
    const dpi = types.includes('qr') || types.includes('seal') ? FINE_DPI : COARSE_DPI;
    const detectors = createDetectors(visual);
    const render = (pageNumbers: number[]) => renderPageImages(bytes, { pageNumbers, dpi, mayShrink: true });
    const { newMatches, ...result } = await retryVisualCheck(checks, {
      docId,
      types,
      pages,
      detectors,
      render,
    });
    const matrix = checks.getVisualCheckMatrix(docId)!;
    return { success: true, matrix, newCandidateCount: newMatches.length, ...result };
  } catch (error) {
    const message = messageOf(error);
    if (error instanceof VisualCheckTaskNotFoundError) return refusal(error.code, message);
    const matrix = checks.getVisualCheckMatrix(docId);
    return { ...refusal('VISUAL_CHECK_DETECT_FAILED', message), ...(matrix && { matrix }) };
  }
}

export function cancelVisualTypes(
  checks: VisualCheckRegistry,
  request: { docId?: unknown; types?: unknown } | null | undefined,
): ReturnType<VisualCheckRequests['visual-check:cancel-type']> {
  const docId = docIdOf(request);
  if (!docId) return { success: false, aborted: [], error: '缺少 docId' };
  const answer = checks.cancelVisualCheckTypes(docId, visualTypesOf(request?.types));
  if (!answer.notFound) return answer;
  const error = '未找到该文档的视觉检查记录（需先完成一次检测）';
  return { success: false, aborted: [], notFound: true, error };
}

export function getVisualMatrix(
  checks: VisualCheckRegistry,
  request: { docId?: unknown } | null | undefined,
): ReturnType<VisualCheckRequests['visual-check:matrix:get']> {
  const docId = docIdOf(request);
  if (!docId) return { success: false, found: false, active: false, matrix: null, error: '缺少 docId' };
  const matrix = checks.getVisualCheckMatrix(docId);
  if (!matrix) return { success: true, found: false, active: false, matrix: null };
  return { success: true, found: true, active: checks.isVisualCheckActive(docId), matrix };
}

export function registerVisualCheckChannels(visual: VisualServices): void {
  handle('visual-check:matrix:get', (_page, request) => getVisualMatrix(visual.checks, request));
  handle('visual-check:cancel-type', (_page, request) => cancelVisualTypes(visual.checks, request));
  handleLongTask('visual-check:retry', (_page, request) => retryVisualTypes(visual, request ?? {}));
}
