// A PDF's findings arrive first with placeholder boxes, then page by page with the real ones.

import type { IncomingEntity } from '#renderer/review/model/review-entity.ts';
import { normalizePageNumberList } from '#shared/geometry/mask-geometry.ts';
import { groupBy } from '#shared/group-by.ts';
import { isOneOf } from '#shared/unknown-values.ts';
import { dropSupersededEntities, findContainingSameTypeEntity, findReplacingEntity } from './supersession.ts';

const PLACEHOLDER_SOURCES = ['default', 'block-proportional'];
const REFINED_SOURCES = ['line-refined', 'block'];

export interface PlacementMerge<T> {
  /** The current list, with each placeholder replaced where it stood. */
  entities: T[];
  /** Incoming findings to append. */
  extras: T[];
  /**
   * Incoming findings that took a placeholder's place, whether by equal text or as its replacer.
   * Released placeholders aren't counted here.
   */
  replaced: number;
  /** Placeholders that got no real box and keep the one they have. */
  released: number;
  /**
   * Placeholders whose span an incoming finding claims to replace. Their replacer is counted in
   * `replaced` as well, or they are in `absorbed`.
   */
  superseded: number;
  absorbed: number;
  supersededHidden: number;
}

export function isBboxPendingLocate(entity: IncomingEntity): boolean {
  return entity.meta?.bboxPendingLocate === true;
}

export function clearBboxPendingLocate<T extends IncomingEntity>(entity: T): T {
  // The key is left out, not set to false, and the copy has a `meta` even where the finding had
  // none.
  const { bboxPendingLocate: _pending, ...meta } = entity.meta ?? {};
  return { ...entity, meta };
}

export function markBboxPendingLocate<T extends IncomingEntity>(entity: T): T {
  // Any other source gives back the same object, unmarked, so it counts as located from the start.
  if (!isOneOf(entity.meta?.bboxSource, PLACEHOLDER_SOURCES)) return entity;
  return { ...entity, meta: { ...entity.meta, bboxPendingLocate: true } };
}

/** The pages whose real boxes a page event brings. */
export function refinedBboxPages(event: {
  pageNumber?: number;
  matches: readonly IncomingEntity[];
}): Set<number> {
  const refined = event.matches.filter(({ meta }) => isOneOf(meta?.bboxSource, REFINED_SOURCES));
  const pages = refined.length > 0 ? [...refined, event].map(({ pageNumber }) => pageNumber) : [];
  return new Set(normalizePageNumberList(pages));
}

export function formatTextFirstPassProgress(processed: number, total: number): string {
  // `|| 0` catches NaN, and the total never falls below the pages done: 7 of 5 is shown as 7 / 7.
  const done = Math.max(0, Math.floor(processed) || 0);
  return `文字初检已处理 ${done} / ${Math.max(done, Math.floor(total) || 0)} 页，后续仍需检查表格与图片`;
}

/**
 * Leaves out the boxes, since a placeholder and its real finding differ in just these.
 */
export function pdfEntityTextKey(entity: IncomingEntity): string {
  return `${entity.type}|${entity.pageNumber ?? -1}|${entity.original || entity.text || ''}`;
}

/**
 * Sorted, so the order of the boxes doesn't matter. A box that stands in two of the fields is
 * listed twice.
 */
export function entityBoxSignature({ meta, bbox, bboxes }: IncomingEntity): string {
  return [meta?.bboxes ?? [], bboxes ?? [], meta?.bbox ?? [], bbox ?? []]
    .flat()
    .map(({ x, y, width, height }) => `${x},${y},${width},${height}`)
    .sort()
    .join(';');
}

/**
 * The real finding moves in under the placeholder's id and without the pending mark, so a later
 * event won't treat it as waiting.
 */
function inPlaceOf<T extends IncomingEntity>(placeholder: T, refined: T, isSuperseding = false): T {
  const placed = { ...clearBboxPendingLocate(refined), id: placeholder.id ?? refined.id };
  return isSuperseding ? { ...placed, meta: { ...placed.meta, streamPlacementSuperseded: true } } : placed;
}

/**
 * Settles the placeholders of the refined pages in two passes: first by equal type, page and text,
 * then by a finding that replaces or contains them. Placeholders on other pages go on waiting.
 */
export function filterSupersededEntities<T extends IncomingEntity>(
  current: T[],
  refined: T[],
  refinedPages: ReadonlySet<number>,
): PlacementMerge<T> {
  // Judged against the current list too, so a short finding whose longer replacement came earlier
  // is dropped before it can take a place.
  const incoming = dropSupersededEntities(refined, [...refined, ...current]).entities;
  const onPages = current.filter(({ pageNumber }) => refinedPages.has(pageNumber ?? -1));
  const pending = onPages.filter(isBboxPendingLocate);
  const placeOf = (entity: T) => `${pdfEntityTextKey(entity)}|${entityBoxSignature(entity)}`;
  // What is already located, by text and boxes. It keeps a finding that arrives again from being
  // appended a second time.
  const located = new Set(onPages.filter((entity) => !isBboxPendingLocate(entity)).map(placeOf));

  /** null: the placeholder goes, since another one already became the finding that holds it. */
  const replacements = new Map<T, T | null>();
  const placed = new Set<T>();
  const waiting = groupBy(pending, pdfEntityTextKey);
  for (const entity of incoming) {
    // `shift` uses the placeholder up, so equal texts on one page pair off one to one.
    const placeholder = waiting.get(pdfEntityTextKey(entity))?.shift();
    if (!placeholder) continue;
    replacements.set(placeholder, inPlaceOf(placeholder, entity));
    placed.add(entity);
  }

  const counts = { released: 0, superseded: 0, absorbed: 0 };
  for (const placeholder of pending.filter((entity) => !replacements.has(entity))) {
    const superseding = findReplacingEntity(placeholder, incoming);
    // A claim to replace the span goes before mere containment.
    const replacer = superseding ?? findContainingSameTypeEntity(placeholder, incoming);
    if (superseding) counts.superseded++;
    if (!replacer) {
      replacements.set(placeholder, clearBboxPendingLocate(placeholder));
      counts.released++;
    } else if (placed.has(replacer)) {
      // When one long finding holds two short placeholders, the first becomes that finding and the
      // second goes: `replaced` is 1 and `absorbed` is 1.
      replacements.set(placeholder, null);
      counts.absorbed++;
    } else {
      replacements.set(placeholder, inPlaceOf(placeholder, replacer, !!superseding));
      placed.add(replacer);
    }
  }

  const merged =
    replacements.size === 0
      ? current
      : current.flatMap((entity) => (replacements.has(entity) ? (replacements.get(entity) ?? []) : [entity]));
  // Waiting placeholders aren't judged yet, but they still serve as reference for the others.
  const settled = dropSupersededEntities(
    merged.filter((entity) => !isBboxPendingLocate(entity)),
    [...incoming, ...merged],
  );
  const survivors = new Set(settled.entities);
  return {
    entities: settled.hidden
      ? merged.filter((entity) => survivors.has(entity) || isBboxPendingLocate(entity))
      : merged,
    extras: incoming.filter((entity) => !placed.has(entity) && !located.has(placeOf(entity))),
    replaced: placed.size,
    ...counts,
    supersededHidden: settled.hidden,
  };
}
