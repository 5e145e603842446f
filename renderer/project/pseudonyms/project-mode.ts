/*
 * Keeps the pseudonyms of the open project in a Pinia store and lends plain functions from the
 * neighbouring modules its state and its change signals. A call passes through `operation`, which
 * hands the current project to the function and then runs `notify`. That collects the changed keys
 * in `outdatedRows` and triggers the map refs, and the next read of `allProjectEntities` brings
 * the rows up to date from these keys. Clearing replaces the project, its rows and the exposed
 * maps together, since they describe one another.
 */
import { defineStore } from 'pinia';
import { computed, ref, shallowRef, triggerRef } from 'vue';
import { inheritedPseudonymRegistry } from '#renderer/review/model/decisions/inherited-pseudonyms.ts';
import { useProfilesStore } from '#renderer/shell/profiles/profiles-store.ts';
import type { ProjectModeSnapshot } from '#shared/workspace/pseudonyms.ts';
import { documentEntries, tokenForFile } from './document-entries.ts';
import { type ProjectEntityRow, ProjectEntityRows } from './entity-rows.ts';
import { mergeKeys, previewSplitMergedKeys, splitMergedKeys, unmergeKey } from './groups.ts';
import {
  canonicalKeyOf,
  createProjectPseudonyms,
  fileOccurrencesOf,
  type ProjectPseudonyms,
} from './project-pseudonyms.ts';
import { registerDocument, unregisterDocument } from './registration.ts';
import { projectSnapshot, restoreProject } from './snapshot.ts';
import {
  adoptLegacyToken,
  findTokenConflict,
  mergeBack,
  replaceToken,
  resetToken,
  seedTokens,
  setDocumentStyle,
  setTokenForFile,
  splitDocuments,
  updateSplitToken,
  updateToken,
} from './token-choices.ts';
import { reserveTokens } from './tokens.ts';

/**
 * One pseudonym per entity across all documents of a review. The maps are changed in place: what derives from them
 * must read them and not compare them.
 */
export const useProjectModeStore = defineStore('projectMode', () => {
  const profiles = useProfilesStore();
  // The profile is passed as a function, so the project sees the one in force at the time of use
  // and not the one at its creation.
  const newProject = () =>
    createProjectPseudonyms({ registry: inheritedPseudonymRegistry, profile: () => profiles.inForce });

  const isUnifiedMode = ref(false);
  /** Of the one table of all documents, once they have left with it. */
  const tableName = ref('');
  // Plain variables without reactivity: a change to them reaches the views only through the refs
  // below. The wrapped functions read `project` at each call and so follow a replacement.
  let project = newProject();
  let rows = new ProjectEntityRows();
  let outdatedRows = new Set<string>();
  // Shallow, because Vue does not track entries inside these maps. Each ref keeps the same object
  // while it changes, so it has to be triggered by hand.
  const sharedMapping = shallowRef<ReadonlyMap<string, string>>(project.sharedMapping);
  const defaultMapping = shallowRef<ReadonlyMap<string, string>>(project.defaultMapping);
  const customMapping = shallowRef<ReadonlyMap<string, string>>(project.customMapping);
  const customConsumers = shallowRef<ReadonlyMap<string, ReadonlySet<string>>>(project.customConsumers);

  const allProjectEntities = computed((): readonly ProjectEntityRow[] => {
    // Triggered by every change.
    void sharedMapping.value;
    // The computed value is lazy, so the keys of several operations may have gathered here. Taking
    // the set and putting an empty one in its place uses each key once.
    const changedKeys = outdatedRows;
    outdatedRows = new Set();
    return rows.update(project, changedKeys);
  });

  function notify(): void {
    // Reading functions come through here too. Without this exit, each lookup of a token would
    // make the views compute again.
    if (project.changedKeys.size === 0) return;
    // Copied before the project's own set is emptied, as the rows may be read much later.
    for (const key of project.changedKeys) outdatedRows.add(key);
    project.changedKeys.clear();
    for (const map of [sharedMapping, defaultMapping, customMapping, customConsumers]) triggerRef(map);
  }

  function operation<Input extends unknown[], Result>(
    work: (project: ProjectPseudonyms, ...input: Input) => Result,
  ) {
    // The views are told before the caller gets the result, so whoever reads the store next finds
    // it up to date.
    return (...input: Input): Result => {
      const result = work(project, ...input);
      notify();
      return result;
    };
  }

  /** The keys whose token in force is another since the last call. */
  const takeChangedTokens = (): ReadonlySet<string> => project.sharedMapping.takeChanged();

  function clear(): void {
    // The rows are built from one project, so they must be replaced with it. Assigning new maps to
    // the refs triggers their readers without `notify`.
    project = newProject();
    rows = new ProjectEntityRows();
    outdatedRows = new Set();
    sharedMapping.value = project.sharedMapping;
    defaultMapping.value = project.defaultMapping;
    customMapping.value = project.customMapping;
    customConsumers.value = project.customConsumers;
  }

  function reset(): void {
    isUnifiedMode.value = false;
    tableName.value = '';
    clear();
  }

  /** The mode stays, and nobody new gets a token that is taken: it may have left with a file. */
  function resetEntities(): void {
    // Must be read before `clear`, which puts an empty project in place of this one.
    const { reservedTokens } = project;
    clear();
    reserveTokens(project, reservedTokens);
  }

  /** Without a record that this release knows, the mode is off. */
  function applySnapshot(record: ProjectModeSnapshot | null | undefined): void {
    // Comes before the check, so that a null record or one of another version leaves an empty
    // project and not the previous one.
    reset();
    if (record?.schemaVersion !== 1) return;
    isUnifiedMode.value = true;
    tableName.value = record.tableName ?? '';
    restoreProject(project, record);
    // The refs were assigned while the maps were still empty, so the restored content has to be
    // announced separately.
    notify();
  }

  return {
    isUnifiedMode,
    tableName,
    sharedMapping,
    defaultMapping,
    customMapping,
    customConsumers,
    allProjectEntities,
    takeChangedTokens,
    registerFileEntities: operation(registerDocument),
    unregisterFile: operation(unregisterDocument),
    buildPseudonymEntriesForFile: operation(documentEntries),
    getTokenForFile: operation(tokenForFile),
    updateToken: operation(updateToken),
    resetTokenToDefault: operation(resetToken),
    setTokenForFile: operation(setTokenForFile),
    setDocumentPseudonymStyle: operation(setDocumentStyle),
    adoptLegacyCustomToken: operation(adoptLegacyToken),
    getFileOccurrencesForKey: operation(fileOccurrencesOf),
    findTokenConflict: operation(findTokenConflict),
    canonicalKeyOf: operation(canonicalKeyOf),
    reserveTokens: operation(reserveTokens),
    seedCustomTokens: operation(seedTokens),
    replaceToken: operation(replaceToken),
    merge: operation(mergeKeys),
    unmerge: operation(unmergeKey),
    previewSplitMergedKeys: operation(previewSplitMergedKeys),
    splitMergedKeys: operation(splitMergedKeys),
    split: operation(splitDocuments),
    mergeBack: operation(mergeBack),
    updateSplitToken: operation(updateSplitToken),
    reset,
    resetEntities,
    toSnapshot: operation(
      (from): ProjectModeSnapshot => ({ ...projectSnapshot(from), tableName: tableName.value || undefined }),
    ),
    applySnapshot,
  };
});
