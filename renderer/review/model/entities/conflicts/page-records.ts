// Findings of PDFs and pictures, in the form in which they are compared with each other.

import type { IncomingEntity } from '#renderer/review/model/review-entity.ts';
import { normalizeEntityType } from '#shared/entities/entity-type.ts';
import { normalizeEntityIdentityText } from '#shared/entities/identity-text.ts';
import type { TextSpan } from '#shared/entities/pii-match.ts';
import { areaOf, bottomOf, intersectionArea, isValidRect, rightOf } from '#shared/geometry/box-math.ts';
import type { PageBox, PlacedBox } from '#shared/geometry/boxes.ts';
import { groupBy } from '#shared/group-by.ts';
import { isOneOf } from '#shared/unknown-values.ts';
import { entitySpanOf, spanContains } from '../text/text-ranges.ts';

/** Shares of the smaller box. */
const CONTAINED_SHARE = 0.72;
/**
 * Two boxes of 20 by 10 have to share at least 36 of their 200.
 */
const OVERLAP_SHARE = 0.18;
/** Of a character's size: what two ways of measuring a text may differ by at its ends. */
const EDGE_SHARE = 0.2;

export type PageFinding = IncomingEntity & { rejected?: boolean };

export interface ConflictRecord {
  entity: PageFinding;
  /**
   * Position in the list given to `buildConflictRecords`, counted before the filter. It can differ
   * from the position in the array of records, which is what `conflictCandidatePairs` returns.
   */
  index: number;
  key: string;
  type: string;
  text: string;
  textNorm: string;
  pageNumber: number;
  range?: TextSpan;
  bboxes: PlacedBox[];
  /**
   * Speaks only of the anchor status; `range` may be missing even when this is true.
   */
  rangeReliable: boolean;
}

/**
 * A blank id counts as missing: the finding at index 3 gets `__pdf_index_3`. Findings with the
 * same id share a key.
 */
function pdfEntityKey(entity: Pick<PageFinding, 'id'>, index = -1): string {
  return entity.id?.trim() || `__pdf_index_${index}`;
}

/**
 * The box's own page comes first, then the finding's, then those in its meta. A missing, zero or
 * negative page becomes 1.
 */
function pageOf({ pageNumber, meta }: PageFinding, box?: PageBox): number {
  const page =
    box?.pageNumber ??
    pageNumber ??
    meta?.pageNumber ??
    meta?.bbox?.pageNumber ??
    meta?.bboxes?.[0]?.pageNumber;
  return page !== undefined && page > 0 ? page : 1;
}

function recordOf(entity: PageFinding, index: number): ConflictRecord {
  const { meta = {} } = entity;
  // An empty `bboxes` falls through to the single box and then to the split ones. Validity is
  // checked only afterwards, so a list of invalid boxes leaves the record without any.
  const boxes = meta.bboxes?.length ? meta.bboxes : meta.bbox ? [meta.bbox] : (entity._splitBboxes ?? []);
  const bboxes = boxes.filter(isValidRect).map((box) => ({ ...box, pageNumber: pageOf(entity, box) }));
  const text = (entity.original || entity.text || '').trim();
  return {
    entity,
    index,
    key: pdfEntityKey(entity, index),
    type: normalizeEntityType(entity.type),
    text,
    textNorm: normalizeEntityIdentityText(text),
    pageNumber: pageOf(entity, bboxes[0]),
    range: entitySpanOf(entity),
    bboxes,
    rangeReliable: !isOneOf(meta.textAnchorStatus, ['bbox-only', 'invalid']),
  };
}

export function buildConflictRecords(entities: readonly PageFinding[]): ConflictRecord[] {
  const isGone = ({ deleted, rejected }: PageFinding) => deleted || rejected;
  // Mapping has to come before filtering, or `index` would no longer point into the caller's list.
  return entities.map(recordOf).filter(({ entity, textNorm }) => textNorm && !isGone(entity));
}

export const haveBoxes = (a: ConflictRecord, b: ConflictRecord): boolean =>
  a.bboxes.length > 0 && b.bboxes.length > 0;

export function isRangeContained(short: ConflictRecord, long: ConflictRecord): boolean {
  return !!short.range && !!long.range && spanContains(long.range, short.range);
}

/**
 * Equal coordinates on two pages share nothing.
 */
