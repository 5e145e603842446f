/*
 * Rebuilds the project mode from its base record and the lists stored in segments beside it. Lists
 * that the options leave in the file come back empty, with a marker that names them and counts
 * their records. When the lists are not left lazily as a whole, members stored singly are then
 * laid over the stored groups, so the result holds whole groups only.
 */
import { fieldsOf } from '#shared/unknown-values.ts';
import { projectCollectionKey } from '../collection-keys.ts';
import { demand, listOf, type QavV3Manifest, V3_ENTRY_NAMES } from '../layout.ts';
import type { ProjectMode } from '../markers.ts';
import { type ProjectCollection, V3_PROJECT_MODE_COLLECTIONS } from '../primitives/fields.ts';
import { countItems } from '../primitives/segments.ts';
import { checkReadAbort, type EntryAccess } from './archive.ts';
import { readSegments } from './lists.ts';

const ABORTED = '项目模式读取已经取消';

/** Lists that are left in the file. The record then says so, for a save that copies them from there. */
export interface ProjectModeReadOptions {
  signal?: AbortSignal;
  /**
   * Leaves every list that has records, except typeCounters, and also skips the folding of
   * members.
   */
  lazyProjectCollections?: boolean;
  /**
   * Leaves entityOccurrences alone. It makes no difference when lazyProjectCollections is set.
   */
  lazyEntityOccurrences?: boolean;
}

export async function readProjectMode(
  file: EntryAccess,
  { global }: QavV3Manifest,
  { signal, lazyProjectCollections, lazyEntityOccurrences }: ProjectModeReadOptions = {},
): Promise<ProjectMode | null> {
  checkReadAbort(signal, ABORTED);
  const base = await file.readJsonEntry(V3_ENTRY_NAMES.projectModeBase, undefined, signal);
  if (base === null) return null;
  const mode: ProjectMode = { ...fieldsOf(base) };
  const isLeft = (collection: ProjectCollection) =>
    lazyProjectCollections
      ? collection !== 'typeCounters'
      : lazyEntityOccurrences && collection === 'entityOccurrences';

  for (const collection of V3_PROJECT_MODE_COLLECTIONS) {
    checkReadAbort(signal, ABORTED);
    const segments = global.projectModeCollections[collection] ?? [];
    // A list without records is not marked, as there is nothing to fetch later; reading it costs
    // no segment.
    if (isLeft(collection) && segments.length > 0) {
      mode[collection] = [];
      // Made with the first list that is left, so a record without the marker is complete.
      mode.__qavV3Lazy ??= { schemaVersion: 1, unloadedCollections: [], collectionCounts: {} };
      mode.__qavV3Lazy.unloadedCollections.push(collection);
      mode.__qavV3Lazy.collectionCounts[collection] = countItems(segments);
    } else mode[collection] = await readSegments(file, segments, `项目模式 ${collection}`, signal);
  }
  // Folding needs the member lists. While they are left in the file they are empty here, and
  // folding would remove them from the record although the marker still names them.
  return lazyProjectCollections ? mode : withMembersFolded(mode);
}

/** A file may keep the members of a group one by one; the page knows only whole groups. */
function withMembersFolded({ mergeSnapshotEntries, fileOverrideEntries, ...mode }: ProjectMode): ProjectMode {
  const undoGroups = groupsOf(mode.mergeSnapshots, 'canonicalKey', (entry) => [fieldsOf(entry).key, entry]);
  for (const member of listOf(mergeSnapshotEntries)) {
    // The answer is not used; the call can matter only by throwing on a bad member.
    projectCollectionKey('mergeSnapshotEntries', member);
    const { canonicalKey, key, token, canonical } = fieldsOf(member);
    demand(
      typeof token === 'string' && (canonical === null || typeof canonical === 'string'),
      'QAV_V3_INDEX_RECORD',
      '合并撤销成员值无效',
    );
    // A member with the key of a stored entry replaces it and keeps its place in the order; a new
    // key goes to the end.
    groupIn(undoGroups, canonicalKey).set(key, { key, token, canonical });
  }
  const overrides = groupsOf(mode.fileOverrides, 'documentId', (pair) => [listOf(pair)[0], pair]);
  for (const member of listOf(fileOverrideEntries)) {
    projectCollectionKey('fileOverrideEntries', member);
    const { documentId, key, token } = fieldsOf(member);
    // A null token takes an override away. Members apply in order, so a later one can set the same
    // key again. A group whose last entry goes stays, with an empty list.
    if (token === null) groupIn(overrides, documentId).delete(key);
    else groupIn(overrides, documentId).set(key, [key, token]);
  }
  return {
    ...mode,
    mergeSnapshots: [...undoGroups].map(([canonicalKey, entries]) => ({
      canonicalKey,
      entries: [...entries.values()],
    })),
    fileOverrides: [...overrides].map(([documentId, entries]) => ({
      documentId,
      entries: [...entries.values()],
    })),
  };
}

type Groups = Map<unknown, Map<unknown, unknown>>;

/**
 * Two levels of maps, by group name and by entry key, both in the order of the file. If a name or
 * key occurs twice, the later one wins.
 */
function groupsOf(list: unknown, nameField: string, keyed: (entry: unknown) => [unknown, unknown]): Groups {
  return new Map(
    listOf(list)
      .map(fieldsOf)
      .map((group) => [group[nameField], new Map(listOf(group.entries).map(keyed))]),
  );
}

function groupIn(groups: Groups, name: unknown): Map<unknown, unknown> {
  const group = groups.get(name) ?? new Map();
  groups.set(name, group);
  return group;
}
