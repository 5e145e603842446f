// Changes of several documents that belong together.
import {
  type Change,
  changesBetween,
  effectOfUndoing,
  withoutChanges,
} from '#renderer/review/model/decisions/changes.ts';
import { useReviewHistory } from '#renderer/review/screen/review-history.ts';
import { undoneText } from '#renderer/review/screen/undo-texts.ts';
import type { BatchItem, ReviewDraft } from '#renderer/workbench/documents/batch-item.ts';
import { useDocuments } from '#renderer/workbench/documents/documents.ts';
import { useActiveReview } from '#renderer/workbench/hosting/active-review.ts';
import { useMappingSync } from '../mapping-sync.ts';
import { applyEdit, type Edit } from './document-edits.ts';

type Finding = ReviewDraft['entities'][number];

interface DocumentChanges {
  item: BatchItem;
  changes: Change<Finding>[];
}

function takeBackIn({ item, changes }: DocumentChanges): Change<Finding>[] {
  let undone: Change<Finding>[] = [];
  useActiveReview().editReview(item, (draft) => {
    const result = withoutChanges<Finding>(draft.entities, changes);
    undone = result.undone;
    return undone.length > 0 ? ({ ...draft, entities: result.entities } as ReviewDraft) : draft;
  });
  return undone;
}

/** What one decision of the user changes in several documents. Ctrl+Z takes it back in all that are still listed. */
export function projectStep() {
  const done: DocumentChanges[] = [];

  async function takeBack(): Promise<string> {
    const listed = done.filter(({ item }) => useDocuments().batchItems.includes(item));
    const undone = listed.toReversed().flatMap(takeBackIn);
    await useMappingSync().rebuildUnifiedMapping();
    const total = listed.reduce((sum, { changes }) => sum + changes.length, 0);
    const text = undoneText({
      ...effectOfUndoing(undone),
      undone: undone.length,
      left: total - undone.length,
    });
    const fileCount = new Set(listed.map(({ item }) => item)).size;
    return fileCount > 1 ? `${text}（共 ${fileCount} 份文档）` : text;
  }

  return {
    apply: (item: BatchItem, edit: Edit): number =>
      applyEdit(item, (draft) => {
        const next = edit(draft);
        const changes = changesBetween<Finding>(draft.entities, next.entities, ({ id }) => id);
        if (changes.length > 0) done.push({ item, changes });
        return next;
      }),
    /** To be called when all is applied. */
    record(): void {
      const documentIds = [...new Set(done.map(({ item }) => item.id))];
      const size = done.reduce((sum, { changes }) => sum + changes.length, 0);
      useReviewHistory().record({ documentIds, size, takeBack });
    },
  };
}
