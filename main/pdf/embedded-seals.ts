// Electronic seals: pictures of a seal's size and colour in the lower part of a PDF page.
import { turnTaker } from '#main/base/long-work.ts';
import { decodeRgb, isLooseInk, type RgbImage, shareOfPixels } from '#main/visual/pixels.ts';
import { sealMatch } from '#main/visual/visual-matches.ts';
import { environment } from '#platform/environment.ts';
import { TASK_CANCELLED_TEXT, throwIfAborted } from '#shared/abort-error.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { centreXOf, centreYOf } from '#shared/geometry/box-math.ts';
import type { Rect, Size } from '#shared/geometry/boxes.ts';
import {
  multiplyPdfMatrices,
  type PdfMatrix,
  readTransform6,
  transformedExtent,
} from '#shared/pdf/page-geometry.ts';
import { drawPdfPage } from './library/draw-page.ts';
import { askPdf } from './library/pdf-document.ts';
import { loadPdfLibrary, type PdfPage } from './library/pdf-library.ts';
import { RoundingCanvasFactory } from './library/soft-mask-canvas.ts';

const CONFIDENCE = 0.8;
/**
 * Pixels per page unit when a page is drawn for the colour check. The limit below takes over once
 * the longer side exceeds about 2667 units.
 */
const COLOUR_SCALE = 1.5;
/** A poster of a page is drawn smaller. */
const MAX_DRAWN_SIDE = 4000;
/**
 * In pixels, on each side of the crop.
 */
const CROP_MARGIN = 2;
/** The clean-up of the document also drops its fonts, and reading those again costs more than a page itself. */
const PAGES_PER_CLEANUP = 50;

/**
 * Page numbers count from 1. `skipPages` wins over `targetPages`, and without `targetPages` no
 * page is left out for want of being named.
 */
export interface EmbeddedSealOptions {
  /**
   * Asked before each page. True ends the run early, and the matches found so far are returned.
   */
  shouldPause?(): boolean;
  skipPages?: ReadonlySet<number>;
  targetPages?: ReadonlySet<number>;
}

/**
 * Heights count from the top, so a centre beyond 0.45 lies in the lower part. On a page of 600 by
 * 800 the centre must be below 360, both sides at least 18, and the box at most 270 wide and 280
 * high.
 */
function isSealCandidate(box: Rect, page: Size): boolean {
  const { width, height } = box;
  const aspect = width / Math.max(1, height);
  return (
    centreXOf(box) > 0.05 * page.width &&
    centreXOf(box) < 0.95 * page.width &&
    centreYOf(box) > 0.45 * page.height &&
    Math.min(width, height) >= Math.max(18, 0.03 * Math.min(page.width, page.height)) &&
    width <= 0.45 * page.width &&
    height <= 0.35 * page.height &&
    aspect >= 0.5 &&
    aspect <= 2
  );
}

/** In page space, so that a turned or cropped page gets its mask where the seal is shown. */
async function findCandidates(page: PdfPage): Promise<Rect[]> {
  // Replays the page's drawing operators, keeping only the current matrix, and notes a box
  // wherever a picture is painted.
  const { OPS } = await loadPdfLibrary();
  const viewport = page.getViewport({ scale: 1 });
  // Already contains the crop, the rotation and the downward y axis, so the boxes need no
  // conversion afterwards.
  const base = viewport.transform as PdfMatrix;
  const { fnArray, argsArray } = await page.getOperatorList();
  const saved: PdfMatrix[] = [];
  let matrix = base;
  // An operand that gives no transform leaves the matrix as it is.
  const apply = (operand: unknown) => {
    const transform = readTransform6(operand);
    if (transform) matrix = multiplyPdfMatrices(matrix, transform);
  };
  const boxes: Rect[] = [];
  for (const [index, operator] of fnArray.entries()) {
    const operands = argsArray[index];
    switch (operator) {
      case OPS.save:
        saved.push(matrix);
        break;
      case OPS.paintFormXObjectBegin:
        // A form's end restores the matrix just like a plain restore, so its beginning has to save
        // it.
        saved.push(matrix);
        apply(operands[0]);
        break;
      // The seal of a digital signature is the appearance of an annotation.
      case OPS.beginAnnotation:
        // An annotation is placed on the page itself, whatever matrix the page content left
        // behind.
        matrix = base;
        apply(operands[2]);
        apply(operands[3]);
        break;
      case OPS.restore:
      case OPS.paintFormXObjectEnd:
        // A restore without a matching save falls back to the page's own matrix.
        matrix = saved.pop() ?? base;
        break;
      case OPS.transform:
        apply(operands);
        break;
      case OPS.paintImageXObject:
      case OPS.paintInlineImageXObject:
        // PDF paints a picture into the unit square, so the extent of 1 by 1 under the matrix is
        // its box on the page.
        boxes.push(transformedExtent(matrix, 1, 1));
    }
  }
  return boxes
    .filter((box) => isSealCandidate(box, viewport))
    .map((box) => ({ ...box, x: Math.max(0, box.x), y: Math.max(0, box.y) }));
}

