// Detection replaces short findings by longer ones and says so on either; these rules read its marks.

import type { IncomingEntity } from '#renderer/review/model/review-entity.ts';
import { removeEntityTextSpaces } from '#shared/entities/identity-text.ts';
import type { OriginalSpan, TextSpan } from '#shared/entities/pii-match.ts';
import { singleMatchPageNumber } from '#shared/geometry/mask-geometry.ts';
import { isOneOf } from '#shared/unknown-values.ts';
import { pushToMultimap } from '../entity-index.ts';
import { spanContains, spanOf } from '../text/text-ranges.ts';

/**
 * `dangling` is a finding that carries a mark for which no fitting container was found. It isn't
 * hidden.
 */
export type Supersession<T> = { kind: 'none' } | { kind: 'dangling' } | { kind: 'superseded'; container: T };

const USER_SOURCES = ['user', 'manual'];

const compactTextOf = (entity: IncomingEntity) => removeEntityTextSpaces(entity.original || entity.text);
/**
 * A page number on the finding itself goes before the one in its `meta`.
 */
const pageOf = (entity: IncomingEntity) =>
  singleMatchPageNumber({ pageNumber: entity.pageNumber ?? entity.meta?.pageNumber });
const lengthOf = (span: TextSpan) => span.end - span.start;

/**
 * Start and end fall back to the OCR offsets separately. `spanOf` then refuses a pair that is
 * incomplete, negative or empty.
 */
function ownRange({ position, meta }: IncomingEntity): TextSpan | undefined {
  return spanOf(position?.start ?? meta?.ocrTextStart, position?.end ?? meta?.ocrTextEnd);
}

/**
 * Falls back to the finding's own offsets, where `ownRange` takes the OCR ones. The two searches
 * by list at the end use this one.
 */
function offsetRange({ position, startOffset, endOffset }: IncomingEntity): TextSpan | undefined {
  return spanOf(position?.start ?? startOffset, position?.end ?? endOffset);
}

/**
 * Equal spans don't count, so a finding can't be its own container and two equal ones can't hide
 * each other: 3 to 8 holds 4 to 8, but not 3 to 8.
 */
function strictlyContains(outer: TextSpan | undefined, inner: TextSpan | undefined): boolean {
  return !!outer && !!inner && spanContains(outer, inner) && lengthOf(outer) > lengthOf(inner);
}

/**
 * The text goes in without its spaces, so a mark and its finding may differ in spacing and still
 * meet.
 */
function spanKey({ start, end, original }: OriginalSpan): string {
  return `${start}:${end}:${removeEntityTextSpaces(original)}`;
}

/**
 * One of these signs is enough. The classifier asks this first, so such a finding is never hidden,
 * whatever marks it carries.
 */
function isUsersOwn({ source, meta = {} }: IncomingEntity): boolean {
  return (
    source === 'manual' ||
    [meta.isUserAdded, meta.manual, meta.userAdjusted, meta.rangeAdjusted, meta.syntheticOccurrence].includes(
      true,
    ) ||
    isOneOf(meta.source, USER_SOURCES) ||
    isOneOf(meta.operationSource, USER_SOURCES)
  );
}

/**
 * Builds both indexes once and returns a function that looks findings up in them, so a whole list
 * needs no scan for each finding. One index goes by a finding's own span, the other by the spans
 * it says it replaces.
 */
function supersessionIn<T extends IncomingEntity>(
  list: readonly T[],
): (entity: IncomingEntity) => Supersession<T> {
  const byOwnSpan = new Map<string, T[]>();
  const byReplacedSpan = new Map<string, T[]>();
  for (const entity of list) {
    const range = ownRange(entity);
    // Without a range a finding can't contain anything, so it is no candidate.
    if (!range) continue;
    pushToMultimap(byOwnSpan, spanKey({ ...range, original: compactTextOf(entity) }), entity);
    for (const span of entity.meta?.replacesSpans ?? [])
      pushToMultimap(byReplacedSpan, spanKey(span), entity);
  }
  return (entity) => {
    if (isUsersOwn(entity)) return { kind: 'none' };
    const range = ownRange(entity);
    const original = compactTextOf(entity);
    const marker = entity.meta?.supersededBy;
    const page = pageOf(entity);
    let candidates: T[] | undefined;
    // The short finding's own mark leads to its replacement. Only if the mark is undefined are the
    // claims of the longer findings searched.
    if (marker) candidates = byOwnSpan.get(spanKey(marker));
    else if (marker === undefined && range && original)
      candidates = byReplacedSpan.get(spanKey({ ...range, original }));
    // The keys hold no page, so equal spans of two pages share one and the page is compared here.
    // A page unknown on either side doesn't rule a candidate out.
    const container = candidates?.find(
      (other) =>
        (page === undefined || (pageOf(other) ?? page) === page) && strictlyContains(ownRange(other), range),
    );
    if (container) return { kind: 'superseded', container };
    return { kind: marker === undefined ? 'none' : 'dangling' };
  };
}

export function classifyEntitySupersession<T extends IncomingEntity>(
  entity: IncomingEntity,
  list: readonly T[],
): Supersession<T> {
  return supersessionIn(list)(entity);
}

/** One whose replacement can't be found stays: nothing else masks its text. */
export function dropSupersededEntities<T extends IncomingEntity>(
  entities: T[],
  reference: readonly IncomingEntity[] = entities,
): { entities: T[]; hidden: number; dangling: number } {
  // Only `entities` are filtered; `reference` may be wider and just supplies the containers. If
  // nothing is hidden, the caller gets the same array back.
  const classify = supersessionIn(reference);
  const kinds = entities.map((entity) => classify(entity).kind);
  const kept = entities.filter((_entity, index) => kinds[index] !== 'superseded');
  const hidden = entities.length - kept.length;
  return {
    entities: hidden > 0 ? kept : entities,
    hidden,
    dangling: kinds.filter((kind) => kind === 'dangling').length,
  };
}

/**
 * The tightest container wins: for 10 to 12, the range 8 to 14 goes before 5 to 20. Between equal
 * lengths the first in the list stays.
 */
export function findContainingSameTypeEntity<T extends IncomingEntity>(
  entity: IncomingEntity,
  list: readonly T[],
): T | null {
  const range = offsetRange(entity);
  let tightest: T | null = null;
  let shortest = Number.POSITIVE_INFINITY;
  for (const other of list) {
    const outer =
      other.type === entity.type && other.pageNumber === entity.pageNumber ? offsetRange(other) : undefined;
    if (!outer || !strictlyContains(outer, range) || lengthOf(outer) >= shortest) continue;
    tightest = other;
    shortest = lengthOf(outer);
  }
  return tightest;
}

/** To claim the span isn't enough: the replacer must also hold it. */
export function findReplacingEntity<T extends IncomingEntity>(
  entity: IncomingEntity,
  list: readonly T[],
): T | null {
  const range = offsetRange(entity);
  const original = compactTextOf(entity);
  if (!range || !original || entity.pageNumber === undefined) return null;
  const key = spanKey({ ...range, original });
  // A replacer without offsets counts as 0 to 0, which can't hold a range that isn't empty.
  const replaces = (other: T) =>
    other.pageNumber === entity.pageNumber &&
    other.meta?.replacesSpans?.some((span) => spanKey(span) === key) &&
    spanContains(offsetRange(other) ?? { start: 0, end: 0 }, range);
  return list.find(replaces) ?? null;
}
