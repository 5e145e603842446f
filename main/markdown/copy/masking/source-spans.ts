import type { TextSpan } from '#shared/entities/pii-match.ts';
import { type ReviewedOperation, sourceSpanOf } from '../review/reviewed-operations.ts';

/** In how many places of the reviewed text some operations stand. One without offsets counts as a place of its own. */
export function countDisjointSourceSpans(operations: readonly ReviewedOperation[]): number {
  const spans: TextSpan[] = [];
  for (const operation of operations) {
    const span = sourceSpanOf(operation);
    if (!span) return operations.length;
    spans.push(span);
  }
  spans.sort((a, b) => a.start - b.start || a.end - b.end);
  let places = 0;
  let reach = Number.NEGATIVE_INFINITY;
  for (const { start, end } of spans) {
    if (start >= reach) places++;
    reach = Math.max(reach, end);
  }
  return places;
}
