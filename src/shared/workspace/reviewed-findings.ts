// A stored review in the one form from which its decisions and its corrections are read.

import { recordsOf, trimmedTextOf } from '../unknown-values.ts';
import type {
  DocxReviewEntity,
  ExcelReviewEntity,
  ImageReviewBox,
  MarkdownReviewEntity,
  PdfReviewEntity,
  ReviewDocumentDraft,
} from './drafts.ts';
import { isHiddenByType, isUserAddedEntity } from './finding-origin.ts';

export interface ReviewedDocument {
  id: string;
  review: ReviewDocumentDraft;
}

type StoredFinding = DocxReviewEntity | PdfReviewEntity | MarkdownReviewEntity | ExcelReviewEntity;

export interface ReviewedFinding {
  stored: StoredFinding | ImageReviewBox;
  text: string;
  type: string;
  isRejected: boolean;
  isUserAdded: boolean;
}

function findingOfBox(box: ImageReviewBox, isRejected: boolean): ReviewedFinding {
  const isUserAdded = !isRejected && box.userAdded === true;
  return {
    stored: box,
    text: trimmedTextOf(box.text),
    type: trimmedTextOf(box.entityType),
    isRejected,
    isUserAdded,
  };
}

/** Without those that have no text or type, or are gone only with their whole type. */
export function reviewedFindingsOf(review: ReviewDocumentDraft): ReviewedFinding[] {
  const findings: ReviewedFinding[] =
    review.kind === 'image'
      ? [
          ...recordsOf(review.activeBBoxes).map((box) => findingOfBox(box, false)),
          ...recordsOf(review.deletedBBoxes).map((box) => findingOfBox(box, true)),
        ]
      : recordsOf<StoredFinding>(review.entities).map((entity) => ({
          stored: entity,
          text: trimmedTextOf(entity.text),
          type: trimmedTextOf(entity.type),
          isRejected: entity.deleted === true || entity.reviewState?.status === 'rejected',
          isUserAdded: isUserAddedEntity(entity),
        }));
  return findings.filter(({ stored, text, type }) => text && type && !isHiddenByType(stored));
}
