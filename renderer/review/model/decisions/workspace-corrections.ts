// What a project's reviews teach its later detection runs: texts to find, and texts to leave.

import { groupBy } from '#shared/group-by.ts';
import { comparePinyin } from '#shared/pinyin-order.ts';
import { normalizeRuleEntityType } from '#shared/user-rules/rule-entity-type.ts';
import { normalizeRuleMatchText } from '#shared/user-rules/rule-match-text.ts';
import {
  correctionId,
  correctionKey,
  normalizePattern,
  patternRisk,
} from '#shared/workspace/correction-patterns.ts';
import { isOccurrenceScoped } from '#shared/workspace/finding-origin.ts';
import type { StoredCorrection } from '#shared/workspace/snapshot.ts';
import { type ReviewedDocument, reviewedFindingsOf } from './reviewed-findings.ts';

type Rule = Pick<StoredCorrection, 'kind' | 'pattern' | 'normalizedPattern' | 'entityType'>;

interface Candidate {
  rule: Rule;
  sourceId: string;
  /** The user said so; else a finding was merely left standing. */
  isExplicit: boolean;
}

/** One decision leaves the other documents of a batch the records that they were. */
const knownCandidates = new WeakMap<ReviewedDocument, Candidate[]>();

function candidatesOf(document: ReviewedDocument): Candidate[] {
  const candidates = knownCandidates.get(document) ?? readCandidates(document);
  knownCandidates.set(document, candidates);
  return candidates;
}

function readCandidates({ id: documentId, review }: ReviewedDocument): Candidate[] {
  return reviewedFindingsOf(review).flatMap(({ stored, text, type, isRejected, isUserAdded }) => {
    if (isOccurrenceScoped(stored) || stored.meta?.regionAmountBatchId) return [];
    // Such a box has a label, "印章" for one, which is no text of the document.
    if (stored.meta?.manualRegionOnly || (stored.meta?.imageBbox && type === 'seal')) return [];
    const isExplicit = isRejected || isUserAdded;
    const normalizedPattern = normalizePattern(stored.normalizedText || text);
    if (!normalizedPattern || (!isExplicit && patternRisk(text) === 'high')) return [];
    const rule: Rule = {
      kind: isRejected ? 'forceSkip' : 'forceDetect',
      pattern: text,
      normalizedPattern,
      entityType: type,
    };
    return { rule, sourceId: `${isRejected ? 'deleted' : 'active'}:${documentId}:${stored.id}`, isExplicit };
  });
}

function ruleFormOf({ entityType, pattern }: Rule): string {
  return `${normalizeRuleEntityType(entityType)}|${normalizeRuleMatchText(pattern)}`;
}

/** A text that is masked anywhere is never skipped. */
function winnersOf(group: Candidate[]): Candidate[] {
  const detecting = group.filter(({ rule }) => rule.kind === 'forceDetect');
  return detecting.length > 0 ? detecting : group;
}

export function deriveWorkspaceCorrections(
  snapshot: { documents: readonly ReviewedDocument[]; workspaceCorrections: readonly StoredCorrection[] },
  now = new Date().toISOString(),
): StoredCorrection[] {
  const groups = groupBy(snapshot.documents.flatMap(candidatesOf), ({ rule }) => ruleFormOf(rule));
  const existing = new Map(
    snapshot.workspaceCorrections.map((correction) => [correctionKey(correction), correction]),
  );
  const derived = new Map<string, StoredCorrection>();

  for (const winners of [...groups.values()].map(winnersOf)) {
    const { rule } = winners[0];
    const key = correctionKey(rule);
    const earlier = existing.get(key);
    // Spellings that differ only in width or blanks are two groups, but one correction.
    const sourceIds = [
      ...(derived.get(key)?.sourceDecisionIds ?? []),
      ...winners.map(({ sourceId }) => sourceId),
    ];
    derived.set(key, {
      ...rule,
      id: earlier?.id ?? correctionId(rule),
      matchMode: 'exact',
      sourceDecisionIds: [...new Set(sourceIds)],
      enabled: earlier?.enabled !== false,
      risk: patternRisk(rule.pattern),
      createdAt: earlier?.createdAt ?? now,
      updatedAt: now,
      origin: earlier?.origin === 'imported' ? 'imported' : 'automatic',
      ...(earlier?.sourceWorkspaceId && { sourceWorkspaceId: earlier.sourceWorkspaceId }),
    });
  }

  for (const imported of snapshot.workspaceCorrections) {
    if (imported.origin !== 'imported') continue;
    const key = correctionKey(imported);
    const opposite = imported.kind === 'forceDetect' ? 'forceSkip' : 'forceDetect';
    const oppositeKey = correctionKey({ ...imported, kind: opposite });
    if (!derived.has(key) && derived.has(oppositeKey)) {
      const group = groups.get(ruleFormOf(imported)) ?? [];
      if (group.some(({ rule, isExplicit }) => isExplicit && rule.kind === opposite)) continue;
      derived.delete(oppositeKey);
    }
    const sourceIds = [...imported.sourceDecisionIds, ...(derived.get(key)?.sourceDecisionIds ?? [])];
    derived.set(key, { ...imported, sourceDecisionIds: [...new Set(sourceIds)] });
  }

  return [...derived.values()].sort(
    (a, b) => a.entityType.localeCompare(b.entityType) || comparePinyin(a.pattern, b.pattern),
  );
}
