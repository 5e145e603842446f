// What the user has deleted in all documents stays deleted in those that are read later, whenever their run began. What he
// has deleted in one whole document stays so in those that he adds afterwards, and in a review that takes over its record.

import { entityPseudonymKey } from '#renderer/review/model/entity-keys.ts';
import type { IncomingEntity } from '#renderer/review/model/review-entity.ts';
import { useToastStore } from '#renderer/shell/toast-store.ts';
import { hasOnlyLabel } from '#shared/entities/only-label.ts';
import { spellingOfKey } from '#shared/entities/spelling.ts';
import {
  isDecidedEntity,
  isDeletedInDocument,
  isDeletedInProject,
  isDeletedInTurn,
} from '#shared/workspace/finding-origin.ts';
import type { BatchItem, ReviewDraft } from '../documents/batch-item.ts';
import { useDocuments } from '../documents/documents.ts';
import { useActiveReview } from '../hosting/active-review.ts';
import { useAiJob } from '../job/ai-job.ts';
import { kindOf } from '../kinds/document-kinds.ts';
import { countSensitiveEntities } from '../kinds/item-facts.ts';
import { deleteLater } from '../unified/audit/project-step.ts';
import { blackListTest } from '../unified/audit/rule-set-edits.ts';
import { useDetectionRequests } from './requests.ts';
import { useReuse } from './reuse/reuse.ts';

type Finding = ReviewDraft['entities'][number];

const NAMED = 3;
const NOTICE_MS = 8000;

const findingsOf = ({ reviewDraft }: BatchItem): readonly Finding[] => reviewDraft?.entities ?? [];
/**
 * A deletion also reaches what is only written otherwise, unless that is masked somewhere. That one seal was deleted says
 * nothing about another.
 */
const keysOf = (finding: Parameters<typeof entityPseudonymKey>[0]): string[] => {
  if (hasOnlyLabel(finding)) return [];
  const key = entityPseudonymKey(finding);
  return [key, `spelling:${spellingOfKey(key)}`];
};
const isUndecided = (finding: Finding) => !isDecidedEntity(finding as IncomingEntity);

/** What was deleted when a document was added. */
const deletedBefore = new WeakMap<BatchItem, readonly string[]>();

/** For documents that join others, while those that they replace are still listed. */
export function followDeletions(added: readonly BatchItem[]): void {
  useActiveReview().syncActiveReviewIntoItem();
  const isDeleted = (finding: Finding) =>
    [isDeletedInDocument, isDeletedInProject, isDeletedInTurn].some((test) => test(finding));
  const keys = useDocuments().batchItems.flatMap(findingsOf).filter(isDeleted).flatMap(keysOf);
  for (const item of added) deletedBefore.set(item, keys);
}

/** Nobody looks at what an automatic run found: that the user once left a text says nothing about its documents. */
function keysOfEarlierReview(item: BatchItem): string[] {
  if (useAiJob().aiRedactionOptionsFor(item)?.executionMode === 'automatic') return [];
  return useReuse().corrections.flatMap(({ kind, origin, enabled, entityType: type, pattern: text }) =>
    kind === 'forceSkip' && origin === 'imported' && enabled ? keysOf({ type, text }) : [],
  );
}

/** Masking wins: over a text that is masked somewhere since the deletion has no say. */
function deletedKeys(item: BatchItem): Set<string> {
  const { batchItems } = useDocuments();
  const inProject = batchItems.flatMap((each) => findingsOf(each).filter(isDeletedInProject)).flatMap(keysOf);
  const keys = new Set([...inProject, ...(deletedBefore.get(item) ?? []), ...keysOfEarlierReview(item)]);
  if (keys.size === 0) return keys;
  for (const other of batchItems.filter(({ detectStatus }) => detectStatus === 'ready')) {
    for (const finding of findingsOf(other)) {
      if (!finding.deleted && !(other === item && isUndecided(finding)))
        for (const key of keysOf(finding)) keys.delete(key);
    }
  }
  return keys;
}

const inTurn = <Each extends Finding>(finding: Each): Each => {
  const scope = { reviewDecisionScope: 'inherited' };
  return 'meta' in finding ? { ...finding, meta: { ...finding.meta, ...scope } } : { ...finding, ...scope };
};

let notice = { id: '', files: [] as string[], count: 0, texts: [] as string[] };

/** A large batch has one message, which grows while it is in sight. */
function tellOfReadable({ file }: BatchItem, newCount: number, newTexts: readonly string[]): void {
  const toast = useToastStore();
  const earlier = toast.items.some(({ id }) => id === notice.id) ? notice : undefined;
  if (earlier) toast.remove(earlier.id);
  const files = [...new Set([...(earlier?.files ?? []), file.name])];
  const texts = [...new Set([...(earlier?.texts ?? []), ...newTexts])];
  const count = newCount + (earlier?.count ?? 0);
  const where = files.length > 1 ? `${files.length} 份文档` : `《${file.name}》`;
  const more = texts.length > NAMED ? `等 ${texts.length} 项` : '';
  const title = `${where}有 ${count} 处与此前删除的内容相同，将保留原文：${texts.slice(0, NAMED).join('、')}${more}`;
  const id = toast.warning(title, { timeoutMs: NOTICE_MS, waitsForUser: true });
  notice = { id, files, count, texts };
}

/** For a document that has new findings. */
export function dropTextsDeletedInProject(item: BatchItem): void {
  useActiveReview().syncActiveReviewIntoItem();
  const keys = deletedKeys(item);
  if (keys.size === 0) return;
  const isListed = blackListTest(useDetectionRequests().ruleSetFor(item));
  const listedBefore = countSensitiveEntities(item);
  let texts: string[] = [];
  useDocuments().unasked(() =>
    deleteLater(item, (draft) => {
      const dropped = draft.entities.filter(
        (finding) =>
          isUndecided(finding) && keysOf(finding).some((key) => keys.has(key)) && !isListed(finding.text),
      );
      texts = dropped.map(({ text }) => text);
      if (dropped.length === 0) return draft;
      const ids = new Set(dropped.map(({ id }) => id));
      const next = kindOf(item).audit.reject(draft, ids, item);
      const entities = next.entities.map((finding) => (ids.has(finding.id) ? inTurn(finding) : finding));
      return { ...next, entities } as ReviewDraft;
    }),
  );
  const count = listedBefore - countSensitiveEntities(item);
  if (count > 0) tellOfReadable(item, count, texts);
}
