// Findings by category, and inside a category by identical text.
import { ENTITY_TYPE_IDS, type EntityType, normalizeEntityType } from '#shared/entities/entity-type.ts';
import { markSuffixOf } from '#shared/entities/only-label.ts';
import type { PIIMatchMeta } from '#shared/entities/pii-match.ts';
import { groupBy } from '#shared/group-by.ts';

/** 13800138000, 62345678, 01062345678. */
const PHONE_DIGITS = /^(?:1\d{10}|[1-9]\d{6,7}|0\d{9,11})$/;

export interface BulkCleanerEntity {
  id: string;
  type: string;
  text?: string;
  original?: string;
  meta?: PIIMatchMeta;
}

export interface TextGroup {
  groupId: string;
  category: EntityType;
  text: string;
  memberIds: string[];
}

function bulkCleanerCategoryOf(type: string, text: string): EntityType {
  const folded = normalizeEntityType(type.toLowerCase());
  return folded === 'other' && PHONE_DIGITS.test(text.replace(/\D/g, '')) ? 'phone' : folded;
}

export function bulkCleanerGroups(entities: readonly BulkCleanerEntity[]): Map<string, TextGroup> {
  const groups = new Map<string, TextGroup>();
  for (const entity of entities) {
    const text = (entity.text || entity.original || '').trim();
    if (!text) continue;
    const category = bulkCleanerCategoryOf(entity.type, text);
    const groupId = `${category}::${text}${markSuffixOf(entity)}`;
    const group = groups.get(groupId) ?? { groupId, category, text, memberIds: [] };
    groups.set(groupId, group);
    if (entity.id) group.memberIds.push(entity.id);
  }
  return groups;
}

/** The categories that have texts, the fullest first. */
export function listedCategories(
  groups: Iterable<TextGroup>,
): { category: EntityType; groups: TextGroup[] }[] {
  const byCategory = groupBy(groups, ({ category }) => category);
  return ENTITY_TYPE_IDS.map((category) => ({ category, groups: byCategory.get(category) ?? [] }))
    .filter((listed) => listed.groups.length > 0)
    .sort((a, b) => b.groups.length - a.groups.length);
}
