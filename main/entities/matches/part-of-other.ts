import { entityTypeRecord, normalizeEntityType } from '#shared/entities/entity-type.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { contains } from './match-list.ts';

const NO_IDENTIFIERS: ReadonlySet<string> = new Set(['contract_amount', 'other']);

export function isIdentifier(type: string): boolean {
  return entityTypeRecord(type).kind !== 'words' && !NO_IDENTIFIERS.has(normalizeEntityType(type));
}

type Placed = Pick<PIIMatch, 'type' | 'position'>;

/**
 * A person in the name of a shop, a company in an address: both findings stay, since only the types that the user
 * chooses tell which of them hides the place.
 */
export function isPartOfOther(part: Placed, whole: Placed): boolean {
  const isLonger = whole.position.end - whole.position.start > part.position.end - part.position.start;
  if (!isLonger || !contains(whole.position, part.position)) return false;
  if (whole.type === 'org_name') return part.type === 'name_cn' || isIdentifier(part.type);
  return whole.type === 'address' && part.type !== 'address';
}
