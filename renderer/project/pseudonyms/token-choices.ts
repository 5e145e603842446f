// What the user decides about tokens: for the whole project, or for some documents.

import { normalizeEntityKey, textOfKey } from '#renderer/review/model/entity-keys.ts';
import type { PseudonymEntry } from '#renderer/review/model/pseudonyms/pseudonym-entry.ts';
import type { PseudonymStyle } from '#shared/workspace/drafts.ts';
import type { IssuedPseudonyms } from '#shared/workspace/pseudonyms.ts';
import { mergeKeys } from './groups.ts';
import {
  addConsumers,
  canonicalKeyOf,
  dropOverrides,
  fileOccurrencesOf,
  isAmountFigure,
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

/** Documents with a token of their own keep it. */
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

/** A document that had numbers of its own until now. */
export interface SeedDocument {
  documentId: string;
  entries: readonly PseudonymEntry[];
  issued?: IssuedPseudonyms;
}

/** What a document had to give up, since the token stands for somebody else in another. */
export interface ReplacedToken {
  documentId: string;
  key: string;
  token: string;
}

/**
 * Takes over what was chosen or has left while every document had its own numbers: the tokens, and who shares one. The
 * first document that names an entity speaks for all; where another differs, it keeps its own.
 */
export function seedTokens(project: ProjectPseudonyms, documents: readonly SeedDocument[]): ReplacedToken[] {
  const { sharedMapping } = project;
  const owners = new Map<string, string>();
  const chosen = new Map<string, string>();
  /** A short name gives its token up together with the full name. */
  const replaced = new Map<string, ReplacedToken>();

  function seed(documentId: string, entry: PseudonymEntry, left: ReadonlySet<string>): void {
    const token = entry.currentValue.trim();
    // Spreadsheets keep finer types in their keys than the project.
    const ownKey = normalizeEntityKey(entry.key);
    const key = canonicalKeyOf(project, ownKey);
    const isChosen = entry.locked || token !== entry.autoValue.trim() || left.has(ownKey + token);
    if (!token || !isChosen || !sharedMapping.has(key) || isAmountFigure(key, token)) return;
    const shared = canonicalKeyOf(project, normalizeEntityKey(entry.canonicalKey ?? key));
    const partner = sharedMapping.has(shared) ? shared : key;
    const isListed = fileOccurrencesOf(project, key).some(({ fileId }) => fileId === documentId);
    const owner = owners.get(token);
    if (owner && canonicalKeyOf(project, owner) !== partner) {
      if (isListed) replaced.set([documentId, key, token].join('\n'), { documentId, key, token });
      return;
    }
    owners.set(token, partner);
    const earlier = chosen.get(partner);
    if (partner !== key) mergeKeys(project, [partner, key], earlier ?? token);
    if (!earlier || partner !== key) setTokenEverywhere(project, partner, earlier ?? token);
    if (earlier && earlier !== token && isListed) setTokenForFile(project, partner, documentId, token);
    chosen.set(partner, earlier ?? token);
  }

  for (const { documentId, entries, issued = [] } of documents) {
    const left = new Set(issued.map(([key, token]) => key + token));
    for (const entry of entries) seed(documentId, entry, left);
  }
  for (const { documentId, issued = [] } of documents) keepIssuedApart(project, documentId, issued);
  return [...replaced.values()];
}

/** In a document whose file has left with a token for somebody else, its present owner gets another. */
export function keepIssuedApart(
  project: ProjectPseudonyms,
  documentId: string,
  issued: IssuedPseudonyms,
): void {
  // Its short names stand for whom it says, even when they may mean somebody else elsewhere.
  const fullKeys = project.fileRegistrations.get(documentId)?.fullKeys;
  for (const [key, token] of issued) {
    const owner = canonicalKeyOf(project, fullKeys?.get(key) ?? key);
    const holders = project.tokenHolders.keysOf(token).map((each) => canonicalKeyOf(project, each));
    for (const holder of new Set(holders)) {
      if (holder === owner) continue;
      const isListed = fileOccurrencesOf(project, holder).some(({ fileId }) => fileId === documentId);
      const shown = project.fileOverrides.get(holder)?.get(documentId) ?? project.sharedMapping.get(holder);
      if (isListed && shown === token) splitDocuments(project, holder, [documentId]);
    }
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

/** Wherever it is shown, for the whole project or in single documents. */
export function replaceToken(project: ProjectPseudonyms, token: string, replacement: string): void {
  const holders = project.tokenHolders.keysOf(token).map((key) => canonicalKeyOf(project, key));
  for (const key of new Set(holders)) {
    if (project.sharedMapping.get(key)?.trim() === token) setTokenEverywhere(project, key, replacement);
    for (const [documentId, held] of [...(project.fileOverrides.get(key) ?? [])])
      if (held.trim() === token) setTokenForFile(project, key, documentId, replacement);
  }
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
