// What the model takes for a seal or a signature, but is a face, print or a patch of colour. Boxes are in the pixels
// of one page image.
import { centreXOf, centreYOf } from '#shared/geometry/box-math.ts';
import type { Rect, Size } from '#shared/geometry/boxes.ts';
import { withoutSpace } from '#shared/without-space.ts';
import { boxCoverage, isEdgeBox, isValidBox, overlapOverSmaller } from './box-overlap.ts';
import { readFractionSetting } from './fraction-setting.ts';

export interface Filtered<Box> {
  kept: Box[];
  dropped: number;
}

function keep<Box>(boxes: readonly Box[], stays: (box: Box) => boolean): Filtered<Box> {
  const kept = boxes.filter(stays);
  return { kept, dropped: boxes.length - kept.length };
}

export function filterSealReviewByFaceOverlap<Box extends Rect>(
  boxes: readonly Box[],
  faces: readonly Rect[],
  threshold = readFractionSetting('MORVEK_SEAL_REVIEW_FACE_IOM', 0.3),
): Filtered<Box> {
  return keep(boxes, (box) => faces.every((face) => overlapOverSmaller(box, face) < threshold));
}

/** A slice of a seal at the page's edge is often read as text, so there print says nothing. */
export function filterSealReviewByPrintCover<Box extends Rect>(
  boxes: readonly Box[],
  textBoxes: readonly Rect[],
  pageWidth = 0,
  threshold = readFractionSetting('MORVEK_SEAL_REVIEW_PRINT_COVER', 0.6),
): Filtered<Box> {
  return keep(
    boxes,
    (box) => (pageWidth > 0 && isEdgeBox(box, pageWidth)) || boxCoverage(box, textBoxes).ratio < threshold,
  );
}

/** The application applies all four together. Single ones are exported for callers outside it. */
export function filterSealReviewByDarkRatio<Box extends Rect & { darkRatio?: number }>(
  boxes: readonly Box[],
  threshold = readFractionSetting('MORVEK_SEAL_REVIEW_DARK_MAX', 0.2),
): Filtered<Box> {
  return keep(boxes, ({ darkRatio = 0 }) => darkRatio < threshold);
}

export function filterSealReviewByColorCeiling<Box extends Rect & { colorRatio?: number }>(
  boxes: readonly Box[],
  threshold = readFractionSetting('MORVEK_SEAL_REVIEW_COLOR_CEIL', 0.58),
): Filtered<Box> {
  return keep(boxes, ({ colorRatio = 0 }) => colorRatio < threshold);
}

/** All four filters, in their order. */
export function filterSealReview<Box extends Rect & { darkRatio?: number; colorRatio?: number }>(
  boxes: readonly Box[],
  page: { faces: readonly Rect[]; textBoxes: readonly Rect[]; width: number },
): Box[] {
  const besideFaces = filterSealReviewByFaceOverlap(boxes, page.faces).kept;
  const besidePrint = filterSealReviewByPrintCover(besideFaces, page.textBoxes, page.width).kept;
  return filterSealReviewByColorCeiling(filterSealReviewByDarkRatio(besidePrint).kept).kept;
}

/** Of its box: the characters of a seal may look like a signature, but one that runs out from under it is one. */
const SIGNATURE_IN_SEAL = 0.95;

/** 3, - 3 -, 3/12, 第3页 共12页 */
const PAGE_NUMBER = /^(?:[-—–·]?\d{1,4}[-—–·]?|\d{1,4}[/／]\d{1,4}|第\d{1,4}页.*)$/;
/** Of the page's side. */
const MARGIN = 0.1;
/** Of the page's height: initials at the foot of a page may be read as a number, but are larger than print. */
const TALLEST_PAGE_NUMBER = 0.025;

/** On a nearly empty sheet the model may take a printed page number for a signature. */
export function pageNumberBoxes(
  lines: readonly { text: string; box: Rect }[],
  { width, height }: Size,
): Rect[] {
  const isInMargin = (place: number) => Math.min(place, 1 - place) < MARGIN;
  return lines.flatMap(({ text, box }) =>
    PAGE_NUMBER.test(withoutSpace(text)) &&
    Math.min(box.width, box.height) < TALLEST_PAGE_NUMBER * Math.max(width, height) &&
    (isInMargin(centreXOf(box) / width) || isInMargin(centreYOf(box) / height))
      ? box
      : [],
  );
}

export interface SignatureSurroundings {
  sealRects?: readonly Rect[];
  imageRects?: readonly Rect[];
  textRects?: readonly Rect[];
  pageNumbers?: readonly Rect[];
}

export interface SuppressedSignatures<Box> {
  kept: Box[];
  suppressedBySeal: number;
  suppressedByPrintedText: number;
  suppressedPrintedTextBoxes: Box[];
}

export function suppressSignatureFalsePositives<Box extends Rect>(
  boxes: readonly Box[],
  { sealRects = [], imageRects = [], textRects = [], pageNumbers = [] }: SignatureSurroundings = {},
): SuppressedSignatures<Box> {
  const isPrint = (box: Box) => {
    if (boxCoverage(box, pageNumbers).ratio >= 0.5) return true;
    if (boxCoverage(box, imageRects).ratio >= 0.5) return false;
    const text = boxCoverage(box, textRects);
    return text.count >= 2 && text.ratio >= 0.18;
  };
  const besideSeals = keep(
    boxes.filter(isValidBox),
    (box) => boxCoverage(box, sealRects).ratio < SIGNATURE_IN_SEAL,
  );
  const print = besideSeals.kept.filter(isPrint);
  return {
    kept: besideSeals.kept.filter((box) => !print.includes(box)),
    suppressedBySeal: besideSeals.dropped,
    suppressedByPrintedText: print.length,
    suppressedPrintedTextBoxes: print,
  };
}
