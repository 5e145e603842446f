// Which keys stand for one entity: short names do with their full name, and whatever the user merged.

import {
  addConsumers,
  canonicalKeyOf,
  dropOverrides,
  fileOccurrencesOf,
  groupOf,
  type MergeRecord,
  type ProjectPseudonyms,
  setOverride,
  typeOfKey,
} from './project-pseudonyms.ts';
import { claimToken, isFreeFor, nextTypeToken, previewTypeTokens, refreshTokens } from './tokens.ts';

/** The target keeps its tokens and takes over those that it lacks. Both keys are canonical. */
export function joinGroups(project: ProjectPseudonyms, target: string, source: string): void {
  const { defaultMapping, customMapping, customConsumers, fileOverrides, subjects, mergedInto } = project;
  const joining = groupOf(project, source);
  for (const tokens of [defaultMapping, customMapping]) {
    const token = tokens.get(source);
    if (token && !tokens.get(target)) tokens.set(target, token);
  }
  for (const [documentId, token] of fileOverrides.get(source) ?? []) {
    if (!fileOverrides.get(target)?.has(documentId)) setOverride(project, target, documentId, token);
  }
  addConsumers(project, target, customConsumers.get(source) ?? []);
  customConsumers.delete(source);
  customMapping.delete(source);
  dropOverrides(project, source);
  const subject = subjects.get(source);
  if (subject && !subjects.has(target)) {
    subjects.set(target, subject);
    subjects.delete(source);
  }
  for (const key of joining) mergedInto.set(key, target);
  if (customMapping.has(target)) {
    addConsumers(
      project,
      target,
      fileOccurrencesOf(project, target).map(({ fileId }) => fileId),
    );
  }
  project.changedKeys.add(source).add(target);
  refreshTokens(project, target);
}

function moveMergeRecords({ mergeSnapshots }: ProjectPseudonyms, target: string, source: string): void {
  const records = mergeSnapshots.get(source);
  if (!records) return;
  const moved = new Map(mergeSnapshots.get(target));
  for (const [key, { canonical, ...record }] of records) {
    const heir = key === target ? null : target;
    moved.set(key, { ...record, canonical: canonical === source ? heir : canonical });
  }
  mergeSnapshots.delete(source);
  mergeSnapshots.set(target, moved);
}

/** With everything that the user did to it. */
export function moveGroup(project: ProjectPseudonyms, target: string, source: string): void {
  moveMergeRecords(project, target, source);
  joinGroups(project, target, source);
}

/** The group keeps its tokens; the key stands alone and without one until its tokens are refreshed. */
export function leaveGroup(project: ProjectPseudonyms, key: string): void {
  const { mergedInto, mergeSnapshots, defaultMapping, sharedMapping, entityOccurrences } = project;
  const members = mergedInto.membersOf(key);
  if (members.length > 0) {
    const heir = members.find((member) => entityOccurrences.has(member)) ?? members[0];
    mergedInto.delete(heir);
    moveGroup(project, heir, key);
  }
  const canonicalKey = mergedInto.get(key);
  if (!canonicalKey) return;
  const records = mergeSnapshots.get(canonicalKey);
  if (records?.delete(key)) {
    let heir: string | null = null;
    for (const [each, record] of records) {
      if (record.canonical !== key) continue;
      records.set(each, { ...record, canonical: heir });
      heir ??= each;
    }
    if (records.size <= 1) mergeSnapshots.delete(canonicalKey);
  }
  mergedInto.delete(key);
  defaultMapping.delete(key);
  sharedMapping.delete(key);
  project.changedKeys.add(key).add(canonicalKey);
}

