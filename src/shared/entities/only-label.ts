import { isTextType, normalizeEntityType } from './entity-type.ts';
import type { PIIMatchMeta } from './pii-match.ts';

/** What was drawn, or found in a picture as a mark, has a label ("印章" for one), which is no text of the document. */
export function hasOnlyLabel({
  type,
  meta,
}: {
  type: string;
  meta?: PIIMatchMeta | { manualRegionOnly?: unknown };
}): boolean {
  return meta?.manualRegionOnly === true || !isTextType(normalizeEntityType(type));
}
