// Texts that are written differently and mean the same: each such key shares the entry, and so the token, of another.
import { normalizeEntityType } from '#shared/entities/entity-type.ts';
import { entityPseudonymKey } from '../entity-keys.ts';
import type { IncomingEntity } from '../review-entity.ts';
import { fullNameKeysOf, type OrgAliasResolver } from './org-short-names.ts';

/** 138-0013-8000, (010)62345678 */
const NUMBER_SEPARATORS = /[-()\u2010-\u2015\u2212]/g;

/** Only where the document has the bare number too: a key with hyphens may have had its own token for long. */
function bareNumberKeysOf(entities: readonly IncomingEntity[]): [string, string][] {
  const phones = entities.filter(({ type }) => normalizeEntityType(type) === 'phone');
  const keys = new Set(phones.map(entityPseudonymKey));
  return [...keys].flatMap((key): [string, string][] => {
    const bareKey = key.replace(NUMBER_SEPARATORS, '');
    return bareKey !== key && keys.has(bareKey) ? [[key, bareKey]] : [];
  });
}

/** The keys without an entry of their own, each with the key whose entry they share. */
export function sharedKeysOf(
  entities: readonly IncomingEntity[],
  definedIn: OrgAliasResolver,
): Map<string, string> {
  return new Map([...fullNameKeysOf(entities, definedIn), ...bareNumberKeysOf(entities)]);
}
