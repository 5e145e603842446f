// What the user decides about tokens: for the whole project, or for some documents.

import { textOfKey } from '#renderer/review/model/entity-keys.ts';
import type { PseudonymEntry } from '#renderer/review/model/pseudonyms/pseudonym-entry.ts';
import type { PseudonymStyle } from '#shared/workspace/drafts.ts';
import { mergeKeys } from './groups.ts';
import {
  addConsumers,
  canonicalKeyOf,
  dropOverrides,
  fileOccurrencesOf,
  type ProjectPseudonyms,
  setOverride,
  subjectKeyIn,
  subjectOf,
  typeOfKey,
} from './project-pseudonyms.ts';
import { claimToken, nextTypeToken, refreshTokens, removeConsumer } from './tokens.ts';

export interface TokenConflict {
  key: string;
  normalized: string;
  token: string;
  fileNames: string[];
}

/** The choice is made. An empty list also overrules what a draft still offers. */
function closeLegacyChoices(project: ProjectPseudonyms, subjectKey: string): void {
  project.subjects.set(subjectKey, { ...subjectOf(project, subjectKey), legacyChoices: [] });
}

function setTokenEverywhere(project: ProjectPseudonyms, canonicalKey: string, token: string): void {
  project.customMapping.set(canonicalKey, token);
  const documentIds = fileOccurrencesOf(project, canonicalKey).map(({ fileId }) => fileId);
  addConsumers(project, canonicalKey, documentIds);
  refreshTokens(project, canonicalKey);
  claimToken(project, canonicalKey, token);
}

export function updateToken(project: ProjectPseudonyms, key: string, token: string): void {
  const canonicalKey = canonicalKeyOf(project, key);
  closeLegacyChoices(project, canonicalKey);
  dropOverrides(project, canonicalKey);
  if (token.trim()) setTokenEverywhere(project, canonicalKey, token);
  else resetToken(project, key);
}

export function resetToken(project: ProjectPseudonyms, key: string): void {
  const canonicalKey = canonicalKeyOf(project, key);
  dropOverrides(project, canonicalKey);
  project.customMapping.delete(canonicalKey);
  refreshTokens(project, canonicalKey);
}

/** Older records did not tell the user's tokens from automatic ones. */
export function adoptLegacyToken(project: ProjectPseudonyms, key: string, token: string): void {
  if (!token.trim()) return;
  const canonicalKey = canonicalKeyOf(project, key);
  const current = project.defaultMapping.get(canonicalKey);
  if (!current || current === token)
    project.defaultMapping.set(canonicalKey, nextTypeToken(project, typeOfKey(canonicalKey)));
  setTokenEverywhere(project, canonicalKey, token);
}

/** Takes over what the user chose while every document had its own numbers: the tokens, and who shares one. */
export function seedTokens(project: ProjectPseudonyms, entries: readonly PseudonymEntry[]): void {
  const { sharedMapping, customMapping, tokenHolders } = project;
  const seeded = new Set<string>();
  for (const entry of entries) {
    const token = entry.currentValue.trim();
    const key = canonicalKeyOf(project, entry.key.trim());
    if (!token || token === entry.autoValue.trim() || seeded.has(key) || !sharedMapping.has(key)) continue;
    const shared = canonicalKeyOf(project, entry.canonicalKey ?? key);
    const partner = sharedMapping.has(shared) ? shared : key;
    // In another document the user may have given the token to somebody else.
    const isTaken = tokenHolders
      .keysOf(token)
      .some((holder) => holder !== partner && customMapping.get(holder)?.trim() === token);
    if (isTaken) continue;
    const chosen = (seeded.has(partner) && customMapping.get(partner)) || token;
    mergeKeys(project, [partner, key], chosen);
    updateToken(project, partner, chosen);
    seeded.add(key).add(partner);
  }
}

/** Whoever else shows the token somewhere. */
export function findTokenConflict(
  project: ProjectPseudonyms,
  key: string,
  written: string,
): TokenConflict | null {
  const token = written.trim();
  const own = canonicalKeyOf(project, key);
  for (const holder of project.tokenHolders.keysOf(token)) {
    const other = canonicalKeyOf(project, holder);
    if (other === own) continue;
    const shown = [project.sharedMapping.get(other), ...(project.fileOverrides.get(other)?.values() ?? [])];
    const files = fileOccurrencesOf(project, other);
    if (files.length === 0 || !shown.some((each) => each?.trim() === token)) continue;
    return {
      key: other,
      normalized: textOfKey(other),
      token,
      fileNames: files.map(({ fileName }) => fileName),
    };
  }
  return null;
}

export function setTokenForFile(
  project: ProjectPseudonyms,
  key: string,
  documentId: string,
  token: string,
): void {
  if (!token.trim()) return;
  const canonicalKey = canonicalKeyOf(project, key);
  setOverride(project, canonicalKey, documentId, token);
  closeLegacyChoices(project, subjectKeyIn(project, canonicalKey, documentId));
  addConsumers(project, canonicalKey, [documentId]);
  refreshTokens(project, canonicalKey);
  claimToken(project, canonicalKey, token);
}

export function splitDocuments(
  project: ProjectPseudonyms,
  key: string,
  documentIds: readonly string[],
): void {
  const canonicalKey = canonicalKeyOf(project, key);
  for (const documentId of documentIds) {
    setOverride(project, canonicalKey, documentId, nextTypeToken(project, typeOfKey(canonicalKey)));
  }
  addConsumers(project, canonicalKey, documentIds);
  refreshTokens(project, canonicalKey);
}

function documentsWith({ fileOverrides }: ProjectPseudonyms, canonicalKey: string, token: string): string[] {
  const overrides = [...(fileOverrides.get(canonicalKey) ?? [])];
  return overrides.filter(([, held]) => held === token).map(([documentId]) => documentId);
}

/** The documents use the entity's token again, whether the user or the project chose it. */
export function mergeBack(project: ProjectPseudonyms, key: string, token: string): void {
  const canonicalKey = canonicalKeyOf(project, key);
  const returning = documentsWith(project, canonicalKey, token);
  for (const documentId of returning) {
    dropOverrides(project, canonicalKey, documentId);
    removeConsumer(project, canonicalKey, documentId);
  }
  if (project.customMapping.has(canonicalKey)) addConsumers(project, canonicalKey, returning);
}

export function updateSplitToken(
  project: ProjectPseudonyms,
  key: string,
  oldToken: string,
  newToken: string,
): void {
  for (const documentId of documentsWith(project, canonicalKeyOf(project, key), oldToken))
    setTokenForFile(project, key, documentId, newToken);
}

/** Answers whether anything changed. */
export function setDocumentStyle(
  project: ProjectPseudonyms,
  documentId: string,
  style: PseudonymStyle,
  selectedKeys: readonly string[] = [],
): boolean {
  const selected = new Set(selectedKeys.map((key) => canonicalKeyOf(project, key)));
  const counts = project.fileRegistrations.get(documentId)?.counts ?? new Map<string, number>();
  let changed = false;
  for (const key of new Set([...counts.keys()].map((each) => canonicalKeyOf(project, each)))) {
    if (style === 'custom' || (style === 'selective' && selected.has(key))) {
      if (project.customConsumers.get(key)?.has(documentId)) continue;
      addConsumers(project, key, [documentId]);
      refreshTokens(project, key);
      changed = true;
    } else {
      if (style === 'default' && dropOverrides(project, key, documentId)) changed = true;
      if (removeConsumer(project, key, documentId)) changed = true;
    }
  }
  return changed;
}
