// What the findings of one document stand for.

import { entityPseudonymKey } from '#renderer/review/model/entity-keys.ts';
import { buildOrgAliasResolver } from '#renderer/review/model/pseudonyms/org-short-names.ts';
import { sharedKeysOf } from '#renderer/review/model/pseudonyms/shared-keys.ts';
import { isPlainCodeTokenOrEmpty } from '#renderer/review/model/pseudonyms/token-forms.ts';
import { generatePseudonymTokens } from '#renderer/review/model/pseudonyms/token-generator.ts';
import type { IncomingEntity } from '#renderer/review/model/review-entity.ts';
import { roleAliasSettingsOf } from '#renderer/review/policy/export-policy.ts';
import type { IssuedPseudonyms } from '#shared/workspace/pseudonyms.ts';
import { isMergedByUser, type ProjectPseudonyms } from './project-pseudonyms.ts';
import { isFreeFor, refreshTokens } from './tokens.ts';

export interface DocumentContext {
  materialRoute?: string;
  documentText?: string;
  /** Those that the document held before anybody masked it here. */
  tokensInText?(): Iterable<string>;
  issued?: IssuedPseudonyms;
}

export function inTextOrder(entities: readonly IncomingEntity[]): IncomingEntity[] {
  return entities.toSorted((a, b) => (a.startOffset ?? 0) - (b.startOffset ?? 0));
}

/** Not when the user has decided whom the key stands for. */
export function followsText(project: ProjectPseudonyms, key: string): boolean {
  return !project.detachedMergedKeys.has(key) && !isMergedByUser(project, key);
}

/** The keys of short names and the like, each with the key whose entry it shares. */
export function documentFullKeys(
  project: ProjectPseudonyms,
  live: readonly IncomingEntity[],
  { documentText = '' }: DocumentContext,
): Map<string, string> {
  const { registry } = project;
  const defined = sharedKeysOf(inTextOrder(live), buildOrgAliasResolver(documentText));
  const fullKeys = new Map<string, string>();
  for (const key of new Set(live.map(entityPseudonymKey))) {
    const inherited = registry.canonicalKey(key);
    const fullKey = inherited === key ? registry.canonicalKey(defined.get(key) ?? key) : inherited;
    if ((fullKey !== key || defined.get(key) === key) && followsText(project, key))
      fullKeys.set(key, fullKey);
  }
  return fullKeys;
}

/** Readable tokens for names and organisations. One that comes late only replaces a plain number. */
export function proposeTokens(
  project: ProjectPseudonyms,
  entities: readonly IncomingEntity[],
  { materialRoute, documentText }: DocumentContext,
): void {
  const { registry, defaultMapping, mergedInto, batchState } = project;
  const proposed = generatePseudonymTokens(entities, materialRoute || 'general', {
    settings: roleAliasSettingsOf(project.profile()),
    documentText,
    batchState,
  });
  for (const [key, token] of proposed) {
    const current = defaultMapping.get(key);
    if (!current || current === token || !isPlainCodeTokenOrEmpty(current)) continue;
    if (project.reservedTokens.has(current)) continue;
    if (registry.enabled || mergedInto.has(key) || !followsText(project, key)) continue;
    if (!isFreeFor(project, key, token)) continue;
    defaultMapping.set(key, token);
    refreshTokens(project, key);
  }
}
