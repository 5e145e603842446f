// Tools over a whole entity list. Each is one pass, since it runs after every change of the list.

import { FNV_BASIS, fnvMixText } from '#shared/fnv-hash.ts';
import type { IncomingEntity } from '../review-entity.ts';

const WHOLE_TEXT_LIMIT = 48;

export function entityTypeTextKey(type: string, text: string): string {
  return `${type.length}:${type}|${text.length}:${text}`;
}

function entityTextHashKey(entity: IncomingEntity): string {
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
