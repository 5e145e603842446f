// The rules that a review implies: what was kept is to be found again, what was struck out is to be skipped.

import { groupBy } from '#shared/group-by.ts';
import { comparePinyin } from '#shared/pinyin-order.ts';
import { textOf, trimmedTextOf } from '#shared/unknown-values.ts';
import { normalizeRuleEntityType } from '#shared/user-rules/rule-entity-type.ts';
import { normalizeRuleMatchText } from '#shared/user-rules/rule-match-text.ts';
import {
  type CorrectionIdentity,
  correctionId,
  correctionKey,
  normalizePattern,
  patternRisk,
} from '#shared/workspace/correction-patterns.ts';
import type { WorkspaceDocument } from '#shared/workspace/documents.ts';
import type { ReviewEntity } from '#shared/workspace/drafts.ts';
import { isHiddenByType, isOccurrenceScoped, isUserAddedEntity } from '#shared/workspace/finding-origin.ts';
import type { StoredCorrection, WorkspaceSnapshot } from '#shared/workspace/snapshot.ts';
import { recordsOf } from './records.ts';

interface Candidate extends CorrectionIdentity {
  pattern: string;
  sourceId: string;
  /** The user's decision, not a detector's. */
  isExplicit: boolean;
}

function ruleKey({ entityType, pattern }: Pick<Candidate, 'entityType' | 'pattern'>): string {
  return `${normalizeRuleEntityType(entityType)}|${normalizeRuleMatchText(pattern)}`;
}

export function reusableCorrections(snapshot: WorkspaceSnapshot): StoredCorrection[] {
  const stored = recordsOf(snapshot.workspaceCorrections).filter(
    ({ pattern, entityType }) => textOf(pattern) && textOf(entityType),
  );
  const storedByKey = new Map(stored.map((correction) => [correctionKey(correction), correction]));
  const groups = groupBy(snapshot.documents.flatMap(candidatesOf).filter(isUsable), ruleKey);
  const now = new Date().toISOString();

  const corrections = new Map<string, StoredCorrection>();
  for (const group of groups.values()) {
    const correction = correctionOf(group, storedByKey, now);
    corrections.set(correctionKey(correction), correction);
  }
  for (const correction of stored)
    mergeStored(correction, corrections, groups.get(ruleKey(correction)) ?? []);
  return [...corrections.values()]
    .filter(({ enabled }) => enabled)
    .sort((a, b) => a.entityType.localeCompare(b.entityType) || comparePinyin(a.pattern, b.pattern));
}

function candidatesOf({ id: documentId, review }: WorkspaceDocument): Candidate[] {
  const candidate = (
    { id, type, text, normalizedText, deleted }: ReviewEntity,
    isByUser: boolean,
  ): Candidate => ({
    kind: deleted ? 'forceSkip' : 'forceDetect',
    pattern: trimmedTextOf(text),
    normalizedPattern: normalizePattern(textOf(normalizedText) || textOf(text)),
    entityType: trimmedTextOf(type),
    sourceId: `${deleted ? 'deleted' : 'active'}:${documentId}:${id}`,
    isExplicit: !!deleted || isByUser,
  });
  const speaksOfText = (finding: object) => !isOccurrenceScoped(finding) && !isHiddenByType(finding);

  if (review.kind !== 'image') {
    return recordsOf<ReviewEntity>(review.entities)
      .filter((entity) => speaksOfText(entity) && !entity.meta?.regionAmountBatchId)
      .map((entity) => candidate(entity, isUserAddedEntity(entity)));
  }
  return [
    ...recordsOf(review.activeBBoxes).map(({ id, entityType, text, normalizedText, userAdded }) =>
      candidate({ id, type: entityType, text, normalizedText }, !!userAdded),
    ),
    ...recordsOf(review.deletedBBoxes)
      .filter(speaksOfText)
      .map(({ id, entityType, text }) => candidate({ id, type: entityType, text, deleted: true }, true)),
  ];
}

function isUsable({ pattern, normalizedPattern, entityType, isExplicit }: Candidate): boolean {
  return (
    !!pattern && !!normalizedPattern && !!entityType && (isExplicit || patternRisk(pattern) === 'normal')
  );
}

/** A text that was masked anywhere is masked again, also when it was struck out elsewhere. */
function correctionOf(
  group: Candidate[],
  stored: ReadonlyMap<string, StoredCorrection>,
  now: string,
): StoredCorrection {
  const detecting = group.filter(({ kind }) => kind === 'forceDetect');
  const winners = detecting.length > 0 ? detecting : group;
  const [first] = winners;
  const { kind, pattern, normalizedPattern, entityType } = first;
  const known = stored.get(correctionKey(first));
  return {
    id: known?.id ?? correctionId(first),
    kind,
    pattern,
    normalizedPattern,
    entityType,
    matchMode: 'exact',
    sourceDecisionIds: [...new Set(winners.map(({ sourceId }) => sourceId))],
    risk: patternRisk(pattern),
    origin: known ? 'imported' : 'automatic',
    enabled: known?.enabled !== false,
    createdAt: known?.createdAt ?? now,
    updatedAt: now,
  };
}

function mergeStored(
  stored: StoredCorrection,
  corrections: Map<string, StoredCorrection>,
  group: Candidate[],
): void {
  const key = correctionKey(stored);
  const same = corrections.get(key);
  if (!same) {
    const kind = stored.kind === 'forceDetect' ? 'forceSkip' : 'forceDetect';
    const oppositeKey = correctionKey({ ...stored, kind });
    if (
      corrections.has(oppositeKey) &&
      group.some((candidate) => candidate.kind === kind && candidate.isExplicit)
    )
      return;
    corrections.delete(oppositeKey);
  }
  const sourceDecisionIds = [
    ...new Set([stored.sourceDecisionIds ?? [], same?.sourceDecisionIds ?? []].flat()),
  ];
  corrections.set(key, { ...stored, sourceDecisionIds });
}
