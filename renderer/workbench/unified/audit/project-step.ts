// Changes of several documents that belong together.
import { amountDisplayOf } from '#renderer/review/model/amounts/render-amount.ts';
import {
  type Change,
  changesBetween,
  effectOfUndoing,
  isSameDecision,
  withoutChanges,
} from '#renderer/review/model/decisions/changes.ts';
import { findingsAt } from '#renderer/review/model/entities/conflicts/same-places.ts';
import { entityPseudonymKey } from '#renderer/review/model/entity-keys.ts';
import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import { useReviewHistory } from '#renderer/review/screen/review-history.ts';
import { undoneText } from '#renderer/review/screen/undo-texts.ts';
import {
  syncExcelPseudonymEntries,
  withMarksInMode,
} from '#renderer/views/sheet-review/draft/pseudonym-sync.ts';
import { type BatchItem, isSheetDraft, type ReviewDraft } from '#renderer/workbench/documents/batch-item.ts';
import { useDocuments } from '#renderer/workbench/documents/documents.ts';
import { useActiveReview } from '#renderer/workbench/hosting/active-review.ts';
import { resolveItemProfile } from '#renderer/workbench/job/profile-in-force.ts';
import { getItemEntities } from '#renderer/workbench/kinds/item-facts.ts';
import { spellingOfKey } from '#shared/entities/spelling.ts';
import { groupBy } from '#shared/group-by.ts';
import { isDeletedInProject } from '#shared/workspace/finding-origin.ts';
import { useMappingSync } from '../mapping-sync.ts';
import { applyEdit, type Edit } from './document-edits.ts';

type Finding = ReviewDraft['entities'][number];

interface DocumentChanges {
  item: BatchItem;
  changes: Change<Finding>[];
}

/** What a deletion in all documents did to findings that came after it. */
const laterDeletions = new WeakMap<BatchItem, Change<Finding>[]>();

function changesOf(before: ReviewDraft, after: ReviewDraft): Change<Finding>[] {
  const changes = changesBetween<Finding>(before.entities, after.entities, ({ id }) => id);
  // An edit of a Markdown review writes every record anew.
  return changes.filter((change) => {
    const { before: old, after: item } = change;
    return !old || !item || !isSameDecision(old, item);
  });
}

/** For what follows from an earlier step, and is taken back with it. */
export function deleteLater(item: BatchItem, edit: Edit): void {
  useActiveReview().editReview(item, (draft) => {
    const next = edit(draft);
    laterDeletions.set(item, [...(laterDeletions.get(item) ?? []), ...changesOf(draft, next)]);
    return next;
  });
}

function deletedLater(undone: readonly Change<Finding>[]): DocumentChanges[] {
  const keys = new Set(
    undone.flatMap(({ before, after }) =>
      before && after && isDeletedInProject(after) ? spellingOfKey(entityPseudonymKey(before)) : [],
    ),
  );
  if (keys.size === 0) return [];
  return useDocuments().batchItems.map((item) => ({
    item,
    changes: (laterDeletions.get(item) ?? []).filter(
      ({ before }) => before && keys.has(spellingOfKey(entityPseudonymKey(before))),
    ),
  }));
}

function takeBackIn({ item, changes }: DocumentChanges): Change<Finding>[] {
  let undone: Change<Finding>[] = [];
  useActiveReview().editReview(item, (draft) => {
    const result = withoutChanges<Finding>(draft.entities, changes);
    undone = result.undone;
    if (undone.length === 0) return draft;
    const next = { ...draft, entities: result.entities } as ReviewDraft;
    if (!isSheetDraft(next)) return next;
    const inMode = { ...withMarksInMode(next), formulaConsent: false };
    return syncExcelPseudonymEntries(inMode, amountDisplayOf(resolveItemProfile(item)));
  });
  return undone;
}

/** What the user sees in the lists of these documents. */
function listedIdsOf(items: readonly BatchItem[]): Set<string> {
  useActiveReview().syncActiveReviewIntoItem();
  return new Set(items.flatMap((item) => getItemEntities(item).map(({ id }) => `${item.id} ${id}`)));
}

/** What takes the place of additions that were taken back, or was masked beside them all the time. */
function countStillMasked(taken: readonly DocumentChanges[], before: ReadonlySet<string>): number {
  const items = [...groupBy(taken, ({ item }) => item)];
  const now = listedIdsOf(items.map(([item]) => item));
  const seen = new Set([...now].filter((id) => !before.has(id)));
  for (const [item, changes] of items) {
    // In a cell no two marks overlap.
    if (item.reviewDraft && isSheetDraft(item.reviewDraft)) continue;
    const { gone } = effectOfUndoing(changes.flatMap((each) => each.changes));
    const entities = getItemEntities(item);
    for (const { id } of findingsAt(gone as ReviewEntity[], entities)) seen.add(`${item.id} ${id}`);
  }
  return seen.size;
}

/** What one decision of the user changes in several documents. Ctrl+Z takes it back in all that are still listed. */
export function projectStep() {
  const done: DocumentChanges[] = [];

  async function takeBack(): Promise<string> {
    const listed = done.filter(({ item }) => useDocuments().batchItems.includes(item));
    const items = listed.map(({ item }) => item);
    const before = listedIdsOf(items);
    const undone = listed.toReversed().flatMap(takeBackIn);
    const total = listed.reduce((sum, { changes }) => sum + changes.length, 0);
    const left = total - undone.length;
    const files = new Set(listed.map(({ item }) => item));
    for (const later of deletedLater(undone)) {
      const returned = takeBackIn(later);
      if (returned.length > 0) files.add(later.item);
      undone.push(...returned);
    }
    await useMappingSync().rebuildUnifiedMapping();
    const found = countStillMasked(listed, before);
    const text = undoneText({ ...effectOfUndoing(undone), found, undone: undone.length, left });
    const fileCount = files.size;
    return fileCount > 1 ? `${text}（共 ${fileCount} 份文档）` : text;
  }

  return {
    apply: (item: BatchItem, edit: Edit): number =>
      applyEdit(item, (draft) => {
        const next = edit(draft);
        const changes = changesOf(draft, next);
        if (changes.length > 0) done.push({ item, changes });
        return next;
      }),
    /** To be called when all is applied. */
    record(): void {
      const documentIds = new Set(done.map(({ item }) => item.id));
      const changes = done.flatMap((document) => document.changes);
      const unmasks = effectOfUndoing(changes).gone;
      // A deletion is also taken back where the user asked for it. No press unmasks what isn't on screen.
      const { activeBatchDocId } = useDocuments();
      if (unmasks.length === 0 && activeBatchDocId) documentIds.add(activeBatchDocId);
      useReviewHistory().record({
        documentIds: [...documentIds],
        size: changes.length,
        takeBack,
        unmasks,
      });
    },
  };
}
