// The journal of a project's decisions: it only grows, and an undone decision is withdrawn by a further event.

import { fnv1aBase36 } from '#shared/fnv-hash.ts';
import type { LongWork } from '#shared/long-work.ts';
import { isRecord } from '#shared/unknown-values.ts';
import { normalizePattern } from '#shared/workspace/correction-patterns.ts';
import { type ReviewedDocument, reviewedFindingsOf } from '#shared/workspace/reviewed-findings.ts';
import type { ReviewDecisionEvent } from '#shared/workspace/snapshot.ts';
import { buildOccurrenceAnchor } from './occurrence-anchor.ts';

type Action = ReviewDecisionEvent['action'];

function reviewDecisionId(documentId: string, action: Action, entityPart: string): string {
  return `decision-${fnv1aBase36(`${documentId}|${action}|${entityPart}`)}`;
}

function sortedJson(value: unknown): string {
  return JSON.stringify(value, (_key, field: unknown) =>
    isRecord(field) ? Object.fromEntries(Object.entries(field).sort(([a], [b]) => (a < b ? -1 : 1))) : field,
  );
}

/** A stored anchor may come back with its fields in another order. */
function identityOf(event: ReviewDecisionEvent): string {
  return `${event.normalizedText}|${event.entityType}|${sortedJson(event.occurrenceAnchor)}`;
}

function* standingDecisions(
  events: readonly ReviewDecisionEvent[],
  documentId: string,
): LongWork<Map<string, ReviewDecisionEvent>> {
  const standing = new Map<string, ReviewDecisionEvent>();
  for (const event of events) {
    if (event.documentId !== documentId) continue;
    yield;
    if (event.action === 'addMissedEntity' || event.action === 'excludeOccurrence')
      standing.set(identityOf(event), event);
    else standing.delete(identityOf(event));
  }
  return standing;
}

export function* appendReviewDecisionEvents(
  workspaceId: string,
  { id: documentId, review }: ReviewedDocument,
  earlier: readonly ReviewDecisionEvent[],
  createdAt = new Date().toISOString(),
): LongWork<ReviewDecisionEvent[]> {
  // One decision for a place, or each save would write down both a deletion and the addition that undid it.
  const current = new Map<string, ReviewDecisionEvent>();
  for (const { stored, text, type, isRejected, isUserAdded } of reviewedFindingsOf(review)) {
    yield;
    if (isRejected === isUserAdded || stored.meta?.regionAmountStatus === 'pending') continue;
    const decision: ReviewDecisionEvent = {
      id: stored.id,
      workspaceId,
      documentId,
      action: isUserAdded ? 'addMissedEntity' : 'excludeOccurrence',
      text,
      normalizedText: normalizePattern(text),
      entityType: type,
      occurrenceAnchor: buildOccurrenceAnchor(review.kind, stored),
      createdAt,
    };
    const identity = identityOf(decision);
    if (current.get(identity)?.action !== 'addMissedEntity') current.set(identity, decision);
  }

  const events = [...earlier];
  const append = (from: ReviewDecisionEvent, action: Action) =>
    events.push({
      ...from,
      id: reviewDecisionId(documentId, action, `${from.id}-${events.length}`),
      action,
      createdAt,
    });
  const standing = yield* standingDecisions(earlier, documentId);
  for (const [identity, decision] of current) {
    if (standing.get(identity)?.action !== decision.action) append(decision, decision.action);
  }
  for (const [identity, event] of standing) {
    if (current.has(identity)) continue;
    append(event, event.action === 'excludeOccurrence' ? 'restoreEntity' : 'removeAddedEntity');
  }
  return events;
}
