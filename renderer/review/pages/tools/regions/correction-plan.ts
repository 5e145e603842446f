// What a correction, or a drawn text, would change in the whole document.
import { isSameRecognizedEntity, reviewAddedCount } from '#renderer/review/model/entities/ocr-correction.ts';
import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import type {
  OcrCorrectionSummary,
  OcrTextCorrectionRequest,
} from '#renderer/review/screen/view-contract.ts';
import { boxOverlapRatio } from '#shared/geometry/box-math.ts';
import type { PlacedBox } from '#shared/geometry/boxes.ts';
import { type Coverage, distinctOccurrences, type Occurrence } from '../text/occurrences.ts';

/** Boxes of neighbouring words and lines touch at their edges, which hides nothing. */
const TOUCHING_UP_TO = 0.25;

export interface OcrTextCorrectionPlan {
  sameEntityIds: Set<string>;
  uncoveredMatches: Occurrence[];
  summary: OcrCorrectionSummary;
}

interface Situation {
  /** As recognised, and for a drawn region also as corrected. */
  texts: readonly string[];
  occurrences: readonly Occurrence[];
  correctable: readonly ReviewEntity[];
  coverage: Coverage;
  drawn: readonly PlacedBox[];
}

export function planDocumentOcrCorrection(
  { targetType, source, sourceEntityId }: OcrTextCorrectionRequest,
  { texts, occurrences, correctable, coverage, drawn }: Situation,
): OcrTextCorrectionPlan {
  const isSame = (entity: ReviewEntity) =>
    entity.id === sourceEntityId || texts.some((text) => isSameRecognizedEntity(entity, text, targetType));
  const sameEntityIds = new Set(correctable.filter(isSame).map(({ id }) => id));
  const uncoveredMatches: Occurrence[] = [];
  let conflictCount = 0;
  for (const occurrence of distinctOccurrences(occurrences)) {
    const overlaps = (others: readonly PlacedBox[]) =>
      occurrence.boxes.some((box) =>
        others.some(
          (other) => other.pageNumber === box.pageNumber && boxOverlapRatio(box, other) > TOUCHING_UP_TO,
        ),
      );
    if (overlaps(drawn)) continue;
    const covering = (coverage.get(occurrence.pageNumber) ?? []).flatMap(({ entity, boxes }) =>
      overlaps(boxes) ? entity : [],
    );
    if (covering.length === 0) uncoveredMatches.push(occurrence);
    if (covering.every(isSame)) continue;
    conflictCount++;
    for (const { id } of covering) if (id !== sourceEntityId) sameEntityIds.delete(id);
  }
  const counts = { sameEntityCount: sameEntityIds.size, uncoveredCount: uncoveredMatches.length };
  const affectedCount = reviewAddedCount({ ...counts, source, manualCurrentCount: 1 });
  return {
    sameEntityIds,
    uncoveredMatches,
    summary: { scope: 'document', conflictCount, affectedCount, ...counts },
  };
}
