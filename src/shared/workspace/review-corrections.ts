// What the reviews of a project teach its later detection runs, and other projects that take them over: texts to find,
// and texts to leave.

import { hasOnlyLabel } from '../entities/only-label.ts';
import { groupBy } from '../group-by.ts';
import { comparePinyin } from '../pinyin-order.ts';
import { normalizeRuleEntityType } from '../user-rules/rule-entity-type.ts';
import { normalizeRuleMatchText } from '../user-rules/rule-match-text.ts';
import { correctionId, correctionKey, normalizePattern, patternRisk } from './correction-patterns.ts';
import { isOccurrenceScoped } from './finding-origin.ts';
import { type ReviewedDocument, reviewedFindingsOf } from './reviewed-findings.ts';
import type { StoredCorrection } from './snapshot.ts';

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
    const { meta } = stored;
    if (isOccurrenceScoped(stored) || meta?.regionAmountBatchId || hasOnlyLabel({ type, meta })) return [];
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

function ruleFormOf({ entityType, pattern }: Pick<Rule, 'entityType' | 'pattern'>): string {
  return `${normalizeRuleEntityType(entityType)}|${normalizeRuleMatchText(pattern)}`;
}

/** Masking wins. Only a finding that nobody has decided on gives way to a text that was taken over as one to leave. */
function kindInForce(own: readonly Candidate[], imported: readonly StoredCorrection[]): Rule['kind'] {
  const inherited = new Set(imported.filter(({ enabled }) => enabled).map(({ kind }) => kind));
  const isMaskedHere = own.some(
    ({ rule, isExplicit }) => rule.kind === 'forceDetect' && (isExplicit || !inherited.has('forceSkip')),
  );
  return inherited.has('forceDetect') || isMaskedHere ? 'forceDetect' : 'forceSkip';
}

/** Older files don't say who decided, but only the user leaves a text. */
const isDecision = ({ isExplicit, kind }: StoredCorrection) => isExplicit === true || kind === 'forceSkip';

/** The user's own decisions come first, since a detection run takes only so many. */
export function deriveWorkspaceCorrections(
  snapshot: { documents: readonly ReviewedDocument[]; workspaceCorrections: readonly StoredCorrection[] },
  now = new Date().toISOString(),
): StoredCorrection[] {
  const existing = new Map(
    snapshot.workspaceCorrections.map((correction) => [correctionKey(correction), correction]),
  );
  const imported = groupBy(
    snapshot.workspaceCorrections.filter(({ origin }) => origin === 'imported'),
    ruleFormOf,
  );
  const groups = groupBy(snapshot.documents.flatMap(candidatesOf), ({ rule }) => ruleFormOf(rule));
  const corrections = new Map<string, StoredCorrection>();

  /** Spellings that differ only in width or blanks are two groups, but one correction. */
  function take(correction: StoredCorrection): void {
    const key = correctionKey(correction);
    const known = corrections.get(key);
    corrections.set(key, {
      ...correction,
      sourceDecisionIds: [...new Set([...correction.sourceDecisionIds, ...(known?.sourceDecisionIds ?? [])])],
      isExplicit: correction.isExplicit || known?.isExplicit,
    });
  }

  for (const [form, group] of groups) {
    const kind = kindInForce(group, imported.get(form) ?? []);
    const winners = group.filter(({ rule }) => rule.kind === kind);
    if (winners.length === 0) continue;
    const { rule } = winners[0];
    const earlier = existing.get(correctionKey(rule));
    take({
      ...rule,
      id: earlier?.id ?? correctionId(rule),
      matchMode: 'exact',
      sourceDecisionIds: winners.map(({ sourceId }) => sourceId),
      enabled: earlier?.enabled !== false,
      risk: patternRisk(rule.pattern),
      createdAt: earlier?.createdAt ?? now,
      updatedAt: now,
      origin: 'automatic',
      isExplicit: winners.some(({ isExplicit }) => isExplicit),
    });
  }
  for (const [form, inherited] of imported) {
    const kind = kindInForce(groups.get(form) ?? [], inherited);
    for (const correction of inherited) if (correction.kind === kind) take(correction);
  }

  return [...corrections.values()].sort(
    (a, b) =>
      Number(isDecision(b)) - Number(isDecision(a)) ||
      a.entityType.localeCompare(b.entityType) ||
      comparePinyin(a.pattern, b.pattern),
  );
}
