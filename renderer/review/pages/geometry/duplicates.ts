// Findings that say the same at the same place.
import type { IncomingEntity } from '#renderer/review/model/review-entity.ts';
import { areaOf, intersectionArea, scaleRect } from '#shared/geometry/box-math.ts';
import type { PlacedBox, Rect } from '#shared/geometry/boxes.ts';
import { groupBy } from '#shared/group-by.ts';
import type { MetricsByPage } from '../surface-contract.ts';
import { boxToPageRect, pageNumberOfBox, storedBoxesOf } from './entity-boxes.ts';

const SAME_CANDIDATE_FROM = 0.5;

/** Where the text stands, which for an amount read from a region may differ from its mask. */
export function sourceBoxesOf(entity: IncomingEntity, metrics: MetricsByPage): PlacedBox[] {
  const source = entity.meta?.regionAmountSourceBbox;
  // That box stays in the pixels that were read, also when the masks have been brought into page units.
  const holder = source ? { ...entity, meta: { ...entity.meta, bboxCoordinateSpace: undefined } } : entity;
  return (source ? [source] : storedBoxesOf(entity)).flatMap((box) => {
    const pageNumber = pageNumberOfBox(box, entity) || 1;
    const placed = metrics[pageNumber] ? boxToPageRect(box, holder, metrics[pageNumber]) : box;
    return placed ? [{ ...placed, pageNumber }] : [];
  });
}

function asShareOfImage(box: Rect, { meta }: IncomingEntity): Rect {
  const { imageWidth = 0, imageHeight = 0 } = meta ?? {};
  return imageWidth > 0 && imageHeight > 0 ? scaleRect(box, 1 / imageWidth, 1 / imageHeight) : box;
}

function intersectionOverUnion(a: Rect, b: Rect): number {
  const common = intersectionArea(a, b);
  return common / (areaOf(a) + areaOf(b) - common);
}

/** Of what a later visual check found, those that the list doesn't hold yet. */
export function absorbMergedCandidates<Candidate extends IncomingEntity>(
  entities: readonly IncomingEntity[],
  candidates: readonly Candidate[],
  metrics: MetricsByPage = {},
): Candidate[] {
  const keyOf = (entity: IncomingEntity) => `${entity.type}#${entity.pageNumber}`;
  const boxesOf = (entity: IncomingEntity): Rect[] =>
    metrics[entity.pageNumber ?? 0]
      ? sourceBoxesOf(entity, metrics)
      : storedBoxesOf(entity).map((box) => asShareOfImage(box, entity));
  const groups = groupBy(entities, keyOf);
  return candidates.filter((candidate) => {
    const group = groups.get(keyOf(candidate)) ?? [];
    const [box] = boxesOf(candidate);
    const isKnown = group
      .map(boxesOf)
      .some((known) =>
        box
          ? known.some((other) => intersectionOverUnion(box, other) >= SAME_CANDIDATE_FROM)
          : known.length === 0,
      );
    if (!isKnown) groups.set(keyOf(candidate), [...group, candidate]);
    return !isKnown;
  });
}
