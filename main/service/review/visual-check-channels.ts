// The page shows which pages of a PDF were searched for seals, signatures, faces and QR codes. Here it stops one of
// these searches, and has pages searched again.

import type {
  VisualCheckMatrix,
  VisualCheckRequests,
  VisualPageStatus,
  VisualRetryAnswer,
  VisualRetryRequest,
  VisualType,
} from '#bridge/contract/visual-check.ts';
import { handle } from '#main/base/channels.ts';
import { sha256 } from '#main/base/sha256.ts';
import type { PdfPageImage } from '#main/pipelines/pdf/page-images.ts';
import type { FaceDetector, QrCodeDetector } from '#main/pipelines/pictures/detectors.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { CodedError, messageOf } from '#shared/errors.ts';
import type { Rect } from '#shared/geometry/boxes.ts';
import { trimmedTextOf } from '#shared/unknown-values.ts';
import { toBuffer } from '../sources/source-registry.ts';
import { handleLongTask } from '../tasks/long-tasks.ts';

/** What the search of the last detection left, by document. */
export interface VisualCheckServices {
  /** A copy. */
  getVisualCheckMatrix(docId: string): VisualCheckMatrix | undefined;
  /** The one into which the search writes. */
  liveVisualCheckMatrix(docId: string): VisualCheckMatrix | undefined;
  isVisualCheckActive(docId: string): boolean;
  visualCheckTypeSignal(docId: string, type: VisualType): AbortSignal | undefined;
  resetVisualCheckType(docId: string, type: VisualType): void;
  cancelVisualCheckTypes(
    docId: string,
    types: VisualType[],
  ): { success: boolean; aborted: VisualType[]; notFound?: true };
  recordVisualPageStatus(
    matrix: VisualCheckMatrix,
    type: VisualType,
    pageNumber: number,
    status: VisualPageStatus,
  ): void;
  replaceVisualMatchesOnPages(
    previous: readonly PIIMatch[],
    fresh: readonly PIIMatch[],
    scope: { type: VisualType; pages: number[] },
  ): PIIMatch[];
  /** Turns the boxes that a detector found in the picture of a page into findings. */
  toMatches(type: 'signature' | 'face' | 'qr', boxes: readonly Rect[], page: PdfPageImage): PIIMatch[];
}

/** What draws pages and searches them. */
export interface PageSearch {
  faceDetector: FaceDetector;
  qrCodeDetector: QrCodeDetector;
  detectSignatures(image: Uint8Array): Promise<Rect[]>;
  detectSeals(page: PdfPageImage, dpi: number): Promise<PIIMatch[]>;
  renderPages(pdf: Uint8Array, pageNumbers: number[], dpi: number): AsyncIterable<PdfPageImage>;
}

const VISUAL_TYPES: readonly unknown[] = ['seal', 'signature', 'face', 'qr'] satisfies VisualType[];

/** Seals and codes need more detail than signatures and faces. */
const FINE_DPI = 150;
const COARSE_DPI = 96;

const TYPE_CANCELLED: VisualPageStatus = { status: 'skipped', reasonCode: 'type-cancelled', hits: 0 };
const DETECT_ERROR: VisualPageStatus = { status: 'failed', reasonCode: 'detect-error', hits: 0 };

export function visualTypesOf(value: unknown): VisualType[] {
  if (!Array.isArray(value)) return [];
  return [...new Set(value)].filter((type): type is VisualType => VISUAL_TYPES.includes(type));
}

function pagesOf(value: unknown): number[] {
  if (!Array.isArray(value)) return [];
  const pages: number[] = value.filter((page) => Number.isInteger(page) && page > 0);
  return [...new Set(pages)].sort((a, b) => a - b);
}

function docIdOf(request: { docId?: unknown } | null | undefined): string {
  return trimmedTextOf(request?.docId);
}

export function visualCheckId(pdf: Uint8Array): string {
  return `vc_${sha256(pdf).slice(0, 16)}`;
}

export class VisualCheckTaskNotFoundError extends CodedError<'VISUAL_CHECK_TASK_NOT_FOUND'> {
  override readonly name = 'VisualCheckTaskNotFoundError';

  constructor(docId: string) {
    super('VISUAL_CHECK_TASK_NOT_FOUND', `未找到文档 ${docId} 的视觉检查记录（需先完成一次检测）`);
  }
}

type Detector = (page: PdfPageImage) => Promise<PIIMatch[]>;

