// Which findings mask what others stand for, wherever that is: in a text or on pages.
import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import { entitySpanOf } from '../text/text-ranges.ts';
import { buildConflictRecords, conflictCandidatePairs } from './page-records.ts';

export function findingsAt(
  places: readonly ReviewEntity[],
  findings: readonly ReviewEntity[],
): ReadonlySet<ReviewEntity> {
  const found = new Set<ReviewEntity>();
  const records = buildConflictRecords([...places, ...findings]).filter(({ bboxes }) => bboxes.length > 0);
  for (const pair of conflictCandidatePairs(records)) {
    const [place, finding] = pair.map((at) => records[at].index).sort((a, b) => a - b);
    if (place < places.length && finding >= places.length) found.add(findings[finding - places.length]);
  }
  // On a page the boxes count: a text that was drawn has no certain place in the text.
  const onPages = new Set(records.map(({ index }) => index));
  const offsets = new Set(places.flatMap((place, index) => (onPages.has(index) ? [] : offsetsOf(place))));
  for (const [index, finding] of findings.entries()) {
    if (onPages.has(places.length + index) || offsets.size === 0) continue;
    if (offsetsOf(finding).some((offset) => offsets.has(offset))) found.add(finding);
  }
  return found;
}

function offsetsOf(entity: ReviewEntity): number[] {
  const { start, end } = entitySpanOf(entity) ?? { start: 0, end: 0 };
  return Array.from({ length: end - start }, (_, index) => start + index);
}
