// When two findings are the same text, the same occurrence, or the same record.

import { normalizeEntityType } from '#shared/entities/entity-type.ts';
import { normalizeEntityIdentityText } from '#shared/entities/identity-text.ts';
import { markSuffixOf } from '#shared/entities/only-label.ts';
import { withoutSpace } from '#shared/without-space.ts';
import type { IncomingEntity, ReviewEntity } from '../review-entity.ts';
import { foldPunctuation } from './text/blank-text.ts';

const groupKeys = new WeakMap<object, string>();

export function normalizeEntityFocusText(text: string): string {
  return foldPunctuation(withoutSpace(text));
}

export function textGroupKey(type: string, text: string): string {
  return `${normalizeEntityType(type)}|${normalizeEntityFocusText(text)}`;
}

/** Equal for all occurrences of one text under one type. Remembered, since every change of a list asks again. */
export function entityGroupKey(entity: Pick<ReviewEntity, 'id' | 'type' | 'text' | 'meta'>): string {
  let key = groupKeys.get(entity);
  if (key === undefined) {
    key = textGroupKey(entity.type, entity.text) + markSuffixOf(entity);
    groupKeys.set(entity, key);
  }
  return key;
}

export function entityRegionOf(entity: IncomingEntity): string {
  return entity.region || entity.meta?.region || 'body';
}

export function isPictureEntity({ region, meta }: ReviewEntity): boolean {
  return region === 'image_ocr' || meta.region === 'image_ocr' || !!meta.imageBbox;
}

export function reviewEntityIdentityKey(entity: IncomingEntity): string {
  const group = textGroupKey(entity.type, entity.text || entity.original || '');
  const key = `${group}|${entity.startOffset ?? -1}|${entity.endOffset ?? -1}|${entityRegionOf(entity)}`;
  // Boxes on pictures may share their offsets, or have none; each of them hides something else.
  const box = entity.meta?.imageBbox;
  return box ? `${key}|${entity.meta?.imagePath ?? ''}|${JSON.stringify(box)}` : key;
}

export function docxOccurrenceKey(entity: IncomingEntity): string {
  return JSON.stringify([
    normalizeEntityType(entity.type),
    foldPunctuation(normalizeEntityIdentityText(entity.text || entity.original)),
    entity.startOffset ?? entity.position?.start ?? null,
    entity.endOffset ?? entity.position?.end ?? null,
    entityRegionOf(entity),
    entity.meta?.imagePath ?? '',
    entity.meta?.imageBbox ?? null,
  ]);
}
