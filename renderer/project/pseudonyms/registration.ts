// Which entities a document holds, and how often.

import { entityPseudonymKey, makePseudonymKey, textOfKey } from '#renderer/review/model/entity-keys.ts';
import { showsNamePart, showsPartOf } from '#renderer/review/model/pseudonyms/build-entries.ts';
import { takesPseudonym } from '#renderer/review/model/pseudonyms/key-groups.ts';
import {
  asOrganisationKey,
  asPersonKey,
  givenNameKeysOf,
} from '#renderer/review/model/pseudonyms/shared-keys.ts';
import type { IncomingEntity } from '#renderer/review/model/review-entity.ts';
import { partsOfNames } from '#shared/entities/name-parts.ts';
import { isFullNameOfAlias } from '#shared/entities/org-alias.ts';
import { spellingOfKey } from '#shared/entities/spelling.ts';
import { groupBy } from '#shared/group-by.ts';
import { type DocumentContext, documentFullKeys, followsText, proposeTokens } from './document-keys.ts';
import { joinGroups, leaveGroup, moveGroup } from './groups.ts';
import { dropForeignRoles, numberFirstParties } from './party-roles.ts';
import {
  addConsumers,
  canonicalKeyOf,
  dropOverrides,
  type ProjectPseudonyms,
  typeOfKey,
} from './project-pseudonyms.ts';
import { hasLeft, meansSeveral, noteFullKeys, wholeNameOf } from './short-names.ts';
import { keepIssuedApart } from './token-choices.ts';
import {
  refreshTokens,
  removeConsumer,
  renewAmountFigure,
  replaceDefaultToken,
  reserveTokens,
  yieldToText,
} from './tokens.ts';

export interface RegistrationResult {
  changed: boolean;
  /** Those whose occurrences changed. */
  changedKeys: string[];
}

/** Older reviews took 被告甲乙有限公司 for the full name of 甲乙. */
function isPhraseAround(fullKey: string, phraseKey: string, shortKey: string): boolean {
  const phrase = textOfKey(phraseKey);
  return (
    typeOfKey(phraseKey) === 'org_name' &&
    phrase.endsWith(textOfKey(fullKey)) &&
    !isFullNameOfAlias(textOfKey(shortKey), phrase)
  );
}

/** Whether another document gives the short name the full name with which it is grouped. */
function isGroupedElsewhere(project: ProjectPseudonyms, key: string, documentId: string): boolean {
  for (const other of project.entityOccurrences.get(key)?.keys() ?? []) {
    if (other === documentId) continue;
    const fullKeys = project.fileRegistrations.get(other)?.fullKeys;
    const fullKey = fullKeys ? fullKeys.get(key) : key;
    const isOpen = fullKeys !== undefined && fullKey === key;
    if (fullKey && !isOpen && canonicalKeyOf(project, fullKey) === canonicalKeyOf(project, key)) return true;
  }
  return false;
}

/** Documents that say whom they mean count for him from now on; the others keep the short name for themselves. */
function leaveToOwners(project: ProjectPseudonyms, key: string): void {
  leaveGroup(project, key);
  for (const [documentId, fullKey] of project.fullKeysByDocument.get(key) ?? []) {
    const file = project.fileRegistrations.get(documentId);
    const count = file?.counts.get(key);
    if (!file || !count || fullKey === key) continue;
    const sum = count + (file.counts.get(fullKey) ?? 0);
    file.counts.delete(key);
    file.counts.set(fullKey, sum);
    countOccurrences(project, key, documentId, file.fileName, 0);
    countOccurrences(project, fullKey, documentId, file.fileName, sum);
  }
  if (project.entityOccurrences.has(key)) refreshTokens(project, key);
}

/** A company that an opened review keeps apart stays so until all its documents have said whom they mean. */
function isKeptApart(project: ProjectPseudonyms, key: string, documentId: string): boolean {
  const fullKey = project.fullKeysByDocument.get(key)?.get(documentId);
  if (!fullKey || typeOfKey(fullKey) !== 'org_name' || !project.defaultMapping.has(key)) return false;
  return [...project.fileRegistrations.values()].some(({ fullKeys }) => !fullKeys);
}

/** 禾川 in a column of names, where the project calls a company so. What has left as a person stays one. */
function companyCalled(project: ProjectPseudonyms, key: string): string | undefined {
  const shortName = asOrganisationKey(key);
  if (shortName === key || !project.entityOccurrences.has(shortName) || hasLeft(project, key))
    return undefined;
  const company = project.entityOccurrences.wholeNameOf(shortName) ?? canonicalKeyOf(project, shortName);
  return company !== shortName && typeOfKey(company) === 'org_name' ? company : undefined;
}

