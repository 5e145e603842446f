// Finds the amounts under a rectangle that the user draws on a PDF page. What is known of the page comes first;
// only when that leaves a doubt is the page drawn and recognised.

import type { RegionAmountRequest, RegionAmountResult } from '#bridge/contract/pdf-review.ts';
import { handle } from '#main/base/channels.ts';
import {
  detectRegionAmounts,
  mergeRegionAmountCandidates,
  type RegionTextLine,
  resolveRegionAmountCandidates,
} from '#main/canonical/pdf/region-amounts.ts';
import { pdfTextItemToBlock } from '#main/canonical/pdf/source-pages.ts';
import { ocrFailureReason } from '#main/ocr/ocr-result.ts';
import type { StoredOcrPage } from '#main/ocr/pages/ocr-data-cache.ts';
import type { PdfRenderer } from '#main/pdf/render/pdf-render-client.ts';
import type { PdfPageImage } from '#main/pdf/render/render-protocol.ts';
import type { AppPage } from '#platform/types.ts';
import { throwIfAborted } from '#shared/abort-error.ts';
import { codedError, codeOf } from '#shared/errors.ts';
import type { Rect } from '#shared/geometry/boxes.ts';
import type { PdfPageStructure } from '#shared/pdf/page-structure.ts';
import type { RegionAmountCandidate } from '#shared/pdf/region-amount-candidate.ts';
import {
  normalizeRegionAmount,
  type RegionAmountFailureCode,
  regionOverlap,
  regionRectArea,
  safeRegionAmountFailureCode,
  sharedRegionShare,
  validRegionRect,
} from '#shared/pdf/region-amount-rules.ts';
import { isOneOf } from '#shared/unknown-values.ts';
import type { ServiceState } from '../service-state.ts';
import { sourceIdOfKey } from '../sources/source-ocr-pages.ts';
import { toBuffer } from '../sources/source-registry.ts';
import { handleLongTask } from '../tasks/long-tasks.ts';
import { createTaskCancelledError } from '../tasks/task-cancellation.ts';
import {
  cropBox,
  markCutAmounts,
  moveLine,
  type RecognizedText,
  type RecognizeImage,
  recognizeCrop,
  renderDpi,
} from './region-amount-crop.ts';

/**
 * Further hints are dropped without an error.
 */
const MAX_WATERMARK_HINTS = 100;
/**
 * Shares of the page may add up to slightly more than 1 through rounding: 0.5 + 0.5005 passes, 0.5
 * + 0.502 does not.
 */
const EDGE_TOLERANCE = 1.001;
/**
 * Equal text is not enough for an echo; the two boxes must also share more than this.
 */
const ECHO_SHARE = 0.65;
/**
 * Measured against the area of the new reading, not the earlier one, so a small amount inside a
 * long earlier box still counts as covering the same place.
 */
const REPLACED_SHARE = 0.8;

/**
 * These say more than the stage does, so they pass through unchanged.
 */
const KEPT_CODES = ['PDF_LOAD_FAILED', 'PDF_RENDER_FAILED', 'PDF_TIMEOUT'] as const;
const OCR_CODES = {
  timeout: 'OCR_TIMEOUT',
  unavailable: 'OCR_UNAVAILABLE',
  recognition: 'OCR_FAILED',
} as const;

/**
 * regionAmountTasks holds at most one running search for each page id. A render client belongs to
 * the search that created it, which also disposes of it.
 */
export interface RegionAmountState extends Pick<ServiceState, 'registry' | 'ocr' | 'regionAmountTasks'> {
  createRenderClient(cancelSignal: AbortSignal): PdfRenderer;
  recognizeImage: RecognizeImage;
}

/**
 * How far a search has come, which picks the failure code when the error carries none of the kept
 * ones.
 */
type Stage = 'load' | 'render' | 'ocr';
type Answer = { success: true; result: RegionAmountResult } | { success: false; code: string };