export function mergeKeys(project: ProjectPseudonyms, keys: readonly string[], token: string): void {
  if (new Set(keys).size < 2 || !token.trim()) return;
  const { mergeSnapshots, mergedInto, defaultMapping, detachedMergedKeys, fileOverrides } = project;
  const target = canonicalKeyOf(project, keys[0]);
  const records = mergeSnapshots.get(target) ?? new Map<string, MergeRecord>();
  const merged = keys.flatMap((key) =>
    canonicalKeyOf(project, key) === target ? key : groupOf(project, key),
  );
  for (const key of new Set([target, ...merged])) {
    detachedMergedKeys.delete(key);
    if (records.has(key)) continue;
    refreshTokens(project, key);
    const inDocuments = fileOverrides.get(key);
    records.set(key, {
      token: defaultMapping.get(key) ?? '',
      canonical: mergedInto.get(key) ?? null,
      ...(inDocuments && { inDocuments: [...inDocuments] }),
    });
  }
  for (const key of keys) {
    const source = canonicalKeyOf(project, key);
    if (source !== target) joinGroups(project, target, source);
  }
  mergeSnapshots.set(target, records);
  // Or the user would not get the token that he chose for all of them.
  project.customMapping.delete(target);
  defaultMapping.set(target, token);
  refreshTokens(project, target);
  claimToken(project, target, token);
}

function detach(project: ProjectPseudonyms, key: string): void {
  project.detachedMergedKeys.add(key);
  project.mergeSnapshots.delete(key);
  project.defaultMapping.set(key, nextTypeToken(project, typeOfKey(key)));
  refreshTokens(project, key);
}

/** Puts everything back to where it was before the first merge into this key. */
export function unmergeKey(project: ProjectPseudonyms, key: string): void {
  const { mergeSnapshots, mergedInto, defaultMapping } = project;
  const members = mergedInto.membersOf(key);
  if (members.length === 0) return;
  const records = new Map(mergeSnapshots.get(key));
  for (const member of members) leaveGroup(project, member);
  mergeSnapshots.delete(key);
  for (const each of [key, ...members]) {
    const earlier = records.get(each);
    if (!earlier) {
      if (each !== key) detach(project, each);
    } else if (!earlier.canonical && isFreeFor(project, each, earlier.token)) {
      defaultMapping.set(each, earlier.token);
    }
  }
  for (const each of [key, ...members]) {
    const earlierKey = canonicalKeyOf(project, records.get(each)?.canonical ?? each);
    if (earlierKey !== canonicalKeyOf(project, each)) joinGroups(project, earlierKey, each);
  }
  for (const each of [key, ...members]) {
    refreshTokens(project, each);
    if (mergedInto.membersOf(each).length === 0) mergeSnapshots.delete(each);
  }
}

function membersAmong({ mergedInto }: ProjectPseudonyms, canonicalKey: string, keys: readonly string[]) {
  return [...new Set(keys)].filter((key) => mergedInto.get(key) === canonicalKey);
}

export function previewSplitMergedKeys(
  project: ProjectPseudonyms,
  canonicalKey: string,
  keys: readonly string[],
): { key: string; token: string }[] {
  const members = membersAmong(project, canonicalKey, keys);
  const tokens = previewTypeTokens(project, members.map(typeOfKey));
  return members.map((key, index) => ({ key, token: tokens[index] }));
}

/** What was typed for somebody in one document must not stay with whom he was merged. */
function takeBack(
  project: ProjectPseudonyms,
  canonicalKey: string,
  key: string,
  documentId: string,
  token: string,
): void {
  if (project.fileOverrides.get(canonicalKey)?.get(documentId) === token)
    dropOverrides(project, canonicalKey, documentId);
  if (!project.entityOccurrences.get(key)?.has(documentId) || !isFreeFor(project, key, token)) return;
  setOverride(project, key, documentId, token);
  addConsumers(project, key, [documentId]);
}

export function splitMergedKeys(
  project: ProjectPseudonyms,
  canonicalKey: string,
  keys: readonly string[],
): void {
  for (const key of membersAmong(project, canonicalKey, keys)) {
    const { inDocuments = [] } = project.mergeSnapshots.get(canonicalKey)?.get(key) ?? {};
    leaveGroup(project, key);
    detach(project, key);
    for (const [documentId, token] of inDocuments) takeBack(project, canonicalKey, key, documentId, token);
  }
}
