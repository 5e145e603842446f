// 【原告乔某】 says who somebody is, and that must be true in every document: where he is the defendant, a reader would take
// the one party for the other.

import { textOfKey } from '#renderer/review/model/entity-keys.ts';
import { roleInToken } from '#renderer/review/model/pseudonyms/parties/role-terms.ts';
import { generatePseudonymTokens, rolesOf } from '#renderer/review/model/pseudonyms/token-generator.ts';
import type { IncomingEntity } from '#renderer/review/model/review-entity.ts';
import { roleAliasSettingsOf } from '#renderer/review/policy/export-policy.ts';
import type { DocumentContext } from './document-keys.ts';
import { canonicalKeyOf, type ProjectPseudonyms, typeOfKey } from './project-pseudonyms.ts';
import { isFreeFor, refreshTokens, replaceDefaultToken } from './tokens.ts';

/** What has left stays, and so does what the user or an earlier review has chosen. */
function changeableRoleOf(project: ProjectPseudonyms, canonicalKey: string): string | null {
  const { registry, mergeSnapshots, defaultMapping, reservedTokens } = project;
  const token = defaultMapping.get(canonicalKey);
  if (!token || registry.enabled || mergeSnapshots.has(canonicalKey) || reservedTokens.has(token))
    return null;
  return roleInToken(token);
}

/** Whoever has another role in this document than his token says gets one without. */
export function dropForeignRoles(
  project: ProjectPseudonyms,
  live: readonly IncomingEntity[],
  fullKeys: ReadonlyMap<string, string>,
  { documentText = '', materialRoute = 'general' }: DocumentContext,
): void {
  const ownerOf = (key: string) => canonicalKeyOf(project, fullKeys.get(key) ?? key);
  const roles = rolesOf(live, documentText, (key) => changeableRoleOf(project, ownerOf(key)) !== null);
  const outdated = new Set<string>();
  for (const [key, own] of roles) {
    const owner = ownerOf(key);
    const role = changeableRoleOf(project, owner);
    if (role && own.size > 0 && !own.has(role)) outdated.add(owner);
  }
  if (outdated.size === 0) return;

  const { assignedTokens } = project.batchState;
  for (const key of outdated) assignedTokens.delete(key);
  const withoutRoles = generatePseudonymTokens(
    [...outdated].map((key) => ({ type: typeOfKey(key), text: textOfKey(key) })),
    materialRoute,
    { settings: roleAliasSettingsOf(project.profile()), batchState: project.batchState },
  );
  for (const key of outdated) {
    const token = withoutRoles.get(key);
    if (token && isFreeFor(project, key, token)) {
      project.defaultMapping.set(key, token);
      refreshTokens(project, key);
    } else replaceDefaultToken(project, key);
  }
}
