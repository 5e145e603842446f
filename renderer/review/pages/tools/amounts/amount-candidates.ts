// Which of the amounts that were read in a region become findings.
import type { RegionAmountResult } from '#bridge/contract/pdf-review.ts';
import type { IncomingEntity } from '#renderer/review/model/review-entity.ts';
import { normalizeAmountText } from '#renderer/review/pages/geometry/amount-text.ts';
import { sourceBoxesOf } from '#renderer/review/pages/geometry/duplicates.ts';
import {
  isApproximateFallbackBox,
  isRejectedEntity,
  pageBoxesOf,
} from '#renderer/review/pages/geometry/entity-boxes.ts';
import { isMostlySameRect } from '#renderer/review/pages/geometry/rects.ts';
import { bottomOf, boxOverlapRatio, intersectionOf, rightOf } from '#shared/geometry/box-math.ts';
import type { Rect } from '#shared/geometry/boxes.ts';
import type { RegionAmountCandidate } from '#shared/pdf/region-amount-candidate.ts';
import { manualEntity } from '../manual-entity.ts';

/** Rounding leaves strips thinner than this between two boxes. */
const THINNEST = 1e-6;

function subtractRects(rects: readonly Rect[], cutters: readonly Rect[]): Rect[] {
  const cut = (rect: Rect, cutter: Rect): Rect[] => {
    const hole = intersectionOf(rect, cutter);
    if (!hole) return [rect];
    return [
      { ...rect, height: hole.y - rect.y },
      { ...rect, y: bottomOf(hole), height: bottomOf(rect) - bottomOf(hole) },
      { ...hole, x: rect.x, width: hole.x - rect.x },
      { ...hole, x: rightOf(hole), width: rightOf(rect) - rightOf(hole) },
    ].filter(({ width, height }) => width > THINNEST && height > THINNEST);
  };
  return cutters.reduce((left: Rect[], cutter) => left.flatMap((rect) => cut(rect, cutter)), [...rects]);
}

function amountEntity(
  { key, text, bbox, confidence, source, precise }: RegionAmountCandidate,
  pieces: readonly Rect[],
  { pageNumber, pageWidth, pageHeight }: RegionAmountResult,
  batchId: string,
): IncomingEntity {
  const id = `${batchId}:${key}`;
  const entity = manualEntity(
    { text, type: 'contract_amount' },
    pieces.map((piece) => ({ ...piece, pageNumber })),
    {
      rangeAdjusted: true,
      shape: 'rect',
      textSource: source === 'native' ? 'pdf_native_text' : 'pdf_image_ocr',
      bbox: { ...bbox, pageNumber },
      regionAmountSourceBbox: { ...bbox, pageNumber },
      ocrImageWidth: pageWidth,
      ocrImageHeight: pageHeight,
      regionAmountEvidence: { text, bbox, pageNumber, pageWidth, pageHeight, confidence, source },
      reviewDecisionScope: 'occurrence',
      regionAmountBatchId: batchId,
      regionAmountStatus: 'accepted',
      regionAmountPrecise: precise,
      reviewState: { status: 'user-added', operationSource: 'user', entityId: id },
    },
  );
  return { ...entity, id, confidence };
}

/** @param entities The whole list, deleted findings included: what the user took out doesn't come back. */
export function evaluateCandidates(
  result: RegionAmountResult,
  entities: readonly IncomingEntity[],
  batchId: string,
): { additions: IncomingEntity[]; failureCode?: string } {
  const { pageNumber, pageWidth: width, pageHeight: height, candidates } = result;
  const metrics = { [pageNumber]: { width, height } };
  const known = entities.filter(
    (entity) => !isApproximateFallbackBox(entity) && pageBoxesOf(entity, metrics).length > 0,
  );
  const placesOf = (entity: IncomingEntity) =>
    sourceBoxesOf(entity, metrics).filter((box) => box.pageNumber === pageNumber);
  const removed = known.filter(isRejectedEntity).flatMap(placesOf);
  const active = known.filter((entity) => !isRejectedEntity(entity));
  const additions: IncomingEntity[] = [];
  const unresolved: RegionAmountCandidate[] = [];

  for (const candidate of candidates) {
    const { bbox, text } = candidate;
    const isSame = (entity: IncomingEntity) =>
      entity.type === 'contract_amount' &&
      normalizeAmountText(entity.original ?? entity.text ?? '') === normalizeAmountText(text) &&
      placesOf(entity).some((box) => isMostlySameRect(box, bbox));
    const present = [...active, ...additions];
    if (removed.some((box) => boxOverlapRatio(box, bbox) > 0.5) || present.some(isSame)) continue;
    const masks = present
      .flatMap((entity) => pageBoxesOf(entity, metrics))
      .filter(({ shape }) => shape === 'rect');
    const pieces = subtractRects([bbox], masks);
    if (pieces.length === 0) continue;
    if (candidate.reason || !candidate.precise) unresolved.push(candidate);
    else additions.push(amountEntity(candidate, pieces, result, batchId));
  }
  return { additions, failureCode: failureOf(result, unresolved) };
}

function failureOf(
  { failureCode, warning, candidates }: RegionAmountResult,
  unresolved: readonly RegionAmountCandidate[],
) {
  if (failureCode || warning) return failureCode ?? 'OCR_FAILED';
  if (unresolved.some(({ precise, reason }) => !precise || reason === 'geometry')) return 'TEXT_UNLOCATED';
  if (unresolved.length > 0) return 'AMOUNT_UNCERTAIN';
  return candidates.length === 0 ? 'NO_AMOUNTS' : undefined;
}
