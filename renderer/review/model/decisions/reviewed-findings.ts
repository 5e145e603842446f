// A stored review in the one form from which its decisions and its corrections are read.

import type { Fields } from '#shared/unknown-values.ts';
import type { ImageReviewBox, ReviewDocumentDraft } from '#shared/workspace/drafts.ts';
import { isHiddenByType, isUserAddedEntity } from '#shared/workspace/finding-origin.ts';
import type { Anchorable } from './occurrence-anchor.ts';

export interface ReviewedDocument {
  id: string;
  review: ReviewDocumentDraft;
}

export interface ReviewedFinding {
  stored: Anchorable & { id: string; normalizedText?: string; meta?: Fields };
  text: string;
  type: string;
  isRejected: boolean;
  isUserAdded: boolean;
}

function findingOfBox(box: ImageReviewBox, isRejected: boolean): ReviewedFinding {
  const isUserAdded = !isRejected && box.userAdded === true;
  return { stored: box, text: box.text.trim(), type: box.entityType.trim(), isRejected, isUserAdded };
}

/** Without those that have no text or type, or are gone only with their whole type. */
export function reviewedFindingsOf(review: ReviewDocumentDraft): ReviewedFinding[] {
  const findings =
    review.kind === 'image'
      ? [
          ...review.activeBBoxes.map((box) => findingOfBox(box, false)),
          ...review.deletedBBoxes.map((box) => findingOfBox(box, true)),
        ]
      : review.entities.map((entity) => ({
          stored: entity,
          text: entity.text.trim(),
          type: entity.type.trim(),
          isRejected: entity.deleted === true || entity.reviewState?.status === 'rejected',
          isUserAdded: isUserAddedEntity(entity),
        }));
  return findings.filter(({ stored, text, type }) => text && type && !isHiddenByType(stored));
}
