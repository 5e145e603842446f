// What is written in the place of occurrences that overlap.
import { groupBy } from '#shared/group-by.ts';
import { maskedParts, withoutHidden } from '#shared/masked-parts.ts';
import type { OperationAnchor, SanitizationLedgerEntry } from '../records/sanitization.ts';
import { GUARD_MASK, type ReviewedOperation } from '../review/reviewed-operations.ts';
import { compactCompareText } from '../text-forms.ts';
import type { OccurrenceGroup } from './occurrence-groups.ts';
import type { OperationOccurrence } from './resolution-context.ts';

export interface MaskRules {
  orderOf(unitId: string): number;
  /** Folded texts whose own masks were found not to hide them. */
  blockedForms: ReadonlySet<string>;
  /** Every text leaves as stars, whatever its mask. */
  fullStar: boolean;
}

export interface GroupMask {
  /** None where only further parts stand of what is masked elsewhere. */
  value?: string;
  /** The right mask is in doubt. */
  isGuarded: boolean;
  resolvedOccurrences: NonNullable<SanitizationLedgerEntry['resolvedOccurrences']>;
}

const formOf = ({ operation }: OperationOccurrence) => compactCompareText(operation.original);

/** `texts`: what the group covers, by its anchors. */
export function groupReplacementValue(
  { occurrences: all, anchors }: OccurrenceGroup,
  texts: readonly string[],
  rules: MaskRules,
): GroupMask {
  const occurrences = all.filter(({ isFurther }) => !isFurther);
  const byPlace = [...groupBy(occurrences, placeKey).values()].map(deciding);
  const distinct = byPlace.map(([first]) => first);
  const resolvedOccurrences = [...groupBy(distinct, formOf).values()].map((same) => ({
    operationId: same[0].operation.operationId,
    count: same.length,
  }));
  const isBlocked = occurrences.some((occurrence) => rules.blockedForms.has(formOf(occurrence)));
  const isDisputed =
    !rules.fullStar &&
    byPlace.some((same) => new Set(same.map(({ operation }) => operation.masked)).size > 1);
  const places = [...distinct, ...all.filter(({ isFurther }) => isFurther)];
  const shown = isBlocked || isDisputed ? undefined : visibleOccurrences(places, rules);
  if (shown?.every(({ isFurther }) => isFurther)) return { isGuarded: false, resolvedOccurrences };
  const value = shown ? joinedMask(shown, places, anchors, texts) : GUARD_MASK;
  return { value, isGuarded: !shown, resolvedOccurrences };
}

/** Of two findings in one place the user's own tells what it is. */
function deciding(same: OperationOccurrence[]): OperationOccurrence[] {
  const users = same.filter(({ operation }) => operation.coversBoxes);
  return users.length > 0 ? users : same;
}

function placeKey(occurrence: OperationOccurrence): string {
  const anchors = occurrence.anchors.map(
    ({ unitId, unitStart, unitEnd }) => `${unitId}:${unitStart}:${unitEnd}`,
  );
  return [formOf(occurrence), ...anchors.sort()].join('\0');
}

/** Nothing when amounts that were read from a region cross: neither is then sure. */
function visibleOccurrences(
  occurrences: readonly OperationOccurrence[],
  { orderOf }: MaskRules,
): OperationOccurrence[] | undefined {
  const hasRegionAmount = occurrences.some(({ operation }) => operation.regionAmountOnly);
  const shown: OperationOccurrence[] = [];
  for (const occurrence of inReadingOrder(occurrences, orderOf)) {
    const around = shown.filter((earlier) => hasRegionAmount || hidesBelow(earlier, occurrence));
    const isInside = occurrence.anchors.every((anchor) =>
      around.some(({ anchors }) => anchors.some((outer) => contains(outer, anchor))),
    );
    if (!isInside) shown.push(occurrence);
  }
  const own = shown.filter(({ isFurther }) => !isFurther);
  return hasRegionAmount && own.length > 1 ? undefined : shown;
}

/**
 * The stretches of a group follow each other, in whichever units they stand. What lies inside another has no mask of its
 * own there, but the other's shows nothing of it.
 */
function joinedMask(
  shown: readonly OperationOccurrence[],
  places: readonly OperationOccurrence[],
  anchors: readonly OperationAnchor[],
  texts: readonly string[],
): string {
  const offsets = new Map<string, number>();
  let length = 0;
  for (const [index, { unitId, unitStart }] of anchors.entries()) {
    offsets.set(unitId, length - unitStart);
    length += texts[index].length;
  }
  const markOf = ({ operation, anchors: own, isFurther }: OperationOccurrence) => {
    const placed = own.map(({ unitId, unitStart, unitEnd }) => {
      const offset = offsets.get(unitId) ?? 0;
      return { start: unitStart + offset, end: unitEnd + offset };
    });
    const start = Math.min(...placed.map((span) => span.start));
    const end = Math.max(...placed.map((span) => span.end));
    return { start, end, replacement: isFurther ? '' : operation.masked };
  };
  const text = texts.join('');
  const own = shown.filter(({ isFurther }) => !isFurther);
  const hiding = places.filter((place) => !own.includes(place)).map(markOf);
  const marks = own.map(markOf).map((mark) => ({ ...mark, replacement: withoutHidden(text, mark, hiding) }));
  return maskedParts(text, marks)
    .map(({ replacement }) => replacement)
    .join('');
}

const isCover = ({ manualGeometricAnchor, coversBoxes }: ReviewedOperation) =>
  !!manualGeometricAnchor || !!coversBoxes;

/** Below a seal, or a box of the user's, a page shows nothing but the pseudonyms on its masks. */
function hidesBelow({ operation: upper }: OperationOccurrence, { operation: lower }: OperationOccurrence) {
  return isCover(upper) && upper !== lower && (upper.isPseudonym || !lower.isPseudonym);
}

const contains = (outer: OperationAnchor, inner: OperationAnchor) =>
  outer.unitId === inner.unitId && outer.unitStart <= inner.unitStart && outer.unitEnd >= inner.unitEnd;

function inReadingOrder(
  occurrences: readonly OperationOccurrence[],
  orderOf: MaskRules['orderOf'],
): OperationOccurrence[] {
  const lengthOf = ({ anchors }: OperationOccurrence) =>
    anchors.reduce((sum, { unitStart, unitEnd }) => sum + unitEnd - unitStart, 0);
  return [...occurrences].sort((a, b) => {
    const [[first], [second]] = [a.anchors, b.anchors];
    return (
      orderOf(first.unitId) - orderOf(second.unitId) ||
      first.unitStart - second.unitStart ||
      lengthOf(b) - lengthOf(a) ||
      Number(isCover(b.operation)) - Number(isCover(a.operation)) ||
      a.operation.occurrenceOrder - b.operation.occurrenceOrder
    );
  });
}
