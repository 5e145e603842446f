// The project's tokens as one document uses them.

import { textOfKey } from '#renderer/review/model/entity-keys.ts';
import { groupByEntryKey, takesPseudonym } from '#renderer/review/model/pseudonyms/key-groups.ts';
import type { PseudonymEntry } from '#renderer/review/model/pseudonyms/pseudonym-entry.ts';
import type { IncomingEntity } from '#renderer/review/model/review-entity.ts';
import {
  type DocumentContext,
  documentFullKeys,
  followsText,
  inTextOrder,
  proposeTokens,
} from './document-keys.ts';
import {
  canonicalKeyOf,
  type ProjectPseudonyms,
  subjectKeyIn,
  subjectOf,
  typeOfKey,
} from './project-pseudonyms.ts';
import { noteFullKeys } from './short-names.ts';
import { refreshTokens } from './tokens.ts';

/** The user's token for the document or for the project, else the automatic one. */
function tokenIn(project: ProjectPseudonyms, canonicalKey: string, documentId: string): string {
  const { fileOverrides, customMapping, defaultMapping } = project;
  return (
    fileOverrides.get(canonicalKey)?.get(documentId) ||
    customMapping.get(canonicalKey) ||
    defaultMapping.get(canonicalKey) ||
    ''
  );
}

/** Empty for a key that the project doesn't know. Reading never hands out a token, so that views may ask. */
export function tokenForFile(
  project: ProjectPseudonyms,
  key: string,
  documentId: string,
  usesCustom?: boolean,
): string {
  const fullKey = followsText(project, key) && project.fileRegistrations.get(documentId)?.fullKeys?.get(key);
  const canonicalKey = canonicalKeyOf(project, fullKey || key);
  return (usesCustom ?? project.customConsumers.get(canonicalKey)?.has(documentId))
    ? tokenIn(project, canonicalKey, documentId)
    : (project.defaultMapping.get(canonicalKey) ?? '');
}

/** One entry per name, and a copy of it for each short name. */
export function documentEntries(
  project: ProjectPseudonyms,
  documentId: string,
  entities: readonly IncomingEntity[],
  context: DocumentContext = {},
): PseudonymEntry[] {
  proposeTokens(project, entities, context);
  const live = inTextOrder(entities.filter(takesPseudonym));
  const fullKeys = documentFullKeys(project, live, context);
  const registration = project.fileRegistrations.get(documentId);
  if (registration && !registration.fullKeys) {
    noteFullKeys(project, documentId, registration, fullKeys);
    registration.fullKeys = fullKeys;
  }
  const copies: PseudonymEntry[] = [];
  const entries = groupByEntryKey(live, (key) => fullKeys.get(key) ?? key).map(({ key, count, aliases }) => {
    const canonicalKey = canonicalKeyOf(project, key);
    if (!project.defaultMapping.has(canonicalKey)) refreshTokens(project, canonicalKey);
    const automatic = project.defaultMapping.get(canonicalKey) ?? '';
    const currentValue = tokenIn(project, canonicalKey, documentId);
    const subject = subjectOf(project, subjectKeyIn(project, canonicalKey, documentId));
    // Written out: to add properties to a copy takes ten times as long, and a matter has ten thousands of entries.
    const entry: PseudonymEntry = {
      key,
      canonicalKey,
      subjectId: subject.subjectId,
      identityPolicy: subject.identityPolicy,
      legacyChoices: subject.legacyChoices,
      entityType: typeOfKey(key),
      normalized: textOfKey(key),
      autoValue: automatic,
      currentValue,
      locked: currentValue !== automatic,
      autoUpgraded: false,
      occurrences: count,
    };
    for (const alias of aliases) copies.push({ ...entry, key: alias, locked: true });
    return entry;
  });
  return [...entries, ...copies];
}