/**
 * The error's own code goes before the stage. When recognizeCrop cannot cut the picture, the stage
 * is already 'ocr', yet its PDF_RENDER_FAILED is kept and not reported as a failure of the
 * recognition.
 */
function regionFailureCode(error: unknown, stage: Stage): RegionAmountFailureCode {
  const code = codeOf(error);
  if (isOneOf(code, KEPT_CODES)) return code;
  if (stage === 'ocr') return OCR_CODES[ocrFailureReason(error)];
  return stage === 'load' ? 'PDF_LOAD_FAILED' : 'PDF_RENDER_FAILED';
}

/**
 * Runs one search for a window and turns its failures into codes. The new task takes the window's
 * slot before the first await, so a later request always finds the one it has to abort.
 */
export async function findRegionAmounts(
  state: RegionAmountState,
  page: AppPage,
  request: Partial<RegionAmountRequest> | null | undefined,
): Promise<Answer> {
  const { requestId, ocrCacheKey } = request ?? {};
  // Checked before the task table is touched, so a malformed request does not cancel a search that
  // is running.
  if (typeof requestId !== 'string' || typeof ocrCacheKey !== 'string') {
    return { success: false, code: 'INVALID_REGION' };
  }
  const controller = new AbortController();
  const task = { requestId, controller };
  // The user has drawn another rectangle: nobody waits for the first one.
  state.regionAmountTasks.get(page.id)?.controller.abort(createTaskCancelledError());
  state.regionAmountTasks.set(page.id, task);
  const stopWatching = page.onGone(() => controller.abort());
  try {
    const bytes = await readPdf(state, ocrCacheKey, request?.pdfBuffer);
    if (!bytes) return { success: false, code: 'SOURCE_UNAVAILABLE' };
    const stored = state.ocr?.pages
      .get(ocrCacheKey)
      ?.find((known) => known.pageNumber === request?.pageNumber);
    // The cast promises more than is known here: page number and region are still unchecked, and
    // searchRegion tests them before it uses them.
    const result = await searchRegion(
      bytes,
      request as RegionAmountRequest,
      stored,
      state,
      controller.signal,
    );
    return { success: true, result };
  } catch (error) {
    // Asked before the error is looked at, since an abort can surface as any kind of failure from
    // the renderer or the recognition.
    if (controller.signal.aborted) return { success: false, code: 'CANCELLED' };
    const code = codeOf(error);
    return { success: false, code: safeRegionAmountFailureCode(code) };
  } finally {
    stopWatching();
    // A newer rectangle may own the slot by now. Deleting by id alone would leave that search
    // running with no way to cancel it.
    if (state.regionAmountTasks.get(page.id) === task) state.regionAmountTasks.delete(page.id);
  }
}

/**
 * A registered source wins over the bytes sent along. If resolving it fails, the error goes to the
 * caller and those bytes are not tried; undefined means that there was neither a source nor a
 * non-empty buffer.
 */
async function readPdf(
  { registry }: RegionAmountState,
  key: string,
  pdfBuffer: RegionAmountRequest['pdfBuffer'],
): Promise<Buffer | undefined> {
  const sourceRef = registry.get(sourceIdOfKey(key));
  if (sourceRef) return (await registry.resolve({ sourceRef })).buffer;
  const bytes = toBuffer(pdfBuffer);
  return bytes.length > 0 ? bytes : undefined;
}

/**
 * The region is in shares of the page, from 0 to 1, and page numbers begin at 1.
 */
function isValidRequest({ pageNumber, region }: RegionAmountRequest): boolean {
  return (
    Number.isInteger(pageNumber) &&
    pageNumber >= 1 &&
    validRegionRect(region) &&
    region.x >= 0 &&
    region.y >= 0 &&
    region.x + region.width <= EDGE_TOLERANCE &&
    region.y + region.height <= EDGE_TOLERANCE
  );
}

/**
 * Collects what is known under the region and draws the page only if needsCrop asks for it.
 * Failures up to the analysis are thrown; later ones keep the known candidates and add a warning,
 * unless the search was cancelled.
 */
