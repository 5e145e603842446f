// The pseudonyms of a project as its review file keeps them.

import { normalizeEntityKey } from '#renderer/review/model/entity-keys.ts';
import { mergePseudonymEntries, newSubjectId } from '#renderer/review/model/pseudonyms/entry-merge.ts';
import { seedSurnameTokenCounters } from '#renderer/review/model/pseudonyms/token-generator.ts';
import { groupBy } from '#shared/group-by.ts';
import { type ProjectModeSnapshot, PSEUDONYM_IDENTITY_POLICY } from '#shared/workspace/pseudonyms.ts';
import {
  addConsumers,
  canonicalKeyOf,
  documentSubjectKey,
  type FileOccurrence,
  type FileRegistration,
  type ProjectPseudonyms,
  setOverride,
} from './project-pseudonyms.ts';
import { isFreeFor, refreshTokens } from './tokens.ts';

type TokenPairs = readonly (readonly [key: string, token: string])[];

export function projectSnapshot(project: ProjectPseudonyms): ProjectModeSnapshot {
  const overrides = [...project.fileOverrides].flatMap(([key, tokens]) =>
    [...tokens].map(([documentId, token]) => ({ documentId, key, token })),
  );
  return {
    schemaVersion: 1,
    subjects: [...project.subjects].map(([key, subject]) => ({ key, ...subject })),
    sharedMapping: [...project.sharedMapping],
    defaultMapping: [...project.defaultMapping],
    customMapping: [...project.customMapping],
    customConsumers: [...project.customConsumers].map(([key, ids]) => ({ key, documentIds: [...ids] })),
    typeCounters: [...project.typeCounters],
    mergedInto: [...project.mergedInto],
    mergeSnapshots: [...project.mergeSnapshots].map(([canonicalKey, records]) => ({
      canonicalKey,
      entries: [...records].map(([key, record]) => ({ key, ...record })),
    })),
    fileOverrides: [...groupBy(overrides, ({ documentId }) => documentId)].map(([documentId, entries]) => ({
      documentId,
      entries: entries.map(({ key, token }) => [key, token]),
    })),
    detachedMergedKeys: [...project.detachedMergedKeys],
    entityOccurrences: [...project.entityOccurrences].map(([key, files]) => ({
      key,
      occurrences: [...files.values()].map(({ fileId, fileName, occurrences }) => ({
        documentId: fileId,
        fileName,
        count: occurrences,
      })),
    })),
  };
}

/** Older records hold chains of merges, and have lost merges whose token remained. */
function restoreMerges(
  { mergedInto, mergeSnapshots, detachedMergedKeys }: ProjectPseudonyms,
  stored: ReadonlyMap<string, string>,
  tokens: ReadonlyMap<string, string>,
): void {
  const targets = new Map(stored);
  for (const [canonicalKey, records] of mergeSnapshots) {
    if (stored.has(canonicalKey)) continue;
    for (const key of records.keys()) {
      const isLost = tokens.has(key) && tokens.get(key) === tokens.get(canonicalKey);
      if (isLost && !targets.has(key) && !detachedMergedKeys.has(key)) targets.set(key, canonicalKey);
    }
  }
  for (const key of targets.keys()) {
    const passed = new Set([key]);
    let target = key;
    for (let next = targets.get(key); next && !passed.has(next); next = targets.get(next)) {
      passed.add(next);
      target = next;
    }
    if (target !== key && !mergedInto.has(target)) mergedInto.set(key, target);
  }
}

/** The user's tokens under the keys of today. Where one entity had two, he may choose again. */
function restoreChoices(project: ProjectPseudonyms, pairs: TokenPairs, documentId?: string): void {
  const { subjects, customMapping, fileOverrides } = project;
  const subjectKeyOf = (key: string) =>
    documentId === undefined ? key : documentSubjectKey(key, documentId);
  const entries = pairs.map(([key, currentValue]) => {
    const subject = subjects.get(subjectKeyOf(normalizeEntityKey(key)));
    return { ...subject, key, currentValue, autoValue: '', locked: true };
  });
  for (const [key, { currentValue, subjectId, legacyChoices }] of mergePseudonymEntries(entries)) {
    const canonicalKey = canonicalKeyOf(project, key);
    const isKnown =
      documentId === undefined
        ? customMapping.has(canonicalKey)
        : fileOverrides.get(canonicalKey)?.has(documentId);
    if (isKnown || !currentValue.trim() || !isFreeFor(project, canonicalKey, currentValue)) continue;
    if (documentId === undefined) customMapping.set(canonicalKey, currentValue);
    else setOverride(project, canonicalKey, documentId, currentValue);
    subjects.set(subjectKeyOf(canonicalKey), {
      subjectId: subjectId ?? newSubjectId(),
      identityPolicy: PSEUDONYM_IDENTITY_POLICY,
      ...(legacyChoices && { legacyChoices }),
    });
  }
}

