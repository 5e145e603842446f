// Which of the amounts that were read in a region become findings.
import type { RegionAmountResult } from '#bridge/contract/pdf-review.ts';
import type { IncomingEntity } from '#renderer/review/model/review-entity.ts';
import { normalizeAmountText } from '#renderer/review/pages/geometry/amount-text.ts';
import { sourceBoxesOf } from '#renderer/review/pages/geometry/duplicates.ts';
import { isApproximateFallbackBox } from '#renderer/review/pages/geometry/entity-boxes.ts';
import { isMostlySameRect } from '#renderer/review/pages/geometry/rects.ts';
import type { RegionAmountCandidate } from '#shared/pdf/region-amount-candidate.ts';
import { sharedRegionShare } from '#shared/pdf/region-amount-rules.ts';
import { isHiddenByType, isRejectedEntity } from '#shared/workspace/finding-origin.ts';
import { manualEntity } from '../manual-entity.ts';

/** Detection may take a currency or a unit more or less; a mask over several amounts was none of them. */
const SAME_AMOUNT_FROM = 0.5;

function amountEntity(
  { key, text, bbox, confidence, source, precise }: RegionAmountCandidate,
  { pageNumber, pageWidth, pageHeight }: RegionAmountResult,
  batchId: string,
): IncomingEntity {
  const id = `${batchId}:${key}`;
  const entity = manualEntity({ text, type: 'contract_amount' }, [{ ...bbox, pageNumber }], {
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
  });
  return { ...entity, id, confidence };
}

/**
 * An amount that the user has deleted stays out when he frames others with it. When the region holds nothing else that
 * is new, he means just those.
 * @param added The ids of what earlier tries at the same region have added.
 */
export function evaluateCandidates(
  result: RegionAmountResult,
  entities: readonly IncomingEntity[],
  batchId: string,
  added: readonly (string | undefined)[],
): { additions: IncomingEntity[]; failureCode?: string } {
  const { pageNumber, pageWidth: width, pageHeight: height, candidates } = result;
  const metrics = { [pageNumber]: { width, height } };
  const placesOf = (entity: IncomingEntity) =>
    sourceBoxesOf(entity, metrics).filter((box) => box.pageNumber === pageNumber);
  const isIn = (known: readonly IncomingEntity[], { bbox, text }: RegionAmountCandidate) =>
    known.some(
      (entity) =>
        normalizeAmountText(entity.original ?? entity.text ?? '') === normalizeAmountText(text) &&
        placesOf(entity).some((box) => isMostlySameRect(box, bbox)),
    );
  const amounts = entities.filter(
    (entity) => entity.type === 'contract_amount' && !isApproximateFallbackBox(entity),
  );
  const active = amounts.filter((entity) => !isRejectedEntity(entity));
  const before = active.filter(({ id }) => !added.includes(id));
  const deleted = amounts.filter((entity) => isRejectedEntity(entity) && !isHiddenByType(entity));
  const deletedPlaces = deleted.flatMap(placesOf);
  const missing = candidates.filter((candidate) => !isIn(before, candidate));
  const undecided = missing.filter(
    ({ bbox }) => !deletedPlaces.some((box) => sharedRegionShare(box, bbox) > SAME_AMOUNT_FROM),
  );
  const additions: IncomingEntity[] = [];
  const unresolved: RegionAmountCandidate[] = [];

  for (const candidate of undecided.length > 0 ? undecided : missing) {
    if (isIn([...active, ...additions], candidate)) continue;
    if (candidate.reason || !candidate.precise) unresolved.push(candidate);
    else additions.push(amountEntity(candidate, result, batchId));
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
