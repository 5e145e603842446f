// What is written in the place of occurrences that overlap.
import { groupBy } from '#shared/group-by.ts';
import { GUARD_MASK, type OperationAnchor, type SanitizationLedgerEntry } from '../records/sanitization.ts';
import { compactCompareText } from '../text-forms.ts';
import type { OperationOccurrence } from './resolution-context.ts';

export interface MaskRules {
  orderOf(unitId: string): number;
  /** Folded texts whose own masks were found not to hide them. */
  blockedForms: ReadonlySet<string>;
  /** Every text leaves as stars, whatever its mask. */
  fullStar: boolean;
}

export interface GroupMask {
  value: string;
  /** The right mask is in doubt. */
  isGuarded: boolean;
  resolvedOccurrences: NonNullable<SanitizationLedgerEntry['resolvedOccurrences']>;
}

const formOf = ({ operation }: OperationOccurrence) => compactCompareText(operation.original);

export function groupReplacementValue(
  occurrences: readonly OperationOccurrence[],
  rules: MaskRules,
): GroupMask {
  const byPlace = groupBy(occurrences, placeKey);
  const distinct = [...byPlace.values()].map(([first]) => first);
  const resolvedOccurrences = [...groupBy(distinct, formOf).values()].map((same) => ({
    operationId: same[0].operation.operationId,
    count: same.length,
  }));
  const isBlocked = occurrences.some((occurrence) => rules.blockedForms.has(formOf(occurrence)));
  const isDisputed =
    !rules.fullStar &&
    [...byPlace.values()].some((same) => new Set(same.map(({ operation }) => operation.masked)).size > 1);
  const masks = isBlocked || isDisputed ? undefined : visibleMasks(distinct, rules);
  return { value: masks?.join('') ?? GUARD_MASK, isGuarded: !masks, resolvedOccurrences };
}

function placeKey(occurrence: OperationOccurrence): string {
  const anchors = occurrence.anchors.map(
    ({ unitId, unitStart, unitEnd }) => `${unitId}:${unitStart}:${unitEnd}`,
  );
  return [formOf(occurrence), ...anchors.sort()].join('\0');
}

/** Nothing when amounts that were read from a region cross: neither is then sure. */
function visibleMasks(
  occurrences: readonly OperationOccurrence[],
  { orderOf }: MaskRules,
): string[] | undefined {
  const hasRegionAmount = occurrences.some(({ operation }) => operation.regionAmountOnly);
  const shown: OperationOccurrence[] = [];
  for (const occurrence of inReadingOrder(occurrences, orderOf)) {
    const isInside = shown.some(
      (earlier) =>
        (hasRegionAmount || earlier.operation.entityType === occurrence.operation.entityType) &&
        occurrence.anchors.every((anchor) => earlier.anchors.some((outer) => contains(outer, anchor))),
    );
    if (!isInside) shown.push(occurrence);
  }
  return hasRegionAmount && shown.length > 1 ? undefined : shown.map(({ operation }) => operation.masked);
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
      a.operation.occurrenceOrder - b.operation.occurrenceOrder
    );
  });
}
