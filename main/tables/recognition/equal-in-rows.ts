// 林晓舟（青禾户外） | 林晓舟（青禾户外）: exported contacts repeat a name in the next column, of which the model reads only one as it should.
import { spansOverlap } from '#main/engine/text/span-index.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { groupBy } from '#shared/group-by.ts';
import { type RecognitionChunk, rowOf, spanAround } from './recognition-chunks.ts';
import type { RecognitionSpan } from './recognition-text.ts';
import { tableMatch } from './table-match.ts';

const NAMES = ['name_cn', 'org_name', 'address'];
const SHORTEST = 4;
/** A row may hold thousands of equal cells, and the first ones tell what they are. */
const MOST_TO_ASK = 8;

const keyOf = ({ cellRef, value }: RecognitionSpan) => `${rowOf(cellRef)}:${value}`;

/** What `findings` leave readable in one of several equal cells of a row */
export function missedBesideEqual({ spans }: RecognitionChunk, findings: readonly PIIMatch[]): PIIMatch[] {
  const bySpan = groupBy(
    findings.filter(({ type }) => NAMES.includes(type)),
    ({ position }) => spanAround(spans, position),
  );
  const isAsked = ({ target, value, isHeading }: RecognitionSpan) =>
    target === 'value' && !isHeading && value.length >= SHORTEST;
  const named = groupBy(
    [...bySpan.keys()].filter((span) => span !== undefined && isAsked(span)),
    (span) => keyOf(span as RecognitionSpan),
  );
  if (named.size === 0) return [];
  return spans.filter(isAsked).flatMap((span) => {
    const taken = (bySpan.get(span) ?? []).map(({ position }) => position);
    return (named.get(keyOf(span)) ?? []).slice(0, MOST_TO_ASK).flatMap((equal) =>
      equal === span || !equal
        ? []
        : bySpan.get(equal)!.flatMap(({ type, original, position }) => {
            const start = span.start + position.start - equal.start;
            const place = { start, end: start + original.length };
            if (taken.some((other) => spansOverlap(other, place))) return [];
            taken.push(place);
            return tableMatch(type, original, place);
          }),
    );
  });
}
