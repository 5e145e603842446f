// A finding's boxes in page units. The conversion is the export's own, so that the two can't differ.
import type { IncomingEntity, ReviewEntity } from '#renderer/review/model/review-entity.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { bottomOf, intersectBoxes, intersectionOf, isSameRect, rightOf } from '#shared/geometry/box-math.ts';
import type { PageBox, Rect } from '#shared/geometry/boxes.ts';
import { boxFieldsOf, maskShapeOf, matchBoxes, PDF_PAGE_TOP_ORIGIN } from '#shared/geometry/mask-geometry.ts';
import {
  convertedBox,
  hasUnverifiedLocation,
  type MaskBoxOptions,
  normalizeMaskBoxes,
} from '#shared/geometry/pdf-mask-geometry.ts';
import { isRejectedEntity } from '#shared/workspace/finding-origin.ts';
import type { MetricsByPage, PageMetrics, ShapedBox } from '../surface-contract.ts';

/** In page units: what a drag of the same size may differ by. */
const ROUNDING = 0.01;

/** Its box is a guess, which the export doesn't mask. */
export const isApproximateFallbackBox = (entity: IncomingEntity): boolean =>
  hasUnverifiedLocation(entity as PIIMatch);

/** In the space that the finding's `meta` names. */
export function storedBoxesOf(entity: IncomingEntity): readonly PageBox[] {
  return matchBoxes({ _splitBboxes: entity._splitBboxes, meta: boxFieldsOf(entity) });
}

export function pageNumberOfBox(box: PageBox, entity: IncomingEntity): number {
  return Number(box.pageNumber ?? entity.pageNumber ?? entity.meta?.pageNumber);
}

/** Nothing for a box that has no area or lies outside the page. */
export function boxToPageRect(
  box: PageBox,
  entity: IncomingEntity,
  page: PageMetrics,
): ShapedBox | undefined {
  const converted = convertedBox(box, (entity as PIIMatch).meta ?? {}, page);
  if (!converted) return undefined;
  const { x, y, width, height } = converted;
  return {
    x,
    y,
    width,
    height,
    pageNumber: pageNumberOfBox(box, entity),
    shape: maskShapeOf(box, entity.meta),
  };
}

/** Those that lie on a measured page. */
export function pageBoxesOf(entity: IncomingEntity, metrics: MetricsByPage): ShapedBox[] {
  return storedBoxesOf(entity).flatMap((box) => {
    const page = metrics[pageNumberOfBox(box, entity)];
    return (page && boxToPageRect(box, entity, page)) ?? [];
  });
}

/** The finding at these boxes, which are in page units. */
export function withPageBoxes<Entity extends IncomingEntity>(
  entity: Entity,
  boxes: readonly PageBox[],
): Entity {
  const { _splitBboxes, bbox, bboxes, ...rest } = entity;
  const place = {
    bbox: boxes[0],
    bboxes: [...boxes],
    bboxCoordinateSpace: PDF_PAGE_TOP_ORIGIN,
    verticalOffset: 0,
  };
  return { ...rest, meta: { ...entity.meta, ...place } } as IncomingEntity as Entity;
}

/** After the user has dragged one box. Nothing when another of its boxes would be lost. */
export function withAdjustedBox(
  entity: ReviewEntity,
  boxIndex: number,
  rect: Rect,
  metrics: MetricsByPage,
): ReviewEntity | undefined {
  const boxes = pageBoxesOf(entity, metrics);
  if (boxes.length !== storedBoxesOf(entity).length || !boxes[boxIndex]) return undefined;
  const movedFrom = entity.meta.movedFrom ?? [...boxes];
  boxes[boxIndex] = { ...boxes[boxIndex], ...rect };
  return withPageBoxes({ ...entity, meta: { ...entity.meta, userAdjusted: true, movedFrom } }, boxes);
}

/** What a box no longer covers since it was made smaller. One that was only moved has kept its size. */
function cutOff(before: PageBox, { x, y, width, height }: PageBox): PageBox[] {
  const isNarrower = width < before.width - ROUNDING;
  const isLower = height < before.height - ROUNDING;
  const sides = [
    ...(isNarrower ? [{ width: x - before.x }, { x: x + width, width: rightOf(before) - x - width }] : []),
    ...(isLower ? [{ height: y - before.y }, { y: y + height, height: bottomOf(before) - y - height }] : []),
  ];
  return sides.flatMap((side) => intersectBoxes(before, { ...before, ...side }) ?? []);
}

/** A place that a moved box still touches was only measured better. */
const isOn = (boxes: readonly PageBox[]) => (before: PageBox) =>
  boxes.some((box) => box.pageNumber === before.pageNumber && intersectionOf(box, before));

/**
 * Where the finding stood before the user took its boxes away, or drew their sides in. A place that a box passed on its
 * way has texts of its own.
 */
export function leftBoxesOf(entity: ReviewEntity): PageBox[] {
  const current = storedBoxesOf(entity);
  return (entity.meta.movedFrom ?? []).flatMap((before, at) =>
    isOn(current)(before) ? cutOff(before, current[at]) : before,
  );
}

/** Not from a guessed place, where the user had to find the text himself. */
export function isMovedOff(entity: ReviewEntity): boolean {
  const asFound = { ...entity, meta: { ...entity.meta, userAdjusted: false } };
  const { movedFrom = [] } = entity.meta;
  return !isApproximateFallbackBox(asFound) && !movedFrom.every(isOn(storedBoxesOf(entity)));
}

/** As the export takes them: without the findings that have no certain place. */
function normalizePdfEntityBBoxes<Entity extends IncomingEntity>(
  entities: readonly Entity[],
  options: MaskBoxOptions = {},
): Entity[] {
  return normalizeMaskBoxes(
    entities as readonly IncomingEntity[] as PIIMatch[],
    options,
  ) as IncomingEntity[] as Entity[];
}

/**
 * Brings all boxes into page units; the same list when they are there already. A finding none of whose boxes lies on
 * a page loses them and stays: as one without a place it stops the export, while a deleted one would leave unmasked.
 */
export function revalidateEntityBoxes(
  entities: readonly ReviewEntity[],
  options: MaskBoxOptions,
): readonly ReviewEntity[] {
  const checked = entities.map((entity) => {
    if (isRejectedEntity(entity) || isApproximateFallbackBox(entity)) return entity;
    if (storedBoxesOf(entity).length === 0) return entity;
    const [normal] = normalizePdfEntityBBoxes([entity], options);
    if (!normal) {
      const unplaced = { anchorStatus: 'missing', userAdjusted: false, rangeAdjusted: false };
      return withPageBoxes({ ...entity, meta: { ...entity.meta, ...unplaced } }, []);
    }
    return !entity._splitBboxes && haveSameBoxes(normal, entity) ? entity : normal;
  });
  return checked.some((entity, index) => entity !== entities[index]) ? checked : entities;
}

/** What was read from the text of the file was measured in page units, and what is known of it still holds. */
function haveSameBoxes(one: ReviewEntity, other: ReviewEntity): boolean {
  const [boxes, others] = [one, other].map(storedBoxesOf);
  return boxes.length === others.length && boxes.every((box, at) => isSameRect(box, others[at]));
}
