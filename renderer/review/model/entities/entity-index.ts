// Tools over a whole entity list. Each is one pass, since it runs after every change of the list.

import { FNV_BASIS, fnvMixText } from '#shared/fnv-hash.ts';
import type { IncomingEntity, ReviewEntity } from '../review-entity.ts';

const WHOLE_TEXT_LIMIT = 48;

/** Positions in the list. Only `byId` also knows the deleted entities. */
export interface EntityIndex {
  activeIndices: number[];
  byId: Map<string, number[]>;
  byPage: Map<number, number[]>;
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

export function pushToMultimap<K, V>(map: Map<K, V[]>, key: K, value: V): void {
  const values = map.get(key);
  if (values) values.push(value);
  else map.set(key, [value]);
}

export function entityTypeTextKey(type: string, text: string): string {
  return `${type.length}:${type}|${text.length}:${text}`;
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

export function entityTextHashKey(entity: IncomingEntity): string {
  if (entity.meta?.textHash) return entity.meta.textHash;
  const text = entity.text || entity.original || '';
  const half = WHOLE_TEXT_LIMIT / 2;
  return text.length <= WHOLE_TEXT_LIMIT
    ? text
    : `${text.length}:${text.slice(0, half)}:${text.slice(-half)}`;
}

function signedValues(entity: IncomingEntity) {
  const { meta = {} } = entity;
  return [
    entity.id,
    entity.type,
    entityTextHashKey(entity),
    entity.startOffset ?? entity.position?.start,
    entity.endOffset ?? entity.position?.end,
    meta.markdownSourceStart,
    meta.markdownSourceEnd,
    meta.markdownScanStart,
    meta.markdownScanEnd,
    entity.region ?? meta.region,
    meta.markdownSourceExact,
    entity.deleted === true,
    entity.reviewState?.status ?? meta.reviewState?.status,
  ];
}

/** Changes whenever anything that matters for the review changes. */
export function reviewEntitiesSignature(fileName: string, entities: readonly IncomingEntity[]): string {
  let hash = fnvMixText(fnvMixText(FNV_BASIS, fileName), entities.length);
  for (const entity of entities) {
    for (const value of signedValues(entity)) hash = fnvMixText(hash, value);
  }
  return `${fileName}|${entities.length}|${hash.toString(16).padStart(8, '0')}`;
}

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
