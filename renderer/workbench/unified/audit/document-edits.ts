// Changes of one document's review from outside its view, and what they came to.
import type { TypedText } from '#renderer/review/screen/view-contract.ts';
import type { BatchItem, ReviewDraft } from '#renderer/workbench/documents/batch-item.ts';
import { useDocuments } from '#renderer/workbench/documents/documents.ts';
import { useActiveReview } from '#renderer/workbench/hosting/active-review.ts';
import { normalizeEntityType } from '#shared/entities/entity-type.ts';

export type ReviewedItem = BatchItem & { reviewDraft: ReviewDraft };
export type Edit = (draft: ReviewDraft) => ReviewDraft;

export const isReviewed = (item: BatchItem | null): item is ReviewedItem =>
  item?.detectStatus === 'ready' && item.reviewDraft !== null;

/** With their drafts as the user sees them now. */
export function reviewedItems(): ReviewedItem[] {
  useActiveReview().syncActiveReviewIntoItem();
  return useDocuments().batchItems.filter(isReviewed);
}

/** A type that the tables don't know stays as it was given. */
export function wantedTextOf({ text, type }: TypedText): TypedText {
  const known = normalizeEntityType(type);
  return { text: text.trim(), type: known === 'other' ? type.trim() || 'other' : known };
}

function newIds(before: ReviewDraft, after: ReviewDraft): string[] {
  const known = new Set(before.entities.map(({ id }) => id));
  return after.entities.flatMap(({ id, deleted }) => (deleted || known.has(id) ? [] : id));
}

export const additionsOf = ({ reviewDraft }: ReviewedItem, edit: Edit): number =>
  newIds(reviewDraft, edit(reviewDraft)).length;

/** Answers how many findings the document has gained: the view on screen may know better than to take one. */
export function applyEdit(item: BatchItem, edit: Edit): number {
  const activeReview = useActiveReview();
  let added: string[] = [];
  activeReview.editReview(item, (draft) => {
    const next = edit(draft);
    added = newIds(draft, next);
    return next;
  });
  activeReview.syncActiveReviewIntoItem();
  const live = new Set((item.reviewDraft?.entities ?? []).flatMap(({ id, deleted }) => (deleted ? [] : id)));
  return added.filter((id) => live.has(id)).length;
}
