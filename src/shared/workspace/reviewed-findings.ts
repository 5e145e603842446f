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
export function* reviewedFindingsOf(review: ReviewDocumentDraft): Generator<ReviewedFinding> {
  for (const finding of allFindingsOf(review))
    if (finding.text && finding.type && !isHiddenByType(finding.stored)) yield finding;
}

function* allFindingsOf(review: ReviewDocumentDraft): Generator<ReviewedFinding> {
  if (review.kind === 'image') {
    for (const box of recordsOf(review.activeBBoxes)) yield findingOfBox(box, false);
    for (const box of recordsOf(review.deletedBBoxes)) yield findingOfBox(box, true);
    return;
  }
  for (const entity of recordsOf<StoredFinding>(review.entities)) {
    yield {
      stored: entity,
      text: trimmedTextOf(entity.text),
      type: trimmedTextOf(entity.type),
      isRejected: entity.deleted === true || entity.reviewState?.status === 'rejected',
      isUserAdded: isUserAddedEntity(entity),
    };
  }
}