async function searchRegion(
  bytes: Buffer,
  request: RegionAmountRequest,
  stored: StoredOcrPage | undefined,
  { createRenderClient, recognizeImage }: RegionAmountState,
  cancelSignal: AbortSignal,
): Promise<RegionAmountResult> {
  if (!isValidRequest(request)) throw codedError('INVALID_REGION', '选区坐标无效，请重新框选。');
  const { pageNumber, region } = request;
  // Reading the file may have taken a while; a search cancelled meanwhile needs no render client.
  throwIfAborted(cancelSignal);
  const client = createRenderClient(cancelSignal);
  try {
    const structure = await analyzePage(client, bytes, request);
    const { width, height } = structure;
    // From shares to points: on a page of 200 by 100, a region of width 1 and height 0.5 becomes
    // 200 by 50.
    const points: Rect = {
      x: region.x * width,
      y: region.y * height,
      width: region.width * width,
      height: region.height * height,
    };
    const isEcho = watermarkEchoTest(structure);
    const known = amountsIn(knownLines(structure, stored, isEcho), points);
    const result: RegionAmountResult = {
      pageNumber,
      pageWidth: width,
      pageHeight: height,
      candidates: known,
      usedCropOcr: false,
    };
    if (!needsCrop(known, structure, points)) return result;

    let stage: Stage = 'render';
    try {
      const image = (await client.request({
        method: 'render',
        pageNumber,
        dpi: renderDpi(structure),
        omitWatermarks: true,
      })) as PdfPageImage;
      // Spares the recognition when the search was cancelled during drawing.
      throwIfAborted(cancelSignal);
      stage = 'ocr';
      // The 0 keeps the maximum finite when nothing is known; cropBox then falls back to its own
      // least text height.
      const tallestText = Math.max(0, ...known.map(({ bbox }) => bbox.height));
      const crop = cropBox(region, structure, image, tallestText);
      const lines = await recognizeCrop(image, crop, structure, recognizeImage, cancelSignal);
      // Echoes go first, so that a watermark cannot become a candidate. Amounts at a cut edge then
      // get a reason, which keeps combine from treating them as sure.
      const fresh = markCutAmounts(
        amountsIn(
          lines.filter((line) => !isEcho(line)),
          points,
        ),
        crop,
        structure,
        image,
      );
      return { ...result, candidates: combine(known, fresh), usedCropOcr: true };
    } catch (error) {
      // Without this, a cancelled search would come back as a success with a warning.
      throwIfAborted(cancelSignal);
      return { ...result, warning: 'ocr_unavailable', failureCode: regionFailureCode(error, stage) };
    }
  } finally {
    await client.dispose();
  }
}

/**
 * The client must open the bytes before it can analyse, and the later 'render' relies on the same
 * opened document. Failures leave here with a code of the 'load' stage or one of the kept codes.
 */
async function analyzePage(
  client: PdfRenderer,
  bytes: Buffer,
  { pageNumber, watermarkHints }: RegionAmountRequest,
): Promise<PdfPageStructure> {
  try {
    await client.request({ method: 'open', buffer: bytes });
    const hints = Array.isArray(watermarkHints)
      ? watermarkHints.filter((hint) => typeof hint === 'string').slice(0, MAX_WATERMARK_HINTS)
      : [];
    return (await client.request({
      method: 'analyze',
      pageNumber,
      watermarkHints: hints,
    })) as PdfPageStructure;
  } catch (error) {
    throw codedError(regionFailureCode(error, 'load'), 'PDF 页面读取失败。', { cause: error });
  }
}

const amountsIn = (lines: RegionTextLine[], region: Rect): RegionAmountCandidate[] =>
  resolveRegionAmountCandidates(detectRegionAmounts(lines, region), region);

type EchoTest = (line: Pick<RegionTextLine, 'text' | 'bbox'>) => boolean;

