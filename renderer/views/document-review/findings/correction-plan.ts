// Which places of the document a correction of a text in a picture reaches.
import { isPictureEntity } from '#renderer/review/model/entities/entity-identity.ts';
import { isSameRecognizedEntity } from '#renderer/review/model/entities/ocr-correction.ts';
import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import type {
  OcrCorrectionSummary,
  OcrTextCorrectionRequest,
} from '#renderer/review/screen/view-contract.ts';
import { normalizePattern } from '#shared/workspace/correction-patterns.ts';
import type { DrawnPictureRegion } from '../surface-contract.ts';
import type { PictureMatch } from './missed-findings.ts';
import type { ReviewedText } from './reviewed-text.ts';
import { collectPictureMatches, isAtPictureMatch } from './text-audit.ts';

export interface OcrCorrectionPlan {
  sameEntityIds: Set<string>;
  uncoveredMatches: PictureMatch[];
  summary: OcrCorrectionSummary;
}

function liesUnder(
  { imagePath, bbox: box }: DrawnPictureRegion,
  match: PictureMatch,
  document: ReviewedText,
): boolean {
  const points = document.pictures[match.imageIndex].lines[match.lineIndex].bbox;
  if (imagePath !== match.imagePath || !Array.isArray(points)) return false;
  const reaches = (axis: 0 | 1, from: number, length: number) =>
    points.some((point) => point[axis] > from) && points.some((point) => point[axis] < from + length);
  return reaches(0, box.x, box.width) && reaches(1, box.y, box.height);
}

export function planDocumentOcrTextCorrection(
  { recognizedText, targetType, sourceEntityId }: OcrTextCorrectionRequest,
  entities: readonly ReviewEntity[],
  document: ReviewedText,
  drawn?: DrawnPictureRegion,
): OcrCorrectionPlan {
  const inPictures = entities.filter((entity) => !entity.deleted && isPictureEntity(entity));
  const isSame = (entity: ReviewEntity) =>
    entity.id === sourceEntityId || isSameRecognizedEntity(entity, recognizedText, targetType);
  const sameEntityIds = new Set(inPictures.filter(isSame).map(({ id }) => id));
  const uncoveredMatches: PictureMatch[] = [];
  let conflictCount = 0;
  const isRead = ({ text }: PictureMatch) => normalizePattern(text) === normalizePattern(recognizedText);
  for (const match of collectPictureMatches(document, recognizedText).filter(isRead)) {
    if (drawn && liesUnder(drawn, match, document)) continue;
    const here = inPictures.filter((entity) => isAtPictureMatch(entity, match));
    if (here.length === 0) uncoveredMatches.push(match);
    if (here.every(isSame)) continue;
    conflictCount++;
    for (const { id } of here) if (id !== sourceEntityId) sameEntityIds.delete(id);
  }
  const summary: OcrCorrectionSummary = {
    scope: 'document',
    sameEntityCount: sameEntityIds.size,
    uncoveredCount: uncoveredMatches.length,
    conflictCount,
    affectedCount: sameEntityIds.size + uncoveredMatches.length + (drawn ? 1 : 0),
  };
  return { sameEntityIds, uncoveredMatches, summary };
}