function restoreRegistrations({ entityOccurrences, fileRegistrations }: ProjectPseudonyms): void {
  const files = new Map<string, FileRegistration>();
  for (const [key, found] of entityOccurrences) {
    for (const { fileId, fileName, occurrences } of found.values()) {
      const file = files.get(fileId) ?? { fileName, counts: new Map() };
      file.counts.set(key, occurrences);
      files.set(fileId, file);
    }
  }
  for (const [fileId, file] of files) fileRegistrations.set(fileId, file);
}

/** Generated tokens go on where the review stopped, and nobody who has a token is offered another. */
function restoreBatchState({ defaultMapping, batchState, openedTokens }: ProjectPseudonyms): void {
  const given = [...defaultMapping].map(([key, autoValue]) => ({ key, autoValue }));
  seedSurnameTokenCounters(batchState, given);
  for (const { key, autoValue } of given) {
    batchState.assignedTokens.set(key, autoValue);
    openedTokens.add(autoValue);
  }
}

/** Fills an empty project. No two entities come back with one token, whatever the record says. */
export function restoreProject(project: ProjectPseudonyms, record: ProjectModeSnapshot): void {
  const { subjects, typeCounters, mergeSnapshots, detachedMergedKeys, entityOccurrences } = project;
  const canonical = (key: string) => canonicalKeyOf(project, normalizeEntityKey(key));
  const normalized = (pairs: TokenPairs = []) =>
    new Map(pairs.map(([key, value]) => [normalizeEntityKey(key), value] as const));

  for (const { key, ...subject } of record.subjects ?? []) subjects.set(normalizeEntityKey(key), subject);
  for (const [type, count] of record.typeCounters ?? []) typeCounters.set(type, count);
  for (const key of record.detachedMergedKeys ?? []) detachedMergedKeys.add(normalizeEntityKey(key));
  for (const { canonicalKey, entries } of record.mergeSnapshots ?? []) {
    const records = entries.map(
      ({ key, canonical: into, ...record }) =>
        [normalizeEntityKey(key), { ...record, canonical: into && normalizeEntityKey(into) }] as const,
    );
    mergeSnapshots.set(normalizeEntityKey(canonicalKey), new Map(records));
  }
  const defaults = normalized(record.defaultMapping ?? record.sharedMapping);
  restoreMerges(project, normalized(record.mergedInto), defaults);

  restoreChoices(project, record.customMapping ?? []);
  for (const { documentId, entries } of record.fileOverrides ?? [])
    restoreChoices(project, entries, documentId);
  for (const [key, own] of defaults) {
    const token = defaults.get(canonical(key)) ?? own;
    if (isFreeFor(project, key, token)) project.defaultMapping.set(key, token);
  }
  for (const { key, documentIds } of record.customConsumers ?? [])
    addConsumers(project, canonical(key), documentIds);

  for (const { key: written, occurrences } of record.entityOccurrences ?? []) {
    const key = normalizeEntityKey(written);
    const found = entityOccurrences.get(key) ?? new Map<string, FileOccurrence>();
    for (const { documentId: fileId, fileName, count } of occurrences) {
      const earlier = found.get(fileId)?.occurrences ?? 0;
      found.set(fileId, { fileId, fileName, occurrences: earlier + count });
    }
    entityOccurrences.set(key, found);
  }
  restoreRegistrations(project);
  restoreBatchState(project);
  for (const key of [...defaults.keys(), ...entityOccurrences.keys()]) {
    refreshTokens(project, key);
    project.changedKeys.add(canonicalKeyOf(project, key));
  }
}
