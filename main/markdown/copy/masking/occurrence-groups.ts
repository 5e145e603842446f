// Occurrences that overlap are replaced together.
import { groupBy } from '#shared/group-by.ts';
import type { OperationAnchor } from '../records/sanitization.ts';
import type { OperationOccurrence } from './resolution-context.ts';

export interface OccurrenceGroup {
  occurrences: OperationOccurrence[];
  /** One for each unit, in reading order. */
  anchors: OperationAnchor[];
}

/** @param orderOf The place of a unit in reading order. */
export function groupOverlappingOccurrences(
  occurrences: readonly OperationOccurrence[],
  orderOf: (unitId: string) => number,
): OccurrenceGroup[] {
  // Each occurrence starts as a group of its own, already with one anchor for each unit, which the
  // joining below relies on.
  let groups = occurrences.map(
    (occurrence): OccurrenceGroup => ({
      occurrences: [occurrence],
      anchors: mergeGroupAnchors(occurrence.anchors, orderOf),
    }),
  );
  // A group that meets in one unit may come to span others in the next.
  for (;;) {
    // Say A covers 0-3 in unit u and 0-2 in v, B covers 2-5 in u and 8-10 in v, and C covers 4-6
    // in v. The first round joins A and B through u, which widens their anchor in v to 0-10. Only
    // the second round sees that this now overlaps C.
    const joined = joinOverlapping(groups).map((parts): OccurrenceGroup => {
      if (parts.length === 1) return parts[0];
      const anchors = parts.flatMap((part) => part.anchors);
      return {
        occurrences: parts.flatMap((part) => part.occurrences),
        anchors: mergeGroupAnchors(anchors, orderOf),
      };
    });
    // Joining can only lower the number of groups, so an equal number means that nothing was
    // joined, and the loop must come to an end.
    if (joined.length === groups.length) return groups;
    groups = joined;
  }
}

/** Those that only touch stay apart. */
function joinOverlapping(groups: readonly OccurrenceGroup[]): OccurrenceGroup[][] {
  // A union-find forest over the group indexes: an index that is its own parent is a root, and
  // groups with the same root belong together. This carries a join made in one unit over to the
  // others.
  const parents = groups.map((_, index) => index);
  const rootOf = (index: number): number => {
    let root = index;
    while (parents[root] !== root) {
      parents[root] = parents[parents[root]];
      root = parents[root];
    }
    return root;
  };
  const placed = groups.flatMap(({ anchors }, index) => anchors.map((anchor) => ({ anchor, index })));
  for (const inUnit of groupBy(placed, ({ anchor }) => anchor.unitId).values()) {
    inUnit.sort((a, b) => a.anchor.unitStart - b.anchor.unitStart);
    let reach = 0;
    let opener = inUnit[0].index;
    for (const { anchor, index } of inUnit) {
      // The reach is the furthest end so far, not the last one: after 0-10 and 2-4, a span 6-8
      // still joins. A start equal to the reach opens a new run, so 0-5 and 5-8 stay apart.
      if (anchor.unitStart >= reach) opener = index;
      const [first, second] = [rootOf(opener), rootOf(index)];
      // The first occurrence names the group, so that groups come out in its order.
      parents[Math.max(first, second)] = Math.min(first, second);
      reach = Math.max(reach, anchor.unitEnd);
    }
  }
  return [...groupBy(groups.keys(), rootOf).values()].map((indexes) => indexes.map((index) => groups[index]));
}

function mergeGroupAnchors(
  anchors: readonly OperationAnchor[],
  orderOf: (unitId: string) => number,
): OperationAnchor[] {
  const merged = new Map<string, OperationAnchor>();
  for (const anchor of anchors) {
    const known = merged.get(anchor.unitId);
    // The union also takes in what lies between two anchors of one unit: 0-3 and 10-12 become
    // 0-12.
    merged.set(anchor.unitId, known ? unionOf(known, anchor) : anchor);
  }
  return [...merged.values()].sort((a, b) => orderOf(a.unitId) - orderOf(b.unitId));
}

function unionOf(first: OperationAnchor, second: OperationAnchor): OperationAnchor {
  // Source offsets may be missing, and Math.min would turn an undefined one into NaN. If just one
  // anchor has them, its own are used; if neither has, the keys aren't set here.
  const starts = [first.sourceStart, second.sourceStart].filter((start) => start !== undefined);
  const ends = [first.sourceEnd, second.sourceEnd].filter((end) => end !== undefined);
  return {
    ...first,
    unitStart: Math.min(first.unitStart, second.unitStart),
    unitEnd: Math.max(first.unitEnd, second.unitEnd),
    ...(starts.length > 0 && { sourceStart: Math.min(...starts) }),
    ...(ends.length > 0 && { sourceEnd: Math.max(...ends) }),
  };
}
