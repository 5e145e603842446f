// Findings of a text that touch: one of two is redundant, or the user has to look at both.
// A finding is only ever dropped for one that holds all of its characters.

import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import { normalizeEntityIdentityText } from '#shared/entities/identity-text.ts';
import { isUserOriginEntity } from '#shared/workspace/finding-origin.ts';
import {
  containsEntity,
  isContainedText,
  isInvalidTextEntity,
  isNestedSameTypeDuplicate,
  isOrgShortNameOf,
  isSameAmount,
  isSameType,
  isSyntheticOccurrence,
  preferredOverlapEntity,
  rangeLengthOf,
} from './nesting.ts';

export interface TextEntityConflict {
  key: string;
  entityIds: [string, string];
  longEntityId: string;
  relation: 'contain' | 'overlap';
}

export interface TextOverlaps {
  redundantIds: Set<string>;
  syntheticIds: Set<string>;
  /** Hidden by a finding of another type; they count again when the user takes that one out. */
  coveredIds: Set<string>;
  conflicts: TextEntityConflict[];
}

function markdownScore({ meta }: ReviewEntity): number {
  const exactness = meta.markdownSourceExact === undefined ? 0 : meta.markdownSourceExact ? 4 : -4;
  return exactness + (meta.region === 'link_label' ? 2 : meta.region === 'link_destination' ? -1 : 0);
}

/** Whatever contains a finding comes before it, and at the same place the user's own. */
function inScanOrder(a: ReviewEntity, b: ReviewEntity): number {
  return (
    a.startOffset - b.startOffset ||
    b.endOffset - a.endOffset ||
    Number(isUserOriginEntity(b)) - Number(isUserOriginEntity(a)) ||
    markdownScore(b) - markdownScore(a) ||
    Number(isSyntheticOccurrence(a)) - Number(isSyntheticOccurrence(b)) ||
    a.id.localeCompare(b.id)
  );
}

/** Runs of findings that hang together. The many that touch no other cost nothing beyond this. */
function touchingRuns(entities: readonly ReviewEntity[]): ReviewEntity[][] {
  const sorted = entities.filter((entity) => !isInvalidTextEntity(entity)).sort(inScanOrder);
  const runs: ReviewEntity[][] = [];
  for (let first = 0; first < sorted.length; ) {
    let reach = sorted[first].endOffset;
    let next = first + 1;
    for (; next < sorted.length && sorted[next].startOffset < reach; next++) {
      reach = Math.max(reach, sorted[next].endOffset);
    }
    if (next - first > 1) runs.push(sorted.slice(first, next));
    first = next;
  }
  return runs;
}

function eachTouchingPair(
  run: readonly ReviewEntity[],
  visit: (a: ReviewEntity, b: ReviewEntity) => void,
): void {
  run.forEach((a, index) => {
    for (let at = index + 1; at < run.length && run[at].startOffset < a.endOffset; at++) visit(a, run[at]);
  });
}

/** An inner finding that is preferred stays, but it doesn't drive out the outer one. */
function isRedundantWithin(inner: ReviewEntity, outer: ReviewEntity): boolean {
  if (!containsEntity(outer, inner)) return false;
  if (
    containsEntity(inner, outer) &&
    normalizeEntityIdentityText(inner.text) === normalizeEntityIdentityText(outer.text)
  )
    return true;
  if (isNestedSameTypeDuplicate(inner, outer) || isOrgShortNameOf(inner, outer)) {
    return preferredOverlapEntity(inner, outer) === outer;
  }
  return isSameAmount(inner, outer);
}

/** A copy around a finding of another type stays, and so becomes a conflict. */
function droppedCopyOf(a: ReviewEntity, b: ReviewEntity): ReviewEntity | undefined {
  if (!containsEntity(a, b) || isSameType(a, b)) return undefined;
  if (isSyntheticOccurrence(a) && containsEntity(b, a)) return a;
  return isSyntheticOccurrence(b) ? b : undefined;
}

/**
 * The person in the name of a shop: what the program found twice is no question for the user, and neither is what he
 * masked in a longer text himself.
 */
function isCoveredBy(inner: ReviewEntity, outer: ReviewEntity): boolean {
  if (!containsEntity(outer, inner) || containsEntity(inner, outer) || isSameType(inner, outer)) return false;
  if (isUserOriginEntity(inner)) return false;
  // What was found in a picture has a made-up place in the text.
  return inner.meta.imagePath === outer.meta.imagePath && isContainedText(inner, outer);
}

function conflictOf(a: ReviewEntity, b: ReviewEntity): TextEntityConflict | undefined {
  const isNested = containsEntity(a, b);
  if (isNested && (containsEntity(b, a) || isSameType(a, b))) return undefined;
  const [long, short] = rangeLengthOf(a) >= rangeLengthOf(b) ? [a, b] : [b, a];
  return {
    key: `${long.id}::${short.id}::${b.startOffset}::${Math.min(a.endOffset, b.endOffset)}`,
    entityIds: [a.id, b.id],
    longEntityId: long.id,
    relation: isNested ? 'contain' : 'overlap',
  };
}

/** All answers from one sort. Each stage sees only what the one before left, so none drops the last cover. */
export function analyzeTextOverlaps(entities: readonly ReviewEntity[]): TextOverlaps {
  const redundantIds = new Set<string>();
  const syntheticIds = new Set<string>();
  const coveredIds = new Set<string>();
  const conflicts: TextEntityConflict[] = [];
  for (const run of touchingRuns(entities)) {
    eachTouchingPair(run, (a, b) => {
      if (isRedundantWithin(b, a)) redundantIds.add(b.id);
    });
    const distinct = run.filter(({ id }) => !redundantIds.has(id));
    eachTouchingPair(distinct, (a, b) => {
      const copy = droppedCopyOf(a, b);
      if (copy) syntheticIds.add(copy.id);
    });
    const own = distinct.filter(({ id }) => !syntheticIds.has(id));
    eachTouchingPair(own, (a, b) => {
      if (isCoveredBy(b, a)) coveredIds.add(b.id);
    });
    eachTouchingPair(
      own.filter(({ id }) => !coveredIds.has(id)),
      (a, b) => {
        const conflict = conflictOf(a, b);
        if (conflict) conflicts.push(conflict);
      },
    );
  }
  return { redundantIds, syntheticIds, coveredIds, conflicts };
}
