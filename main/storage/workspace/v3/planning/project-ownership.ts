// A collection has one owner: the snapshot, the previous file with an overlay, or a source outside. Where two claim
// it, saving either would silently lose the edits of the other.

import { isRecord } from '#shared/unknown-values.ts';
import { isFilledText } from '../collection-keys.ts';
import { demand, listOf } from '../layout.ts';
import type { ProjectMode } from '../markers.ts';
import { type ProjectCollection, V3_PROJECT_MODE_COLLECTIONS } from '../primitives/fields.ts';
import { V3_LIMITS } from '../primitives/limits.ts';
import type { QavV3WriteRequest } from './plan.ts';

const MIXED = 'QAV_V3_PROJECT_STATE_MIXED_OWNERSHIP';
const MAX_ID_LENGTH = 128;

/** Collections of groups whose members may be stored one by one, and then win over the group. */
const MEMBER_STORAGE = [
  {
    groups: 'mergeSnapshots',
    members: 'mergeSnapshotEntries',
    code: 'QAV_V3_UNDO_MEMBER_AUTHORITY_REQUIRED',
    text: '合并撤销已使用逐成员存储，请通过项目权威会话提交编辑',
  },
  {
    groups: 'fileOverrides',
    members: 'fileOverrideEntries',
    code: 'QAV_V3_OVERRIDE_MEMBER_AUTHORITY_REQUIRED',
    text: '文档覆盖已使用逐成员存储，请通过项目权威会话提交编辑',
  },
] as const;

export function isUnloaded(mode: ProjectMode, collection: ProjectCollection): boolean {
  return listOf(mode.__qavV3Lazy?.unloadedCollections).includes(collection);
}

/** An overlay that makes no sense counts as edits, so that it is never passed over. */
export function hasOverlayEdits(mode: ProjectMode, collection: ProjectCollection): boolean {
  const overlay: unknown = mode.__qavV3Lazy?.overlays?.[collection];
  if (overlay === undefined) return false;
  return (
    !isRecord(overlay) ||
    [overlay.upserts ?? [], overlay.deletes ?? []].some((list) => !Array.isArray(list) || list.length > 0)
  );
}

export function checkOwnership(
  mode: ProjectMode,
  { projectCollectionSources: sources = {}, fallbackReader }: QavV3WriteRequest,
): void {
  const hasEdits = (collection: ProjectCollection) =>
    listOf(mode[collection]).length > 0 || hasOverlayEdits(mode, collection);
  for (const collection of V3_PROJECT_MODE_COLLECTIONS) {
    demand(
      !sources[collection] || !hasEdits(collection),
      MIXED,
      `项目模式 ${collection} 仍有未同步的界面状态`,
    );
  }

  const removed = mode.removedFileOverrideDocumentIds ?? [];
  demand(
    Array.isArray(removed) &&
      removed.length <= V3_LIMITS.maxDocuments &&
      removed.every((id) => isFilledText(id) && id.length <= MAX_ID_LENGTH),
    'QAV_V3_INDEX_INVALID',
    '文档覆盖清除命令无效',
  );
  demand(
    removed.length === 0 || !(sources.fileOverrideEntries || sources.fileOverrides),
    MIXED,
    '文档覆盖清除尚未提交到项目权威会话',
  );

  for (const { groups, members, code, text } of MEMBER_STORAGE) {
    if (!fallbackReader?.manifest.global.projectModeCollections[members]?.length) continue;
    demand(!(isUnloaded(mode, members) && !sources[members] && hasEdits(groups)), code, text);
    demand(!(isUnloaded(mode, groups) && hasOverlayEdits(mode, groups)), code, text);
  }
}
