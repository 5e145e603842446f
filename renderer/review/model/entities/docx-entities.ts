// Takes the findings of a Word document into review, at first and whenever it is detected again.

import { generateMaskedText } from '#shared/entities/masked-text.ts';
import { isDecidedEntity } from '#shared/workspace/finding-origin.ts';
import type { IncomingEntity, ReviewEntity } from '../review-entity.ts';
import { docxOccurrenceKey, entityRegionOf, reviewEntityIdentityKey } from './entity-identity.ts';
import { splitBlankEdges } from './text/blank-text.ts';
import { docxRegionAt } from './text/docx-line-region.ts';

export const SELECTION_CONTEXT_LENGTH = 48;
const DEFAULT_SCORE = 0.8;

function cleanRange(raw: IncomingEntity, edges: ReturnType<typeof splitBlankEdges>): [number, number] {
  let start = raw.startOffset;
  let end = raw.endOffset;
  if (start === undefined || end === undefined) {
    start ??= raw.position?.start;
    end ??= raw.position?.end;
    if (start !== undefined) start += edges.leading;
    if (end !== undefined) end -= edges.trailing;
  }
  if (start === undefined || start < 0) return [-1, -1];
  return [start, end !== undefined && end > start ? end : start + edges.core.length];
}

function addSurroundings(entity: ReviewEntity, documentText: string): void {
  const { startOffset: start, endOffset: end, region } = entity;
  entity.selectionContextBefore ??= documentText.slice(Math.max(0, start - SELECTION_CONTEXT_LENGTH), start);
  entity.selectionContextAfter ??= documentText.slice(end, end + SELECTION_CONTEXT_LENGTH);
  if (region !== 'footnote' && region !== 'endnote') return;
  const note = docxRegionAt(documentText, start, entity.text);
  if (note.region === region && note.noteId !== undefined) Object.assign(entity.meta, note);
}

function toReviewEntity(raw: IncomingEntity, index: number, documentText: string): ReviewEntity {
  const edges = splitBlankEdges(raw.original || raw.text || '');
  const [start, end] = cleanRange(raw, edges);
  const type = raw.type || 'other';
  const region = entityRegionOf(raw);
  const entity: ReviewEntity = {
    ...raw,
    id: raw.id?.trim() ? raw.id : `entity-${index}`,
    type,
    original: edges.core,
    text: edges.core,
    startOffset: start,
    endOffset: end,
    score: raw.score ?? raw.confidence ?? DEFAULT_SCORE,
    masked: raw.masked || generateMaskedText(type, edges.core),
    deleted: raw.deleted === true,
    confirmed: raw.confirmed === true,
    region,
    meta: { ...raw.meta, region },
  };
  if (end > start) {
    entity.position = { start, end };
    if (documentText) addSurroundings(entity, documentText);
  }
  entity.meta.docxRecognitionOccurrenceKey ??= docxOccurrenceKey(entity);
  return entity;
}

/** A finding that the user deleted and then added again stands twice; the later decision holds. */
function standing(entity: ReviewEntity): number {
  if (!isDecidedEntity(entity)) return 0;
  return entity.deleted ? 1 : 2;
}

function distinctBy(entities: readonly ReviewEntity[], keyOf: (entity: ReviewEntity) => string) {
  const byKey = new Map<string, ReviewEntity>();
  for (const entity of entities) {
    const key = keyOf(entity);
    const earlier = byKey.get(key);
    if (!earlier || standing(entity) > standing(earlier)) byKey.set(key, entity);
  }
  return byKey;
}

export function normalizeDocxReviewEntities(
  list: readonly IncomingEntity[],
  documentText = '',
): ReviewEntity[] {
  const entities = list.map((raw, index) => toReviewEntity(raw, index, documentText));
  return [...distinctBy(entities, reviewEntityIdentityKey).values()];
}

/** The screens and the draft refer to the reviewed ids, so a newcomer gives way. */
function withUniqueIds(merged: Map<string, ReviewEntity>, known: Map<string, ReviewEntity>): ReviewEntity[] {
  const reviewedIds = new Set([...known.values()].map(({ id }) => id));
  const given = new Set<string>();
  return [...merged].map(([key, entity]) => {
    let { id } = entity;
    if (given.has(id) || (!known.has(key) && reviewedIds.has(id))) {
      const base = `docx-${entity.startOffset}-${entity.endOffset}-${entity.type}`;
      id = base;
      for (let count = 1; given.has(id) || reviewedIds.has(id); count++) id = `${base}-${count}`;
    }
    given.add(id);
    return id === entity.id ? entity : { ...entity, id };
  });
}

export function reconcileDocxReviewEntities(
  fresh: readonly ReviewEntity[],
  reviewed: readonly ReviewEntity[],
  preferFresh = false,
): ReviewEntity[] {
  const known = distinctBy(reviewed, docxOccurrenceKey);
  const decided = [...known].filter(([, entity]) => isDecidedEntity(entity));
  const movedKeys = new Set<string>();
  for (const [key, { meta }] of decided) {
    const recorded = meta.docxRecognitionOccurrenceKey;
    if (recorded && recorded !== key) movedKeys.add(recorded);
  }

  const merged = new Map(preferFresh ? [] : known);
  for (const entity of fresh) {
    const key = docxOccurrenceKey(entity);
    if (movedKeys.has(key) && !isDecidedEntity(entity)) continue;
    const earlier = known.get(key);
    if (!earlier) merged.set(key, entity);
    else merged.set(key, preferFresh && !isDecidedEntity(earlier) ? { ...entity, id: earlier.id } : earlier);
  }
  for (const [key, entity] of decided) merged.set(key, entity);
  return withUniqueIds(merged, known);
}
