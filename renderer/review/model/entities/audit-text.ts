import { normalizeEntityType } from '#shared/entities/entity-type.ts';
import { normalizeRuleMatchText } from '#shared/user-rules/rule-match-text.ts';
import type { ReviewEntity } from '../review-entity.ts';
import { getOcrTextCorrection } from './ocr-correction.ts';

/** Whether the finding is one of the text that is being checked, under its type. */
export function isSameAuditText(
  entity: ReviewEntity | null | undefined,
  text: string,
  type: string,
): boolean {
  if (!entity || entity.deleted || normalizeEntityType(entity.type) !== normalizeEntityType(type))
    return false;
  const inForce =
    getOcrTextCorrection(entity)?.correctedText ||
    entity.original ||
    entity.meta.restoreOriginal ||
    entity.text;
  return normalizeRuleMatchText(inForce) === normalizeRuleMatchText(text);
}
