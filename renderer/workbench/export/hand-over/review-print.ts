// An assistant that has answered keeps its copy for another round, unless the user has corrected the document since.

import { storedBoxesOf } from '#renderer/review/pages/geometry/entity-boxes.ts';
import { type BatchItem, findingsDraftOf, pageDraftOf } from '#renderer/workbench/documents/batch-item.ts';
import { getItemEntities, withoutExempted } from '#renderer/workbench/kinds/item-facts.ts';
import type { AiCollabJobView } from '#shared/aicollab/job-view.ts';
import { masksMore, printOfMasked } from '#shared/aicollab/review-print.ts';
import { hasOnlyLabel } from '#shared/entities/only-label.ts';
import { isLiveReviewEntity, isUserOriginEntity } from '#shared/workspace/finding-origin.ts';

/** What doesn't leave at all: a header, a comment, a picture or a page may hold a name, too. */
function removedPartsOf(item: BatchItem): string[] {
  const draft = findingsDraftOf(item);
  // A Markdown file has no such parts, though its draft has the fields.
  if (item.fileKind !== 'docx' || !draft || !('removeImages' in draft))
    return pageDraftOf(item)?.deletedPageNumbers?.map((page) => `page ${page}`) ?? [];
  const { removeImages, removeHeaderFooter, removeComments } = draft;
  const parts = { images: removeImages, margins: removeHeaderFooter, comments: removeComments };
  return Object.entries(parts).flatMap(([name, isRemoved]) => (isRemoved ? name : []));
}

/**
 * Of all that is masked, whatever takes its place. A mark without a text is known by where it lies, and one that isn't on a
 * page by its id: in a picture of a Word file, or a picture of a workbook.
 */
export function reviewPrintOf(item: BatchItem): string {
  const masked = withoutExempted(getItemEntities(item), item).map((entity) =>
    hasOnlyLabel(entity)
      ? storedBoxesOf(entity)
          .map((box) => [entity.pageNumber, box.x, box.y, box.width, box.height].join())
          .join(';') || entity.id
      : entity.text,
  );
  return printOfMasked([...masked, ...removedPartsOf(item)]);
}

export function isCorrected(item: BatchItem, { reviewPrint }: AiCollabJobView): boolean {
  if (reviewPrint !== undefined) return masksMore(reviewPrintOf(item), reviewPrint);
  // Earlier versions kept none for their copies. What the user has masked himself may have come after them.
  const entities: readonly object[] = item.reviewDraft?.entities ?? [];
  return entities.some((entity) => isUserOriginEntity(entity) && isLiveReviewEntity(entity));
}
