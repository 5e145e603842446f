// How a review notices that it is no longer the one which the user saw or confirmed.
import type { Rect } from '#shared/geometry/boxes.ts';
import { stableFingerprint } from '#shared/stable-fingerprint.ts';
import { isRecord } from '#shared/unknown-values.ts';
import type { IncomingEntity } from '../review-entity.ts';

export class PreviewSignature {
  signature: string | null = null;

  capture(state: unknown): void {
    this.signature = stableFingerprint(state);
  }

  matches(state: unknown): boolean {
    return this.signature !== null && this.signature === stableFingerprint(state);
  }
}

type MarkedEntity = Omit<IncomingEntity, 'type'> &
  Partial<Rect> & { type?: string; selected?: boolean; start?: number; end?: number };

/** Of each finding that is masked, all that changes the export. What the user leaves readable during it he knows. */
export function reviewedEntityState(entities: readonly MarkedEntity[]) {
  const live = entities.filter(({ deleted }) => !deleted);
  return live.map((entity) => {
    const { id, type, text, original, masked, selected, x, y, width, height, position, meta } = entity;
    return {
      ...{ id, type, text, original, masked, selected, x, y, width, height },
      start: entity.startOffset ?? position?.start ?? entity.start,
      end: entity.endOffset ?? position?.end ?? entity.end,
      page: entity.pageNumber,
      hidden: entity.hiddenByType,
      bbox: entity.bbox ?? meta?.bbox,
      bboxes: entity.bboxes ?? meta?.bboxes,
      correction: meta?.ocrTextCorrection,
      fullName: meta?.fullName,
      review: meta?.reviewState,
      score: entity.score ?? entity.confidence,
    };
  });
}

const isKeyed = (value: unknown): value is { key: string } =>
  isRecord(value) && typeof value.key === 'string';

/** Fields, and lists of keyed records, in one fixed order. */
function canonicalJsonValue(value: unknown): unknown {
  if (Array.isArray(value)) {
    const items = value.map(canonicalJsonValue);
    return items.every(isKeyed) ? items.sort((a, b) => Number(a.key > b.key) - Number(a.key < b.key)) : items;
  }
  if (!isRecord(value)) return value;
  const names = Object.keys(value).sort();
  return Object.fromEntries(names.map((name) => [name, canonicalJsonValue(value[name])]));
}

export function sameCanonicalJson(a: unknown, b: unknown): boolean {
  return JSON.stringify(canonicalJsonValue(a)) === JSON.stringify(canonicalJsonValue(b));
}
