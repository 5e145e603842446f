// What a project keeps of its pseudonyms. A key is an identity: "<entity type>:<normalised text>".

import { demand, isAbsentOr, isList } from '../demand.ts';
import type { PseudonymTypeAction } from '../profiles/desensitization-profile.ts';
import { isRecord, textOf, trimmedTextOf } from '../unknown-values.ts';

export const PSEUDONYM_IDENTITY_POLICY = 'entity-space-width-trim-role-alias-v1';
/** What a new review may take over. It adds its own, up to as many again. */
export const MAX_REUSED_PSEUDONYMS = 500_000;
const MAX_INHERITED_ENTRIES = 2 * MAX_REUSED_PSEUDONYMS;
const MAX_RESERVED_TOKENS = 2 * MAX_INHERITED_ENTRIES;

/** A token that the identity had under an earlier way of telling identities apart. */
interface LegacyPseudonymChoice {
  value: string;
}

export interface StoredPseudonymEntry {
  key: string;
  subjectId?: string;
  identityPolicy?: string;
  legacyChoices?: LegacyPseudonymChoice[];
  /** The key of the entry that this one is an alias of. */
  canonicalKey?: string;
  originalValue?: string;
  currentValue: string;
  autoValue: string;
  /** The user chose `currentValue`. */
  locked?: boolean;
  action?: PseudonymTypeAction;
}

export interface InheritedPseudonymEntry {
  key: string;
  token: string;
  canonicalKey: string;
  subjectId?: string;
  identityPolicy?: string;
}

/** The tokens that a project took over from an earlier review. */
export interface InheritedPseudonymProfile {
  schemaVersion: 1;
  entries: InheritedPseudonymEntry[];
  /** New pseudonyms must not be any of these. */
  reservedTokens?: string[];
}

type TokenPairs = [key: string, token: string][];

/** Whom each token stood for in the files that have left. */
export type IssuedPseudonyms = readonly (readonly [key: string, token: string])[];

/** The tokens that all documents of a project share. Maps are written as lists, in their order. */
export interface ProjectModeSnapshot {
  schemaVersion: 1;
  /** Under which they have left. */
  tableName?: string;
  subjects?: {
    key: string;
    subjectId: string;
    identityPolicy: string;
    legacyChoices?: LegacyPseudonymChoice[];
  }[];
  sharedMapping: TokenPairs;
  defaultMapping?: TokenPairs;
  customMapping?: TokenPairs;
  customConsumers?: { key: string; documentIds: string[] }[];
  typeCounters: [type: string, count: number][];
  mergedInto: [key: string, canonicalKey: string][];
  mergeSnapshots: {
    canonicalKey: string;
    entries: {
      key: string;
      token: string;
      canonical: string | null;
      inDocuments?: readonly (readonly [documentId: string, token: string])[];
    }[];
  }[];
  fileOverrides: { documentId: string; entries: TokenPairs }[];
  detachedMergedKeys: string[];
  entityOccurrences: {
    key: string;
    occurrences: { documentId: string; fileName: string; count: number }[];
  }[];
}

const isToken = (value: unknown) => trimmedTextOf(value) !== '';
const isKey = (value: unknown): value is string => textOf(value).includes(':');

export const isIssuedPseudonyms = (value: unknown): value is IssuedPseudonyms =>
  isList(value) &&
  value.every((pair) => isList(pair) && pair.length === 2 && isKey(pair[0]) && isToken(pair[1]));

export function validateInheritedPseudonymProfile(
  profile: unknown,
): asserts profile is InheritedPseudonymProfile | undefined {
  if (profile === undefined) return;
  demand(
    isRecord(profile) && profile.schemaVersion === 1 && isList(profile.entries),
    'Inherited pseudonym profile is invalid',
  );
  demand(
    profile.entries.length <= MAX_INHERITED_ENTRIES,
    'Inherited pseudonym profile exceeds the entry limit',
  );
  demand(
    isAbsentOr(
      profile.reservedTokens,
      (tokens) => isList(tokens) && tokens.length <= MAX_RESERVED_TOKENS && tokens.every(isToken),
    ),
    'Inherited pseudonym reservations are invalid',
  );
  const keys = new Set<string>();
  for (const entry of profile.entries) {
    demand(
      isRecord(entry) && isKey(entry.key) && isToken(entry.token) && isKey(entry.canonicalKey),
      'Inherited pseudonym entry is invalid',
    );
    demand(!keys.has(entry.key), 'Inherited pseudonym keys must be unique');
    keys.add(entry.key);
  }
}
