// The places of a text, and which findings already mask them.
import {
  getEffectiveEntityText,
  getRecognizedEntityText,
} from '#renderer/review/model/entities/ocr-correction.ts';
import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import { isApproximateFallbackBox, pageBoxesOf } from '#renderer/review/pages/geometry/entity-boxes.ts';
import { grownRect } from '#renderer/review/pages/geometry/rects.ts';
import { searchFormOf } from '#renderer/review/pages/search/find-hits.ts';
import type { MetricsByPage, ShapedBox, TextPlace } from '#renderer/review/pages/surface-contract.ts';
import type { TypedText } from '#renderer/review/screen/view-contract.ts';
import { normalizeEntityType } from '#shared/entities/entity-type.ts';
import { areaOf, boxOverlapRatio, holdsCentre } from '#shared/geometry/box-math.ts';
import type { PlacedBox } from '#shared/geometry/boxes.ts';
import { groupBy } from '#shared/group-by.ts';

const SAME_PLACE_FROM = 0.6;
const COVER_TOLERANCE = 3;

export interface Occurrence extends TextPlace {
  source: 'text' | 'ocr';
  /** The text under which it was found. */
  recognizedText: string;
}

interface Cover {
  entity: ReviewEntity;
  boxes: ShapedBox[];
}

/** By page number, the smallest first. */
export type Coverage = ReadonlyMap<number, readonly Cover[]>;

export function coverageOf(masked: readonly ReviewEntity[], metrics: MetricsByPage): Coverage {
  const covers = masked
    .filter((entity) => !isApproximateFallbackBox(entity))
    .flatMap((entity) => {
      const boxes = pageBoxesOf(entity, metrics);
      const area = boxes.reduce((sum, box) => sum + areaOf(box), 0);
      return [...new Set(boxes.map((box) => box.pageNumber))].map((pageNumber) => ({
        entity,
        boxes,
        area,
        pageNumber,
      }));
    });
  return groupBy(
    covers.sort((a, b) => a.area - b.area),
    ({ pageNumber }) => pageNumber,
  );
}

const liesOn = (boxes: readonly PlacedBox[], others: readonly PlacedBox[]) =>
  boxes.every((box) => others.some((other) => boxOverlapRatio(box, other) >= SAME_PLACE_FROM));

/** A place that both the file's own text and OCR know counts once. In the order of the pages. */
export function distinctOccurrences(occurrences: readonly Occurrence[]): Occurrence[] {
  return [...groupBy(occurrences, ({ pageNumber }) => pageNumber)]
    .sort(([a], [b]) => a - b)
    .flatMap(([, onPage]) => {
      const kept: Occurrence[] = [];
      for (const next of onPage) {
        if (!kept.some(({ boxes }) => liesOn(boxes, next.boxes) || liesOn(next.boxes, boxes)))
          kept.push(next);
      }
      return kept;
    });
}

interface OccurrenceCover {
  kind: 'same' | 'other';
  entity: ReviewEntity;
}

/** A corrected text stands on the page as it was read, and is sought there in both forms. */
const searchFormsOf = (entity: ReviewEntity): string[] =>
  [getEffectiveEntityText(entity), getRecognizedEntityText(entity)].map(searchFormOf);

/** "same": a finding of this type and text holds it; "other": one whose text only contains it, or of another type. */
export function classifyOccurrenceCover(
  { pageNumber, boxes }: TextPlace,
  { text, type }: TypedText,
  coverage: Coverage,
): OccurrenceCover | undefined {
  const wanted = searchFormOf(text);
  const holds = (cover: Cover, box: PlacedBox) =>
    cover.boxes.some(
      (mask) => mask.pageNumber === box.pageNumber && holdsCentre(grownRect(mask, COVER_TOLERANCE), box),
    );
  const around = (coverage.get(pageNumber) ?? [])
    .filter((cover) => boxes.every((box) => holds(cover, box)))
    .filter(({ entity }) => searchFormsOf(entity).some((form) => form.includes(wanted)))
    .map(({ entity }) => entity);
  const same = around.find(
    (entity) =>
      searchFormsOf(entity).includes(wanted) &&
      normalizeEntityType(entity.type) === normalizeEntityType(type),
  );
  return same ? { kind: 'same', entity: same } : around[0] && { kind: 'other', entity: around[0] };
}

/** Whether what the user adds belongs there: where nothing masks it, or the same text as something else. */
export function takesAddition(cover: OccurrenceCover | undefined, text: string): boolean {
  if (!cover) return true;
  return cover.kind === 'other' && searchFormsOf(cover.entity).includes(searchFormOf(text));
}
