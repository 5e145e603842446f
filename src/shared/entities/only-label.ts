import { ENTITY_TYPE_OPTIONS, normalizeEntityType } from './entity-type.ts';

const TEXT_TYPES = new Set<string>(ENTITY_TYPE_OPTIONS.map(({ value }) => value));

/** What was drawn, or found in a picture as a mark, has a label ("印章" for one), which is no text of the document. */
export function hasOnlyLabel({
  type,
  meta,
}: {
  type: string;
  meta?: { manualRegionOnly?: unknown };
}): boolean {
  return meta?.manualRegionOnly === true || !TEXT_TYPES.has(normalizeEntityType(type));
}