/** What other documents call the same person or number, unless the user has told them apart. */
function wholeNameOrSpelling(project: ProjectPseudonyms, key: string): string | undefined {
  const { entityOccurrences, detachedMergedKeys, defaultMapping } = project;
  // Two that an opened review has under two tokens may have left with them.
  const isApart = (other: string) =>
    defaultMapping.has(key) && canonicalKeyOf(project, other) !== canonicalKeyOf(project, key);
  const isSame = (other: string) => !detachedMergedKeys.has(other) && !isApart(other);
  return (
    wholeNameOf(project, key) ??
    companyCalled(project, key) ??
    entityOccurrences.otherSpellingsOf(key).find(isSame)
  );
}

/** Unless the short one was typed or has left, 王小明 gets a token of his own: he is no 【小某】. */
function nameWhole(project: ProjectPseudonyms, wholeKey: string, key: string): void {
  const token = project.defaultMapping.get(key);
  if (!token || project.registry.enabled || project.reservedTokens.has(token)) return;
  if (showsPartOf(wholeKey, { key, autoValue: token, currentValue: token })) refreshTokens(project, wholeKey);
}

/** Answers the key under which the document's findings count. */
function placeKey(
  project: ProjectPseudonyms,
  key: string,
  written: string | undefined,
  documentId: string,
): string {
  const fullKey = written === key ? undefined : written;
  if (!followsText(project, key)) return key;
  const target = canonicalKeyOf(project, fullKey ?? key);
  const earlier = project.mergedInto.get(key);
  const isDoubtful = meansSeveral(project, key);
  // The same text may be spelt in two ways, or taken for a person here and a company there.
  const isSame = (other: string) => spellingOfKey(asPersonKey(other)) === spellingOfKey(asPersonKey(key));
  if (earlier && (!fullKey || earlier !== target) && !(isDoubtful && isSame(earlier))) {
    if (isDoubtful) leaveToOwners(project, key);
    else if (fullKey && isPhraseAround(target, earlier, key)) moveGroup(project, target, earlier);
    else if (!hasLeft(project, key) && !isGroupedElsewhere(project, key, documentId))
      leaveGroup(project, key);
  }

  if (isDoubtful && fullKey && !isSame(fullKey)) return fullKey;
  const current = canonicalKeyOf(project, key);
  if (!fullKey || current === target) return key;
  // Another document uses the same short name for somebody else.
  if (current !== key || isKeptApart(project, key, documentId)) return fullKey;
  // 锦川公司 has left before anybody wrote 成都锦川建材有限公司.
  const left = typeOfKey(key) === 'org_name' && hasLeft(project, key) && project.defaultMapping.get(key);
  if (left && !hasLeft(project, target)) project.defaultMapping.set(target, left);
  nameWhole(project, target, key);
  joinGroups(project, target, key);
  return key;
}

/** 知礼, of whom an earlier document speaks, turns out to be 宋知礼, or may now be one of two. So do 锦川公司 and its like. */
function placeShortNames(project: ProjectPseudonyms, keys: Iterable<string>): void {
  const { entityOccurrences } = project;
  const place = (key: string, fullKey: string | undefined) => {
    if (!entityOccurrences.has(key)) return;
    placeKey(project, key, fullKey, '');
    if (entityOccurrences.has(key)) refreshTokens(project, key);
  };
  for (const key of keys) {
    const shortNames = entityOccurrences.shortNamesOf(key);
    for (const short of shortNames) place(short, wholeNameOf(project, short));
    for (const person of [key, ...shortNames].map(asPersonKey)) {
      if (person !== key) place(person, wholeNameOrSpelling(project, person));
    }
    for (const given of givenNameKeysOf(key)) {
      const whole = entityOccurrences.wholeNameOf(given);
      for (const each of [given, ...entityOccurrences.otherSpellingsOf(given)]) place(each, whole);
      place(asOrganisationKey(given), whole ?? (entityOccurrences.has(given) ? given : undefined));
    }
  }
}

