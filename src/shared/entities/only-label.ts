import { isTextType, normalizeEntityType } from './entity-type.ts';
import type { PIIMatchMeta } from './pii-match.ts';

interface Mark {
  id?: string;
  type: string;
  meta?: PIIMatchMeta | { manualRegionOnly?: unknown };
}

/**
 * What was drawn, or found in a picture as a mark, has a label ("印章" for one), which is no text of the document. So has
 * a picture of a workbook.
 */
export function hasOnlyLabel({ type, meta }: Mark): boolean {
  return meta?.manualRegionOnly === true || type === 'image' || !isTextType(normalizeEntityType(type));
}

/** Behind the key of a finding: two marks are two things, whatever they are called. */
export function markSuffixOf(finding: Mark): string {
  return finding.id && hasOnlyLabel(finding) ? `::mark::${finding.id}` : '';
}
