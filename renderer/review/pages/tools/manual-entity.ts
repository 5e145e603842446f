// A finding that the user makes at some boxes.
import type { IncomingEntity, ReviewEntityMeta } from '#renderer/review/model/review-entity.ts';
import type { TypedText } from '#renderer/review/screen/view-contract.ts';
import { generateMaskedText } from '#shared/entities/masked-text.ts';
import { boundingBoxOfBoxes } from '#shared/geometry/box-math.ts';
import type { PlacedBox } from '#shared/geometry/boxes.ts';
import { PDF_PAGE_TOP_ORIGIN } from '#shared/geometry/mask-geometry.ts';

/** @param boxes In page units, in reading order; at least one. The finding belongs to the page of the first. */
export function manualEntity(
  { text, type }: TypedText,
  boxes: readonly PlacedBox[],
  meta: ReviewEntityMeta,
): IncomingEntity {
  const { pageNumber } = boxes[0];
  const union = boundingBoxOfBoxes(boxes.filter((box) => box.pageNumber === pageNumber));
  return {
    type,
    text,
    original: text,
    masked: generateMaskedText(type, text),
    confidence: 1,
    pageNumber,
    position: { start: 0, end: 0 },
    deleted: false,
    confirmed: true,
    meta: {
      operationSource: 'user',
      manual: true,
      bboxCoordinateSpace: PDF_PAGE_TOP_ORIGIN,
      timestamp: new Date().toISOString(),
      reviewState: { status: 'user-added', operationSource: 'user' },
      bbox: boxes.length === 1 ? { ...boxes[0] } : { ...union, pageNumber },
      bboxes: boxes.map((box) => ({ ...box })),
      ...meta,
    },
  };
}
