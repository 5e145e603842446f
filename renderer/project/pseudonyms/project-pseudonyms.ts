// The pseudonyms of a project: plain maps, which the files beside this one read and change.

import type { InheritedPseudonymRegistry } from '#renderer/review/model/decisions/inherited-pseudonyms.ts';
import { newSubjectId } from '#renderer/review/model/pseudonyms/entry-merge.ts';
import { pseudonymEntryTypeOf } from '#renderer/review/model/pseudonyms/pseudonym-entry.ts';
import { innerTextOf } from '#renderer/review/model/pseudonyms/token-forms.ts';
import {
  createPseudonymBatchState,
  type PseudonymBatchState,
} from '#renderer/review/model/pseudonyms/token-generator.ts';
import type { DesensitizationProfileV1 } from '#shared/profiles/desensitization-profile.ts';
import { PSEUDONYM_IDENTITY_POLICY, type StoredPseudonymEntry } from '#shared/workspace/pseudonyms.ts';
import { FollowedTokens, HeldTokens, KeysByName, MergedKeys, TokenHolders } from './indexed-maps.ts';

export interface FileOccurrence {
  fileId: string;
  fileName: string;
  occurrences: number;
}

export interface PseudonymSubject extends Pick<StoredPseudonymEntry, 'legacyChoices'> {
  subjectId: string;
  identityPolicy: string;
}

/** What a key had before the user merged it. */
export interface MergeRecord {
  token: string;
  canonical: string | null;
  /** Those of single documents. */
  inDocuments?: readonly (readonly [documentId: string, token: string])[];
}

export interface FileRegistration {
  fileName: string;
  counts: Map<string, number>;
  /**
   * The short names of the document, each with its full name, or with itself where that may be several. Unknown until an
   * opened document is registered.
   */
  fullKeys?: ReadonlyMap<string, string>;
}

export interface ProjectSources {
  registry: Pick<
    InheritedPseudonymRegistry,
    'enabled' | 'maximumSequence' | 'reserve' | 'canonicalKey' | 'tokenFor'
  >;
  profile(): DesensitizationProfileV1 | null;
}

/**
 * Keys that share a token are a group, and one of them, the canonical key, stands for it. The user's tokens and those
 * of single documents are kept under the canonical key only.
 */
export interface ProjectPseudonyms extends ProjectSources {
  /** The token in force, for every key of a group. */
  sharedMapping: FollowedTokens;
  defaultMapping: HeldTokens;
  customMapping: HeldTokens;
  /** The documents that use the user's tokens. */
  customConsumers: Map<string, Set<string>>;
  /** By key and document. */
  fileOverrides: Map<string, HeldTokens>;
  tokenHolders: TokenHolders;
  typeCounters: Map<string, number>;
  /** Nobody is given one of them: they stand in texts, or have left or been chosen in some document. */
  reservedTokens: Set<string>;
  /** Those of an opened review. Not every review file notes which of them have left. */
  openedTokens: Set<string>;

  mergedInto: MergedKeys;
  /** Only of groups that the user made. */
  mergeSnapshots: Map<string, Map<string, MergeRecord>>;
  detachedMergedKeys: Set<string>;
  subjects: Map<string, PseudonymSubject>;

  /** By key and document. */
  entityOccurrences: KeysByName<Map<string, FileOccurrence>>;
  fileRegistrations: Map<string, FileRegistration>;
  /** By short name and document. */
  fullKeysByDocument: Map<string, Map<string, string>>;
  batchState: PseudonymBatchState;

  /** What views have not heard of yet. */
  changedKeys: Set<string>;
}

export const typeOfKey = (key: string) => (key.includes(':') ? pseudonymEntryTypeOf({ key }) : 'other');

/** In the semantic tier an amount shows its range, which others may share. */
export const isAmountFigure = (key: string, token: string) =>
  typeOfKey(key) === 'contract_amount' && innerTextOf(token) === null;

