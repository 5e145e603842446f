// What the user has deleted in all documents stays deleted in those that are read later, whenever their run began.

import { isDecidedEntity } from '#renderer/review/model/decisions/review-status.ts';
import { entityPseudonymKey } from '#renderer/review/model/entity-keys.ts';
import type { IncomingEntity } from '#renderer/review/model/review-entity.ts';
import { isDeletedInProject } from '#shared/workspace/finding-origin.ts';
import type { BatchItem, ReviewDraft } from '../documents/batch-item.ts';
import { useDocuments } from '../documents/documents.ts';
import { useActiveReview } from '../hosting/active-review.ts';
import { kindOf } from '../kinds/document-kinds.ts';
import { deleteLater } from '../unified/audit/project-step.ts';
import { blackListTest } from '../unified/audit/rule-set-edits.ts';
import { useDetectionRequests } from './requests.ts';

type Finding = ReviewDraft['entities'][number];

const findingsOf = ({ reviewDraft }: BatchItem): readonly Finding[] => reviewDraft?.entities ?? [];
const isUndecided = (finding: Finding) => !isDecidedEntity(finding as IncomingEntity);

/** Masking wins: over a text that is masked somewhere since the deletion has no say. */
function deletedKeys(item: BatchItem): Set<string> {
  const { batchItems } = useDocuments();
  const keys = new Set(batchItems.flatMap(findingsOf).filter(isDeletedInProject).map(entityPseudonymKey));
  if (keys.size === 0) return keys;
  for (const other of batchItems.filter(({ detectStatus }) => detectStatus === 'ready')) {
    for (const finding of findingsOf(other)) {
      if (!finding.deleted && !(other === item && isUndecided(finding)))
        keys.delete(entityPseudonymKey(finding));
    }
  }
  return keys;
}

/** For a document that has new findings. */
export function dropTextsDeletedInProject(item: BatchItem): void {
  useActiveReview().syncActiveReviewIntoItem();
  const keys = deletedKeys(item);
  if (keys.size === 0) return;
  const isListed = blackListTest(useDetectionRequests().ruleSetFor(item));
  useDocuments().unasked(() =>
    deleteLater(item, (draft) => {
      const dropped = draft.entities.filter(
        (finding) => isUndecided(finding) && keys.has(entityPseudonymKey(finding)) && !isListed(finding.text),
      );
      return dropped.length > 0
        ? kindOf(item).audit.reject(draft, new Set(dropped.map(({ id }) => id)))
        : draft;
    }),
  );
}
