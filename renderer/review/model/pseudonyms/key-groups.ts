import { entityTypeRecord } from '#shared/entities/entity-type.ts';
import { groupBy } from '#shared/group-by.ts';
import { isRejectedEntity } from '#shared/workspace/finding-origin.ts';
import { entityPseudonymKey } from '../entity-keys.ts';
import type { IncomingEntity } from '../review-entity.ts';

/** The findings that share one entry. */
export interface KeyGroup {
  key: string;
  first: IncomingEntity;
  count: number;
  /** The keys of the short names among them. */
  aliases: string[];
}

/** A face or a code stands for no text that a reader could follow: it is only painted over. */
export function isWordless(type: string): boolean {
  return entityTypeRecord(type).pseudonym === null;
}

export function takesPseudonym(entity: IncomingEntity): boolean {
  return !entity.deleted && !isRejectedEntity(entity) && !isWordless(entity.type);
}

/** In the order of first appearance. Findings without a text have no group. */
export function groupByEntryKey(
  entities: readonly IncomingEntity[],
  entryKeyOf: (ownKey: string) => string,
): KeyGroup[] {
  const byOwnKey = groupBy(entities, entityPseudonymKey);
  byOwnKey.delete('');
  return [...groupBy(byOwnKey, ([ownKey]) => entryKeyOf(ownKey))].map(([key, members]) => ({
    key,
    first: members[0][1][0],
    count: members.reduce((sum, [, findings]) => sum + findings.length, 0),
    aliases: members.map(([ownKey]) => ownKey).filter((ownKey) => ownKey !== key),
  }));
}
