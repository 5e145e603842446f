import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';

/** A person's name at `start`, unless `more` says otherwise. */
export function entityAt(
  id: string,
  text: string,
  start: number,
  more: Partial<ReviewEntity> = {},
): ReviewEntity {
  return { id, type: 'name_cn', text, startOffset: start, endOffset: start + text.length, meta: {}, ...more };
}

export const idsOf = (entities: readonly { id?: string }[]) => entities.map(({ id }) => id);
