import { type Fields, fieldsOf } from '#shared/unknown-values.ts';
import { demand, listOf, type QavV3Manifest, V3_ENTRY_NAMES } from '../layout.ts';
import { V3_PROJECT_MODE_COLLECTIONS } from '../primitives/fields.ts';
import type { EntryAccess } from './archive.ts';
import { readSegments } from './lists.ts';

export async function readProjectMode(file: EntryAccess, { global }: QavV3Manifest): Promise<Fields | null> {
  const base = await file.readJsonEntry(V3_ENTRY_NAMES.projectModeBase);
  if (base === null) return null;
  const mode: Fields = { ...fieldsOf(base) };
  for (const collection of V3_PROJECT_MODE_COLLECTIONS) {
    const segments = global.projectModeCollections[collection] ?? [];
    mode[collection] = await readSegments(file, segments, `项目模式 ${collection}`);
  }
  return withMembersFolded(mode);
}

/** A file may keep the members of a group one by one; the page knows only whole groups. */
function withMembersFolded({ mergeSnapshotEntries, fileOverrideEntries, ...mode }: Fields): Fields {
  const undoGroups = groupsOf(mode.mergeSnapshots, 'canonicalKey', (entry) => [fieldsOf(entry).key, entry]);
  for (const member of listOf(mergeSnapshotEntries)) {
    const { canonicalKey, key, token, canonical } = fieldsOf(member);
    demand(isFilledText(canonicalKey) && isFilledText(key), 'QAV_V3_INDEX_RECORD', '合并撤销成员键无效');
    demand(
      typeof token === 'string' && (canonical === null || typeof canonical === 'string'),
      'QAV_V3_INDEX_RECORD',
      '合并撤销成员值无效',
    );
    groupIn(undoGroups, canonicalKey).set(key, { key, token, canonical });
  }
  const overrides = groupsOf(mode.fileOverrides, 'documentId', (pair) => [listOf(pair)[0], pair]);
  for (const member of listOf(fileOverrideEntries)) {
    const { documentId, key, token } = fieldsOf(member);
    demand(isFilledText(documentId) && isFilledText(key), 'QAV_V3_INDEX_RECORD', '文档覆盖成员键无效');
    demand(token === null || typeof token === 'string', 'QAV_V3_INDEX_RECORD', '文档覆盖成员值无效');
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

const isFilledText = (value: unknown) => typeof value === 'string' && value !== '';

type Groups = Map<unknown, Map<unknown, unknown>>;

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
