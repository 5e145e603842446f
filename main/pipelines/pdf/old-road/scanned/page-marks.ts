// Faces, seals, signatures and QR codes on the picture of one scanned page, as it lies.
import type { VisualType } from '#bridge/contract/visual-check.ts';
import { ocrImageFields, type ScannedPageContext, toUnrotatedPage } from '#main/ocr/pages/match-location.ts';
import { toOcrRect } from '#main/ocr/pages/ocr-items.ts';
import { dpiOf } from '#main/pdf/render/page-images.ts';
import type { PdfPageImage } from '#main/pdf/render/render-protocol.ts';
import type { VisualCheckHandle } from '#main/visual/checks/visual-check-registry.ts';
import type { DetectedMarks } from '#main/visual/models/mark-decoding.ts';
import {
  filterSealReview,
  filterSealReviewByFaceOverlap,
  pageNumberBoxes,
  suppressSignatureFalsePositives,
} from '#main/visual/review-filters.ts';
import { signatureLabel } from '#main/visual/visual-matches.ts';
import { isSealModelActive } from '#main/visual/visual-services.ts';
import { isAbortError } from '#shared/abort-error.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { messageOf } from '#shared/errors.ts';
import { scaleRect } from '#shared/geometry/box-math.ts';
import type { Rect } from '#shared/geometry/boxes.ts';
import type { MaskRegion } from './image-masking.ts';
import type { ScannedRun } from './scanned-run.ts';

/**
 * Runs up to four searches on one page picture, one after another, and returns their findings as
 * one list. Boxes flow forward: faces come first because their boxes help to sort out doubtful
 * seals and signatures, and seals come before signatures because their boxes go to the filter for
 * false signatures. Seals and signatures share one model result, held as a promise in the record
 * of the page. Seal boxes are in points and the others in pixels, so both the filters and the mask
 * regions need them converted first.
 */
const POINTS_PER_INCH = 72;

interface PageCheck {
  run: ScannedRun;
  checks: VisualCheckHandle;
  image: PdfPageImage;
  textBoxes: Rect[];
  pageNumbers: Rect[];
  /** One look of the model serves seals and signatures. */
  marks?: Promise<DetectedMarks>;
}

/** Seals, signatures, faces and QR codes, in this order. Only the search for signatures may fail without a stop. */
export async function detectPageMarks(
  run: ScannedRun,
  checks: VisualCheckHandle,
  image: PdfPageImage,
  context: ScannedPageContext,
): Promise<PIIMatch[]> {
  const { engine, visual } = run;
  // Blank items and items without a usable rectangle drop out. The rest are turned into the
  // unrotated page, because the searches below look at the picture as it lies, while the text may
  // have been read from a turned one.
  const lines = context.items.flatMap(({ text, bbox }) => {
    const box = text.trim() && toOcrRect(bbox);
    return box ? { text, box: toUnrotatedPage(box, context) } : [];
  });
  const textBoxes = lines.map(({ box }) => box);
  const page: PageCheck = { run, checks, image, textBoxes, pageNumbers: pageNumberBoxes(lines, image) };
  const { pageNumber, width, height, buffer } = image;
  // Names the page and the search in the message and keeps the first error as cause. An abort
  // passes unwrapped, so that callers can still tell a cancellation from a failure.
  const stop = (what: string) => (error: unknown) => {
    if (isAbortError(error)) throw error;
    throw new Error(`第 ${pageNumber} 页${what}检测不可用，已停止识别：${messageOf(error)}`, {
      cause: error,
    });
  };
  // By the time this runs, `check` has already recorded the failure, so an empty list here doesn't
  // hide it.
  const goOn = (error: unknown) => {
    if (isAbortError(error)) throw error;
    return [];
  };

  const faces = await check(page, 'face', engine.faceDetectionEnabled, async () =>
    visual.faceDetector.toMatches(await visual.faceDetector.detect(buffer), pageNumber, width, height),
  ).catch(stop('人脸'));
  const faceBoxes = faces.map((face) => pixelBoxOf(face, image));
  const wantsSeals = engine.sealDetectionEnabled && !engine.sealTask.completedPages.has(pageNumber);
  const seals = await check(page, 'seal', wantsSeals, () => findSeals(page, faceBoxes));
  const wantsSignatures = engine.signatureDetectionEnabled && visual.signatureDetector.isAvailable();
  const signatures = await check(page, 'signature', wantsSignatures, () =>
    findSignatures(page, faceBoxes, seals),
  ).catch(goOn);
  const codes = await check(page, 'qr', engine.qrCodeDetectionEnabled, async () =>
    visual.qrCodeDetector.toMatches(await visual.qrCodeDetector.detect(buffer), pageNumber, width, height),
  ).catch(stop('二维码'));
  // Only matches measured in pixels get the fields of the picture. Seals are left out because
  // their boxes are in points.
  const inPixels = [...signatures, ...faces, ...codes];
  return [
    ...seals,
    ...inPixels.map((match) => ({ ...match, meta: { ...match.meta, ...ocrImageFields(image) } })),
  ];
}

