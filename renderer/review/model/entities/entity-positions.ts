// Findings by their positions in a list. For callers outside the application.
import { pushToMultimap } from '#shared/group-by.ts';
import type { ReviewEntity } from '../review-entity.ts';
import { entityTypeTextKey } from './entity-index.ts';

/** Only `byId` also knows the deleted ones. */
export interface EntityIndex {
  activeIndices: number[];
  byId: Map<string, number[]>;
  byPage: Map<number, number[]>;
  /** By `entityTypeTextKey`. */
  byTypeText: Map<string, number[]>;
}

export interface EntityAccessors<T> {
  getId?(entity: T, index: number): string;
  getPage?(entity: T, index: number): number | undefined;
  getType?(entity: T, index: number): string;
  getText?(entity: T, index: number): string;
  isDeleted?(entity: T, index: number): boolean;
  normalizeText?(text: string): string;
}

export function indexEntitiesByPageAndText<T extends ReviewEntity>(
  entities: readonly T[],
  {
    getId = (entity) => entity.id,
    getPage = (entity) => entity.pageNumber ?? entity.meta.pageNumber,
    getType = (entity) => entity.type,
    getText = (entity) => entity.text || entity.original || '',
    isDeleted = (entity) => !!entity.deleted,
    normalizeText = (text) => text,
  }: EntityAccessors<T> = {},
): EntityIndex {
  const index: EntityIndex = { activeIndices: [], byId: new Map(), byPage: new Map(), byTypeText: new Map() };
  entities.forEach((entity, at) => {
    const id = getId(entity, at);
    if (id) pushToMultimap(index.byId, id, at);
    if (isDeleted(entity, at)) return;
    index.activeIndices.push(at);
    const page = getPage(entity, at) ?? 0;
    if (Number.isInteger(page) && page > 0) pushToMultimap(index.byPage, page, at);
    const key = entityTypeTextKey(getType(entity, at), normalizeText(getText(entity, at)));
    pushToMultimap(index.byTypeText, key, at);
  });
  return index;
}

/** The decision holds for these places, not for their text. */
export function markOccurrencesDeleted<T extends ReviewEntity>(
  list: readonly T[],
  positions: Iterable<number>,
): { entities: T[]; changedIndices: number[] } {
  const entities = [...list];
  const changedIndices: number[] = [];
  for (const at of positions) {
    const entity: T | undefined = entities[at];
    if (!entity || entity.deleted) continue;
    entities[at] = { ...entity, deleted: true, meta: { ...entity.meta, reviewDecisionScope: 'occurrence' } };
    changedIndices.push(at);
  }
  return { entities, changedIndices };
}
