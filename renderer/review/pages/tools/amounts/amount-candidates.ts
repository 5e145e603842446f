// Which of the amounts that were read in a region become findings.
import type { RegionAmountResult } from '#bridge/contract/pdf-review.ts';
import type { IncomingEntity } from '#renderer/review/model/review-entity.ts';
import { normalizeAmountText } from '#renderer/review/pages/geometry/amount-text.ts';
import { sourceBoxesOf } from '#renderer/review/pages/geometry/duplicates.ts';
import { isApproximateFallbackBox } from '#renderer/review/pages/geometry/entity-boxes.ts';
import { isMostlySameRect } from '#renderer/review/pages/geometry/rects.ts';
import type { RegionAmountCandidate } from '#shared/pdf/region-amount-candidate.ts';
import { isRejectedEntity } from '#shared/workspace/finding-origin.ts';
import { manualEntity } from '../manual-entity.ts';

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

/** What the user frames is wanted, also where he deleted an amount before. */
export function evaluateCandidates(
  result: RegionAmountResult,
  entities: readonly IncomingEntity[],
  batchId: string,
): { additions: IncomingEntity[]; failureCode?: string } {
  const { pageNumber, pageWidth: width, pageHeight: height, candidates } = result;
  const metrics = { [pageNumber]: { width, height } };
  const active = entities.filter((entity) => !isRejectedEntity(entity) && !isApproximateFallbackBox(entity));
  const additions: IncomingEntity[] = [];
  const unresolved: RegionAmountCandidate[] = [];

  for (const candidate of candidates) {
    const { bbox, text } = candidate;
    const isSame = (entity: IncomingEntity) =>
      entity.type === 'contract_amount' &&
      normalizeAmountText(entity.original ?? entity.text ?? '') === normalizeAmountText(text) &&
      sourceBoxesOf(entity, metrics).some(
        (box) => box.pageNumber === pageNumber && isMostlySameRect(box, bbox),
      );
    if ([...active, ...additions].some(isSame)) continue;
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
