// 【原告乔某】 says who somebody is, and that must be true in every document: where he is the defendant, a reader would take
// the one party for the other.

import { entityPseudonymKey, textOfKey } from '#renderer/review/model/entity-keys.ts';
import {
  isContractParty,
  isSideInCourt,
  roleInToken,
} from '#renderer/review/model/pseudonyms/parties/role-terms.ts';
import { roleToken } from '#renderer/review/model/pseudonyms/token-forms.ts';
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

/**
 * Whoever has another role in this document than his token says gets one without. The 甲方 of a contract has none in court,
 * so that a judgment names him, in whatever order the two have come.
 */
export function dropForeignRoles(
  project: ProjectPseudonyms,
  live: readonly IncomingEntity[],
  fullKeys: ReadonlyMap<string, string>,
  { documentText = '', materialRoute = 'general' }: DocumentContext,
): void {
  const ownerOf = (key: string) => canonicalKeyOf(project, fullKeys.get(key) ?? key);
  const roles = rolesOf(live, documentText, (key) => changeableRoleOf(project, ownerOf(key)) !== null);
  const outdated = new Set<string>();
  const newRoles = new Set<string>();
  for (const [key, own] of roles) {
    const owner = ownerOf(key);
    const role = changeableRoleOf(project, owner);
    if (!role || own.size === 0 || own.has(role)) continue;
    if (isContractParty(role) && [...own].some(isSideInCourt)) newRoles.add(owner);
    else if (!isSideInCourt(role) || ![...own].every(isContractParty)) outdated.add(owner);
  }
  giveNewTokens(project, outdated, [...outdated].map(entityOf), { materialRoute });
  const named = live.filter((entity) => newRoles.has(entityPseudonymKey(entity)));
  giveNewTokens(project, newRoles, named, { materialRoute, documentText });
}

/**
 * 【乙方某公司】 reads like a name for any of them where others are 【乙方某公司二】 and 【乙方某公司三】. Whoever was the only one
 * becomes the first.
 */
export function numberFirstParties(project: ProjectPseudonyms): void {
  const { batchState, tokenHolders, defaultMapping, openedTokens } = project;
  const { numberingOverride } = roleAliasSettingsOf(project.profile());
  const ownersOf = (token: string) => tokenHolders.keysOf(token).map((key) => canonicalKeyOf(project, key));
  for (const [label, last] of batchState.codeCounters) {
    const only = roleToken(label, 1, 1, 'cn');
    if (openedTokens.has(only)) continue;
    const owner = ownersOf(only).find((key) => defaultMapping.get(key) === only);
    if (last < 2 || owner === undefined || changeableRoleOf(project, owner) === null) continue;
    const numbering = numberingOverride ?? (typeOfKey(owner) === 'org_name' ? 'cn' : 'heavenly');
    const numbered = Array.from({ length: last }, (_, index) => roleToken(label, index + 1, last, numbering));
    const isOther = (token: string) => ownersOf(token).some((key) => key !== owner);
    const [first, ...others] = numbered;
    if (batchState.takenTokens.has(first) || !others.some(isOther)) continue;
    defaultMapping.set(owner, first);
    batchState.assignedTokens.set(owner, first);
    batchState.takenTokens.add(first);
    refreshTokens(project, owner);
  }
}

const entityOf = (key: string): IncomingEntity => ({ type: typeOfKey(key), text: textOfKey(key) });

function giveNewTokens(
  project: ProjectPseudonyms,
  keys: ReadonlySet<string>,
  entities: readonly IncomingEntity[],
  { documentText, materialRoute }: DocumentContext,
): void {
  if (keys.size === 0) return;
  const { assignedTokens } = project.batchState;
  for (const key of keys) assignedTokens.delete(key);
  const proposed = generatePseudonymTokens(entities, materialRoute, {
    settings: roleAliasSettingsOf(project.profile()),
    documentText,
    batchState: project.batchState,
  });
  for (const key of keys) {
    const token = proposed.get(key);
    if (token && isFreeFor(project, key, token)) {
      project.defaultMapping.set(key, token);
      refreshTokens(project, key);
    } else replaceDefaultToken(project, key);
  }
}