function createDetectors(
  search: PageSearch,
  { toMatches }: VisualCheckServices,
  dpi: number,
): Record<VisualType, Detector> {
  let signatures = 0;
  return {
    face: async (page) => toMatches('face', await search.faceDetector.detect(page.buffer), page),
    qr: async (page) => {
      if (!search.qrCodeDetector.isAvailable()) throw new Error('二维码检测不可用');
      return toMatches('qr', await search.qrCodeDetector.detect(page.buffer), page);
    },
    signature: async (page) => {
      const found = await search.detectSignatures(page.buffer);
      return toMatches('signature', found, page).map((match) => {
        signatures += 1;
        return { ...match, original: `签名${String(signatures).padStart(3, '0')}` };
      });
    },
    seal: (page) => search.detectSeals(page, dpi),
  };
}

/** The boxes are measured on this picture of the page. */
function withPagePicture(match: PIIMatch, page: PdfPageImage): PIIMatch {
  return {
    ...match,
    meta: {
      ...match.meta,
      ocrImageWidth: page.width,
      ocrImageHeight: page.height,
      ocrCropBoxX: page.cropBoxX,
      ocrCropBoxY: page.cropBoxY,
      ocrCropWidthPts: page.cropBoxWidthPts,
      ocrCropHeightPts: page.cropBoxHeightPts,
    },
  };
}

export interface VisualRetry {
  docId: string;
  types: VisualType[];
  pages: number[];
  detectors: Record<VisualType, Detector>;
  render(pages: number[]): AsyncIterable<PdfPageImage>;
}

export async function retryVisualCheck(checks: VisualCheckServices, retry: VisualRetry) {
  const { docId, types, pages, detectors } = retry;
  const matrix = checks.liveVisualCheckMatrix(docId);
  if (!matrix) throw new VisualCheckTaskNotFoundError(docId);
  // A search that the user stopped before may run again now.
  for (const type of types) checks.resetVisualCheckType(docId, type);
  const found = new Map<VisualType, PIIMatch[]>(types.map((type) => [type, []]));
  const renderedPages: number[] = [];
  let detectorCalls = 0;
  for await (const page of retry.render(pages)) {
    const { pageNumber } = page;
    renderedPages.push(pageNumber);
    for (const type of types) {
      const record = (status: VisualPageStatus) =>
        checks.recordVisualPageStatus(matrix, type, pageNumber, status);
      if (checks.visualCheckTypeSignal(docId, type)?.aborted) {
        record(TYPE_CANCELLED);
        continue;
      }
      detectorCalls += 1;
      try {
        const matches = await detectors[type](page);
        found.get(type)!.push(...matches.map((match) => withPagePicture(match, page)));
        record({ status: 'ok', hits: matches.length });
      } catch (error) {
        record(DETECT_ERROR);
        throw error;
      }
    }
  }
  const mergedMatches = [...found].flatMap(([type, fresh]) =>
    checks.replaceVisualMatchesOnPages([], fresh, { type, pages }),
  );
  const newCandidateCount = [...found.values()].reduce((sum, { length }) => sum + length, 0);
  return { newCandidateCount, mergedMatches, detectorCalls, renderedPages };
}

function refusal(errorCode: string, error: string): Extract<VisualRetryAnswer, { success: false }> {
  return { success: false, errorCode, error };
}

export async function retryVisualTypes(
  checks: VisualCheckServices,
  search: PageSearch,
  request: Partial<VisualRetryRequest>,
): Promise<VisualRetryAnswer> {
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
    const detectors = createDetectors(search, checks, dpi);
    const render = (pageNumbers: number[]) => search.renderPages(bytes, pageNumbers, dpi);
    const result = await retryVisualCheck(checks, { docId, types, pages, detectors, render });
    return { success: true, matrix: checks.getVisualCheckMatrix(docId)!, ...result };
  } catch (error) {
    const message = messageOf(error);
    if (error instanceof VisualCheckTaskNotFoundError) return refusal(error.code, message);
    const matrix = checks.getVisualCheckMatrix(docId);
    return { ...refusal('VISUAL_CHECK_DETECT_FAILED', message), ...(matrix && { matrix }) };
  }
}

export function cancelVisualTypes(
  checks: VisualCheckServices,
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
  checks: VisualCheckServices,
  request: { docId?: unknown } | null | undefined,
): ReturnType<VisualCheckRequests['visual-check:matrix:get']> {
  const docId = docIdOf(request);
  if (!docId) return { success: false, found: false, active: false, matrix: null, error: '缺少 docId' };
  const matrix = checks.getVisualCheckMatrix(docId);
  if (!matrix) return { success: true, found: false, active: false, matrix: null };
  return { success: true, found: true, active: checks.isVisualCheckActive(docId), matrix };
}

export function registerVisualCheckChannels(visualChecks: VisualCheckServices, search: PageSearch): void {
  handle('visual-check:matrix:get', (_page, request) => getVisualMatrix(visualChecks, request));
  handle('visual-check:cancel-type', (_page, request) => cancelVisualTypes(visualChecks, request));
  handleLongTask('visual-check:retry', (_page, request) =>
    retryVisualTypes(visualChecks, search, request ?? {}),
  );
}
