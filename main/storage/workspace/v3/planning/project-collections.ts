// Lists of a project that aren't taken from the snapshot: an owner outside has them, or they were left in the previous
// file. For callers outside the application.

import { fieldsOf } from '#shared/unknown-values.ts';
import { isFilledText, projectCollectionKey } from '../collection-keys.ts';
import { demand, withinLimit } from '../layout.ts';
import type { ProjectMode } from '../markers.ts';
import { type ProjectCollection, V3_PROJECT_MODE_COLLECTIONS } from '../primitives/fields.ts';
import type { RecordStream } from '../primitives/records.ts';
import type { SegmentDescriptor } from '../primitives/segments.ts';
import { spoolStreamSegments } from '../primitives/streamed-segments.ts';
import type { ArchivePlan } from './plan.ts';
import { checkOwnership, hasOverlayEdits, isUnloaded } from './project-ownership.ts';

const MAX_OVERLAY_ITEMS = 2_000_000;

/** Adds the entries of its list, and answers them as the manifest has them. */
type AddList = (prefix: string, label: string) => Promise<SegmentDescriptor[]>;

/**
 * Nothing is added here: the functions do that when they are called. A collection without one is
 * neither supplied from outside nor marked as unloaded.
 */
export function listsElsewhere(
  plan: ArchivePlan,
  mode: ProjectMode,
): Partial<Record<ProjectCollection, AddList>> {
  const sources = plan.request.projectCollectionSources ?? {};
  // Checked for all collections at once, before any list is planned, so that a conflict can't
  // surface halfway through.
  checkOwnership(mode, plan.request);
  const lists: ReturnType<typeof listsElsewhere> = {};
  for (const collection of V3_PROJECT_MODE_COLLECTIONS) {
    const source = sources[collection];
    // A source outside wins over the mark that the collection is unloaded.
    if (source) lists[collection] = (prefix, label) => addStream(plan, source, prefix, label);
    else if (isUnloaded(mode, collection))
      lists[collection] = (prefix, label) => addUnloaded(plan, mode, collection, prefix, label);
  }
  return lists;
}

async function addStream(
  plan: ArchivePlan,
  items: RecordStream<unknown>,
  prefix: string,
  label: string,
): Promise<SegmentDescriptor[]> {
  return plan.addSpooled(await spoolStreamSegments(items, prefix, label, plan.spool));
}

/**
 * Without edits the stored segments are copied as they are. With edits the old items are streamed
 * through the overlay and new segments are spooled.
 */
async function addUnloaded(
  plan: ArchivePlan,
  mode: ProjectMode,
  collection: ProjectCollection,
  prefix: string,
  label: string,
): Promise<SegmentDescriptor[]> {
  const { fallbackReader: previous, snapshot } = plan.request;
  const stored = previous?.manifest.global.projectModeCollections[collection];
  // A list may be absent from the previous file only if the marker recorded it as empty. Otherwise
  // its items would vanish silently.
  demand(
    stored || mode.__qavV3Lazy?.collectionCounts?.[collection] === 0,
    'QAV_V3_LAZY_PROJECT_SOURCE_MISSING',
    `${label} 的磁盘状态已经失效，不能安全保存`,
  );
  // This also fails when there is no previous file, so `previous` can be used freely from here on.
  demand(
    previous?.manifest.projectId === snapshot.projectId,
    'QAV_V3_LAZY_PROJECT_SOURCE_MISMATCH',
    '项目模式磁盘状态与当前项目不一致',
  );
  const isOverrides = collection === 'fileOverrides' || collection === 'fileOverrideEntries';
  // Clearing a document removes its stored overrides in both forms, and counts as an edit even
  // without an overlay.
  const removedDocuments = new Set<unknown>(isOverrides ? mode.removedFileOverrideDocumentIds : []);
  // The descriptors stay the same, so the fingerprint of an existing lookup still matches them.
  if (removedDocuments.size === 0 && !hasOverlayEdits(mode, collection))
    return plan.copySegments(previous, stored);

  const { upserts, deletes } = overlayOf(mode, collection, label);
  const items = previous.iterateProjectCollection(collection);
  async function* overlaid(): AsyncGenerator<unknown> {
    // With a, b and c stored, b and d set and c deleted, the result is a, the new b, d. A changed
    // item keeps its old position and a new one goes to the end.
    const unused = new Set(upserts.keys());
    for await (const item of items) {
      const key = projectCollectionKey(collection, item);
      // True only the first time a key is met; a second stored item with that key is dropped
      // below. As this comes first, an item set in the overlay survives even if its document is
      // cleared.
      if (unused.delete(key)) yield upserts.get(key);
      else if (!upserts.has(key) && !deletes.has(key) && !removedDocuments.has(fieldsOf(item).documentId))
        yield item;
    }
    for (const key of unused) yield upserts.get(key);
  }
  return addStream(plan, overlaid(), prefix, label);
}

/** A key that is both set and deleted is deleted. */
function overlayOf(mode: ProjectMode, collection: ProjectCollection, label: string) {
  const overlay = mode.__qavV3Lazy?.overlays?.[collection];
  const [items, keys] = [overlay?.upserts ?? [], overlay?.deletes ?? []];
  withinLimit(Math.max(items.length, keys.length), MAX_OVERLAY_ITEMS, `${label} 的增量覆盖超过安全上限`);
  const upserts = new Map(items.map((item) => [projectCollectionKey(collection, item), item]));
  // The map is smaller than the list when two items share a key, and then it would be unclear
  // which of them counts.
  demand(upserts.size === items.length, 'QAV_V3_INDEX_DUPLICATE', `${label} 的增量覆盖包含重复键`);
  demand(keys.every(isFilledText), 'QAV_V3_INDEX_RECORD', `${label} 的删除键无效`);
  for (const key of keys) upserts.delete(key);
  return { upserts, deletes: new Set(keys) };
}