/**
 * Goes through PNG to get plain RGB pixels. A failure is passed on, and the caller decides what it
 * means.
 */
async function drawPage(page: PdfPage, scale: number): Promise<RgbImage> {
  const viewport = page.getViewport({ scale });
  const { canvas, context } = new RoundingCanvasFactory().create(viewport.width, viewport.height);
  await drawPdfPage(page, context, viewport);
  return decodeRgb(await canvas.encode('png'));
}

/** All stay when the page can't be drawn: one mask too many does no harm. */
async function filterSealCandidatesByColorRatio(page: PdfPage, candidates: Rect[]): Promise<Rect[]> {
  // Spares drawing a page on which nothing has the right size and place.
  if (candidates.length === 0) return candidates;
  // A setting that is absent or no number gives NaN and so the default of 0.015.
  const setting = Number.parseFloat(environment.SEAL_PDF_MIN_COLOR_RATIO ?? '');
  const leastShare = Number.isFinite(setting) ? setting : 0.015;
  const size = page.getViewport({ scale: 1 });
  const scale = Math.min(COLOUR_SCALE, MAX_DRAWN_SIDE / Math.max(size.width, size.height));
  const image = await drawPage(page, scale).catch(() => undefined);
  if (!image) return candidates;
  return candidates.filter(({ x, y, width, height }) => {
    // The rounding and the margin keep the seal's edge inside: a box at 400, 600 with sides of 100
    // becomes, at scale 1.5, a crop at 598, 898 with sides of 154.
    const crop = {
      x: Math.floor(scale * x) - CROP_MARGIN,
      y: Math.floor(scale * y) - CROP_MARGIN,
      width: Math.ceil(scale * width) + 2 * CROP_MARGIN,
      height: Math.ceil(scale * height) + 2 * CROP_MARGIN,
    };
    return shareOfPixels(image, crop, isLooseInk) >= leastShare;
  });
}

/**
 * Takes the pages one after another, so the matches come in page order. Cancelling rejects and
 * loses them all, unlike a pause.
 */
export function detectFromPdfBuffer(
  pdf: Uint8Array,
  cancelSignal?: AbortSignal,
  { shouldPause, skipPages, targetPages }: EmbeddedSealOptions = {},
): Promise<PIIMatch[]> {
  return askPdf(pdf, async (document) => {
    const matches: PIIMatch[] = [];
    const takeTurn = turnTaker();
    for (let pageNumber = 1; pageNumber <= document.numPages; pageNumber++) {
      // Comes before the check for cancelling, so that a signal given during the wait is noticed
      // before the next page is read.
      await takeTurn();
      throwIfAborted(cancelSignal, TASK_CANCELLED_TEXT);
      if (shouldPause?.()) break;
      // Decided before the page is loaded, so pages left out cost next to nothing.
      if (skipPages?.has(pageNumber) || (targetPages && !targetPages.has(pageNumber))) continue;
      const page = await document.getPage(pageNumber);
      const seals = await filterSealCandidatesByColorRatio(page, await findCandidates(page));
      matches.push(...seals.map((box) => sealMatch(box, pageNumber, CONFIDENCE, { method: 'pdf_images' })));
      page.cleanup();
      if (pageNumber % PAGES_PER_CLEANUP === 0) await document.cleanup();
    }
    return matches;
  });
}
