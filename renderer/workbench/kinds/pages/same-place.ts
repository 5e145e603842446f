// Whether a finding of a later detection is one that the review already holds.
import { entityPageNumber } from '#renderer/review/model/entities/pages/unlocated.ts';
import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import { boxesOnPages } from '#renderer/review/pages/findings/page-entity.ts';
import { normalizeEntityType } from '#shared/entities/entity-type.ts';
import { areaOf, intersectionArea, scaleRect } from '#shared/geometry/box-math.ts';
import type { PlacedBox } from '#shared/geometry/boxes.ts';
import { PDF_PAGE_TOP_ORIGIN } from '#shared/geometry/mask-geometry.ts';
import { withoutSpace } from '#shared/without-space.ts';
import { isDecidedEntity, isUserAddedEntity } from '#shared/workspace/finding-origin.ts';

/** The boxes of neighbouring lines often touch; a decision about one line must not silence the next. */
const SAME_PLACE_SHARE = 0.5;
/** Of another text, whatever sticks out would stay readable. */
const OTHER_TEXT_SHARE = 0.9;

const textOf = ({ original, text }: ReviewEntity) => withoutSpace((original || text).normalize('NFKC'));
const isMoved = ({ meta }: ReviewEntity) => meta.userAdjusted === true || meta.rangeAdjusted === true;

function occurrenceOf({ meta }: ReviewEntity): string | undefined {
  return meta.pdfSourceOccurrenceId && `${meta.pdfSourceVersion}|${meta.pdfSourceOccurrenceId}`;
}

function rangeOf({ meta, startOffset, endOffset }: ReviewEntity): string {
  const [start, end] = [meta.ocrTextStart ?? startOffset, meta.ocrTextEnd ?? endOffset];
  return start >= 0 && end > start ? `${start},${end}` : '';
}

export function entityIdentityKey(entity: ReviewEntity): string {
  const boxes = boxesOnPages(entity).map(({ x, y, width, height }) => `${x},${y},${width},${height}`);
  const place =
    occurrenceOf(entity) || `${boxes.sort().join(';')}|${entity.meta.region ?? ''}|${rangeOf(entity)}`;
  return `${entity.type}|${entityPageNumber(entity)}|${entity.original || entity.text}|${place}`;
}

export function isUserReviewedPdfEntity(entity: ReviewEntity): boolean {
  const { regionAmountStatus, pdfUserReviewed, ocrTextCorrection } = entity.meta;
  if (regionAmountStatus === 'pending') return false;
  return isDecidedEntity(entity) || isMoved(entity) || pdfUserReviewed === true || !!ocrTextCorrection;
}

/** In points where the size of the page is known, else in shares of the picture that was read. */
function comparableBoxes(entity: ReviewEntity, other: ReviewEntity): PlacedBox[] {
  const { ocrImageWidth, ocrImageHeight, bboxCoordinateSpace } = entity.meta;
  const boxes = boxesOnPages(entity);
  if (bboxCoordinateSpace === PDF_PAGE_TOP_ORIGIN || !ocrImageWidth || !ocrImageHeight) return boxes;
  const width = entity.meta.ocrCropWidthPts ?? other.meta.ocrCropWidthPts ?? 1;
  const height = entity.meta.ocrCropHeightPts ?? other.meta.ocrCropHeightPts ?? 1;
  return boxes.map((box) => ({ ...box, ...scaleRect(box, width / ocrImageWidth, height / ocrImageHeight) }));
}

/** Every box of the newcomer lies mostly under one of the reviewed finding's, or is that box grown a little. */
function liesUnder(reviewed: ReviewEntity, found: ReviewEntity, isSameText: boolean): boolean {
  const known = comparableBoxes(reviewed, found);
  const boxes = comparableBoxes(found, reviewed);
  const covers = (cover: PlacedBox, box: PlacedBox) =>
    cover.pageNumber === box.pageNumber &&
    intersectionArea(cover, box) >
      (isSameText ? SAME_PLACE_SHARE * Math.min(areaOf(box), areaOf(cover)) : OTHER_TEXT_SHARE * areaOf(box));
  return boxes.length > 0 && boxes.every((box) => known.some((cover) => covers(cover, box)));
}

/**
 * A mark that the user has added, or drawn wider, says nothing about other texts under it: they are kept there, and stay
 * masked when it goes.
 */
export function isDecidedBy(reviewed: ReviewEntity, found: ReviewEntity): boolean {
  const isAdded = isUserAddedEntity(reviewed);
  const isSameText = textOf(reviewed) === textOf(found);
  const isDecided = isAdded
    ? reviewed.deleted && isSameText
    : reviewed.deleted || isSameText || !isMoved(reviewed);
  return !!isDecided && isSamePdfRegion(reviewed, found);
}

function isSamePdfRegion(reviewed: ReviewEntity, found: ReviewEntity): boolean {
  if (entityPageNumber(reviewed) !== entityPageNumber(found)) return false;
  const occurrence = occurrenceOf(reviewed);
  if (occurrence && occurrence === occurrenceOf(found)) return true;
  const isSameText = textOf(reviewed) === textOf(found);
  // A decision about a fragment says nothing about the whole name, nor one about two names in a row about the second.
  const isPart = textOf(found).includes(textOf(reviewed)) || textOf(reviewed).includes(textOf(found));
  if (!isSameText && isPart) return false;
  const hasPlace = !isMoved(reviewed) && boxesOnPages(reviewed).length > 0 && boxesOnPages(found).length > 0;
  const isSameRange = rangeOf(reviewed) !== '' && rangeOf(reviewed) === rangeOf(found);
  if (isSameText && isSameRange && (!hasPlace || reviewed.meta.ocrTextStart !== undefined)) return true;
  const { reviewState, ocrTextCorrection } = reviewed.meta;
  const wasRetyped = !!reviewState?.editedType || !!ocrTextCorrection;
  const isSameType = normalizeEntityType(reviewed.type) === normalizeEntityType(found.type);
  return (isSameType || wasRetyped) && liesUnder(reviewed, found, isSameText);
}