export function createProjectPseudonyms({ registry, profile }: ProjectSources): ProjectPseudonyms {
  const tokenHolders = new TokenHolders();
  const batchState = createPseudonymBatchState();
  const proposed = batchState.takenTokens;
  const reservedTokens = new Set<string>();
  return {
    registry,
    profile,
    sharedMapping: new FollowedTokens(),
    defaultMapping: new HeldTokens(tokenHolders, (key, token) => (isAmountFigure(key, token) ? null : key)),
    customMapping: new HeldTokens(tokenHolders),
    customConsumers: new Map(),
    fileOverrides: new Map(),
    tokenHolders,
    typeCounters: new Map(),
    reservedTokens,
    openedTokens: new Set(),
    mergedInto: new MergedKeys(),
    mergeSnapshots: new Map(),
    detachedMergedKeys: new Set(),
    subjects: new Map(),
    entityOccurrences: new KeysByName(),
    fileRegistrations: new Map(),
    fullKeysByDocument: new Map(),
    batchState: {
      ...batchState,
      takenTokens: {
        has: (token) => proposed.has(token) || tokenHolders.has(token) || reservedTokens.has(token),
        add: (token) => proposed.add(token),
      },
    },
    changedKeys: new Set(),
  };
}

export function canonicalKeyOf({ mergedInto }: ProjectPseudonyms, key: string): string {
  return mergedInto.get(key) ?? key;
}

/** The canonical key comes first. */
export function groupOf(project: ProjectPseudonyms, key: string): string[] {
  const canonicalKey = canonicalKeyOf(project, key);
  return [canonicalKey, ...project.mergedInto.membersOf(canonicalKey)];
}

export function isMergedByUser(project: ProjectPseudonyms, key: string): boolean {
  return !!project.mergeSnapshots.get(canonicalKeyOf(project, key))?.has(key);
}

export function fileOccurrencesOf(project: ProjectPseudonyms, key: string): FileOccurrence[] {
  const sums = new Map<string, FileOccurrence>();
  for (const each of groupOf(project, key)) {
    for (const [fileId, found] of project.entityOccurrences.get(each) ?? []) {
      const occurrences = found.occurrences + (sums.get(fileId)?.occurrences ?? 0);
      sums.set(fileId, { ...(sums.get(fileId) ?? found), occurrences });
    }
  }
  return [...sums.values()];
}

export function addConsumers(
  { customConsumers, changedKeys }: ProjectPseudonyms,
  canonicalKey: string,
  documentIds: Iterable<string>,
): void {
  const consumers = customConsumers.get(canonicalKey) ?? new Set();
  for (const documentId of documentIds) consumers.add(documentId);
  if (consumers.size > 0) customConsumers.set(canonicalKey, consumers);
  changedKeys.add(canonicalKey);
}

export function setOverride(
  { fileOverrides, tokenHolders, changedKeys }: ProjectPseudonyms,
  canonicalKey: string,
  documentId: string,
  token: string,
): void {
  const overrides = fileOverrides.get(canonicalKey) ?? new HeldTokens(tokenHolders, () => canonicalKey);
  fileOverrides.set(canonicalKey, overrides.set(documentId, token));
  changedKeys.add(canonicalKey);
}

/** Of one document, or of all. */
export function dropOverrides(
  project: ProjectPseudonyms,
  canonicalKey: string,
  documentId?: string,
): boolean {
  const overrides = project.fileOverrides.get(canonicalKey);
  if (!overrides || (documentId !== undefined && !overrides.has(documentId))) return false;
  if (documentId === undefined) overrides.clear();
  else overrides.delete(documentId);
  if (overrides.size === 0) project.fileOverrides.delete(canonicalKey);
  project.changedKeys.add(canonicalKey);
  return true;
}

export const documentSubjectKey = (canonicalKey: string, documentId: string) =>
  `${canonicalKey}::document::${documentId}`;

/** A document with a token of its own has a subject of its own. */
export function subjectKeyIn(project: ProjectPseudonyms, canonicalKey: string, documentId: string): string {
  const isSplit = project.fileOverrides.get(canonicalKey)?.has(documentId);
  return isSplit ? documentSubjectKey(canonicalKey, documentId) : canonicalKey;
}

export function subjectOf({ subjects }: ProjectPseudonyms, subjectKey: string): PseudonymSubject {
  const subject = subjects.get(subjectKey) ?? {
    subjectId: newSubjectId(),
    identityPolicy: PSEUDONYM_IDENTITY_POLICY,
  };
  subjects.set(subjectKey, subject);
  return subject;
}