function sharedArea(a: PlacedBox, b: PlacedBox): number {
  return a.pageNumber === b.pageNumber ? intersectionArea(a, b) : 0;
}

/**
 * Each box of the short record needs 0.72 of its area inside one single box of the long one;
 * shares in several boxes aren't added up.
 */
export function areBoxesContained(short: ConflictRecord, long: ConflictRecord): boolean {
  const isHeld = (box: PlacedBox) =>
    long.bboxes.some((other) => sharedArea(box, other) >= CONTAINED_SHARE * areaOf(box));
  // Without the check for boxes, `every` would be true for an empty list.
  return haveBoxes(short, long) && short.bboxes.every(isHeld);
}

/** Whether a mask leaves nothing of a box readable, which a good part of a name would be. */
export function isPainted(box: PlacedBox, mask: PlacedBox): boolean {
  // The smaller side stands for the character size, whichever way the text runs. A box of 20 by 10
  // gets an edge of 2: a mask that starts 1 too late still paints it, one that starts 12 too late
  // doesn't.
  const edge = EDGE_SHARE * Math.min(box.height, box.width);
  return (
    mask.pageNumber === box.pageNumber &&
    mask.x <= box.x + edge &&
    mask.y <= box.y + edge &&
    rightOf(mask) >= rightOf(box) - edge &&
    bottomOf(mask) >= bottomOf(box) - edge
  );
}

export function areBoxesPainted(short: ConflictRecord, long: ConflictRecord): boolean {
  return (
    haveBoxes(short, long) && short.bboxes.every((box) => long.bboxes.some((mask) => isPainted(box, mask)))
  );
}

export function doBoxesOverlap(a: ConflictRecord, b: ConflictRecord): boolean {
  return a.bboxes.some((box) =>
    b.bboxes.some((other) => sharedArea(box, other) >= OVERLAP_SHARE * Math.min(areaOf(box), areaOf(other))),
  );
}

export function isContainedEntityRecord(short: ConflictRecord, long: ConflictRecord): boolean {
  if (short.type !== long.type || short.textNorm === long.textNorm || !long.textNorm.includes(short.textNorm))
    return false;
  const haveRanges = !!short.range && !!long.range;
  // Without boxes on both sides the ranges decide, and where one of those is missing too, the
  // included text is enough.
  if (!haveBoxes(short, long)) return !haveRanges || isRangeContained(short, long);
  // With boxes, a range can only veto the match when both records have one and both are reliable.
  const areRangesTrusted = haveRanges && short.rangeReliable && long.rangeReliable;
  return doBoxesOverlap(short, long) && (!areRangesTrusted || isRangeContained(short, long));
}

/** Records whose boxes meet, found by a sweep; one without boxes may lie anywhere on its page. */
export function conflictCandidatePairs(records: readonly ConflictRecord[]): [number, number][] {
  // A pair is stored as one number, so boxes that meet several times count once. Among 5 records
  // the pair 3 and 1 becomes 1 * 5 + 3 = 8, which is read back as 1 and 3.
  const codes = new Set<number>();
  const pair = (a: number, b: number) => {
    if (a !== b) codes.add(Math.min(a, b) * records.length + Math.max(a, b));
  };
  for (const page of groupBy(records.keys(), (index) => records[index].pageNumber).values()) {
    for (const index of page)
      if (records[index].bboxes.length === 0) for (const other of page) pair(index, other);
  }
  // `owner` is the position in `records`, so each of a record's boxes leads back to it.
  const boxes = records.flatMap(({ bboxes }, owner) => bboxes.map((box) => ({ ...box, owner })));
  for (const page of groupBy(boxes, (box) => box.pageNumber).values()) {
    // Downwards: few boxes share a line, while many share a column.
    page.sort((a, b) => a.y - b.y);
    page.forEach((box, index) => {
      // The boxes are sorted by their top, so the first one that starts at or below this box's
      // bottom ends the search.
      for (let at = index + 1; at < page.length && page[at].y < box.y + box.height; at++) {
        if (intersectionArea(box, page[at]) > 0) pair(box.owner, page[at].owner);
      }
    });
  }
  // Sorted codes give pairs by lower and then higher position, whatever order the sweep found them
  // in. Callers that suppress as they go depend on a stable order.
  return [...codes]
    .sort((a, b) => a - b)
    .map((code) => [Math.floor(code / records.length), code % records.length]);
}