/** Runs one search and records how it went. */
async function check(
  { run, checks, image: { pageNumber } }: PageCheck,
  type: VisualType,
  isWanted: boolean,
  search: () => Promise<PIIMatch[]>,
): Promise<PIIMatch[]> {
  // A search that isn't wanted leaves no record, unlike one that was cancelled or paused, which is
  // recorded as skipped.
  if (!isWanted) return [];
  const isCancelled = checks.signalFor(type)?.aborted;
  if (isCancelled || (type === 'seal' && run.engine.sealTask.paused)) {
    checks.skipped(type, pageNumber, isCancelled ? 'type-cancelled' : 'seal-paused');
    return [];
  }
  try {
    const found = await search();
    checks.ok(type, pageNumber, found.length);
    return found;
  } catch (error) {
    if (!isAbortError(error)) checks.failed(type, pageNumber);
    throw error;
  }
}

function lookWithModel(page: PageCheck): Promise<DetectedMarks> {
  // Whichever search asks first starts the model. That is the signature search when seals aren't
  // wanted or the seal model is inactive.
  page.marks ??= page.run.visual.signatureDetector.detectDetailed(page.image.buffer);
  return page.marks;
}

async function findSeals(page: PageCheck, faces: Rect[]): Promise<PIIMatch[]> {
  const { run, image, textBoxes } = page;
  const { signatureDetector, sealDetector } = run.visual;
  const { pageNumber, width } = image;
  const dpi = dpiOf(image);
  const marks = isSealModelActive(run.visual) ? await lookWithModel(page) : undefined;
  const doubtful = filterSealReview(marks?.sealsReview ?? [], { faces, textBoxes, width });
  // A degraded model result isn't used for seals: the Hough search takes over, just as it does
  // when the seal model is inactive.
  const seals =
    marks && !marks.modelDegraded
      ? [
          ...signatureDetector.sealBoxesToMatches(marks.seals, pageNumber, dpi),
          ...signatureDetector.sealBoxesToMatches(doubtful, pageNumber, dpi, { review: true }),
        ]
      : await sealDetector.detectHoughSeals(image, dpi);
  // Set only after the search has returned, so a page whose search throws isn't counted as done. A
  // page on which no seal was found counts as well.
  run.engine.sealTask.completedPages.add(pageNumber);
  return seals;
}

async function findSignatures(
  page: PageCheck,
  faces: Rect[],
  seals: readonly PIIMatch[],
): Promise<PIIMatch[]> {
  const { run, image } = page;
  const { signatureDetector } = run.visual;
  const { pageNumber, width, height } = image;
  const { signatures, signaturesReview = [], modelDegraded } = await lookWithModel(page);
  // Thrown instead of returning nothing, so that the page is recorded as failed and not as a page
  // with no signatures.
  if (modelDegraded) throw new Error('签名检测模型不可用');
  // Handwriting is read as text too, so other text says nothing against a mark.
  const around = { sealRects: seals.map((seal) => pixelBoxOf(seal, image)), pageNumbers: page.pageNumbers };
  const sure = suppressSignatureFalsePositives(signatures, around).kept;
  const besideSeals = suppressSignatureFalsePositives(signaturesReview, around).kept;
  const doubtful = filterSealReviewByFaceOverlap(besideSeals, faces).kept;
  // The counter belongs to the run, so the numbers go on from page to page. On one page the sure
  // marks are numbered before the doubtful ones.
  return [
    ...signatureDetector.toMatches(sure, pageNumber, width, height),
    ...signatureDetector.toMatches(doubtful, pageNumber, width, height, { review: true }),
  ].map((match) => ({ ...match, original: signatureLabel(++run.learned.signatureCount) }));
}

/** The box of a seal is in points, all others are in pixels. */
function pixelBoxOf({ type, meta }: PIIMatch, image: PdfPageImage): Rect {
  // At 144 dpi the scale is 144 / 72 = 2, so a seal at x = 50 points lies at pixel 100. Matches
  // passed in must already carry a box.
  const scale = type === 'seal' ? dpiOf(image) / POINTS_PER_INCH : 1;
  return scaleRect(meta.bbox!, scale, scale);
}

export function markRegions(marks: readonly PIIMatch[], image: PdfPageImage): MaskRegion[] {
  return marks.map((mark) => {
    const box = pixelBoxOf(mark, image);
    // Position and size are rounded separately to whole pixels: x = 10.4 with width 20.6 gives
    // left 10 and width 21.
    const [left, top, width, height] = [box.x, box.y, box.width, box.height].map(Math.round);
    return { left, top, width, height, type: mark.type };
  });
}