/** 文华 may have become 【文某】 before a document named 李文华, whose 【李某】 hides just that. What has left stays. */
function hideNameParts(project: ProjectPseudonyms, newKeys: readonly string[]): void {
  if (project.registry.enabled) return;
  const named = newKeys.map((key) => ({ type: typeOfKey(key), text: textOfKey(key) }));
  for (const part of partsOfNames(named)) {
    const key = makePseudonymKey('name_cn', part);
    const token = canonicalKeyOf(project, key) === key && project.defaultMapping.get(key);
    if (!token || project.reservedTokens.has(token)) continue;
    const entry = { key, autoValue: token, currentValue: token };
    if (showsNamePart(entry, { isNamePart: () => true })) replaceDefaultToken(project, key);
  }
}

function countOccurrences(
  project: ProjectPseudonyms,
  key: string,
  documentId: string,
  fileName: string,
  occurrences: number,
): void {
  const { entityOccurrences, changedKeys } = project;
  const found = entityOccurrences.get(key) ?? new Map();
  if (occurrences > 0) found.set(documentId, { fileId: documentId, fileName, occurrences });
  else found.delete(documentId);
  if (found.size > 0) entityOccurrences.set(key, found);
  else entityOccurrences.delete(key);
  changedKeys.add(canonicalKeyOf(project, key));
}

export function registerDocument(
  project: ProjectPseudonyms,
  documentId: string,
  fileName: string,
  entities: readonly IncomingEntity[],
  context: DocumentContext = {},
): RegistrationResult {
  const { issued = [], tokensInText } = context;
  reserveTokens(
    project,
    issued.map(([, token]) => token),
  );
  yieldToText(project, tokensInText?.() ?? []);
  proposeTokens(project, entities, context);
  const live = entities.filter(takesPseudonym);
  const fullKeys = documentFullKeys(project, live, context);
  const previous = project.fileRegistrations.get(documentId);
  noteFullKeys(project, documentId, previous, fullKeys);
  const counts = new Map<string, number>();
  for (const [ownKey, mentions] of groupBy(live, entityPseudonymKey)) {
    if (!ownKey) continue;
    const fullKey = fullKeys.get(ownKey) ?? wholeNameOrSpelling(project, ownKey);
    const key = placeKey(project, ownKey, fullKey, documentId);
    counts.set(key, (counts.get(key) ?? 0) + mentions.length);
    // What the user chose for the whole project also holds for a document that comes later.
    const canonicalKey = canonicalKeyOf(project, key);
    if (!previous?.counts.has(key) && project.customMapping.has(canonicalKey))
      addConsumers(project, canonicalKey, [documentId]);
    renewAmountFigure(project, key);
    refreshTokens(project, key);
  }

  const gone = [...(previous?.counts.keys() ?? [])].filter((key) => !counts.has(key));
  const isNewName = previous?.fileName !== fileName;
  const recounted = [...counts].filter(([key, count]) => isNewName || previous.counts.get(key) !== count);
  for (const key of gone) countOccurrences(project, key, documentId, fileName, 0);
  for (const [key, count] of recounted) countOccurrences(project, key, documentId, fileName, count);
  project.fileRegistrations.set(documentId, { fileName, counts, fullKeys });
  placeShortNames(project, [...counts.keys(), ...gone]);
  dropForeignRoles(project, live, fullKeys, context);
  numberFirstParties(project);
  hideNameParts(
    project,
    [...counts.keys()].filter((key) => !previous?.counts.has(key)),
  );
  keepIssuedApart(project, documentId, issued);
  const changedKeys = [...gone, ...recounted.map(([key]) => key)];
  return { changed: changedKeys.length > 0, changedKeys };
}

export function unregisterDocument(project: ProjectPseudonyms, documentId: string): void {
  const { fileRegistrations, entityOccurrences, customConsumers, fileOverrides } = project;
  const registration = fileRegistrations.get(documentId);
  const counts = registration?.counts ?? new Map<string, number>();
  noteFullKeys(project, documentId, registration);
  fileRegistrations.delete(documentId);
  for (const key of [...fileOverrides.keys()]) dropOverrides(project, key, documentId);
  for (const key of [...customConsumers.keys()]) removeConsumer(project, key, documentId);
  for (const key of counts.keys()) countOccurrences(project, key, documentId, '', 0);
  const registrations = [...fileRegistrations.values()];
  const fullKeys = new Set(registrations.flatMap((each) => [...(each.fullKeys?.values() ?? [])]));
  for (const key of counts.keys()) {
    if (entityOccurrences.has(key) || fullKeys.has(key)) continue;
    project.detachedMergedKeys.delete(key);
    leaveGroup(project, key);
    project.mergeSnapshots.delete(key);
  }
  placeShortNames(project, counts.keys());
}
