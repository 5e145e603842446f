// Which of the amounts that were read in a region become findings.
import type { RegionAmountResult } from '#bridge/contract/pdf-review.ts';
import type { IncomingEntity } from '#renderer/review/model/review-entity.ts';
import { numeralsOf } from '#renderer/review/pages/geometry/amount-text.ts';
import { sourceBoxesOf } from '#renderer/review/pages/geometry/duplicates.ts';
import { isApproximateFallbackBox } from '#renderer/review/pages/geometry/entity-boxes.ts';
import { rectCoverageRatio } from '#renderer/review/pages/geometry/rects.ts';
import type { RegionAmountCandidate } from '#shared/pdf/region-amount-candidate.ts';
import { sharedRegionShare } from '#shared/pdf/region-amount-rules.ts';
import { isHiddenByType, isRejectedEntity } from '#shared/workspace/finding-origin.ts';
import { manualEntity } from '../manual-entity.ts';

/** Detection may take a currency or a unit more or less; a mask over several amounts was none of them. */
const SAME_AMOUNT_FROM = 0.5;
/** Brackets or a unit may stand beside the mask of their amount. */
const MASKED_FROM = 0.75;
/** Of a mask that was read otherwise: what is left out is narrower than a digit. */
const WHOLLY_MASKED_FROM = 0.95;

const isSure = ({ precise, reason }: RegionAmountCandidate) => precise && !reason;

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
 * @returns `left`: how many deleted amounts stay out.
 */
export function evaluateCandidates(
  result: RegionAmountResult,
  entities: readonly IncomingEntity[],
  batchId: string,
  added: readonly (string | undefined)[],
): { additions: IncomingEntity[]; left: number; failureCode?: string } {
  const { pageNumber, pageWidth: width, pageHeight: height } = result;
  const metrics = { [pageNumber]: { width, height } };
  const placesOf = (known: readonly IncomingEntity[]) =>
    known.flatMap((entity) => sourceBoxesOf(entity, metrics)).filter((box) => box.pageNumber === pageNumber);
  const isUnder = (masks: readonly IncomingEntity[], { bbox, text }: RegionAmountCandidate) => {
    // One whose sides the user has drawn in doesn't hold all of its text any more.
    const same = masks.filter(
      ({ meta, original, text: own = '' }) =>
        !meta?.userAdjusted && numeralsOf(original ?? own) === numeralsOf(text),
    );
    return (
      rectCoverageRatio(bbox, placesOf(same)) >= MASKED_FROM ||
      rectCoverageRatio(bbox, placesOf(masks)) >= WHOLLY_MASKED_FROM
    );
  };
  // A bank statement has thousands on its other pages, which each candidate would be held against.
  const amounts = entities.filter(
    (entity) =>
      entity.type === 'contract_amount' && !isApproximateFallbackBox(entity) && placesOf([entity]).length > 0,
  );
  const active = amounts.filter((entity) => !isRejectedEntity(entity));
  const before = active.filter(({ id }) => !added.includes(id));
  const deletedPlaces = placesOf(
    amounts.filter((entity) => isRejectedEntity(entity) && !isHiddenByType(entity)),
  );
  const isDeleted = ({ bbox }: RegionAmountCandidate) =>
    deletedPlaces.some((box) => sharedRegionShare(box, bbox) > SAME_AMOUNT_FROM);

  function take(candidates: readonly RegionAmountCandidate[]) {
    const additions: IncomingEntity[] = [];
    const unresolved: RegionAmountCandidate[] = [];
    for (const candidate of candidates) {
      if (isUnder([...active, ...additions], candidate)) continue;
      if (isSure(candidate)) additions.push(amountEntity(candidate, result, batchId));
      else unresolved.push(candidate);
    }
    return { additions, unresolved };
  }

  // The same sum may have been read with its unit and without.
  const missing = result.candidates
    .filter((candidate) => !isUnder(before, candidate))
    .sort((a, b) => b.bbox.width - a.bbox.width);
  const undecided = missing.filter((candidate) => !isDeleted(candidate));
  const hasNew = undecided.some(isSure);
  const { additions, unresolved } = take(hasNew ? undecided : missing);
  const left = hasNew ? take(missing.filter(isDeleted)).additions.length : 0;
  return { additions, left, failureCode: failureOf(result, unresolved) };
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