/** A watermark is no text of the document, but the recognition reads it as one. */
function watermarkEchoTest(structure: PdfPageStructure): EchoTest {
  const watermarks = structure.items
    .filter(({ role }) => role === 'watermark')
    .map((item) => ({ text: normalizeRegionAmount(item.str), bbox: pdfTextItemToBlock(item, structure) }));
  // Text and place must both agree, so a real amount that reads like the watermark survives
  // elsewhere on the page.
  return ({ text, bbox }) => {
    const wanted = normalizeRegionAmount(text);
    return watermarks.some(
      (watermark) => watermark.text === wanted && sharedRegionShare(watermark.bbox, bbox) > ECHO_SHARE,
    );
  };
}

/**
 * Joins the page's own text with stored recognition, all in points. Only 'body' items count as
 * native; stored lines have no role, so watermarks among them are found by isEcho.
 */
function knownLines(
  structure: PdfPageStructure,
  stored: StoredOcrPage | undefined,
  isEcho: EchoTest,
): RegionTextLine[] {
  const native = structure.items
    .filter(({ role }) => role === 'body')
    .map((item): RegionTextLine => {
      const { x, y, width, height } = pdfTextItemToBlock(item, structure);
      return { text: item.str, bbox: { x, y, width, height }, confidence: 1, source: 'native' };
    });
  // Without the stored page size, or with a size of 0, there is no scale to bring its boxes into
  // points.
  if (!stored?.pageWidth || !stored.pageHeight) return native;
  // A page stored as 400 by 200 and measuring 200 by 100 points gives 0.5 for both axes.
  const scale: [number, number] = [structure.width / stored.pageWidth, structure.height / stored.pageHeight];
  // Words serve only when there are no lines; using both would bring in the same text twice.
  const items = (stored.lines?.length ? stored.lines : (stored.words ?? [])) as RecognizedText[];
  const recognized = items.flatMap((item) => moveLine(item, 'cache', [0, 0], scale) ?? []);
  return [...native, ...recognized.filter((line) => !isEcho(line))];
}

/** Text in a picture may be missing from what is known of the page. */
function needsCrop(
  known: readonly RegionAmountCandidate[],
  { imagePlan }: PdfPageStructure,
  region: Rect,
): boolean {
  // Finding nothing, or one candidate with a reason, is doubt enough, whether or not the page has
  // pictures.
  if (known.length === 0 || known.some(({ reason }) => reason)) return true;
  if (!imagePlan) return false;
  // Pictures that cover part of the page matter only where they overlap the region.
  return (
    imagePlan.mode === 'full-page' || imagePlan.regions.some((image) => regionOverlap(image, region) > 0)
  );
}

/** A sure reading of the crop takes the place of what was only stored, doubtful, or the same. */
function combine(
  known: readonly RegionAmountCandidate[],
  fresh: readonly RegionAmountCandidate[],
): RegionAmountCandidate[] {
  const sure = fresh.filter(({ precise, reason }) => precise && !reason);
  // For a sure box of 48 by 10 the overlap must exceed 384. A native amount without a reason that
  // reads differently stays beside the new one.
  const kept = known.filter(
    (earlier) =>
      !sure.some(
        (later) =>
          regionOverlap(earlier.bbox, later.bbox) > REPLACED_SHARE * regionRectArea(later.bbox) &&
          (earlier.source === 'cache' ||
            earlier.reason !== undefined ||
            normalizeRegionAmount(earlier.text) === normalizeRegionAmount(later.text)),
      ),
  );
  return mergeRegionAmountCandidates([...kept, ...fresh]);
}

export function registerRegionAmountChannels(state: RegionAmountState): void {
  handleLongTask('pdf-review:region-amounts', (page, request) => findRegionAmounts(state, page, request));
  handle('pdf-review:cancel-region-amounts', (page, requestId) => {
    const task = state.regionAmountTasks.get(page.id);
    // A late cancel for an earlier rectangle must not stop the current one, hence the id. The
    // entry itself is removed by findRegionAmounts when it ends.
    if (task && task.requestId === requestId) task.controller.abort(createTaskCancelledError());
  });
}
